/*
 * Tests the keychain against a running gnome-keyring, with command line tools playing the part of
 * other programs. The fixture unlocks the keyring, removes the vault item and installs a new
 * secret store, so that each of its tests starts without a stored vault. A test then stores or
 * loads through the keychain and compares the result with what the tools see, or the other way
 * round. Error texts are compared too, since they tell which step has refused.
 */
#include "asking_keyring.h"
#include "keychain/keychain.h"
#include "utils/base64.h"

#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>

// Against the keyring of the private desktop, which other programs look into and lock.
namespace velith::keychain {
namespace {

// Runs a shell command and returns its output, dropping the exit status. The added redirection
// belongs to the last command of a pipeline only, so in document() the messages of base64 are
// included but not those of secret-tool.
std::string run(const std::string& command) {
    std::string output;
    FILE* pipe = popen((command + " 2>&1").c_str(), "r");
    for (int c; (c = std::fgetc(pipe)) != EOF;)
        output += static_cast<char>(c);
    pclose(pipe);
    return output;
}

// Replaces the running daemon with one whose login keyring is open. The password must be the same
// each time, and printf adds no newline that would become part of it.
void unlock() {
    run("printf pw | gnome-keyring-daemon --replace --unlock --components=secrets");
}

// Plays a new start of the program by putting a newly made store in place of the one in use.
void restart() {
    use_secret_store(secret_service());
}

class KeyringTest : public testing::Test {
  protected:
    // The order matters: a locked keyring would not let the item go, and the new store should meet
    // the keyring only after the item is gone.
    KeyringTest() {
        unlock();
        run("secret-tool clear account vault");
        restart();
    }

    const std::string name = "service com.velith.vault account vault";

    // The vault is stored as Base64, so this decodes it. Without an item the result is empty.
    std::string document() { return run("secret-tool lookup " + name + " | base64 -d"); }
};

TEST_F(KeyringTest, HoldsOneItemThatOthersCanRead) {
    const auto seed = load_or_generate_device_seed();
    ASSERT_TRUE(seed) << seed.error();
    EXPECT_EQ(document(), R"({"device_seed":")" + base64::encode(*seed) + R"(","version":3})");
    const auto item = run("secret-tool search --all " + name);
    EXPECT_TRUE(item.contains("label = velith SEK: vault\n")) << item;
    std::size_t attributes = 0;
    // Counts the attribute lines by searching on from one character past each hit. Two are
    // expected, the service and the account, so an additional one that the library adds would fail
    // the test.
    for (auto at = item.find("attribute."); at != item.npos; at = item.find("attribute.", at + 1))
        ++attributes;
    EXPECT_EQ(attributes, 2u) << item;

    restart();
    EXPECT_EQ(*load_or_generate_device_seed(), *seed);
}

TEST_F(KeyringTest, ReplacesAndRemovesWhatOthersStored) {
    // Here -w0 keeps base64 from breaking the text into lines.
    run(R"(printf '{"version":3,"local":{"u1":{"token":"t"}}}' | base64 -w0 | secret-tool store --label=x )" +
        name);
    ASSERT_EQ(read_vault()->local.size(), 1u);
    // Leaves nothing in the vault except the given revision. With nullopt the vault is empty,
    // which removes the item instead of storing an empty document, and a second removal then
    // reports that there is none.
    const auto set_revision = [](std::optional<std::int64_t> revision) {
        return change_vault([=](Vault& vault) -> Result<void, std::string> {
            vault.local.clear();
            vault.device_state_revision = revision;
            return {};
        });
    };
    ASSERT_TRUE(set_revision(5));
    EXPECT_EQ(document(), R"({"version":3,"device_state_revision":5})");
    ASSERT_TRUE(set_revision(std::nullopt));
    EXPECT_EQ(document(), "");
    EXPECT_EQ(set_revision(std::nullopt).error(), "Secret not found");
}

TEST_F(KeyringTest, RefusesWhatIsNotItsText) {
    // The space, character 32, stands at offset 2 and gives the error its numbers. The text must
    // still be there afterwards: a failed read may not overwrite it.
    run("printf 'no Base64' | secret-tool store --label=x " + name);
    EXPECT_EQ(load_or_generate_device_seed().error(),
              "Failed to decode base64: Base64 decoding failed: Invalid symbol 32, offset 2.");
    EXPECT_EQ(run("secret-tool lookup " + name), "no Base64");
}

// Taken for an empty keyring, a locked one would get a second seed once the user does unlock it.
TEST_F(KeyringTest, DrawsNoSeedWhileTheUserKeepsItLocked) {
    const auto seed = load_or_generate_device_seed();
    ASSERT_TRUE(seed) << seed.error();
    restart();
    // Locks the collection through the bus, as any other program could. The load must fail instead
    // of drawing a seed, and after unlocking the first seed must come back.
    run("dbus-send --session --print-reply --dest=org.freedesktop.secrets /org/freedesktop/secrets "
        "org.freedesktop.Secret.Service.Lock array:objpath:/org/freedesktop/secrets/collection/login");
    EXPECT_EQ(load_or_generate_device_seed().error(), "Failed to unlock collection: it stays locked");
    unlock();
    EXPECT_EQ(*load_or_generate_device_seed(), *seed);
}

TEST_F(KeyringTest, HasALockedItemOpenedInAnOpenCollection) {
    // Queues for the service name while the real daemon still owns it, so the name passes on as
    // soon as that one is killed.
    support::AskingKeyring keyring(base64::encode(as_bytes(R"({"version":3,"device_state_revision":5})")));
    // The reply ends in the process number, and ${real##* } cuts everything up to the last space:
    // "uint32 812" becomes 812. The loop then waits until the name belongs to a different process.
    run("service() { dbus-send --session --print-reply=literal --dest=org.freedesktop.DBus / "
        "org.freedesktop.DBus.GetConnectionUnixProcessID string:org.freedesktop.secrets; };"
        "real=$(service); kill ${real##* }; while [ \"$(service)\" = \"$real\" ]; do sleep 0.01; done");
    // Succeeds only if the keychain has the item unlocked first, because the service refuses the
    // secret before that.
    const auto vault = read_vault();
    ASSERT_TRUE(vault) << vault.error();
    EXPECT_EQ(vault->device_state_revision, 5);
}

// In a new process, since one that has found the bus keeps it.
TEST(KeyringDeathTest, SaysThatThereIsNone) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto ask_without_bus = [] {
        // The device is no socket, so connecting fails.
        setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/dev/null", 1);
        std::fputs(load_or_generate_device_seed().error().c_str(), stderr);
        std::_Exit(0);
    };
    // The pattern is a regular expression whose last dot stands for one character, so some reason
    // must follow the colon.
    EXPECT_EXIT(ask_without_bus(), testing::ExitedWithCode(0), "Failed to connect to Secret Service: .");
}

TEST_F(KeyringTest, MakesNoCollectionOfItsOwn) {
    // A data directory without keyrings, and no --unlock to create the login one, leave the daemon
    // with no default collection. The keychain must report that and not create one.
    run("XDG_DATA_HOME=$HOME/new gnome-keyring-daemon --replace --components=secrets");
    EXPECT_EQ(load_or_generate_device_seed().error(),
              "Failed to get default collection: the keyring has none");
}

} // namespace
} // namespace velith::keychain
