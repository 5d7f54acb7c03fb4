#include "peers.h"
#include "ssh_keys/container.h"
#include "ssh_keys/fields.h"
#include "ssh_keys/import.h"
#include "ssh_keys/openssl_key.h"
#include "ssh_keys/parse.h"
#include "utils/base64.h"
#include "utils/json.h"
#include "utils/text.h"

#include <fmt/core.h>

namespace velith::ssh::keys {
namespace {

using namespace test;

std::string error_of(std::string_view text, std::optional<std::string_view> passphrase = {}) {
    const auto imported = import_key(text, passphrase);
    return imported ? "" : imported.error();
}

// The blob of the public key that openssl finds in the file.
Bytes blob_by_openssl(const std::string& file, const std::string& passphrase) {
    const auto read = fmt::format("openssl pkey -passin pass:'{}' -in {}", passphrase, file);
    if (output_of(read + " -text -noout").starts_with("ED25519")) {
        Bytes blob;
        wire::put_string(blob, std::string_view("ssh-ed25519"));
        wire::put_string(blob, output_of(read + " -pubout -outform DER | tail -c 32"));
        return blob;
    }
    output_of(read + " -traditional -out " + file + ".plain");
    return PublicKey::from_line(output_of("puttygen -O public-openssh " + file + ".plain"))->blob();
}

TEST(Import, RewritesWhatOpensslWrites) {
    const struct {
        std::string make;
        Format format;
        Kind kind;
        std::string signature;
        std::string passphrase;
    } rows[] = {
        {"openssl genrsa -traditional -out {0} 2048", Format::pem_rsa, Kind::rsa, "rsa-sha2-512", ""},
        {"openssl genrsa -traditional -aes256 -passout pass:'pä ss' -out {0} 2048", Format::pem_rsa,
         Kind::rsa, "rsa-sha2-256", "pä ss"},
        {"openssl genrsa -out {0} 2048", Format::pem_pkcs8, Kind::rsa, "rsa-sha2-256", ""},
        {"openssl ecparam -genkey -name prime256v1 -out {0}", Format::pem_ec, Kind::ecdsa,
         "ecdsa-sha2-nistp256", ""},
        {"openssl ecparam -genkey -name secp384r1 | openssl ec -des3 -passout pass:x -out {0}",
         Format::pem_ec, Kind::ecdsa, "ecdsa-sha2-nistp384", "x"},
        {"openssl ecparam -genkey -name secp521r1 | openssl ec -conv_form compressed | openssl pkcs8 -topk8 "
         "-scrypt "
         "-passout pass:x -out {0}",
         Format::pem_pkcs8, Kind::ecdsa, "ecdsa-sha2-nistp521", "x"},
        {"openssl genpkey -algorithm ed25519 -out {0}", Format::pem_pkcs8, Kind::ed25519, "ssh-ed25519", ""},
        {"openssl genpkey -algorithm ed25519 -aes128 -pass pass:x -out {0}", Format::pem_pkcs8, Kind::ed25519,
         "ssh-ed25519", "x"},
        {"openssl genrsa 2048 | openssl pkcs8 -topk8 -v1 PBE-SHA1-3DES -passout pass:x -out {0}",
         Format::pem_pkcs8, Kind::rsa, "rsa-sha2-256", "x"},
        {"openssl dsaparam -genkey 1024 | openssl dsa -aes128 -passout pass:x -out {0}", Format::pem_dsa,
         Kind::unknown, "", "x"},
    };

    for (const auto& [make, format, kind, signature, passphrase] : rows) {
        SCOPED_TRACE(make);
        const support::TemporaryFolder folder;
        const auto file = (folder / "key").string();
        output_of(fmt::format(fmt::runtime(make), file));
        const auto text = *read_file(file);
        EXPECT_EQ(detect_format(text), format);
        const auto imported = import_key(text, passphrase);
        ASSERT_TRUE(imported) << imported.error();
        EXPECT_EQ(imported->key_type, kind);
        EXPECT_EQ(imported->original_format, format);
        EXPECT_EQ(imported->original_private_key->view(), text);
        EXPECT_FALSE(imported->comment);
        EXPECT_EQ(PublicKey::from_line(imported->public_key)->blob(), blob_by_openssl(file, passphrase));

        ASSERT_TRUE(replace_file(file, imported->private_key.view()));
        ASSERT_TRUE(replace_file(folder / "passphrase", passphrase));
        const auto seen = output_of(fmt::format("puttygen -l -E sha256 --old-passphrase {} {}",
                                                (folder / "passphrase").string(), file));
        EXPECT_TRUE(seen.contains(imported->fingerprint)) << seen;
        if (!signature.empty()) { // OpenSSH 10 knows no DSA keys
            EXPECT_EQ(output_of("ssh-keygen -y -P '" + passphrase + "' -f " + file),
                      imported->public_key + "\n");
            expect_signs(*parse_private_key(imported->private_key.view(), passphrase), signature, folder);
        }
        if (!passphrase.empty()) {
            EXPECT_EQ(error_of(text, "wrong"), "Incorrect passphrase");
            for (const std::optional<std::string_view> none : {std::optional<std::string_view>(), {""}})
                EXPECT_EQ(error_of(text, none), "Passphrase required for encrypted key");
        }
    }
}

// Servers that know nothing newer want such signatures, and ssh-keygen refuses to check them.
TEST(Signing, KnowsTheOldFormOfRsa) {
    const support::TemporaryFolder folder;
    const auto file = (folder / "key").string();
    output_of("openssl genrsa -out " + file + " 2048; openssl pkey -pubout -out " + file + ".pub -in " +
              file);
    const auto key = *parse_private_key(import_key(*read_file(file), {})->private_key.view(), {});
    const auto blob = key.sign(key.signature_algorithm(0), as_bytes("message"));
    ASSERT_TRUE(blob) << blob.error();
    wire::Reader reader(*blob);
    EXPECT_EQ(reader.text(), "ssh-rsa");
    ASSERT_TRUE(replace_file(folder / "signature", reader.text()));
    EXPECT_EQ(output_of(fmt::format("printf message | openssl dgst -sha1 -verify {}.pub -signature {}", file,
                                    (folder / "signature").string())),
              "Verified OK\n");
    EXPECT_EQ(key.signature_algorithm(2), "rsa-sha2-256");
    EXPECT_EQ(key.signature_algorithm(6), "rsa-sha2-512");
}

TEST(Import, KeepsAnOpensshKeyAsItIs) {
    const support::TemporaryFolder folder;
    const auto file = (folder / "key").string();
    output_of("ssh-keygen -q -t ed25519 -a 1 -C 'my key' -N pass -f " + file);
    const auto text = *read_file(file);
    std::string windows;
    for (const char c : text.substr(0, text.size() - 1))
        windows += c == '\n' ? "\r\n" : std::string(1, c);
    for (const auto& form : {text, windows}) {
        const auto imported = import_key_blocking(form, "pass");
        ASSERT_TRUE(imported) << imported.error();
        EXPECT_EQ(imported->private_key.view(), text);
        EXPECT_EQ(
            json::to_secret_text(*imported).view(),
            fmt::format(R"({{"private_key":{},"original_private_key":null,"original_format":null,)"
                        R"("public_key":"{}","fingerprint":"{}","key_type":"ed25519","comment":"my key"}})",
                        json::to_text(text), velith::text::trim(*read_file(file + ".pub")),
                        fingerprint_by_ssh_keygen(file)));
    }
    std::string one_line = text;
    std::erase(one_line, '\n');
    const auto rewrapped = import_key(one_line, "pass")->private_key;
    EXPECT_TRUE(rewrapped.view().ends_with("KEY-----\n"));
    ASSERT_TRUE(replace_file(file, rewrapped.view()));
    EXPECT_EQ(output_of("ssh-keygen -y -P pass -f " + file), *read_file(file + ".pub"));

    EXPECT_EQ(error_of(text), "Passphrase required for encrypted key");
    EXPECT_EQ(error_of(text, "wrong"), "Incorrect passphrase");
    EXPECT_EQ(error_of(with_rounds(text, 513)),
              "The key asks for 513 key-derivation rounds; at most 512 are supported");

    auto container = *read_armour(text, openssh_label);
    std::ranges::copy(as_bytes("\n\xff"), container.begin() + as_text(container).find("-ctr"));
    EXPECT_EQ(error_of(write_armour(container, openssh_label).view(), "pass"),
              "The key's cipher aes256??tr is not supported");
}

constexpr std::string_view putty_key = R"(PuTTY-User-Key-File-3: ssh-ed25519
Encryption: aes256-cbc
Comment: 
Public-Lines: 2
AAAAC3NzaC1lZDI1NTE5AAAAINctxmemDGBZtcOnmpCZGvJSIV2/IBBhdi0QdxOT
59ZR
Key-Derivation: Argon2id
Argon2-Memory: 8192
Argon2-Passes: 13
Argon2-Parallelism: 2
Argon2-Salt: 96fd59ad58905f220a3aebcfe8e70fe4
Private-Lines: 1
sWHLuP4ts+SNxOewI2GXliCGz62ZY+FsQAvJohWW2XmWI3kXy6uNl15fhaJKFwZx
Private-MAC: 9a69b0901a3910041b888c2926a97dfdf9a54114a730a0e93e0f242294981d79
)";

TEST(Import, RewritesAPuttyKey) {
    const auto imported = import_key(putty_key, "secret");
    ASSERT_TRUE(imported) << imported.error();
    EXPECT_EQ(imported->key_type, Kind::ed25519);
    EXPECT_EQ(imported->original_format, Format::ppk_v3);
    EXPECT_EQ(imported->fingerprint, "SHA256:KERsPoZcm8XiRoJswwFxCfVpNAQYitmnslJRxNWyogg");
    const support::TemporaryFolder folder;
    ASSERT_TRUE(replace_file(folder / "key", imported->private_key.view()));
    EXPECT_EQ(output_of("ssh-keygen -y -P secret -f " + (folder / "key").string()),
              imported->public_key + "\n");
    EXPECT_EQ(error_of(putty_key), "Passphrase required for encrypted key");
    EXPECT_EQ(error_of(putty_key, "wrong"), "Incorrect passphrase");
}

TEST(Import, RefusesWhatItCantTake) {
    const auto encrypted = [](std::string_view body) {
        return fmt::format("-----BEGIN ENCRYPTED PRIVATE KEY-----\n{}\n-----END ENCRYPTED PRIVATE KEY-----\n",
                           body);
    };
    auto security_key = make_fields("sk-ssh-ed25519@openssh.com", {Bytes(32), as_bytes("ssh:")});
    security_key.push_back(1);
    wire::put_string(security_key, std::string_view("handle"));
    wire::put_string(security_key, std::string_view());

    const auto no_key = "Not a private key in the OpenSSH, PEM or PuTTY format";
    const auto too_much = "The key asks for more key-derivation work than is supported";
    const std::pair<std::string, std::string_view> rows[] = {
        {"", no_key},
        {"ssh-ed25519 AAAA", no_key},
        {"-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n", no_key},
        {"-----BEGIN RSA PRIVATE KEY-----\nAAAA\n-----END RSA PRIVATE KEY-----\n",
         "The private key is damaged"},
        {"-----BEGIN PRIVATE KEY-----", "The private key is damaged"},
        {"-----BEGIN RSA PRIVATE KEY-----\nProc-Type: 4,ENCRYPTED\nDEK-Info: none\n\nAAAA",
         "The private key is damaged"},
        {write_container(*ParsedKey::from_fields(security_key), {}).reveal(),
         "A security-key (FIDO2) key cannot be copied"},
        {std::string(putty_key).replace(putty_key.find("8192"), 4, "999999"), too_much},
        // 10,000,001 rounds of PBKDF2.
        {encrypted("MF8wSwYJKoZIhvcNAQUNMD4wHQYJKoZIhvcNAQUMMBAECAARIjNEVWZ3AgQAmJaBMB0GCWCGSAFlAwQBKgQQABEiM"
                   "0RVZneImaq7zN3u"
                   "/wQQABEiM0RVZneImaq7zN3u/w=="),
         too_much},
        // scrypt with N 16384, r 8 and p 33.
        {encrypted("MGMwTwYJKoZIhvcNAQUNMEIwIQYJKwYBBAHaRwQLMBQECAARIjNEVWZ3AgJAAAIBCAIBITAdBglghkgBZQMEASoEE"
                   "AARIjNEVWZ3iJmq"
                   "u8zd7v8EEAARIjNEVWZ3iJmqu8zd7v8="),
         too_much},
    };
    for (const auto& [text, error] : rows) {
        SCOPED_TRACE(text);
        EXPECT_EQ(error_of(text), error);
        EXPECT_EQ(error_of(text, "passphrase"), error);
    }
}

TEST(Import, RefusesKeysWithEndlessNumbers) {
    const support::TemporaryFolder folder;
    const auto error_with = [&](std::size_t prime_size, std::size_t exponent_size, std::string_view label,
                                std::string_view kind = "dsaEncryption") {
        const auto description =
            fmt::format("asn1=SEQUENCE:key\n"
                        "[key]\nversion=INT:0\nkind=SEQUENCE:kind\nx=OCTWRAP,INT:0x{}\n"
                        "[kind]\nname=OID:{}\ngroup=SEQUENCE:group\n"
                        "[group]\np=INT:0x{}\nq=INT:11\ng=INT:2\n",
                        std::string(2 * exponent_size, '7'), kind, std::string(2 * prime_size, '7'));
        EXPECT_TRUE(replace_file(folder / "key", description));
        output_of(
            fmt::format("openssl asn1parse -noout -genconf {0} -out {0}.der", (folder / "key").string()));
        return error_of(write_armour(as_bytes(*read_file(folder / "key.der")), label).view());
    };
    const auto refused = "This kind of key is not supported";
    for (const auto label : {"PRIVATE KEY", "RSA PRIVATE KEY", "DSA PRIVATE KEY"}) {
        SCOPED_TRACE(label);
        EXPECT_EQ(error_with(128, 20, label), "");
        EXPECT_EQ(error_with(128, 200, label), refused);
        EXPECT_EQ(error_with(2100, 20, label), refused);
        EXPECT_EQ(error_with(20'000, 20'000, label), refused);
        EXPECT_EQ(error_with(1200, 500'000, label, "dhKeyAgreement"), refused);
    }

    // In bytes. The sizes of real keys are taken.
    const auto takes_rsa = [](std::size_t modulus, std::size_t exponent, std::size_t factor) {
        auto fields = make_fields("ssh-rsa", {});
        for (const auto size : {modulus, exponent, modulus, factor, factor, factor})
            wire::put_integer(fields, Bytes(size, 0x77));
        return to_openssl(fields) != nullptr;
    };
    EXPECT_TRUE(takes_rsa(2048, 3, 1024));
    EXPECT_TRUE(takes_rsa(384, 384, 192));
    EXPECT_FALSE(takes_rsa(2048, 2000, 1024));
    EXPECT_FALSE(takes_rsa(2048, 3, 2048));
}

// The headers of the older form may name any cipher that OpenSSL has, also those that nobody writes keys
// with.
TEST(Import, SurvivesEveryCipherInTheHeaders) {
    const auto names = output_of("openssl list -cipher-algorithms | tr -cs 'A-Za-z0-9-' ' '");
    for (const auto name : text::split_words(names))
        for (const std::size_t iv_size : {0, 4, 8, 12, 16})
            for (const std::size_t size : {0, 1, 48}) {
                const auto pem = fmt::format(
                    "-----BEGIN RSA PRIVATE KEY-----\nProc-Type: 4,ENCRYPTED\nDEK-Info: {}{}{}\n\n{}", name,
                    iv_size ? "," : "", to_hex(Bytes(iv_size)), base64::encode(Bytes(size)));
                EXPECT_NE(error_of(pem, "pass"), "") << pem;
            }
}

TEST(Import, SurvivesDamage) {
    const auto pem = output_of("openssl ecparam -genkey -name prime256v1 -noout");
    const auto key = *read_armour(pem, "EC PRIVATE KEY");
    const auto blob = import_key(pem, {})->public_key;
    for (std::size_t i = 0; i < key.size(); ++i) {
        EXPECT_NE(error_of(write_armour(ByteView(key).first(i), "EC PRIVATE KEY").view()), "") << i;
        for (const std::uint8_t change : {0x01, 0x80, 0xff}) {
            auto changed = key;
            changed[i] ^= change;
            const auto imported = import_key(write_armour(changed, "EC PRIVATE KEY").view(), {});
            if (imported)
                EXPECT_EQ(imported->public_key, blob) << i;
        }
    }
}

} // namespace
} // namespace velith::ssh::keys
