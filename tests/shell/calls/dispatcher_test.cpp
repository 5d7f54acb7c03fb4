/*
 * Sends calls through a Dispatcher without real windows and checks the whole way from the right to
 * call, over state and arguments, to the answer. The tests register small bodies under names from
 * the built-in table, because the row of a command decides its argument keys and whether it runs
 * in place. A call is answered through a callback, possibly from another thread, so the fixture's
 * helper waits for it, while tests that call dispatch themselves do their own waiting where they
 * need it.
 */
#include "shell/dispatcher.h"
#include "shell/shell_commands.h"
#include "shell/stores.h"
#include "shell/window_link.h"
#include "support/temporary_folder.h"

#include <fmt/format.h>
#include <future>
#include <gtest/gtest.h>
#include <latch>
#include <thread>
#include <unistd.h>

namespace velith::shell {
namespace {

using Text = Result<std::string, std::string>;

// State that a body asks for by reference. The name of the type is part of an expected refusal, so
// renaming it breaks that test.
struct Counter {
    int runs = 0;
};

class DispatcherTest : public testing::Test {
  protected:
    // The answer's JSON, or the text of the refusal.
    std::string call(std::string command, std::string_view arguments = "{}", std::string label = "main") {
        window_->label = std::move(label);
        std::promise<std::string> promise;
        auto answered = promise.get_future();
        // The 1 is the load that the call belongs to; the channel test begins the same load in its
        // outbox so that messages get through.
        dispatcher_.dispatch({
            .command = std::move(command),
            .arguments = WipedString(arguments),
            .window = Window(window_, 1),
            .answer =
                [promise = std::move(promise)](Answer answer) mutable {
                    const auto text = answer.text.view();
                    // A refusal comes as a JSON string and is read back to plain text, while a
                    // good answer keeps its JSON, quotes included.
                    promise.set_value(answer.ok ? std::string(text) : json::read<std::string>(text).value());
                },
        });
        // Blocks until the callback has run, on whichever thread that happens.
        return answered.get();
    }

