#include "peers.h"
#include "ssh_keys/commands/commands.h"
#include "support/vault_commands.h"
#include "utils/json.h"

#include <fmt/core.h>

namespace velith::ssh::keys {
namespace {

using namespace test;

class KeyCommands : public velith::test::VaultCommandsTest {
  protected:
    KeyCommands() {
        register_commands(commands_);
        output_of(
            fmt::format("ssh-keygen -q -t ed25519 -N '' -f {0} && ssh-keygen -q -s {0} -I me {0}.pub", key_));
    }

    std::string quoted_file(const std::string& ending) const {
        return json::to_text(*read_file(key_ + ending));
    }

    support::TemporaryFolder folder_;
    std::string key_ = folder_ / "key";
};

TEST_F(KeyCommands, AnswerWhatPagesAsk) {
    const auto private_key = quoted_file("");
    const auto public_key = quoted_file(".pub");
    const auto certificate = quoted_file("-cert.pub");
    const auto fingerprint = fingerprint_by_ssh_keygen(key_);
    const auto key_info = R"({"valid":true,"keyType":"ed25519","fingerprint":")" + fingerprint;

    const struct {
        std::string command, arguments, start;
    } cases[] = {
        {"ssh_detect_key_format", R"("content":)" + private_key, R"("open_ssh")"},
        {"ssh_detect_key_format", R"("content":)" + public_key, "null"},
        {"ssh_import_key", R"("content":)" + private_key,
         R"({"private_key":)" + private_key + R"(,"original_private_key":null,"original_format":null,)"},
        {"ssh_import_key", R"("content":"x")", R"("Not a private key in the OpenSSH, PEM or PuTTY format")"},
        {"ssh_generate_keypair", R"("keyType":"dsa")",
         R"("Key type 'Unsupported key type: dsa. Supported types: ed25519, rsa' is not supported.")"},
        {"ssh_validate_public_key", R"("publicKey":)" + public_key, key_info},
        {"ssh_validate_private_key", R"("privateKey":)" + private_key, key_info},
        {"ssh_parse_certificate", R"("certificate":)" + certificate,
         R"({"certType":"user","serial":"0","keyId":"me",)"},
        {"ssh_parse_certificate", R"("certificate":)" + public_key,
         R"("Invalid certificate: Failed to parse OpenSSH certificate")"},
        {"ssh_validate_certificate", R"("certificate":)" + certificate + R"(,"publicKey":)" + public_key,
         R"({"valid":true,"matchesKey":true,)"},
        {"ssh_validate_certificate", R"("certificate":)" + certificate + R"(,"publicKey":"x")",
         R"("Certificate validation failed: Failed to parse public key")"},
        {"ssh_check_companion_certificate", R"("keyFilePath":)" + json::to_text(key_),
         R"({"content":)" + certificate + R"(,"metadata":{"certType":"user",)"},
        {"ssh_check_companion_certificate", R"("keyFilePath":)" + json::to_text(key_ + ".pub"), "null"},
    };

    for (const auto& [command, arguments, start] : cases)
        EXPECT_EQ(call(command, "{" + arguments + "}").substr(0, start.size()), start) << command;
}

// An RSA key takes seconds to make, and the window would stand still meanwhile.
TEST_F(KeyCommands, MakeKeysOffTheMainThread) {
    EXPECT_EQ(commands_.find("ssh_generate_keypair")->mode, shell::Mode::task);
}

} // namespace
} // namespace velith::ssh::keys
