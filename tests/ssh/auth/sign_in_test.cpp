/*
 * Signs in to servers started for the tests, with passwords, keys, certificates and a security key
 * made in software, and compares the outcome as text. Most tests go through the helper sign_in,
 * which connects, authenticates against an empty vault and opens a shell, or returns both texts of
 * the error. The helpers told and refused build those texts for the two ways an error can be
 * worded. The last two tests connect by themselves, because one needs a filled vault and the other
 * hands over a signing key directly.
 */
#include "crypto/primitives.h"
#include "ssh/auth/sign_in.h"
#include "ssh/connection/tcp_dialer.h"
#include "ssh_keys/container.h"
#include "ssh_keys/wire.h"
#include "support/odd_ssh_server.h"
#include "support/program_end.h"
#include "support/ssh_server.h"

#include <gtest/gtest.h>
#include <sched.h>

namespace velith::ssh {
namespace {

using namespace support;

// The user is fixed here, so certificates and accounts in the tests have to be made for "anna".
// Each value() expects success, so the server must already be listening.
std::shared_ptr<SshConnection> connect(int port) {
    return SshConnection::connect(dial_tcp("127.0.0.1", port, {}).value(), "anna", {}).value();
}

// How it has signed in, or what the log and the page get.
std::string sign_in(int port, AuthMethodParams method,
                    const std::optional<DecryptionListener>& listener = {}) {
    // With an empty vault and no key_entry_id in the login, the key has to come from the method
    // itself.
    vault::VaultManagerState vault;
    const Login login{.method = std::move(method)};
    const auto connection = connect(port);
    const auto result = authenticate_session(*connection, login, vault, listener, {});
    if (!result)
        return result.error().outermost() + " / " + result.error().with_causes();
    // A shell shows that the session really works after signing in.
    EXPECT_TRUE(connection->open_shell({}, {}));
    // A fault beside a success means that the key didn't help and the password did.
    if (!result->key_fault)
        return "signed in";
    return "signed in by password, key " + std::string(json::word_of(*result->key_fault));
}

// What keeps it from asking the server.
std::string told(const std::string& cause) {
    // The cause is already in the outermost message, so both texts are the same.
    return fmt::format("Authentication failed: {0} / Authentication failed: {0}", cause);
}

// Here the outermost message is general, and only the chain of causes names the reason.
std::string refused(const std::string& cause) {
    return "Authentication failed / Authentication failed: " + cause;
}

SecureString secret_file(const std::string& path) {
    return SecureString(read_file(path).value());
}

// The password of the account on the test servers.
const SecureString right("secret");
const SecureString wrong("wrong");

TEST(SignIn, TakesEveryKindOfKey) {
    const TemporaryFolder folder;
    const auto path = [&](const char* name) { return (folder / name).string(); };
    output_of("cd " + path("") + " && ssh-keygen -q -t ed25519 -N '' -f ca");
    const SshServer server("KbdInteractiveAuthentication no\nTrustedUserCAKeys " + path("ca.pub"));
    // Each kind is the end of an ssh-keygen command, so the number of bits travels with the type.
    for (const std::string kind : {"ed25519", "rsa -b 2048", "ecdsa -b 256", "ecdsa -b 384", "ecdsa -b 521"})
        for (const std::string phrase : {"", "phrase"}) {
            SCOPED_TRACE(kind + " " + phrase);
            // The old files have to go first, since ssh-keygen asks before it overwrites a key.
            // The pattern key* also takes the old certificate, but leaves the CA alone. The
            // certificate names anna, because the server compares that name with the user.
            output_of("cd " + path("") + " && rm -f key* && ssh-keygen -q -N '" + phrase + "' -f key -t " +
                      kind + " && ssh-keygen -q -s ca -I anna -n anna key.pub");
            KeyLogin login{secret_file(path("key"))};
            if (!phrase.empty())
                login.passphrase = SecureString(phrase);
            // The server knows neither this key nor a certificate for it yet. That holds in later
            // rounds too, as the key copied at the end of a round is the old one.
            EXPECT_EQ(sign_in(server.port(), login), refused("Public key authentication failed"));
            login.certificate = secret_file(path("key-cert.pub"));
            EXPECT_EQ(sign_in(server.port(), login), "signed in");
            // Without the certificate, only the key that has just been put on the server's list
            // can open the way.
            login.certificate.reset();
            output_of("cp " + path("key.pub") + " " + server.key_file() + ".pub");
            EXPECT_EQ(sign_in(server.port(), login), "signed in");
        }
}

TEST(SignIn, TellsThatACertificateHasExpired) {
    const TemporaryFolder folder;
    const auto path = [&](const char* name) { return (folder / name).string(); };
    // The certificate was valid for a single day in 2020. The key itself isn't on the server's
    // list, and passwords and questions are off, so nothing else can let the login in.
    output_of("cd " + path("") +
              " && ssh-keygen -q -t ed25519 -N '' -f ca && ssh-keygen -q -t ed25519 -N '' "
              "-f key && ssh-keygen -q -s ca -I anna -n anna -V 20200101:20200102 key.pub");
    const SshServer server("PasswordAuthentication no\nKbdInteractiveAuthentication no\nTrustedUserCAKeys " +
                           path("ca.pub"));
    const KeyLogin login{secret_file(path("key")), {}, secret_file(path("key-cert.pub"))};
    EXPECT_EQ(sign_in(server.port(), login),
              told("This host wants an SSH key whose certificate hasn't expired. Add the key's file again, "
                   "with the new certificate beside it."));
}

// Other tests run beside this one, and so do installations. The thread has a copy of /etc to change.
TEST(SignIn, GoesOnWhileThisComputerGetsAnAccount) {
    std::thread([] {
        // unshare gives the new mount namespace to the calling thread alone, and the processes it
        // starts inherit it. That is why the work has its own thread. It needs the right to mount.
        ASSERT_EQ(::unshare(CLONE_NEWNS), 0);
        // Private mounts come first, or the ones after them could spread to the rest of the
        // system. The copy of /etc is then laid over the real one.
        output_of("mount --make-rprivate / && mount -t tmpfs none /mnt && cp -a /etc /mnt/etc &&"
                  "mount --bind /mnt/etc /etc");
        const SshServer server;
        // Renaming puts a new file in place of the one that was there when the server started,
        // which is the moment this test is about.
        output_of("cp /etc/passwd /etc/passwd+ && mv /etc/passwd+ /etc/passwd");
        EXPECT_EQ(sign_in(server.port(), KeyLogin{secret_file(server.key_file())}), "signed in");
    }).join();
}

TEST(SignIn, GivesTheServerWhatItWants) {
    // Turning questions off leaves the password method as the only use for a password.
    const std::string no_questions = "KbdInteractiveAuthentication no\n";
    const std::string both = no_questions + "AuthenticationMethods publickey,password\n";
    const std::string keys_only = no_questions + "PasswordAuthentication no\n";
    const auto key_first =
        told("This host wants an SSH key, not just a password. Edit the host to choose one.");
    const auto other_key = told("This host wants another SSH key or another user, and takes no password "
                                "instead. Edit the host to change them.");
    const std::string none_of = "The server takes none of this login's methods ";

    // No password is a null pointer, and has_key adds the key that the server knows. A good key
    // beside a wrong password signs in, so the key is tried first. With MaxAuthTries 1 and a key
    // that the server refuses, that one try is used up and the right password comes too late.
    // "PasswordAuthentication no" by itself still lets the right password in, as an answer to the
    // server's question.
    const struct {
        std::string config;
        const SecureString* password;
        bool has_key;
        std::string answer;
    } rows[] = {
        {no_questions, &right, false, "signed in"},
        {no_questions, &wrong, false, refused("Password authentication failed")},
        {no_questions, &wrong, true, "signed in"},
        {"AuthorizedKeysFile none\n", &right, true, "signed in by password, key refused"},
        {no_questions, nullptr, false, refused(none_of + "(publickey, password)")},
        {no_questions + "PubkeyAuthentication no\n", &right, true, "signed in by password, key refused"},
        {no_questions + "PubkeyAuthentication no\n", nullptr, true, refused(none_of + "(password)")},
        {"PasswordAuthentication no\n", &right, false, "signed in"},
        {"PasswordAuthentication no\n", &wrong, false, refused("Password authentication failed")},
        {keys_only, &right, false, key_first},
        {keys_only + "AuthorizedKeysFile none\n", &right, true, other_key},
        {both, &right, true, "signed in"},
        {both, &wrong, true, told("The host accepted the key, but not the password.")},
        {both, nullptr, true, told("The host accepted the key, and asks for a password as well.")},
        {both, &right, false, key_first},
        {no_questions + "AuthenticationMethods password,publickey\n", &right, true, "signed in"},
        {"AuthorizedKeysFile none\nMaxAuthTries 2\n", &wrong, true,
         refused("Too many authentication failures")},
        {"AuthorizedKeysFile none\nMaxAuthTries 1\n", &right, true,
         told("Received SSH_MSG_DISCONNECT: 2:Too many authentication failures")},
    };

    for (const auto& [config, password, has_key, answer] : rows) {
        SCOPED_TRACE(config + (has_key ? "key " : "") + (password ? password->reveal() : ""));
        const SshServer server(config);
        // An identity can hold a password, a key, both or neither, which covers every row.
        IdentityLogin login;
        if (password)
            login.password = *password;
        if (has_key)
            login.private_key = secret_file(server.key_file());
        EXPECT_EQ(sign_in(server.port(), login), answer);
    }
}

TEST(SignIn, WorksWithOtherServers) {
    SshServer server("", SshServer::dropbear);
    for (const char* kind : {"ed25519", "rsa -b 2048", "ecdsa"}) {
        // The old key is removed so that ssh-keygen doesn't stop to ask.
        output_of(fmt::format("rm {0} && ssh-keygen -q -N '' -f {0} -t {1}", server.key_file(), kind));
        server.kill();
        server.restart(); // it takes its copy of the key as it starts
        EXPECT_EQ(sign_in(server.port(), KeyLogin{secret_file(server.key_file())}), "signed in")
            << server.log();
    }
    // The password doesn't depend on the key, so it is tried once, after all kinds.
    EXPECT_EQ(sign_in(server.port(), PasswordLogin{right}), "signed in") << server.log();
    EXPECT_EQ(sign_in(server.port(), PasswordLogin{wrong}), refused("Password authentication failed"));
    // Both servers ask for a password and then for a code. The first still lets the password in,
    // but the second takes nothing except answers, so the sign-in gets stuck at the code. The
    // error quotes that prompt without its last space.
    const OddSshServer questions("questions = [[('Password: ', False)], [('Code: ', False)]]\n");
    EXPECT_EQ(sign_in(questions.port(), PasswordLogin{right}), "signed in");
    const OddSshServer only_questions(
        "questions = [[('Password: ', False)], [('Code: ', False)]]\nmethods = 'keyboard-interactive'\n");
    EXPECT_EQ(sign_in(only_questions.port(), PasswordLogin{right}),
              told("This host wants more than a password, and velith can't answer its \"Code:\"."));
}

TEST(SignIn, TellsWhatTheHostSaysBesideItsQuestion) {
    // The lines before the last one of the prompt are the host's message. They are joined with
    // spaces in the error, and the "Password:" line is left out. The doubled backslashes keep the
    // breaks escaped until the server reads its settings.
    const OddSshServer locked(
        "questions = [[('The account is locked.\\n(10 minutes left)\\nPassword: ', False)]]\n"
        "methods = 'keyboard-interactive'\n");
    EXPECT_EQ(
        sign_in(locked.port(), PasswordLogin{wrong}),
        told("Password authentication failed. The host said: \"The account is locked. (10 minutes left)\""));
}

TEST(SignIn, TellsWhyTheHostHangsUp) {
    const TemporaryFolder folder;
    const auto notice = (folder / "notice").string();
    output_of("echo 'Authorized users only' >" + notice);
    // The banner is there to be ignored: the error must quote the reason for hanging up, and not
    // this notice.
    const SshServer server("Banner " + notice);
    // Keeps the first three fields of anna's line and sets the eighth, the day on which the
    // account expires, to 1, counted from 1 January 1970. The pattern fits only while the fields
    // after the third are empty.
    server.as_root("sed -Ei 's/^(anna:[^:]*:[0-9]*):*$/\\1:::::1:/' /etc/shadow");
    const auto expired = told("The host hung up: \"Your account has expired; please contact your system "
                              "administrator.\"");
    EXPECT_EQ(sign_in(server.port(), PasswordLogin{right}), expired);
    EXPECT_EQ(sign_in(server.port(), KeyLogin{secret_file(server.key_file())}), expired);
}

TEST(SignIn, TellsWhatIsWrongWithAKey) {
    const SshServer server;
    EXPECT_EQ(sign_in(server.port(), SecurityKeyLogin()), told("A security key needs somebody to touch it."));
    // Encrypts the key in place. The public half stays the same, so from here on only the
    // passphrase stands in the way, and the file has to be read after this.
    output_of("ssh-keygen -q -p -P '' -N phrase -f " + server.key_file());
    const auto key = secret_file(server.key_file());
    // A key alone ends the sign-in when it can't be read. The identity below has a password to go
    // on with, and reports the key's fault beside its success.
    EXPECT_EQ(sign_in(server.port(), KeyLogin{key}),
              told("The private key is encrypted, and its passphrase is missing"));
    EXPECT_EQ(sign_in(server.port(), IdentityLogin{.password = right, .private_key = key}),
              "signed in by password, key unreadable");

    auto app = shell::App::without_windows();
    std::vector<std::string> events;
    std::vector<shell::Subscription> subscriptions;
    // The callback copies event, because the loop variable is gone by the time an event arrives,
    // but refers to events, which lives as long as the test.
    for (const char* event : {"ssh-key-decrypt-start", "ssh-key-decrypt-complete"})
        subscriptions.push_back(
            app.listen(event, [&, event](const std::string& payload) { events.push_back(event + payload); }));
    const auto answer = sign_in(server.port(), KeyLogin{key, wrong}, DecryptionListener{app, "s1"});
    // Only the beginning is compared, which leaves the wording of the cause open.
    EXPECT_TRUE(answer.starts_with("Authentication failed: Failed to decrypt")) << answer;
    // Both events come although the passphrase is wrong, so a page that shows progress after the
    // first is also told of the end.
    EXPECT_EQ(events, (std::vector<std::string>{R"(ssh-key-decrypt-start{"sessionId":"s1"})",
                                                R"(ssh-key-decrypt-complete{"sessionId":"s1"})"}));
}

TEST(SignIn, TakesTheKeyThatTheVaultHasParsed) {
    const SshServer server;
    const auto text = secret_file(server.key_file());
    vault::VaultManagerState vault;
    // This text can't be parsed and the entry loaded below is empty, so only the parsed key stored
    // under the same id can succeed.
    const Login login{.method = KeyLogin{SecureString("unreadable")}, .key_entry_id = "key"};
    ASSERT_TRUE(vault.lock()->load_entry_for_owner(0, {}, "key", vault::SshKey()));
    ASSERT_TRUE(vault.lock()->store_parsed_key_for_owner(
        0, "key", keys::open_container(keys::decode_container(text.view()).value(), {}).value()));
    const auto connection = connect(server.port());
    const auto result = authenticate_session(*connection, login, vault, {}, {});
    ASSERT_TRUE(result) << result.error().text;
    // Nothing had to be parsed, so there is no new key to hand back for the vault.
    EXPECT_FALSE(result->parsed_key);
}

// As a security key answers: over the digests of application and data, with flags and a counter.
TEST(SignIn, TakesASecurityKey) {
    // The more detailed log names the type of the key, which the last check looks for.
    const SshServer server("LogLevel VERBOSE");
    const auto key =
        keys::open_container(*keys::decode_container(secret_file(server.key_file()).view()), {}).value();
    // The plain blob is the type followed by the key. The first read skips the type, so that the
    // key can be wrapped under the other type, with the application "ssh:" after it.
    wire::Reader plain(key.public_blob());
    plain.string();
    SigningKey security_key;
    wire::put_string(security_key.public_blob, "sk-ssh-ed25519@openssh.com");
    wire::put_string(security_key.public_blob, plain.string());
    wire::put_string(security_key.public_blob, "ssh:");
    security_key.sign = [&](ByteView data, std::uint32_t,
                            const std::stop_token&) -> Result<Bytes, std::string> {
        // One byte of flags, where 1 says that somebody touched the key, and a counter of four
        // bytes with the value 7. The same five bytes go into the signed message and the answer,
        // or the server couldn't rebuild what was signed.
        const Bytes touched{1, 0, 0, 0, 7};
        // The message is 32 + 5 + 32 = 69 bytes long: a digest, the flags with the counter, and
        // another digest.
        Bytes message;
        wire::put(message, crypto::sha256(as_bytes("ssh:")));
        wire::put(message, touched);
        wire::put(message, crypto::sha256(data));
        const auto made = TRY(key.sign("ssh-ed25519", message));
        // The plain signature comes with its own type in front. That is skipped, as the answer
        // puts the security key's type before the bare signature.
        wire::Reader signature(made);
        signature.string();
        Bytes answer;
        wire::put_string(answer, "sk-ssh-ed25519@openssh.com");
        wire::put_string(answer, signature.string());
        wire::put(answer, touched);
        return answer;
    };
    // Replaces the plain key on the server's list, so the same key without its wrapping would no
    // longer be accepted.
    output_of("echo '" + keys::PublicKey::from_blob(security_key.public_blob).value().line() + "' >" +
              server.key_file() + ".pub");
    const auto connection = connect(server.port());
    const std::shared_ptr<const SigningKey> keys[] = {std::make_shared<SigningKey>(security_key)};
    // The qualified name picks the function under test, not the helper of the same name above.
    const auto result = ssh::sign_in(*connection, keys, nullptr, {});
    EXPECT_TRUE(result) << result.error().text;
    EXPECT_TRUE(server.logs("ED25519-SK"));
}

} // namespace
} // namespace velith::ssh
