#include "peers.h"
#include "ssh_keys/container.h"

namespace velith::ssh::keys {
namespace {

using namespace test;

constexpr std::string_view all_ciphers[] = {"3des-cbc",
                                            "aes128-cbc",
                                            "aes192-cbc",
                                            "aes256-cbc",
                                            "aes128-ctr",
                                            "aes192-ctr",
                                            "aes256-ctr",
                                            "aes128-gcm@openssh.com",
                                            "aes256-gcm@openssh.com",
                                            "chacha20-poly1305@openssh.com"};

TEST(Container, OpensWhatSshKeygenWritesAndSignsWithIt) {
    struct Row {
        std::string options;
        Kind kind;
        std::vector<std::string_view> signatures;
        std::string_view passphrase = {};
    };

    std::vector<Row> rows = {
        {"-t ed25519", Kind::ed25519, {"ssh-ed25519"}},
        {"-t rsa -b 2048", Kind::rsa, {"rsa-sha2-256", "rsa-sha2-512"}},
        {"-t ecdsa -b 256", Kind::ecdsa, {"ecdsa-sha2-nistp256"}},
        {"-t ecdsa -b 384", Kind::ecdsa, {"ecdsa-sha2-nistp384"}},
        {"-t ecdsa -b 521", Kind::ecdsa, {"ecdsa-sha2-nistp521"}},
    };
    for (const auto cipher : all_ciphers)
        rows.push_back(
            {"-a 2 -t ed25519 -Z " + std::string(cipher), Kind::ed25519, {"ssh-ed25519"}, "pä ss"});

    for (const auto& row : rows) {
        SCOPED_TRACE(row.options);
        const support::TemporaryFolder folder;
        const auto file = folder / "key";
        output_of("ssh-keygen -q -C 'a comment' " + row.options + " -N '" + std::string(row.passphrase) +
                  "' -f " + file.string());
        const auto container = decode_container(*read_file(file));
        ASSERT_TRUE(container) << container.error();
        EXPECT_EQ(container->is_encrypted(), !row.passphrase.empty());
        EXPECT_EQ(container->public_key.fingerprint(), fingerprint_by_ssh_keygen(file));
        const auto key = open_container(*container, row.passphrase);
        ASSERT_TRUE(key) << key.error().reason;
        EXPECT_EQ(key->kind(), row.kind);
        EXPECT_EQ(key->public_key().line() + "\n", *read_file(file.string() + ".pub"));
        for (const auto algorithm : row.signatures)
            expect_signs(*key, algorithm, folder);
        EXPECT_FALSE(key->sign("ssh-dss", as_bytes("x")));

        if (container->is_encrypted()) {
            EXPECT_EQ(open_container(*container, "wrong").error().message, "Incorrect passphrase");
            EXPECT_EQ(open_container(*container, {}).error().message,
                      "Passphrase required for encrypted key");
        }
        for (const std::string_view passphrase : {"", "new"}) {
            ASSERT_TRUE(replace_file(file, write_container(*key, passphrase).view()));
            EXPECT_EQ(output_of("ssh-keygen -y -P '" + std::string(passphrase) + "' -f " + file.string()),
                      key->public_key().line() + "\n");
        }
    }
}

} // namespace
} // namespace velith::ssh::keys
