/*
 * Runs the agent bridge inside a test, with the test acting as both the user and the agents. User
 * actions go through the registered commands as JSON text, while agent calls go straight to the
 * tool dispatcher. Events from the bridge are queued by name as they arrive, and the test takes
 * them out to answer them. A call that needs an answer is therefore started on another thread with
 * begin(), its event taken with next() or question(), and then answered from the test's own
 * thread.
 */
#pragma once

#include "agents/commands/commands.h"
#include "agents/set_up.h"
#include "agents/tools/dispatch.h"
#include "shell/running_version.h"
#include "support/connecting_program.h"
#include "support/moved_clock.h"
#include "support/program_end.h"
#include "support/sockets.h"
#include "utils/json_members.h"

#include <future>
#include <gtest/gtest.h>

namespace velith::agents {

using namespace std::chrono_literals;

inline const std::string locked =
    "velith is locked or signed out. Unlock it to let AI agents reach your servers.";
// The leading "!" is the mark that use() puts before errors, so this compares directly with its
// result.
inline const std::string waits_for_user = "!" + std::string(unconfirmed);
inline const std::string withdrawn = "velith withdrew the request; nothing was done.";

// The program with the bridge in it. The test plays the user and the agents.
class AgentProgram : public testing::Test, protected support::ConnectingProgram {
  protected:
    // Calendar time is derived from the time since boot, so moving the clock moves both together,
    // 1'000'000 apart.
    struct Calendar : support::MovedClock {
        std::int64_t utc_ms() const override { return 1'000'000 + since_boot().count(); }
    };

    // No call answers "still running" only because the machine is busy.
    explicit AgentProgram(Timeouts timeouts = {.answer = 5min, .window = 5min})
        : runtime_(app_.manage<AgentsRuntime>(clock_, timeouts)) {
        register_commands(commands_);
        app_.manage<shell::RunningVersion>("1.4.2");
        set_up(app_);
        sign_in("nobody");
        sign_in("u1");
        // The handlers hold their own copy of the event's name and a share of the queues, and
        // nothing of the fixture itself.
        for (const std::string event : {changed_event, approval_requested_event, approval_resolved_event,
                                        prepare_host_event, open_terminal_event, confirm_route_event})
            subscriptions_.push_back(app_.listen(event, [event, heard = heard_](const std::string& payload) {
                (*heard->lock())[event].push_back(payload);
                // Wakes a test that is waiting in next().
                heard->notify();
            }));
    }

    void lock() { account_.lock()->clear_session_keeping(std::nullopt); }

    std::string call(const std::string& name, const json::Object& arguments = {}) {
        return ConnectingProgram::call(name, json::write(arguments));
    }

    static json::Value parsed(std::string_view text) { return json::parse(text).value(); }

    // Text comes back without quotes and anything else as JSON, so the number 22 gives "22". A key
    // that is missing gives "absent", which sets it apart from one that is null.
    static std::string member(const json::Value& object, std::string_view key) {
        const auto* value = object.find(key);
        return !value ? "absent" : value->text() ? value->text()->reveal() : json::write(*value);
    }

    AgentsSnapshot state() { return runtime_.snapshot().value(); }

    // On a free port.
    void switch_on() {
        // A free port can be taken by another process before the bridge binds it. The loop then
        // only changes the port, as the bridge stays enabled, and port_ ends up as the one in use.
        call("agents_set_port", {{"port", port_ = support::free_port()}});
        call("agents_set_enabled", {{"enabled", true}});
        while (!state().running) // somebody else was faster
            call("agents_set_port", {{"port", port_ = support::free_port()}});
    }

    // Needs a signed-in user. The identity keeps the epoch of this moment, so it does not follow a
    // later sign-in.
    AgentIdentity new_agent(const std::string& name = "Bot") {
        const auto created = parsed(call("agents_create_key", {{"name", name}}));
        token_ = member(created, "token");
        const auto who = *runtime_.signed_in();
        return {member(*created.find("key"), "id"), name, who.epoch, who.user_id};
    }

    // Without a team, "teamId" is present as null rather than left out.
    static json::Object label(const std::string& name, const char* team = nullptr) {
        return {{"name", name},
                {"hostname", "127.0.0.1"},
                {"port", 22},
                {"teamId", team ? json::Value(team) : nullptr}};
    }

