/*
 * Lets a calling thread put a question to the window and block until the answer, the timeout or a
 * stop. The request id ties the waiting `exchange` to the `answer` that comes back.
 */
#include "agents/runtime/bridge.h"

namespace velith::agents {

Bridge::Answer Bridge::exchange(const std::string& request_id, const std::function<void()>& emit,
                                std::chrono::milliseconds timeout, const std::stop_token& stop) {
    constexpr char withdrawn[] = "velith withdrew the request.";
    if (stop.stop_requested())
        return Fail(withdrawn);
    OneShot<Answer> answer;
    // The question must be in the table before the event goes out, or a quick answer would find
    // nothing.
    questions_.lock()->emplace(request_id, answer.sender());
    emit();
    (void)answer.wait(stop, std::chrono::steady_clock::now() + timeout);
    // If `answer` has just taken the question from the table, its answer counts although the time is over.
    const bool is_unanswered = questions_.lock()->erase(request_id) > 0;
    if (is_unanswered && !stop.stop_requested())
        return Fail("velith's window did not answer in time.");
    return answer.peek().value_or(Fail(withdrawn));
}

bool Bridge::answer(const std::string& request_id, Answer answer) {
    const auto questions = questions_.lock();
    const auto question = questions->extract(request_id);
    if (question)
        question.mapped().send(std::move(answer));
    return !question.empty();
}

// A removed question without an answer ends as withdrawn in `exchange`, not as timed out.
void Bridge::cancel_all() {
    questions_.lock()->clear();
}

} // namespace velith::agents
