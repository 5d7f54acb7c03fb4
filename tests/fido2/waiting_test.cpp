/*
 * Checks two waits that cross threads: a worker that runs device jobs in turn, and PIN questions
 * that one thread waits on while another answers. A caller may give up a job, but the job still
 * runs. For the PIN questions, the ids in the test follow the order of the arm calls for s1,
 * starting at 1.
 */
#include "fido2/pin_prompt.h"
#include "fido2/worker.h"
#include "support/comes_true.h"

#include <gtest/gtest.h>
#include <thread>

namespace velith::fido2 {
namespace {

using namespace std::chrono_literals;

TEST(HidWorker, GoesOnAfterAJobThatThrewAndOneThatWasGivenUp) {
    HidWorker worker(socket_bus("/none"));
    EXPECT_EQ(worker.execute([](Devices&) -> int { throw std::runtime_error("fault"); }).error(),
              "FIDO2 HID worker thread died during operation");

    std::stop_source given_up;
    // Stop is requested before either job is handed over, so both calls return without a result
    // although the first job still blocks on may_end. The last call waits for both, which also
    // keeps the captured locals alive long enough.
    given_up.request_stop();
    tasks::Event may_end;
    std::string order;
    EXPECT_FALSE(
        worker.execute([&](Devices&) { return may_end.wait(), order += "first "; }, given_up.get_token()));
    EXPECT_FALSE(worker.execute([&](Devices&) { return order += "second "; }, given_up.get_token()));
    may_end.set();
    EXPECT_EQ(worker.execute([&](Devices&) { return order + "third"; }).value(), "first second third");
}

std::string outcome(ArmedPrompt& prompt, std::chrono::steady_clock::duration time = support::patience) {
    const auto pin = prompt.answer({}, std::chrono::steady_clock::now() + time);
    return pin ? pin->reveal() : pin.error().display();
}

TEST(PinPrompts, DeliverAnAnswerOnceAndOnlyToItsQuestion) {
    PinPrompts prompts;
    const auto answer = [&](std::uint64_t id, PinAnswer pin = SecureString("1234")) {
        const auto taken = prompts.answer("s1", id, std::move(pin));
        return taken ? "taken" : taken.error();
    };
    const std::string none_open = "No PIN question is open for this session";
    // Held by pointer so that it can be destroyed while question 2 is open: the end of a replaced
    // prompt must not close its successor.
    std::unique_ptr<ArmedPrompt> replaced(new ArmedPrompt(prompts.arm("s1")));
    auto second = prompts.arm("s1");
    EXPECT_EQ(outcome(*replaced), "Operation cancelled");
    replaced.reset();
    EXPECT_EQ(answer(1), "This PIN question is no longer open");
    {
        // The jthread joins at the end of the block, so question 2 is surely answered before it is
        // tried again.
        const std::jthread person([&] { EXPECT_EQ(answer(2), "taken"); });
        EXPECT_EQ(outcome(second), "1234");
    }
    EXPECT_EQ(answer(2), none_open);

    auto cancelled = prompts.arm("s1");
    // An empty answer is accepted, and the waiting side sees it as a cancellation.
    EXPECT_EQ(answer(3, {}), "taken");
    EXPECT_EQ(outcome(cancelled), "Operation cancelled");

    auto late = prompts.arm("s1");
    // With no time left the wait ends at once, but late still exists, so its question gets a
    // message of its own.
    EXPECT_EQ(outcome(late, 0s), "PIN prompt timed out");
    EXPECT_EQ(answer(4), "The login no longer waits for this PIN");

    // The returned prompt is dropped at the end of this statement, and that closes question 5.
    prompts.arm("s1");
    EXPECT_EQ(answer(5), none_open);
}

} // namespace
} // namespace velith::fido2
