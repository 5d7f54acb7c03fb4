/*
 * Turns hosts and vault entries into logins with host_auth_from_vault, and asks
 * require_hardware_key which logins a team's hosts may use. The fixture fills a vault with
 * personal entries and entries of team "t1", and the table rows name them by id. Each result is
 * reduced to text, an error or a login written out by text_of, so that successes and failures fit
 * into the same table.
 */
#include "ssh/auth/credentials.h"
#include "ssh/auth/hardware_key.h"

#include <gtest/gtest.h>

namespace velith::ssh {
namespace {

using hosts::DecryptedSshHost;
using enum hosts::SshHostAuthType;

class Credentials : public testing::Test {
  protected:
    // The entries refer to each other by id: "id" uses "key", "id-sk" uses "sk" and "team-id" uses
    // "team-key". Renaming one means changing the identities and the rows that name it.
    Credentials() {
        const vault::SshKey key{.private_key = SecureString("key"),
                                .public_key = "ssh-ed25519 AAAA",
                                .passphrase = SecureString("phrase"),
                                .certificate = SecureString("cert")};
        load("key", key);
        load("team-key", key, "t1");
        load("sk", vault::SshKey{.key_handle = "handle",
                                 .device_info = vault::Fido2DeviceInfo{.name = "Blue"},
                                 .verify_required = true,
                                 .public_key = "sk-ssh-ed25519@openssh.com AAAA anna"});
        load("id",
             vault::Identity{.username = "ida", .password = SecureString("secret"), .ssh_key_id = "key"});
        load("id-name", vault::Identity{.username = "ida"});
        load("id-sk",
             vault::Identity{.username = "ida", .password = SecureString("secret"), .ssh_key_id = "sk"});
        // No entry is called "gone": this identity loads well, and fails only when a login needs
        // its key.
        load("id-lost", vault::Identity{.username = "ida", .ssh_key_id = "gone"});
        load("team-id", vault::Identity{.username = "ida", .ssh_key_id = "team-key"}, "t1");
    }

    // An empty scope means the personal vault. ASSERT_TRUE returns from the function that it
    // stands in, which a constructor doesn't allow, so it stands here; after a failure the
    // constructor goes on with the next entry.
    void load(const std::string& id, vault::DecryptedVaultEntry entry, vault::EntryScope scope = {}) {
        ASSERT_TRUE(vault_.lock()->load_entry_for_owner(0, std::move(scope), id, std::move(entry)));
    }

