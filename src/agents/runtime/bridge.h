#pragma once

#include "shell/app.h"
#include "utils/id.h"
#include "utils/one_shot.h"

namespace velith::agents {

// Questions that only the window can answer: an event with a request id goes out, and a command brings the
// answer back. A failure is the text for the agent.
class Bridge {
  public:
    // The value that the window was asked for, or why it gives none.
    using Answer = Result<JsonText, std::string>;

    template <class Value, class Question>
    Result<Value, std::string> ask(shell::App app, std::string_view event, Question question,
                                   std::chrono::milliseconds timeout, const std::stop_token& stop) {
        if (!app.labels().empty() && !app.window("main")) // only detached windows are open
            return Fail("velith's main window is closed. Ask the user to open it; then try again.");
        question.requestId = id::generate();
        const auto answer =
            TRY(exchange(question.requestId, [&] { return app.emit(event, question); }, timeout, stop));
        auto value = json::read<Value>(answer.text.view());
        if (!value)
            return Fail("Unexpected answer from velith: " + value.error());
        return value;
    }

    // False when no question with that id waits for an answer any more.
    bool answer(const std::string& request_id, Answer answer);
    void cancel_all();

  private:
    Answer exchange(const std::string& request_id, const std::function<void()>& emit,
                    std::chrono::milliseconds timeout, const std::stop_token& stop);

    Guarded<std::map<std::string, OneShot<Answer>::Sender>> questions_{Rank::agent_window_questions};
};

} // namespace velith::agents