    // The host's name is its id.
    void share(const std::string& id, const char* commands = "full", const char* files = "readWrite",
               const json::Object& more = {}) {
        json::Object share{{"commands", commands}, {"files", files}, {"label", label(id)}};
        // Later keys win, so "more" can also replace the defaults, for example the label with one
        // that names a team.
        for (const auto& [key, value] : more)
            share[key] = value;
        const auto answer = call("agents_set_host_share", {{"hostId", id}, {"share", share}});
        // Success is answered with a JSON object; anything else fails the test and is printed.
        EXPECT_TRUE(answer.starts_with("{")) << answer;
    }

    void set_teams(std::string_view teams) {
        EXPECT_EQ(call("agents_set_team_policy", {{"teams", parsed(teams)}}), "null");
    }

    // An error begins with "!".
    std::string use(const AgentIdentity& agent, const std::string& tool, const json::Object& arguments = {}) {
        // Skips the port and the token: the caller is whoever the given identity says. The call
        // holds up this thread until the tool answers.
        const auto [text, is_error] = tools::dispatch(runtime_, agent, tool, arguments);
        return is_error ? "!" + text : text;
    }

    std::future<std::string> begin(const AgentIdentity& agent, const std::string& tool,
                                   const json::Object& arguments) {
        // The arguments are copied, since the references may be gone before the thread reads them.
        // Keep the returned future: its destructor waits for the call to end, so dropping it would
        // block before the test can answer.
        return std::async(std::launch::async, [=, this] { return use(agent, tool, arguments); });
    }

    // The oldest event of that name that wasn't taken yet. Waits for it.
    json::Value next(const std::string& event) {
        auto heard = heard_->lock();
        // The limit is real time, not the clock that tests move. After 60 seconds the test is
        // marked as failed and gets an empty value, so it goes on rather than hangs.
        if (!heard_->wait(heard, {}, std::chrono::steady_clock::now() + 60s,
                          [&](auto& now) { return !now[event].empty(); })) {
            ADD_FAILURE() << "no " << event;
            return {};
        }
        const auto payload = parsed((*heard)[event].front());
        (*heard)[event].pop_front();
        return payload;
    }

    // How many came, and forgets them.
    std::size_t take_all(const std::string& event) {
        // Doesn't wait, so an event still on its way is not counted and stays for a later call.
        return std::exchange((*heard_->lock())[event], {}).size();
    }

    json::Value question() { return next(approval_requested_event); }

    std::string answer(const json::Value& question, const char* answer) {
        return call("agents_answer_approval", {{"id", member(question, "id")}, {"answer", answer}});
    }

    // For events that carry a "requestId"; approvals carry an "id" and go through answer(). By
    // default it reports success, with an empty object and a null error.
    std::string reply(const json::Value& question, const json::Value& value = json::Object(),
                      const json::Value& error = {}) {
        return call("agents_bridge_answer",
                    {{"requestId", member(question, "requestId")}, {"value", value}, {"error", error}});
    }

    std::vector<ActivityEntry> activity() {
        return json::read<std::vector<ActivityEntry>>(call("agents_list_activity")).value();
    }

    // "command failed: why"
    std::string last_entry() {
        // There must be at least one entry, as back() on an empty vector is undefined. The entry
        // is copied because the list is gone after this line.
        const auto entry = activity().back();
        return fmt::format("{} {}{}", json::word_of(entry.kind), json::word_of(entry.outcome),
                           entry.message ? ": " + *entry.message : "");
    }

    using Heard = Watched<std::map<std::string, std::deque<std::string>>>;

    // Must stay above runtime_, which is built with this clock. The app belongs to a base class
    // and so exists before both.
    Calendar& clock_ = app_.manage<Calendar>();
    AgentsRuntime& runtime_;
    int port_ = 0;
    std::string token_;                                                 // of the newest agent
    std::shared_ptr<Heard> heard_ = std::make_shared<Heard>(Rank::log); // a late event may outlive the test
    // Being last, the subscriptions are destroyed first, before the fixture lets go of its share
    // of the queues.
    std::vector<shell::Subscription> subscriptions_;
};

} // namespace velith::agents
