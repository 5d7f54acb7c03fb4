/*
 * Runs SshConnection against real servers, a scripted one and bare sockets, from the first bytes
 * through sign-in to the end of the connection. Most tests connect, sign in, perhaps open a
 * channel, and then compare the answer, the error or the loss with an expected text or kind.
 * Answers are flattened by text_of so that a table row can hold them as a string. The tests on
 * endings break the line in different ways and check that open channels and later calls learn of
 * it.
 */
#include "peer.h"
#include "support/odd_ssh_server.h"

namespace velith::ssh {
namespace {

using namespace test;
using namespace std::chrono_literals;

using Kind = ConnectionError::Kind;

// Puts the outcome first and then each method the server still takes, such as "denied publickey
// password". A failure of the connection itself reads "failed: " and its text, so it can't be
// mistaken for a refusal.
std::string text_of(const SshConnection::Answer<SignInAnswer>& answer) {
    if (!answer)
        return "failed: " + answer.error().text;
    using Kind = SignInAnswer::Kind;
    std::string text = answer->kind == Kind::signed_in          ? "signed in"
                       : answer->kind == Kind::partial          ? "partial"
                       : answer->kind == Kind::password_expired ? "expired"
                       : answer->kind == Kind::asks_more        ? "asks " + answer->said
                                                                : "denied";
    for (const auto& method : answer->methods)
        text += " " + method;
    return text;
}

TEST(Connection, SignsInAsTheServerWants) {
    struct Try {
        std::string method;
        std::string answer; // and the methods that the server still takes
    };

    // Without this line the server would also offer keyboard-interactive, and the expected lists
    // of methods would be longer.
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
         {{"other key", "denied publickey keyboard-interactive"},
          {"wrong questions", "denied publickey keyboard-interactive"},
          {"questions", "signed in"}}},
        {no_questions + "AuthenticationMethods publickey,password\n",
         {{"key", "partial password"}, {"password", "signed in"}}},
        {no_questions, {{"no name", "denied publickey password"}}},
        {no_questions + "MaxAuthTries 1\n",
         {{"wrong password", "failed: Received SSH_MSG_DISCONNECT: 2:Too many authentication failures"}}},
    };

    // Its key file gives a well-formed key that the server under test doesn't know, for the "other
    // key" row.
    const SshServer other;

    for (const auto& [config, tries] : rows) {
        const SshServer server(config);
        // The user name is fixed when the connection opens, before any sign-in, so the row's first
        // try has to decide it here.
        const auto connection = connect(server.port(), tries[0].method == "no name" ? "" : "anna");
        EXPECT_EQ(connection->server_key(), server.host_key());
        std::string last;
        for (const auto& [method, expected] : tries) {
            SCOPED_TRACE(config + method);
            // Covers "wrong password" and "wrong questions" alike; the remaining tries carry the
            // right one, even where it isn't used.
            const SecureString password(method.starts_with("wrong") ? "wrong" : "secret");
            const auto& key_owner = method == "key" ? server : other;
            // Picks the call by the end of the word, so "key" and "other key" share a branch, as
            // do both kinds of questions. What is left, "no name" included, sends a password.
            last = text_of(method == "nothing" ? connection->sign_in_with_nothing({})
                           : method.ends_with("key")
                               ? connection->sign_in_with_key(read_key(key_owner.key_file()), {})
                           : method.ends_with("questions") ? connection->sign_in_by_questions(password, {})
                                                           : connection->sign_in_with_password(password, {}));
            EXPECT_EQ(last, expected);
        }
        // Only a row that ends signed in can run a command. The home directory shows that the
        // session belongs to the user named at the start.
        if (last == "signed in")
            EXPECT_EQ(read_all(**connection->exec("echo $HOME", {})), "/home/anna\n");
    }
}

