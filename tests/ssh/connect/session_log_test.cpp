#include "ssh/session_log/folder.h"
#include "ssh/session_log/start.h"
#include "support/connecting_program.h"
#include "support/ssh_server.h"
#include "utils/files.h"

#include <gtest/gtest.h>

namespace velith::ssh::session_log {
namespace {

using namespace std::chrono_literals;
using hosts::DecryptedSshHost;
using hosts::SshHostAuthType;

class Logging : public testing::Test, protected support::ConnectingProgram {
  protected:
    Registry& registry_ = *app_.state<Registry>();
};

TEST_F(Logging, FollowsTheUserAndTheHostsTeam) {
    using enum SessionLogChoice;
    const auto is_logged = [&](std::optional<SessionLogChoice> choice, const SshConnectInput& input = {},
                               const std::optional<std::string>& team_id = {}) {
        auto asked = input;
        asked.sessionLog = choice;
        const auto started = start_for_session(
            app_, sessions_.owner_epoch(), {.name = " ", .host = "web01", .teamId = team_id}, asked, "s1");
        EXPECT_EQ(started.status.has_value(), static_cast<bool>(started.log));
        EXPECT_EQ(registry_.has("s1"), started.status.has_value());
        EXPECT_TRUE(!started.status || started.status->path->contains("/web01_"));
        return started.status.has_value();
    };
    const SshConnectInput allowing{.sessionLogAllowedTeamIds = {{"t1"}}};

    EXPECT_FALSE(is_logged({}));
    EXPECT_TRUE(is_logged(on));
    EXPECT_FALSE(is_logged(on, {}, "t1"));
    EXPECT_FALSE(is_logged(on, allowing, "t2"));
    EXPECT_TRUE(is_logged(on, allowing, "t1"));
    EXPECT_EQ(call("ssh_session_logs_forbid", R"({"teamIds":["t1"]})"), "null");
    EXPECT_FALSE(is_logged(on, allowing, "t1"));

    ASSERT_TRUE(app_.stores().open("settings.local.json"));
    ASSERT_TRUE(app_.stores().set("settings.local.json", "sessionLogsByUser",
                                  json::parse(R"({"u1":true,"u2":1})").value()));
    EXPECT_TRUE(is_logged({}));
    EXPECT_FALSE(is_logged(off));
    sign_in("u2");
    EXPECT_FALSE(is_logged({}));
}

TEST_F(Logging, FailsWithoutTheTerminal) {
    ASSERT_TRUE(replace_file(folder_ / "session-logs", "in the way"));
    const auto started = start_for_session(app_, sessions_.owner_epoch(), {.host = "web01"},
                                           {.sessionLog = SessionLogChoice::on}, "s1");
    EXPECT_FALSE(started.log);
    EXPECT_EQ(started.status->state, LogState::failed);
    EXPECT_TRUE(started.status->error->starts_with("The folder for session logs could not be made: "))
        << *started.status->error;
    EXPECT_EQ(call("ssh_session_logs", "{}"), "[]");
}

TEST_F(Logging, GoesWhereTheSignedInAccountWantsIt) {
    const std::string chosen = folder_ / "chosen";
    std::filesystem::create_directory(chosen);
    const auto normal = call("session_log_folder", "{}");
    EXPECT_TRUE(normal.ends_with(R"(,"custom":false,"private":true})")) << normal;
    ASSERT_TRUE(AccountFolder::of(*app_.state<cache::DeviceCache>(), "u1")->choose(chosen));
    EXPECT_EQ(call("session_log_folder", "{}"),
              R"({"path":")" + chosen + R"(","custom":true,"private":true})");
    const auto started = start_for_session(app_, sessions_.owner_epoch(), {.host = "web01"},
                                           {.sessionLog = SessionLogChoice::on}, "s1");
    EXPECT_TRUE(started.status->path->starts_with(chosen + "/web01_"));
    EXPECT_EQ(call("session_log_reset_folder", "{}"), normal);

    account_.lock()->clear_session_keeping({});
    EXPECT_EQ(call("session_log_folder", "{}"), "Sign in to change where session logs go.");
}

TEST_F(Logging, KeepsWhatATerminalPrints) {
    const support::SshServer server;
    load_host("h1", {.name = "my host!!",
                     .host = "127.0.0.1",
                     .port = static_cast<std::uint16_t>(server.port()),
                     .username = "anna",
                     .authType = SshHostAuthType::password,
                     .password = SecureString("secret")});
    // Owned by the listeners too: a terminal that is still open prints on while the test ends.
    const auto states = std::make_shared<Watched<std::vector<std::string>>>(Rank::log);
    const auto output = std::make_shared<Guarded<std::string>>(Rank::log);
    const auto subscriptions = std::to_array<shell::Subscription>({
        app_.listen("ssh-fingerprint-question-s1",
                    [&](const std::string&) { EXPECT_TRUE(attempts_.confirm_fingerprint("s1", {}, true)); }),
        app_.listen("ssh-data-s1",
                    [output](const std::string& bytes) {
                        output->lock()->append(as_text(json::read<Bytes>(bytes).value()));
                    }),
        app_.listen("ssh-session-log",
                    [states](const std::string& status) {
                        states->lock()->push_back(status);
                        states->notify();
                    }),
        app_.listen("ssh-disconnected-s1",
                    [states](const std::string&) {
                        states->lock()->emplace_back("disconnected");
                        states->notify();
                    }),
    });
    const auto answer = json::parse(connect("h1", "s1", R"(,"sessionLog":"on")")).value();
    const auto logs = json::parse(call("ssh_session_logs", "{}")).value();
    ASSERT_EQ(*answer.find("sessionLog"), logs.array()->front());
    const std::string path(logs.array()->front().find("path")->text()->view());
    EXPECT_TRUE(path.starts_with((folder_ / "session-logs").string())) << path;
    EXPECT_TRUE(path.contains("/my_host_2")) << path;

    ASSERT_TRUE(sessions_.find("s1")->send(as_bytes("seq 20000; exit 7\n")));
    auto heard = states->lock();
    ASSERT_TRUE(states->wait(heard, {}, std::chrono::steady_clock::now() + support::patience,
                             [](const auto& now) { return now.size() == 3; }));
    EXPECT_TRUE(heard->at(0).contains(R"("state":"on")"));
    EXPECT_TRUE(heard->at(1).contains(R"("state":"closed")"));
    EXPECT_EQ(heard->at(2), "disconnected");
    heard.unlock();
    const auto printed = *output->lock();
    EXPECT_TRUE(printed.contains("\r\n20000\r\n"));
    for (int i = 0; i < 3000 && std::filesystem::file_size(path) < printed.size(); ++i)
        tasks::wait_for({}, 10ms);
    EXPECT_TRUE(read_file(path).value() == printed);
}

} // namespace
} // namespace velith::ssh::session_log
