/*
 * Checks how the login for a host and for each jump host before it is chosen, and in which words
 * it is refused. The fixture fills the vault with one plain key, one security key and an identity
 * for each. Hosts that refer to them, or lack what they need, then go through the open command or
 * straight into build_auth_method and prepare_route_auth. The direct calls need no server, so the
 * addresses here don't matter.
 */
#include "file_sessions.h"
#include "sftp/manager/route_auth.h"

namespace velith::sftp::test {
namespace {

using hosts::DecryptedSshHost;
using enum hosts::SshHostAuthType;

class FileLogins : public FileSessions {
  protected:
    // The text of the plain key is no real key. That does no harm, because the logins built from
    // it in these tests are not used to sign in.
    FileLogins() {
        load_entry("key", vault::SshKey{.private_key = SecureString("key")});
        load_entry("sk", vault::SshKey{.key_type = "sk-ed25519", .key_handle = "handle"});
        load_entry("id", vault::Identity{.username = "ida", .ssh_key_id = "key"});
        load_entry("id-sk", vault::Identity{.username = "ida", .ssh_key_id = "sk"});
    }
};

TEST_F(FileLogins, AreRefusedWithWhatToDoInstead) {
    const std::string invalid = "Invalid input: ";
    const std::string security_key = invalid + "FIDO2 key type 'sk-ed25519' is not supported for SFTP";
    // The last case is refused although its identity and key exist, because the host belongs to a
    // team and they don't.
    const std::pair<DecryptedSshHost, std::string> cases[] = {
        {{.authType = none},
         invalid + "This host has no default credentials. Please set an override identity to connect."},
        {{.authType = fido2_key},
         invalid +
             "FIDO2 hardware key authentication is not supported for SFTP. SFTP requires non-interactive "
             "authentication. Please use a regular SSH key or password."},
        {{.authType = password}, invalid + "Password required"},
        {{.authType = public_key}, invalid + "PublicKey authentication requires ssh_key_id"},
        {{.authType = identity}, invalid + "Identity authentication requires identity_id"},
        {{.authType = public_key, .sshKeyId = "id"}, invalid + "Entry id is not an SSH Key"},
        {{.authType = identity, .identityId = "key"}, invalid + "Entry key is not an Identity"},
        {{.authType = public_key, .sshKeyId = "sk"}, security_key},
        {{.authType = identity, .identityId = "id-sk"}, security_key},
        {{.authType = public_key, .sshKeyId = "gone"}, "Not found: SSH Key not loaded: gone. Load it first."},
        {{.authType = identity, .identityId = "id", .teamId = "t1"},
         "SSH error: Authentication failed: This team host uses a key or identity that is not in this team. "
         "Edit "
         "the host to copy it into the team, or use Connect as with your own identity."},
    };
    for (const auto& [host, text] : cases) {
        load_host("h", host);
        EXPECT_EQ(open("h"), not_opened + text);
        // Another identity mends them all, from whatever vault.
        const auto login = build_auth_method(host, *vault_.lock(), "id");
        // The override wins over everything that was wrong with the host itself: its type, its
        // missing entries and its team.
        ASSERT_TRUE(login);
        EXPECT_EQ(login->params.username, "ida");
        EXPECT_EQ(login->key_entry_id, "key");
    }
}

TEST_F(FileLogins, AreLookedUpForEachHop) {
    const auto target = host_at(22);
    // The middle hop has no credentials of its own and belongs to a team, so each refusal below
    // can be traced to it.
    const ssh::jump::Route route = {
        {"a", host_at(1)}, {"b", {.name = "Gate", .authType = none, .teamId = "t1"}}, {"c", host_at(3)}};
    SftpOpenSessionInput input;
    // Reads input anew at each call, so the changes below add up from step to step.
    const auto prepare = [&] { return prepare_route_auth(target, route, *vault_.lock(), input); };
    EXPECT_EQ(prepare().error().display(),
              "SSH error: Connection failed: Jump host 2/3 \"Gate\": Invalid input: This host has no default "
              "credentials. Please set an override identity to connect.");

    // Overrides are found by the id of the hop, so "a" and "c" keep their own logins.
    input.jumpOverrideIdentityIds.value = {{"b", "id"}};
    const auto [login, hops] = prepare().value();
    EXPECT_EQ(login.params.username, "anna");
    ASSERT_EQ(hops.size(), 3);
    EXPECT_EQ(hops[1].login.params.username, "ida");
    // Positions count from 1, as in the "2/3" of the message above, while the list counts from 0.
    EXPECT_EQ(hops[1].context.hop->index, 2);

    // A digest that doesn't match the hop's present login stops the attempt. Hops without an
    // entry, here "a" and "c", are not compared.
    input.loginDigests.value = {{"b", "digest of another address"}};
    EXPECT_EQ(prepare().error().display(),
              "SSH error: Connection failed: The address or login of \"Gate\" was "
              "changed meanwhile. Try again.");
    input.loginDigests.value = {{"b", route[1].second.login_digest()}};
    EXPECT_TRUE(prepare());

    // This refusal holds even though the hop now has a valid override and a matching digest.
    input.hardwareKeyTeamIds.value = {"t1"};
    const auto refusal =
        "SSH error: Authentication failed: \"Gate\" belongs to a team whose organization takes "
        "hardware keys only. SFTP cannot sign in with a FIDO2 security key yet, so its hosts are "
        "open in the terminal only.";
    EXPECT_EQ(prepare().error().display(), refusal);
    // The same host as a target gets the same words, here behind the prefix of the open command.
    load_host("h", route[1].second);
    EXPECT_EQ(open("h", R"(,"overrideIdentityId":"id","hardwareKeyTeamIds":["t1"])"), not_opened + refusal);
}

} // namespace
} // namespace velith::sftp::test