// As while a company's directory server is away.
TEST(Connection, NeedsNoNameForThePersonWhoRunsVelith) {
    // Declared before the change of user id, so it starts before that change and is destroyed only
    // after the id is back.
    const SshServer server;

    struct Unknown {
        // Changes only the real user id; the -1 leaves the effective one alone, which is what lets
        // the destructor set the real one back to 0.
        Unknown() { EXPECT_EQ(::setreuid(54'321, -1), 0); }

        ~Unknown() { EXPECT_EQ(::setreuid(0, -1), 0); }
    } unknown;

    EXPECT_EQ(connect(server.port())->server_key(), server.host_key());
}

TEST(Connection, AnswersOneHiddenQuestionWithThePassword) {
    const std::string denied = "denied password keyboard-interactive";

    // Each inner list is one round of questions, and each pair is a prompt and whether the typed
    // answer may be shown. The password answers a single hidden question, and rounds without
    // questions don't count. The same prompt a second time means a refusal, while a visible
    // question, two at once or a different second one go back to the caller as "asks".
    const struct {
        std::string questions;
        std::string answer;
    } rows[] = {
        {"[[('Password: ', False)]]", "signed in"},
        {"[[], [('Password: ', False)], []]", "signed in"},
        {"[[('Get a new password at example.org.\\nPassword: ', False)]]", "signed in"},
        {"[[('Password: ', False)], [('Password: ', False)]]", denied},
        {"[[('Name: ', True)]]", "asks Name:"},
        {"[[('Password: ', False), ('Code: ', False)]]", "asks Password: Code:"},
        {"[[('Password: ', False)], [('Co\\x1bde: ', False)]]", "asks Code:"},
        {"[[('Password: ', False)], [('You are required to change your password immediately.\\n"
         "Current password: ', False)]]",
         "expired"},
    };

    for (const auto& [questions, answer] : rows) {
        SCOPED_TRACE(questions);
        const OddSshServer server("questions = " + questions);
        const auto connection = connect(server.port());
        EXPECT_TRUE(connection->server_key().starts_with("ecdsa-sha2-nistp256 AAAA"));
        // A try with nothing comes first and must leave the connection fit for the questions that
        // follow.
        EXPECT_EQ(text_of(connection->sign_in_with_nothing({})), denied);
        EXPECT_EQ(text_of(connection->sign_in_by_questions(SecureString("secret"), {})), answer);
        // A refusal by questions must not use up the connection: the password method still works
        // on it afterwards.
        if (answer == denied)
            EXPECT_EQ(text_of(connection->sign_in_with_password(SecureString("secret"), {})), "signed in");
    }
}

TEST(Connection, TellsAWishForANewPasswordFromARefusal) {
    const OddSshServer server("expired = 'Your password has expired.'");
    EXPECT_EQ(text_of(connect(server.port())->sign_in_with_password(SecureString("secret"), {})), "expired");

    const SshServer asking("PasswordAuthentication no\n");
    // Sets the third field of anna's shadow entry, the day of the last password change, to 0,
    // which makes the system demand a new password at the next login. For example, "anna:x:19000:"
    // becomes "anna:x:0:".
    asking.as_root("sed -Ei 's/^(anna:[^:]*):[0-9]*/\\1:0/' /etc/shadow");
    // With pam_deny nobody may set a new one, so the server says it without a question.
    for (const char* who_sets_it : {"pam_deny", "pam_unix"}) {
        // The first pass replaces pam_deny with itself and so changes nothing; the second puts
        // pam_unix in its place. In the reverse order both passes would run with pam_unix, as no
        // pam_deny would be left to find.
        asking.as_root(fmt::format("sed -i s/pam_deny/{}/ /etc/pam.d/sshd", who_sets_it));
        EXPECT_EQ(text_of(connect(asking.port())->sign_in_by_questions(SecureString("secret"), {})),
                  "expired");
    }
}

TEST(Connection, SignsInWithEveryKindOfKey) {
    // The text lands behind "-t" on the command line of ssh-keygen, so it can bring the key's size
    // along.
    for (const std::string kind : {"ed25519", "rsa -b 2048", "ecdsa -b 256", "ecdsa -b 521"}) {
        SCOPED_TRACE(kind);
        const SshServer server;
        // The public key is written into the existing file with cat, which keeps that file's owner
        // and mode, while the private key is replaced as a whole. The empty passphrase is needed
        // because read_key opens keys without one.
        support::output_of("cd $(dirname " + server.key_file() +
                           ") && rm user_key && ssh-keygen -q -N '' -f new -t " + kind +
                           " && cat new.pub >user_key.pub && mv new user_key");
        EXPECT_TRUE(sign_in(server)->is_running());
    }
}

// The text goes to the user: it says that no finger touched the security key, say.
TEST(Connection, PassesOnWhyAKeyDidNotSign) {
    const SshServer server;
    const auto connection = connect(server.port());
    auto key = *read_key(server.key_file());
    // Swaps in a signer that fails and keeps the real one for the second try. That try uses the
    // same connection, so a failed signature must not end it.
    const auto sign = std::exchange(key.sign, [](auto...) { return Fail(std::string("Nobody touched it")); });
    EXPECT_EQ(text_of(connection->sign_in_with_key(std::make_shared<SigningKey>(key), {})),
              "failed: Nobody touched it");
    key.sign = sign;
    EXPECT_EQ(text_of(connection->sign_in_with_key(std::make_shared<SigningKey>(key), {})), "signed in");
}

// It may wait for a person's finger, for minutes.
TEST(Connection, EndsASignatureThatWaits) {
    const SshServer server;
    // The first round stops the token given to the sign-in, the second closes the connection from
    // another thread.
    for (const bool closes : {false, true}) {
        tasks::Event is_asked;
        auto key = *read_key(server.key_file());
        // Tells the test that it was reached and then waits on its own stop token. Without a stop
        // it would hold for an hour, so a quick end proves that both ways out reach the signer.
        key.sign = [&](ByteView, std::uint32_t, const std::stop_token& stop) -> Result<Bytes, std::string> {
            is_asked.set();
            tasks::wait_for(stop, 1h);
            return Fail(std::string("stopped"));
        };
        const auto connection = connect(server.port());
        std::stop_source source;
        tasks::Task user([&](const std::stop_token&) {
            // Acts only once the signer runs; any earlier and the sign-in could end before a
            // signature was asked for.
            is_asked.wait();
            if (closes)
                connection->close();
            else
                source.request_stop();
        });
        const auto answer =
            connection->sign_in_with_key(std::make_shared<SigningKey>(key), source.get_token());
        ASSERT_FALSE(answer);
        // Only the stopped token counts as cancelled; after close() the error must have another
        // kind.
        EXPECT_EQ(answer.error().kind == Kind::cancelled, !closes) << answer.error().text;
        // The connection is over in both rounds, also when only the sign-in was cancelled.
        EXPECT_TRUE(connection->wait_for_end({}));
    }
}

TEST(Connection, FailsWhereNoSshServerIs) {
    const auto listener = listen_on_loopback();
    // Dials the listener, hands the accepted end to the given function and returns the error of
    // the connect that follows. A function that doesn't keep its Descriptor drops it on return, so
    // connect then finds what was sent followed by the end of the stream.
    const auto try_with = [&](const std::function<void(Descriptor peer)>& peer, const std::stop_token& stop,
                              Deadline deadline = {}) {
        auto socket = dial_tcp("127.0.0.1", port_of(listener.get()), {}).value();
        peer(Descriptor(accept(listener.get(), nullptr, nullptr)));
        return SshConnection::connect(std::move(socket), "anna", stop, deadline).error();
    };
    const auto error = try_with([](Descriptor) {}, {});
    EXPECT_EQ(error.text, "The server closed the connection before it identified itself");
    EXPECT_FALSE(error.was_identified);
    const std::pair<std::string, std::string> instead[] = {
        {"Not allowed at this time\r\n", "The host hung up: \"Not allowed at this time\""},
        {"HTTP/1.1 400 Bad Request\r\nServer: x\r\n",
         "The host hung up: \"HTTP/1.1 400 Bad Request Server: x\""},
        {"\x15\x03\x01 F", error.text}, // a protocol without words
    };
    // Readable words are quoted in the error with their line breaks turned into spaces. Bytes that
    // aren't words give the same text as a host that said nothing.
    for (const auto& [said, text] : instead)
        EXPECT_EQ(try_with([&](Descriptor peer) { send(peer.get(), said.data(), said.size(), 0); }, {}).text,
                  text);
    // The first line is a valid identification, so the failure comes later and was_identified must
    // hold.
    const auto say_nonsense = [](Descriptor peer) { send(peer.get(), "SSH-2.0-x\r\nwhat?", 16, 0); };
    EXPECT_TRUE(try_with(say_nonsense, {}).was_identified);

    // Keeps the peer's end open after the function returns. Otherwise connect would see a hang-up
    // instead of running into its deadline or its stop.
    Descriptor silent;
    const auto say_nothing = [&](Descriptor peer) { silent = std::move(peer); };
    EXPECT_EQ(try_with(say_nothing, {}, std::chrono::steady_clock::now() + 20ms).kind, Kind::timed_out);
    receive_all(silent.get()); // ends: nothing is left open
    std::stop_source source;
    // Stopped before the connect begins, which must still come back as cancelled.
    source.request_stop();
    EXPECT_EQ(try_with(say_nothing, source.get_token()).kind, Kind::cancelled);
    receive_all(silent.get());
}

TEST(Connection, SaysGoodbye) {
    const SshServer server;
    const auto connection = sign_in(server);
    connection->close("See you");
    // The server logs the number of the disconnect reason, 11 for an end by the application, and
    // then the text given to close().
    EXPECT_TRUE(server.logs("11: See you"));
    EXPECT_FALSE(connection->is_running());
    // An end from this side is no loss, yet a later exec still fails with the kind lost.
    EXPECT_EQ(connection->loss(), std::nullopt);
    EXPECT_EQ(connection->exec("true", {}).error().kind, Kind::lost);
}

TEST(Connection, TellsWhyItWasLost) {
    SshServer server;
    const auto connection = sign_in(server);
    auto channel = connection->exec("echo ready; sleep 100", {});
    ASSERT_TRUE(channel) << channel.error().text;
    // Waits until the command really runs, so that the kill hits an open channel.
    EXPECT_EQ(describe(*(*channel)->next()), "out:ready\n");
    EXPECT_TRUE(connection->is_running());
    server.kill();
    // The loss is the channel's last and only event here: no exit status and no close come before
    // it.
    EXPECT_EQ(all_events(**channel), (std::vector<std::string>{"lost"}));
    EXPECT_TRUE(connection->wait_for_end({}));
    // The system resets the line when the server left something unread.
    ASSERT_TRUE(connection->loss());
    EXPECT_TRUE(connection->loss()->kind == LossKind::Ended || connection->loss()->kind == LossKind::Reset);

    const OddSshServer polite("goodbye = 'Closed for today'");
    const auto other = connect(polite.port());
    EXPECT_EQ(text_of(other->sign_in_with_password(SecureString("secret"), {})), "signed in");
    // Signing in works, but the server says goodbye before a channel opens, so exec fails. The
    // loss then carries the server's own words.
    EXPECT_FALSE(other->exec("true", {}));
    EXPECT_TRUE(other->wait_for_end({}));
    EXPECT_EQ(other->loss(), (ConnectionLoss{LossKind::ClosedByHost, "Closed for today"}));
}

TEST(Connection, EndsWhenTheServerBreaksTheProtocol) {
    // Python for the scripted server: it waits for one byte on the channel and then sends a
    // message that belongs to a key exchange nobody began.
    const OddSshServer server(R"(
def ending(channel):
    channel.recv(1)
    tell(channel.get_transport(), b'\x1f', [], 'half an exchange of keys')
)");
    const auto connection = connect(server.port());
    EXPECT_EQ(text_of(connection->sign_in_with_password(SecureString("secret"), {})), "signed in");
    const auto channel = connection->exec("true", {}).value();
    // This is the byte that the script waits for, so the protocol breaks only after exec has
    // succeeded.
    EXPECT_TRUE(channel->write_all(as_bytes("!")));
    EXPECT_TRUE(comes_true([&] { return !connection->is_running(); }));
    // Equal to a default loss, with no words from the server in it.
    EXPECT_EQ(connection->loss(), ConnectionLoss());
}

TEST(Connection, NoticesADeadLine) {
    // At this level the server logs each keepalive request, which is what asked() counts.
    const SshServer server("LogLevel DEBUG1");
    Wire wire(server.port());
    const auto connection = sign_in(server, SshConnection::connect(wire.end(), "anna", {}).value());
    auto channel = connection->exec("sleep 100", {}).value();
    connection->keep_alive(500ms); // a busy server answers late
    const auto asked = [&] {
        const auto log = server.log();
        int times = 0;
        // Stepping on by one after a match keeps find from returning the same place again.
        for (std::size_t at = 0; (at = log.find("keepalive@openssh.com", at)) != log.npos; ++at)
            ++times;
        return times;
    };
    // Ends after five logged requests or when the connection is lost; the check below tells the
    // two apart.
    while (asked() < 5 && connection->is_running())
        std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(connection->is_running());
    // The wire falls silent but closes nothing, so only missing answers can reveal the loss. The
    // short interval comes after the cut, because on a live line a late answer could already count
    // as a loss.
    wire.is_cut = true;
    connection->keep_alive(20ms);
    EXPECT_EQ(all_events(*channel), (std::vector<std::string>{"lost"}));
    EXPECT_EQ(connection->loss(), (ConnectionLoss{LossKind::TimedOut, {}}));
}

} // namespace
} // namespace velith::ssh
