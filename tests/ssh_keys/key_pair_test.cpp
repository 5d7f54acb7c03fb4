#include "peers.h"
#include "ssh_keys/key_pair.h"
#include "utils/json.h"
#include "utils/text.h"

#include <fmt/core.h>

namespace velith::ssh::keys {
namespace {

using namespace test;

TEST(KeyPair, IsOneThatSshKeygenOpens) {
    const struct {
        std::string_view type;
        std::optional<std::string_view> comment;
        std::string_view passphrase;
        std::string_view begin; // of what ssh-keygen says
    } rows[] = {
        {"ED25519", {}, "pw", "256 SHA256:"},
        {"ed25519", "somebody@home", "", "256 SHA256:"},
        {"rsa", "my key", "pw", "4096 SHA256:"},
    };

    for (const auto& [type, comment, passphrase, begin] : rows) {
        SCOPED_TRACE(type);
        const auto pair = generate_keypair(type, comment, passphrase);
        ASSERT_TRUE(pair) << pair.error().display();
        EXPECT_EQ(pair->keyType, type);
        EXPECT_EQ(pair->comment, comment.value_or(""));
        EXPECT_EQ(velith::text::split(pair->publicKey, ' ').size(),
                  2 + (comment ? velith::text::split(*comment, ' ').size() : 0));

        const support::TemporaryFolder folder;
        const auto file = (folder / "key").string();
        ASSERT_TRUE(replace_file(file, pair->privateKey.view()));
        EXPECT_EQ(fingerprint_by_ssh_keygen(file), pair->fingerprint);
        EXPECT_TRUE(output_of("ssh-keygen -l -f " + file).starts_with(begin));
        EXPECT_EQ(output_of(fmt::format("ssh-keygen -y -P '{}' -f {}", passphrase, file)),
                  pair->publicKey + "\n");

        const auto info = validate_private_key(pair->privateKey.view());
        ASSERT_TRUE(info) << info.error().display();
        EXPECT_EQ(info->fingerprint, pair->fingerprint);
        EXPECT_EQ(info->comment, passphrase.empty() ? pair->comment : "");
    }
    EXPECT_EQ(generate_keypair("dsa", {}, {}).error().user_message(),
              "Key type 'Unsupported key type: dsa. Supported types: ed25519, rsa' is not supported.");
}

TEST(KeyPair, HasACommentOfOneLine) {
    const auto pair = generate_keypair("ed25519", "me\nssh-ed25519 AAAA", {});
    EXPECT_EQ(pair->publicKey.find('\n'), std::string::npos);
    Bytes blob; // its first text stands in the line too
    wire::put_string(blob, "x\nssh-ed25519");
    EXPECT_FALSE(PublicKey::from_blob(blob));
}

TEST(KeyInfo, TellsWhatAPublicKeyIs) {
    const support::TemporaryFolder folder;
    const auto file = (folder / "key").string();
    output_of("puttygen -q -t dsa -b 1024 -C 'a  comment' --new-passphrase /dev/null -o " + file);
    const auto line = output_of("puttygen -O public-openssh " + file);
    const auto seen = output_of("puttygen -l -E sha256 " + file);
    const auto info = validate_public_key(line);
    ASSERT_TRUE(info) << info.error().display();
    EXPECT_EQ(json::to_text(*info),
              fmt::format(R"({{"valid":true,"keyType":"unknown","fingerprint":"{}","comment":"a  comment",)"
                          R"("publicKey":{},"keySize":null}})",
                          seen.substr(seen.find("SHA256:"), 50), json::to_text(line)));

    EXPECT_EQ(
        validate_public_key("sk-ssh-ed25519@openssh.com AAAAGnNrLXNzaC1lZDI1NTE5QG9wZW5zc2guY29tAAAAIAAAAAAA"
                            "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAABHNzaDo=")
            ->keyType,
        Kind::sk_ed25519);
    for (const auto& bad :
         {std::string(), std::string("ssh-ed25519"), std::string("ssh-ed25519 AAAA"),
          std::string("ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAAQA="),
          std::string("ssh-rsa") + line.substr(line.find(' ')), line + line, line.substr(0, 100)}) {
        const auto refused = validate_public_key(bad);
        ASSERT_FALSE(refused) << bad;
        EXPECT_TRUE(refused.error().detail().starts_with("Invalid public key format: "));
        EXPECT_EQ(refused.error().user_message(), "SSH key validation failed.");
    }
}

TEST(KeyInfo, OfPrivateKeysIsForOpensshAlone) {
    for (const std::string_view text :
         {"", "PuTTY-User-Key-File-3: ssh-ed25519", "-----BEGIN PRIVATE KEY-----"})
        EXPECT_TRUE(validate_private_key(text).error().detail().starts_with("Invalid OpenSSH key format: "));
}

} // namespace
} // namespace velith::ssh::keys
