/*
 * Tests the import of an OpenSSH config with real files: the scan that finds hosts and keys, and
 * the sealing of a chosen key for the vault. Each test fills a temporary .ssh folder with the
 * shell, ssh-keygen or puttygen, runs a command and compares its answer. The scan only tells about
 * keys, while sealing reads one and encrypts it for the account or for a team. For a team, the
 * tests open the result again with the team's key to see what went in. Odd files such as pipes,
 * devices and oversized ones show that reading is bounded and doesn't hang.
 */
#include "ssh/config_import/commands.h"
#include "ssh/config_import/scan.h"
#include "ssh/config_import/seal.h"
#include "ssh_keys/container.h"
#include "ssh_keys/fields.h"
#include "support/command.h"
#include "support/connecting_program.h"
#include "support/program_end.h"
#include "utils/files.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

namespace velith::ssh::config_import {
namespace {

using namespace support;

class ConfigFiles : public testing::Test, protected ConnectingProgram {
  protected:
    // HOME leads to a temporary folder, so that ~ and the default places are the test's own and no
    // key of the person running it is read.
    ConfigFiles() {
        register_commands(commands_);
        ::setenv("HOME", home_.path().c_str(), 1);
        std::filesystem::create_directory(ssh_);
    }

    std::string shell(const std::string& line) { return output_of("cd " + ssh_.string() + " && " + line); }

    // A path of only spaces stands for the default, ~/.ssh/config, which is the file written here.
    SshConfigScan scan_of(const std::string& config) {
        EXPECT_TRUE(replace_file(ssh_ / "config", config));
        return json::read<SshConfigScan>(call("ssh_config_scan", R"({"path":"  "})")).value();
    }

    std::string scan_at(const std::string& path) {
        return call("ssh_config_scan", R"({"path":" )" + path + R"( "})");
    }

    std::string seal(const std::string& file, const std::string& more = "",
                     const std::string& label = " work ") {
        return call(
            "ssh_config_seal_key",
            fmt::format(
                R"({{"input":{{"path":"{}","expectedUserId":"u1","label":"{}","schemaVersion":3{}}}}})",
                (ssh_ / file).string(), label, more));
    }

    // ssh-keygen would need a real device for such a key, so it is put together by hand: the
    // public fields, then a byte of flags, the handle and an empty reserved string.
    void write_security_key_file(const std::string& name) {
        auto fields = keys::make_fields("sk-ssh-ed25519@openssh.com", {Bytes(32), as_bytes("ssh:")});
        fields.push_back(1);
        wire::put_string(fields, "handle");
        wire::put_string(fields, "");
        EXPECT_TRUE(replace_file(ssh_ / name,
                                 keys::write_container(*keys::ParsedKey::from_fields(fields), {}).view()));
    }

