#pragma once

#include "agents/agent_program.h"
#include "support/ssh_server.h"

namespace velith::agents {

inline const std::string nothing_printed = "exit_code: 0\nstdout: (empty)\nstderr: (empty)\n";

// Agents are on, and "web" is a real server that the user has connected to once. It is shared without limits.
class SharedServer : public AgentProgram {
  protected:
    using AgentProgram::AgentProgram;

    void SetUp() override {
        subscriptions_.push_back(
            app_.listen(prepare_host_event,
                        [&bridge = runtime_.bridge, prepares = prepares_](const std::string& question) {
                            if (*prepares)
                                bridge.answer(member(parsed(question), "requestId"), JsonText{"{}"});
                        }));
        subscriptions_.push_back(
            app_.listen("ssh-fingerprint-question-once", [&attempts = attempts_](const std::string&) {
                EXPECT_TRUE(attempts.confirm_fingerprint("once", {}, true));
            }));
        load("web", server_.port());
        trust("web");
        switch_on();
        agent_ = new_agent();
        share("web");
    }

    void load(const std::string& id, int port, std::vector<std::string> jump_hosts = {},
              std::optional<std::string> team = {}, const char* password = "secret",
              const char* username = "anna") {
        load_host(id, {.name = id,
                       .host = "127.0.0.1",
                       .port = static_cast<std::uint16_t>(port),
                       .username = username,
                       .authType = hosts::SshHostAuthType::password,
                       .password = SecureString(password),
                       .jumpHostIds = std::move(jump_hosts),
                       .teamId = std::move(team)});
        confirm();
    }

    // As after an edit of the user's own.
    void confirm() { call("agents_confirm_edit", {{"hostIds", json::Array{"web"}}}); }

    void trust(const std::string& id) {
        EXPECT_TRUE(connect(id, "once").starts_with("{"));
        call("ssh_disconnect", {{"sessionId", "once"}});
    }

    std::future<std::string> start(const std::string& command, const std::string& server = "web") {
        return begin(agent_, "run_command", {{"server", server}, {"command", command}});
    }

    std::string run(const std::string& command, const std::string& server = "web") {
        return start(command, server).get();
    }

    // A command that has begun when this returns, and goes on until the test makes the file "NAME.end".
    std::future<std::string> start_held(const std::string& name, const std::string& server = "web") {
        auto running = begin(agent_, "run_command",
                             {{"server", server}, {"command", held(name)}, {"timeout_seconds", 600}});
        EXPECT_TRUE(support::comes_true([&] { return exists(name); }));
        return running;
    }

    static std::string held(const std::string& name) {
        return fmt::format("touch {0}; until [ -e {0}.end ]; do sleep 0.05; done", name);
    }

    // Run by root, in anna's home.
    std::string at_home(const std::string& script) { return server_.as_root("cd /home/anna; " + script); }

    bool exists(const std::string& name) {
        return at_home("[ ! -e " + name + " ] || echo yes").contains("yes");
    }

    std::size_t times_logged(std::string_view text) const {
        const auto log = server_.log();
        return std::ranges::count_if(text::split(log, '\n'), [&](auto line) { return line.contains(text); });
    }

    // Whether the agents have hung up so often, now or soon.
    bool hangs_up(std::size_t times) {
        return support::comes_true([&] { return times_logged("11: Closed by velith") == times; });
    }

    // The window opens the tab, with a session of that id. Gives the terminal's id.
    std::string open_terminal(const std::string& session_id, const std::string& server = "web") {
        auto opening = begin(agent_, "open_terminal", {{"server", server}});
        const auto asked = next(open_terminal_event);
        connect(member(asked, "hostId"), session_id);
        call("ssh_resize_terminal", {{"sessionId", session_id}, {"cols", 100}, {"rows", 30}});
        reply(asked, json::Object{{"sessionId", session_id}});
        EXPECT_EQ(member(parsed(opening.get()), "terminal_id"), member(asked, "terminalId"));
        return member(asked, "terminalId");
    }

    std::string give_password(const json::Value& question, const std::string& password) {
        return call("agents_answer_password", {{"id", member(question, "id")}, {"password", password}});
    }

    support::SshServer server_{"LogLevel VERBOSE"};
    AgentIdentity agent_;
    // Whether the window says at once how to sign in.
    std::shared_ptr<std::atomic<bool>> prepares_ = std::make_shared<std::atomic<bool>>(true);
};

} // namespace velith::agents