    vault::VaultManagerState vault_;
};

// A login in one line: its user, and what it holds.
std::string text_of(const Result<Login, std::string>& login) {
    if (!login)
        return login.error();
    std::string text = login->params.username;
    // A secret that is absent leaves no trace, while one that is there but empty would still show
    // its name.
    const auto add = [&](const char* name, const std::optional<SecureString>& secret) {
        if (secret)
            text += " " + (name + secret->reveal());
    };
    // The parameter login is the method that holds the key, and hides the whole login outside.
    const auto add_key = [&](const std::optional<SecureString>& key, const auto& login) {
        add("key=", key);
        add("passphrase=", login.passphrase);
        add("certificate=", login.certificate);
    };
    // The method is a variant, so at most one of these blocks adds its secrets.
    if (const auto* password = std::get_if<PasswordLogin>(&login->method))
        add("password=", password->password);
    if (const auto* key = std::get_if<KeyLogin>(&login->method))
        add_key(key->private_key, *key);
    if (const auto* identity = std::get_if<IdentityLogin>(&login->method)) {
        // An identity login carries the user and the key's id a second time, and both copies have
        // to agree.
        EXPECT_EQ(identity->username, login->params.username);
        EXPECT_EQ(identity->ssh_key_id, login->key_entry_id);
        add("password=", identity->password);
        add_key(identity->private_key, *identity);
    }
    if (const auto* key = std::get_if<SecurityKeyLogin>(&login->method)) {
        text += " " + key->key_handle + " " + key->key_type + " " + key->device_name +
                (key->verify_required ? " verified" : "");
        add("password=", key->password);
    }
    // The id after "@" is the vault entry of the key, so a login by password alone ends without
    // it.
    return text + (login->key_entry_id ? " @" + *login->key_entry_id : "");
}

TEST_F(Credentials, ComeFromTheHostAndTheVault) {
    const std::string key = " key=key passphrase=phrase certificate=cert @key";
    const std::string failed = "Authentication failed: ";
    // A team host's own settings must stay within its team: "key" and "id" are personal, and a
    // host of "t1" that names them gets this answer. The same "id" is accepted on such a host as
    // the override, which is how somebody connects with their own identity.
    const std::string other_vault =
        failed + "This team host uses a key or identity that is not in this team. Edit the host to copy it "
                 "into the team, or use Connect as with your own identity.";
    // The entry "sk" holds only a handle and no private key, so a host set to public_key can't use
    // it.
    const std::string needs_security_key =
        failed + "This key needs its security key: set the host to sign in with its FIDO2 key.";

    // An override replaces the host's own method altogether: a host with password "pw" and the
    // override "id-name" gives just "ida", without a password. An identity whose key is a security
    // key becomes a security key login that keeps the identity's password, as the row with "id-sk"
    // shows.
    const struct {
        DecryptedSshHost host;
        std::optional<std::string> override_identity;
        std::string login;
    } rows[] = {
        {{.authType = password, .password = SecureString("pw")}, {}, "root password=pw"},
        {{.authType = public_key, .sshKeyId = "key"}, {}, "root" + key},
        {{.authType = identity, .identityId = "id"}, {}, "ida password=secret" + key},
        {{.authType = identity, .identityId = "id-name"}, {}, "ida"},
        {{.authType = fido2_key, .fido2KeyId = "sk"},
         {},
         "root handle sk-ssh-ed25519@openssh.com Blue verified @sk"},
        {{.authType = password, .password = SecureString("pw")}, "id-name", "ida"},
        {{.authType = none}, "id-name", "ida"},
        {{.authType = none},
         "id-sk",
         "ida handle sk-ssh-ed25519@openssh.com Blue verified password=secret @sk"},
        {{.authType = identity, .identityId = "team-id", .teamId = "t1"},
         {},
         "ida key=key passphrase=phrase certificate=cert @team-key"},
        {{.authType = none, .teamId = "t1"}, "id", "ida password=secret" + key},

        {{.authType = none},
         {},
         failed + "This host has no default credentials. Please set an override "
                  "identity to connect."},
        {{.authType = password}, {}, failed + "Password required"},
        {{.authType = public_key}, {}, failed + "PublicKey authentication requires ssh_key_id"},
        {{.authType = identity}, {}, failed + "Identity authentication requires identity_id"},
        {{.authType = fido2_key}, {}, failed + "FIDO2 authentication requires fido2_key_id"},
        {{.authType = fido2_key, .fido2KeyId = "key"}, {}, failed + "Entry key is not a security key"},
        {{.authType = public_key, .sshKeyId = "x"}, {}, failed + "SSH Key not loaded: x. Load it first."},
        {{.authType = none}, "x", failed + "Identity not loaded: x. Load it first."},
        {{.authType = none}, "id-lost", failed + "SSH Key not loaded: gone. Load it first."},
        {{.authType = public_key, .sshKeyId = "id"}, {}, failed + "Entry id is not an SSH Key"},
        {{.authType = identity, .identityId = "key"}, {}, failed + "Entry key is not an Identity"},
        {{.authType = public_key, .sshKeyId = "key", .teamId = "t1"}, {}, other_vault},
        {{.authType = identity, .identityId = "id", .teamId = "t1"}, {}, other_vault},
        {{.authType = public_key, .sshKeyId = "sk"}, {}, needs_security_key},
    };

    for (auto row : rows) {
        // The rows leave the user out. "root" therefore shows up where the host's own user counts,
        // and "ida" where an identity brings its own.
        row.host.username = "root";
        EXPECT_EQ(text_of(host_auth_from_vault(vault_, row.host, row.override_identity)), row.login);
    }
}

TEST_F(Credentials, AreAHardwareKeyWhereATeamWantsOne) {
    const std::string refused = "\"Web\" belongs to a team whose organization takes hardware keys only. ";
    const std::string only_terminal =
        refused +
        "SFTP cannot sign in with a FIDO2 security key yet, so its hosts are open in the terminal only.";
    // These are the teams that take hardware keys only. "t3" is missing on purpose, and like a
    // host without a team it is never refused.
    const std::string teams[] = {"t1", "t2"};

    // An empty text means that the login is accepted. On a host of a listed team the terminal
    // takes the security key and refuses the other two with a reason of their own, while files get
    // the same refusal for all three methods, even for the security key.
    struct {
        std::optional<std::string> team;
        AuthMethodParams method;
        std::string in_terminal;
        std::string for_files;
    } rows[] = {
        {{}, PasswordLogin(), "", ""},
        {"t3", PasswordLogin(), "", ""},
        {"t2", SecurityKeyLogin(), "", only_terminal},
        {"t1", IdentityLogin(),
         refused + "An identity cannot sign in with a FIDO2 security key yet: set the host itself to sign in "
                   "with its FIDO2 key.",
         only_terminal},
        {"t1", KeyLogin(), refused + "Sign in with a FIDO2 security key.", only_terminal},
    };

    for (auto& [team, method, in_terminal, for_files] : rows) {
        // The refusals quote this name, so it has to match the one in the expected text.
        const DecryptedSshHost host{.name = "Web", .teamId = team};
        const auto refusal = [&](bool is_for_files) {
            const auto result = require_hardware_key(teams, host, method, is_for_files);
            return result ? "" : result.error();
        };
        EXPECT_EQ(refusal(false), in_terminal);
        EXPECT_EQ(refusal(true), for_files);
    }
}

} // namespace
} // namespace velith::ssh