    TemporaryFolder home_;
    std::filesystem::path ssh_ = home_ / ".ssh";
    teams::TeamKeyManagerState& teams_ = app_.manage<teams::TeamKeyManagerState>();
};

TEST_F(ConfigFiles, AreIncludedInByteOrderAndOnlyIfTheyAreText) {
    shell("mkdir -p conf.d/folder && cd conf.d && for name in b B 10 .hid; do echo Host h$name > $name; done "
          "&& "
          "echo Host linked > ../linked && ln -s ../linked link && mkfifo pipe && printf '\\377' > x && "
          "truncate -s 1048577 y");
    // A * takes no name that starts with a dot, so .hid comes in through the second pattern. Byte
    // order puts 10 before B and B before b. The folder and the pipe are passed over in silence
    // when a pattern finds them, but /dev/zero, named outright, gets a warning. y is one byte over
    // 1 MiB. The command of Match exec must not run.
    const auto found = scan_of("Include conf.d/* /dev/zero\nInclude c*/.h?d\nMatch exec \"touch " +
                               (ssh_ / "ran").string() + "\"");
    std::vector<std::string> told;
    for (const auto& host : found.hosts)
        told.push_back(host.alias);
    for (const auto& warning : found.warnings)
        told.push_back(warning.message.substr(warning.message.rfind('/') + 1));
    EXPECT_EQ(fmt::to_string(fmt::join(told, ", ")),
              "h10, hB, hb, linked, h.hid, x: Not a text file, y: The file is too large, zero: Not a file");
    EXPECT_FALSE(std::filesystem::exists(ssh_ / "ran"));

    // What isn't a regular file counts as no config at all, and so does a path that goes on below
    // a file. A file that is there but isn't text is an error instead.
    for (const std::string& path :
         std::vector<std::string>{"/none", "/dev/zero", ssh_ / "conf.d/pipe", ssh_ / "config/below"}) {
        const auto nothing = json::read<SshConfigScan>(scan_at(path)).value();
        EXPECT_EQ(nothing.configPath, path);
        EXPECT_FALSE(nothing.exists);
        EXPECT_TRUE(nothing.files.empty());
    }
    EXPECT_EQ(scan_at(ssh_ / "conf.d/x"), "Not a text file");
}

TEST_F(ConfigFiles, ShareOneBudgetForAllTheirPatterns) {
    shell("mkdir many && cd many && seq 999 | xargs touch");
    std::string config;
    // Ten looks at 999 files make 9990, within the limit of 10000 that the patterns share. One
    // more pattern goes over it, even though its folder isn't there.
    for (int i = 0; i < 10; ++i)
        config += "Include many/none*\n";
    EXPECT_TRUE(scan_of(config).exists);
    ASSERT_TRUE(replace_file(ssh_ / "config", config + "Include gone/*"));
    EXPECT_EQ(call("ssh_config_scan", "{}"),
              "Include gone/*: finding its files would look at more than 10000 files and folders");
}

TEST_F(ConfigFiles, TellOfTheirKeysWhatIsOpen) {
    shell("ssh-keygen -q -t ed25519 -N '' -C me -f plain && ssh-keygen -q -t ecdsa -N phrase -C me -f "
          "id_ecdsa && "
          "cp plain id_rsa && ssh-keygen -q -t ecdsa -m PEM -N phrase -f pem && ssh-keygen -q -t ecdsa -m "
          "PKCS8 -N '' -f pkcs8 && "
          "echo phrase > phrase && puttygen plain -o putty --new-passphrase phrase && cp plain.pub putty.pub "
          "&& mkfifo pipe");
    write_security_key_file("sk");
    std::string config = "Host default\nHost no-key\nIdentityFile none\n"
                         "Host sev*\nIdentityFile ~/.ssh/id_rsa\n" // counts after the host's own keys
                         "Host several\nIdentityFile "
                         "~/.ssh/pipe\nIdentityFile ~/.ssh/plain\nIdentityFile ~/.ssh/id_rsa\n";
    config += "Host plain pem pkcs8 putty sk\nIdentityFile ~/.ssh/%n";
    const auto found = scan_of(config);

    // This host names no key, so one is found under a default name. "IdentityFile none" on the
    // next host turns that off.
    EXPECT_EQ(found.hosts[0].keyPath, ssh_ / "id_ecdsa");
    EXPECT_TRUE(found.hosts[0].keyIsDefault);
    EXPECT_EQ(found.hosts[1].keyPath, std::nullopt);
    // The pipe is named first but is no file, so the next one counts. id_rsa is named twice for
    // this host, once through sev*, and is listed as unused only once.
    EXPECT_EQ(found.hosts[2].keyPath, ssh_ / "plain");
    EXPECT_FALSE(found.hosts[2].keyIsDefault);
    EXPECT_EQ(found.hosts[2].unusedIdentityFiles, std::vector{(ssh_ / "id_rsa").string()});
    EXPECT_EQ(found.hosts[2].warnings,
              std::vector{"IdentityFile " + (ssh_ / "pipe").string() + ": Not a file"});
    std::vector<std::string> told;
    for (const auto& key : found.keys) {
        told.push_back(fmt::format("{} {} {} {} {}", key.fileName, json::word_of(key.format), key.encrypted,
                                   json::to_text(key.keyType), json::to_text(key.comment)));
        // ssh-keygen reads the .pub file to confirm the fingerprint. sk was made without one, so
        // it can't be compared.
        if (key.fingerprint && key.fileName != "sk")
            EXPECT_TRUE(shell("ssh-keygen -lf " + key.fileName + ".pub").contains(*key.fingerprint));
    }
    // An encrypted key tells only what its format keeps in the clear: OpenSSH the type but not the
    // comment, PuTTY both, the old PEM neither. id_rsa isn't listed, since no host ends up with it
    // as its key.
    EXPECT_EQ(told, (std::vector<std::string>{
                        R"(id_ecdsa open_ssh true "ecdsa" null)", R"(plain open_ssh false "ed25519" "me")",
                        "pem pem_ec true null null", R"(pkcs8 pem_pkcs8 false "ecdsa" null)",
                        R"(putty ppk_v3 true "ed25519" "me")", R"(sk open_ssh false "sk-ed25519" null)"}));
}

TEST_F(ConfigFiles, HaveTheirKeysSealedForTheAccountOrATeam) {
    shell("ssh-keygen -q -t ed25519 -N phrase -a 2 -C me -f key");
    const std::string phrase = R"(,"passphrase":"phrase","personalWorkspaceId":"w1")";
    const auto answer = seal("key", phrase);
    const auto own = json::read<SealedKey>(answer).value();
    EXPECT_EQ(own.label, "work");
    EXPECT_TRUE(shell("ssh-keygen -lf key.pub").contains(own.fingerprint));
    EXPECT_TRUE(own.payloadAad.contains("w1"));
    EXPECT_FALSE(answer.contains("PRIVATE") || answer.contains("phrase"));

    // The team's key isn't loaded yet, so nothing can be sealed for the team and the answer is an
    // error text.
    EXPECT_FALSE(seal("key", phrase + R"(,"teamId":"t1")").starts_with('{'));
    teams_.lock()->load_team_key_for_owner(0, "t1", test::counting_key(), 1, "hash", teams::TeamRole::owner);
    const auto shared = json::read<SealedKey>(seal("key", phrase + R"(,"teamId":"t1")")).value();
    EXPECT_NE(shared.id, own.id);
    // With a teamId the key is bound to the team, although the personal workspace is still in the
    // request.
    EXPECT_EQ(shared.payloadAad, "team_id:t1|entry_id:" + shared.id + "|type:ssh-key|version:1");
    const auto payload = teams_.lock()
                             ->decrypt_for_team("t1", vault::decode_record(shared).value(), shared.payloadAad)
                             .value();
    EXPECT_TRUE(as_text(payload).contains(R"("hasPassphrase":true)") &&
                as_text(payload).contains(R"("schemaVersion":3)"));
    const auto entry = std::get<vault::SshKey>(vault::parse_vault_payload(as_text(payload)).value());
    // The file's text goes in as it is, still encrypted, which is why its passphrase has to be
    // kept with it.
    EXPECT_EQ(entry.private_key->view(), shell("cat key"));
    EXPECT_EQ(entry.passphrase->view(), "phrase");
    EXPECT_EQ(entry.comment, "me");
}

TEST_F(ConfigFiles, BringTheCertificateBesideAKeyIfItIsForThatKey) {
    shell("for name in key other ca; do ssh-keygen -q -t ed25519 -N '' -f $name; done && "
          "ssh-keygen -q -s ca -I me key.pub other.pub");
    teams_.lock()->load_team_key_for_owner(0, "t1", test::counting_key(), 1, "hash", teams::TeamRole::owner);
    // Seals the key anew at each call and opens the result, so it shows what the files beside the
    // key lead to at that moment.
    const auto certificate = [&] {
        const auto sealed = json::read<SealedKey>(seal("key", R"(,"teamId":"t1")")).value();
        const auto payload =
            teams_.lock()
                ->decrypt_for_team("t1", vault::decode_record(sealed).value(), sealed.payloadAad)
                .value();
        const auto entry = std::get<vault::SshKey>(vault::parse_vault_payload(as_text(payload)).value());
        return entry.certificate ? std::string(entry.certificate->view()) : "none";
    };
    EXPECT_EQ(certificate(), read_file(ssh_ / "key-cert.pub"));
    // Now a certificate has the right name but was issued for the other key.
    shell("mv other-cert.pub key-cert.pub");
    EXPECT_EQ(certificate(), "none");
    // Opening a pipe to read would wait for a writer, so it has to be passed over. The key itself
    // is still sealed.
    shell("rm key-cert.pub && mkfifo key-cert.pub");
    EXPECT_EQ(certificate(), "none");
}

TEST_F(ConfigFiles, HaveNoKeySealedThatShouldNotBe) {
    // "full" has exactly 1 MiB, which is still read and then turned down as no key; "large" is one
    // byte over.
    shell("ssh-keygen -q -t ed25519 -N phrase -a 2 -f locked && ssh-keygen -q -t ed25519 -N '' -f key && "
          "truncate -s 1048576 full && truncate -s 1048577 large");
    write_security_key_file("sk");
    EXPECT_EQ(seal("key", "", "  "), "The key needs a label");
    EXPECT_EQ(seal("none"), "The key file could not be read: No such file");
    EXPECT_EQ(seal("large"), "The key file could not be read: The file is too large");
    EXPECT_EQ(seal("full"), "Not a private key in the OpenSSH, PEM or PuTTY format");
    EXPECT_EQ(seal("locked", R"(,"passphrase":"other")"), "Incorrect passphrase");
    EXPECT_EQ(seal("sk"), "A security-key (FIDO2) key cannot be copied");

    // Loaded before the account changes, so that the sealing step can be tried alone with a good
    // key. It checks the account itself, and the command does so before it finds that the file
    // "none" isn't there.
    const auto loaded = load_key(ssh_ / "key", {}).value();
    sign_in("u2");
    const std::string mismatch = "Account mismatch: the request is for user u1 but user u2 is signed in";
    EXPECT_EQ(seal("none"), mismatch);
    const auto account = account_.lock();
    EXPECT_EQ(seal_loaded(*account, *teams_.lock(), {.expectedUserId = "u1", .label = "work"}, loaded, 0)
                  .error()
                  .user_message(),
              mismatch);
}

} // namespace
} // namespace velith::ssh::config_import