    App app_ = App::without_windows({});
    std::shared_ptr<WindowLink> window_ = std::make_shared<WindowLink>();
    Commands commands_;
    AccessAuthority access_{CommandAccessTable::built_in(), {}};
    // Built from the three members above, so it has to stay behind them; it is then also destroyed
    // first.
    Dispatcher dispatcher_{app_, commands_, access_};
};

// Main may call km_logout, which has no body here, so it hears "not found". A detached window
// hears of the missing right instead and doesn't learn whether a body exists.
TEST_F(DispatcherTest, ChecksTheRightBeforeItLooksForTheBody) {
    EXPECT_EQ(call("km_logout"), "Command km_logout not found");
    EXPECT_EQ(call("km_logout", "{}", "detached-x"), "Command km_logout not allowed by ACL");
    EXPECT_EQ(call("plugin:window|theme"), "Command theme not found");
}

TEST_F(DispatcherTest, RunsNoBodyWithoutItsArgumentsAndItsState) {
    commands_.add("ssh_validate_private_key",
                  [](Counter& counter, std::string key, std::optional<std::string> passphrase) -> Text {
                      ++counter.runs;
                      return key + passphrase.value_or("-");
                  });
    // Both the state and the required key are missing at this point, and the answer names the
    // state.
    EXPECT_EQ(call("ssh_validate_private_key"),
              "state not ready for key Counter of command ssh_validate_private_key");
    const auto& counter = app_.manage<Counter>();

    const auto refused = [](const std::string& key, const std::string& reason) {
        return "invalid args `" + key + "` for command `ssh_validate_private_key`: " + reason;
    };
    const auto missing =
        refused("privateKey", "command ssh_validate_private_key missing required key privateKey");
    // The first argument that doesn't fit is the one reported: a passphrase of 1 is wrong too, but
    // the missing privateKey comes first. JSON that is no object counts as having no keys.
    const std::pair<std::string, std::string> rows[] = {
        {R"({"passphrase":1})", missing},
        {"17", missing},
        {"[1,2,3]", missing},
        {R"({"privateKey":null})", refused("privateKey", "invalid type: null, expected a string")},
        {R"({"privateKey":"k","passphrase":[[{}]]})",
         refused("passphrase", "invalid type: sequence, expected a string")},
    };
    for (const auto& [arguments, answer] : rows)
        EXPECT_EQ(call("ssh_validate_private_key", arguments), answer);
    // None of these is complete JSON. The long run of brackets would exhaust the stack of a parser
    // that recurses without a limit. Just the start is compared, since the parser's own reason
    // follows.
    for (const auto& junk : {std::string(R"({"privateKey":"k")"), std::string(""), std::string(100'000, '[')})
        EXPECT_TRUE(call("ssh_validate_private_key", junk).starts_with(refused("privateKey", "")));
    // Has to stand before the next call, which does run the body.
    EXPECT_EQ(counter.runs, 0);

    // A null passphrase counts as absent, hence the "-", and the unknown key "more" is ignored.
    EXPECT_EQ(call("ssh_validate_private_key", R"({"more":1,"passphrase":null,"privateKey":"k"})"),
              R"("k-")");
}

TEST_F(DispatcherTest, RunsOnlySynchronousRowsInPlace) {
    // Remembers the test's own thread. The same body is registered under two names, so the
    // different answers can come from nothing but their rows.
    const auto is_here = [here = std::this_thread::get_id()]() -> Result<bool, std::string> {
        return std::this_thread::get_id() == here;
    };
    commands_.add("cache_is_initialized", is_here);
    commands_.add("cache_get_device_id", is_here);
    EXPECT_EQ(call("cache_is_initialized"), "true");
    EXPECT_EQ(call("cache_get_device_id"), "false");
}

TEST_F(DispatcherTest, ChangesAStoreInTheOrderOfTheCalls) {
    const support::TemporaryFolder folder;
    std::vector<std::int64_t> written;
    // The list has no lock: the test relies on changes being announced one after the other, and
    // reads the list after the latch has opened.
    auto& stores = app_.manage<Stores>(
        folder.path(), [&](const StoreChange& change) { written.push_back(change.value.integer().value()); });
    ASSERT_TRUE(stores.open("s"));
    register_store_commands(commands_);

    constexpr int count = 50;
    std::latch answered(count);
    window_->label = "main";
    for (int i = 0; i < count; ++i)
        dispatcher_.dispatch(
            {.command = "plugin:store|set",
             .arguments = WipedString(fmt::format(R"({{"store":"s","key":"k","value":{}}})", i)),
             .window = Window(window_),
             .answer = [&](Answer) { answered.count_down(); }});
    answered.wait();
    EXPECT_EQ(written.size(), count);
    // Call i writes the value i, so a change that overtook another would show as a smaller number
    // behind a larger one.
    EXPECT_TRUE(std::ranges::is_sorted(written));
}

TEST_F(DispatcherTest, AnswersForABodyThatThrows) {
    commands_.add("system_os_label", []() -> Text { throw std::runtime_error("boom"); });
    EXPECT_EQ(call("system_os_label"), "An internal error occurred: boom");
}

TEST_F(DispatcherTest, KeepsAGuardUntilTheAnswerIsPosted) {
    std::weak_ptr<void> guard;
    commands_.add("tunnel_list", [&]() -> Result<Held<bool>, std::string> {
        const auto held = std::make_shared<int>();
        // The weak pointer watches the guard without keeping it alive; once the body has returned,
        // Held is what owns it.
        guard = held;
        return Held<bool>{true, held};
    });
    window_->label = "main";
    bool was_held = false;
    dispatcher_.dispatch({.command = "tunnel_list",
                          .arguments = WipedString("{}"),
                          .window = Window(window_),
                          .answer = [&](Answer) { was_held = !guard.expired(); }});
    // Nothing waits here, so the command must be answered before dispatch returns.
    EXPECT_TRUE(was_held);
    EXPECT_TRUE(guard.expired());
}

TEST_F(DispatcherTest, AChannelCountsItsMessagesAndEnds) {
    window_->outbox = std::make_shared<Outbox>([] {});
    window_->outbox->begin_load(1);
    *window_->report.lock() = WindowReport();
    commands_.add(
        "plugin:window|theme", {"to"},
        [](Channel<std::string> channel) -> Result<void, std::string> {
            TRY(channel.send("a"));
            return channel.send("b");
        },
        Mode::in_place);
    EXPECT_EQ(call("plugin:window|theme", R"({"to":"7"})"),
              "invalid args `to` for command `plugin:window|theme`: invalid channel reference");
    // The number behind the prefix is the channel's, and it comes back as the 7 in each entry. The
    // end carries index 2, the count of messages sent before it, which tells the page whether one
    // is still missing.
    EXPECT_EQ(call("plugin:window|theme", R"({"to":"__CHANNEL__:7"})"), "null");
    EXPECT_TRUE(window_->outbox->next_script().value().view().ends_with(
        R"(,[3,7,'{"index":0,"message":"a"}'],[3,7,'{"index":1,"message":"b"}'],[3,7,'{"index":2,"end":true}']);)"));
}

TEST_F(DispatcherTest, AFunctionMustFitItsRow) {
    // Runs the death test in a freshly started process instead of a bare fork, which matters once
    // other threads exist.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto add = [&](auto function) {
        // EXPECT_DEATH reads standard error alone, so standard output is sent there. This happens
        // in the dying child and leaves the test's own output as it was.
        dup2(STDERR_FILENO, STDOUT_FILENO); // where the log goes
        commands_.add("generate_random_bytes", function);
    };
    // The first function takes too few parameters for the row; the second has the right number but
    // the wrong type.
    EXPECT_DEATH(add([]() -> Text { return {}; }), "don't match its keys");
    EXPECT_DEATH(add([](std::optional<bool>) -> Text { return {}; }), "aren't those of its row");
}

} // namespace
} // namespace velith::shell
