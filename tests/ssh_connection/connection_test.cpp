#include "peer.h"

namespace velith::ssh {
namespace {

using namespace test;
using namespace std::chrono_literals;
using Kind = SignInAnswer::Kind;

TEST(Connection, SignsInAsTheServerWants) {
    struct Try {
        std::string method;
        std::string answer; // and the methods that the server still takes
    };

    const std::string no_questions = "KbdInteractiveAuthentication no\n";

    const struct {
        std::string config;
        std::vector<Try> tries;
    } rows[] = {
        {no_questions,
         {{"nothing", "denied publickey password"},
          {"wrong password", "denied publickey password"},
          {"password", "signed in"}}},
        {"PasswordAuthentication no\n",
         {{"wrong questions", "denied publickey keyboard-interactive"}, {"questions", "signed in"}}},
        {"PasswordAuthentication no\n",
         {{"other key", "denied publickey keyboard-interactive"}, {"key", "signed in"}}},
        {no_questions + "AuthenticationMethods publickey,password\n",
         {{"key", "partial password"}, {"password", "signed in"}}},
    };

    for (const auto& [config, tries] : rows) {
        const SshServer server(config);
        const SshServer other;
        const auto connection = connect(server);
        EXPECT_EQ(connection->server_key(), server.host_key());
        for (const auto& [method, expected] : tries) {
            SCOPED_TRACE(config + method);
            const SecureString password(method.starts_with("wrong") ? "wrong" : "secret");
            const auto answer =
                method == "nothing"       ? connection->sign_in_with_nothing({})
                : method.ends_with("key") ? connection->sign_in_with_key(
                                                read_key((method == "key" ? server : other).key_file()), {})
                : method.ends_with("questions") ? connection->sign_in_by_questions(password, {})
                                                : connection->sign_in_with_password(password, {});
            ASSERT_TRUE(answer) << answer.error().text;
            std::string text = answer->kind == Kind::signed_in ? "signed in"
                               : answer->kind == Kind::partial ? "partial"
                                                               : "denied";
            for (const auto& offered : answer->methods)
                text += " " + offered;
            EXPECT_EQ(text, expected);
        }
        const auto channel = connection->exec("echo $HOME", {});
        ASSERT_TRUE(channel) << channel.error().text;
        EXPECT_EQ(read_all(**channel), "/home/anna\n");
    }
}

TEST(Connection, SaysGoodbye) {
    const SshServer server;
    const auto connection = sign_in(server);
    connection->close("See you");
    EXPECT_TRUE(server.logs("Received disconnect from 127.0.0.1"));
    EXPECT_TRUE(server.logs("11: See you"));
    EXPECT_FALSE(connection->is_running());
    EXPECT_EQ(connection->loss(), std::nullopt);
    EXPECT_EQ(connection->exec("true", {}).error().kind, ConnectionError::Kind::lost);
}

TEST(Connection, TellsWhyItWasLost) {
    SshServer server;
    const auto connection = sign_in(server);
    auto channel = connection->exec("echo ready; sleep 100", {});
    ASSERT_TRUE(channel) << channel.error().text;
    EXPECT_EQ(text_of(*(*channel)->next()), "out:ready\n");
    EXPECT_TRUE(connection->is_running());
    server.kill();
    EXPECT_EQ(all_events(**channel), (std::vector<std::string>{"lost"}));
    EXPECT_TRUE(connection->wait_for_end({}));
    ASSERT_TRUE(connection->loss());
    EXPECT_EQ(connection->loss()->kind, LossKind::Ended);
}

} // namespace
} // namespace velith::ssh
