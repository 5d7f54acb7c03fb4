#include "peers.h"
#include "ssh_keys/container.h"
#include "ssh_keys/derivation_cost.h"
#include "ssh_keys/fields.h"
#include "ssh_keys/parse.h"
#include "ssh_keys/preparse_ledger.h"

#include <fmt/core.h>

namespace velith::ssh::keys {
namespace {

using namespace test;

std::string error_of(std::string_view text, std::optional<std::string_view> passphrase = {}) {
    const auto key = parse_private_key(text, passphrase);
    return key ? "" : key.error();
}

// As ssh-keygen writes it.
std::string make_key(const std::string& options, std::string_view passphrase = "") {
    const support::TemporaryFolder folder;
    const auto file = folder / "key";
    output_of(fmt::format("ssh-keygen -q -C mine {} -N '{}' -f {}", options, passphrase, file.string()));
    return *read_file(file);
}

TEST(Parse, OpensWhatPuttygenWritesAndSignsWithIt) {
    const struct {
        std::string options;
        std::string passphrase;
        std::string signature;
    } rows[] = {
        {"-t ed25519", "", "ssh-ed25519"},
        {"-t ed25519 --ppk-param kdf=argon2id,passes=2", "pä ss", "ssh-ed25519"},
        {"-t ed25519 --ppk-param kdf=argon2i,passes=2,parallelism=3", "pass", "ssh-ed25519"},
        {"-t ed25519 --ppk-param kdf=argon2d,passes=2,memory=1024", "pass", "ssh-ed25519"},
        {"-t ed25519 --ppk-param passes=2,memory=512,parallelism=64", "pass", "ssh-ed25519"},
        {"-t rsa -b 2048 --ppk-param passes=2", "pass", "rsa-sha2-256"},
        {"-t ecdsa -b 256 --ppk-param version=2", "pass", "ecdsa-sha2-nistp256"},
        {"-t ecdsa -b 521 --ppk-param version=2", "", "ecdsa-sha2-nistp521"},
        {"-t dsa -b 1024 --ppk-param version=2", "pass", ""},
    };

    for (const auto& [options, passphrase, signature] : rows) {
        SCOPED_TRACE(options);
        const support::TemporaryFolder folder;
        const auto file = (folder / "key.ppk").string();
        ASSERT_TRUE(replace_file(folder / "passphrase", passphrase));
        output_of(fmt::format("puttygen -q {} -C 'my comment' --new-passphrase {} -o {}", options,
                              (folder / "passphrase").string(), file));
        const auto text = *read_file(file);
        const auto key = parse_private_key(text, passphrase);
        ASSERT_TRUE(key) << key.error();
        EXPECT_EQ(key->public_key().line() + "\n", output_of("puttygen -O public-openssh " + file));
        if (signature.empty())
            EXPECT_FALSE(key->sign("ssh-dss", as_bytes("x")));
        else
            expect_signs(*key, signature, folder);
        if (!passphrase.empty()) {
            EXPECT_EQ(error_of(text, "wrong"), "Failed to parse PPK private key: Incorrect passphrase");
            EXPECT_EQ(error_of(text),
                      "Failed to parse PPK private key: Passphrase required for encrypted key");
        }
    }
}

// PuTTY leaves the zeros at the end of such a seed out.
TEST(Parse, OpensAPuttyKeyWithAShortNumber) {
    const support::TemporaryFolder folder;
    crypto::SecureBytes seed(32);
    seed[0] = 7;
    const auto key = *ParsedKey::from_fields(make_ed25519_fields(seed.as_array()));
    ASSERT_TRUE(replace_file(folder / "key", write_container(key, {}).view()));
    output_of(fmt::format("puttygen {0} -O private -o {0}.ppk", (folder / "key").string()));
    const auto read = parse_private_key(*read_file(folder / "key.ppk"), {});
    ASSERT_TRUE(read) << read.error();
    EXPECT_TRUE(std::ranges::equal(read->fields(), key.fields()));
}

TEST(Parse, MendsWhatWasMangledOnItsWay) {
    const auto text = make_key("-t ed25519");
    const auto fingerprint = parse_private_key(text, {})->public_key().fingerprint();
    const auto body = text.find('\n') + 1;
    const auto end = text.find("\n-----END");

    std::string windows = "\n \n";
    std::string spaced;
    for (const char c : text)
        windows += c == '\n' ? "\r\n" : std::string(1, c);
    for (const char c : text.substr(body, end - body))
        spaced += c == '\n' ? " " : std::string{c, c == 'x' ? ' ' : '\n'};
    std::string one_line = text;
    std::erase(one_line, '\n');

    for (const auto& mangled : {windows, text.substr(0, body) + spaced + text.substr(end), one_line}) {
        const auto key = parse_private_key(mangled, "not needed");
        ASSERT_TRUE(key) << key.error();
        EXPECT_EQ(key->public_key().fingerprint(), fingerprint);
    }
    EXPECT_TRUE(error_of(text.substr(0, body)).starts_with("Failed to parse OpenSSH key: "));
    EXPECT_NE(error_of(text.substr(0, body)).find("; fallback: "), std::string::npos);
}

TEST(Parse, LeavesAKeyEncryptedWithoutItsPassphrase) {
    const auto text = make_key("-t ed25519 -a 1", "pass");
    const auto closed = parse_private_key(text, {});
    ASSERT_TRUE(closed);
    EXPECT_TRUE(closed->is_encrypted());
    EXPECT_EQ(closed->sign("ssh-ed25519", as_bytes("x")).error(), "The key is still encrypted");
    const auto open = parse_private_key(text, "pass");
    ASSERT_TRUE(open);
    EXPECT_FALSE(open->is_encrypted());
    EXPECT_TRUE(open->public_key().is_same_key(closed->public_key()));
    for (const auto wrong : {"wrong", ""})
        EXPECT_EQ(error_of(text, wrong), "Failed to decrypt private key: Incorrect passphrase (fallback: "
                                         "Decryption checkints mismatch)");
}

// A key that is small enough to be tried in every broken form.
TEST(Parse, SurvivesDamage) {
    const auto text = make_key("-t ed25519");
    const auto container = *read_armour(text, openssh_label);
    const auto whole = parse_private_key(text, {});
    for (std::size_t size = 0; size < container.size(); ++size)
        EXPECT_NE(error_of(write_armour(ByteView(container).first(size), openssh_label).view()), "") << size;
    for (std::size_t i = 0; i < container.size(); ++i) {
        for (const std::uint8_t change : {0x01, 0x80, 0xff}) {
            auto changed = container;
            changed[i] ^= change;
            const auto key = parse_private_key(write_armour(changed, openssh_label).view(), {});
            if (key && !key->is_encrypted())
                EXPECT_TRUE(key->public_key().is_same_key(whole->public_key())) << i; // the comment changed
            if (!key)
                EXPECT_FALSE(key.error().starts_with("Failed to decrypt")) << i;
        }
    }

    const support::TemporaryFolder folder;
    const auto file = (folder / "key.ppk").string();
    output_of("puttygen -q -t ecdsa -b 256 -C mine --new-passphrase /dev/null -o " + file);
    const auto ppk = *read_file(file);
    ASSERT_EQ(error_of(ppk), "");
    for (std::size_t i = 0; i + 2 < ppk.size(); ++i) {
        EXPECT_NE(error_of(ppk.substr(0, i)), "") << i;
        auto changed = ppk;
        changed[i] ^= 1;
        EXPECT_NE(error_of(changed), "") << i;
    }
}

TEST(DerivationCost, IsLimitedBeforeAnythingIsDerived) {
    const auto refused = "The key asks for more key-derivation work than is supported";

    const struct {
        std::string_view lines;
        std::string_view error;
        std::uint64_t cost;
    } rows[] = {
        {"Argon2-Memory: 262144\nArgon2-Passes: 16\n", "", 512},
        {"Argon2-Memory: 262144\nArgon2-Passes: 17\n", refused, 512},
        {"Argon2-Memory: 262145\nArgon2-Passes: 1\n", refused, 32},
        {"Argon2-Parallelism: 65\n", refused, 0},
        {"Argon2-Memory: 2\nArgon2-Passes: 9223372036854775808\n", refused, 512},
        {"Argon2-Memory: +8192\r\nArgon2-Passes: 13\n", "", 16},
        {"Argon2-Memory: 65536\nArgon2-Passes: 3\n", "", 24},
        {"Argon2-Memory: 1\nArgon2-Memory: 262145\nArgon2-Memory: 2\n", refused, 512},
        {"Argon2-Memory: 8192 \nArgon2-Passes: 1\n", "Invalid Argon2-Memory in PPK key", 16},
        {"Argon2-Passes: -1\n", "Invalid Argon2-Passes in PPK key", 512},
        {"Encryption: none\n", "", 0},
        {"Encryption: aes256-cbc\n", "", 1},
    };

    for (const auto& [lines, error, cost] : rows) {
        SCOPED_TRACE(lines);
        const auto text = "PuTTY-User-Key-File-3: ssh-ed25519\n" + std::string(lines);
        const auto checked = check_ppk_argon2_cost(text);
        EXPECT_EQ(checked ? "" : checked.error(), error);
        if (!error.empty())
            EXPECT_EQ(error_of(text), error);
        EXPECT_EQ(kdf_cost(text, true), cost);
        EXPECT_EQ(kdf_cost(text, false), 0u);
    }
}

TEST(DerivationCost, OfAnOpensshKeyIsItsRounds) {
    const auto key = make_key("-t ed25519 -a 1", "pass");
    ASSERT_EQ(kdf_cost(key, true), 1u);
    const auto most = with_rounds(key, 512);
    EXPECT_EQ(error_of(most), "");
    EXPECT_EQ(kdf_cost(most, true), 512u);
    const auto more = with_rounds(key, 513);
    for (const auto passphrase : {std::optional<std::string_view>(), std::optional<std::string_view>("pass")})
        EXPECT_EQ(error_of(more, passphrase),
                  "The key asks for 513 key-derivation rounds; at most 512 are supported");
    EXPECT_EQ(kdf_cost(more, true), 513u);
    EXPECT_EQ(kdf_cost(more, false), 0u);
    EXPECT_EQ(kdf_cost("no key", true), 0u);
}

TEST(PreparseLedger, RemembersWhatFailed) {
    constexpr auto never = std::numeric_limits<std::uint64_t>::max();
    const auto key = make_key("-t ed25519 -a 3", "pass");
    TeamPreparseLedger ledger;
    EXPECT_EQ(ledger.cost(key, "wrong"), 3u);
    ledger.record_failure(key, "wrong");
    EXPECT_EQ(ledger.spent, 3u);
    EXPECT_EQ(ledger.cost(key, "wrong"), never);
    EXPECT_EQ(ledger.cost(key, "pass"), 3u);
    EXPECT_EQ(ledger.cost(key, {}), 0u);

    const auto ppk = [](int i) { return fmt::format("PuTTY-User-Key-File-2: {}\nEncryption: x\n", i); };
    for (int i = 0; i < 4095; ++i)
        ledger.record_failure(ppk(i), "");
    EXPECT_EQ(ledger.spent, 3u);
    EXPECT_EQ(ledger.cost(key, "wrong"), never);
    ledger.record_failure(ppk(4095), "");
    EXPECT_EQ(ledger.cost(key, "wrong"), 3u);
    EXPECT_EQ(ledger.cost(ppk(4095), ""), never);
    ledger.spent = never - 1;
    ledger.record_failure(key, "wrong");
    EXPECT_EQ(ledger.spent, never);
}

} // namespace
} // namespace velith::ssh::keys
