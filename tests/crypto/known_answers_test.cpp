/*
 * Runs the key derivations, unwraps and signatures on fixed inputs and compares each result with a
 * stored answer. Two test keys feed nearly all rows of one table, and binary results become hex or
 * base64 text first, so a single loop can compare them all. The unwrap rows start from stored
 * ciphertext and so check that old data can still be read. The deriving and signing rows check
 * exact output, which works for signatures because Ed25519 gives the same one each time.
 */
#include "crypto/device_identity.h"
#include "crypto/key_hierarchy.h"
#include "crypto/primitives.h"
#include "crypto/recovery.h"
#include "crypto/recovery_proof.h"
#include "crypto/sealed_files.h"
#include "crypto/signed_key_list.h"
#include "support/bytes.h"
#include "support/keys.h"
#include "utils/base64.h"

#include <gtest/gtest.h>

namespace velith::crypto {
namespace {

Bytes sealed(std::string_view text) {
    return base64::decode(text).value();
}

// 24 words of 11 bits make 264 bits: 256 for the key and 8 for the checksum. The last word carries
// the checksum, which is why it differs from the 23 before it.
std::string words_of_zeros() {
    std::string words;
    for (int i = 0; i < 23; ++i)
        words += "abandon ";
    return words + "art";
}

// As the program writes it, but with a key that is given.
Bytes known_hosts_file(std::string_view key) {
    // The 12 zero bytes are the nonce at the head of the file. They must equal the empty nonce
    // given to the encryption below, or the file would not open.
    Bytes file(12);
    // "u1" is bound in as additional data, so the table has to open the file with the same "u1".
    const auto text = chacha20poly1305_encrypt(as_bytes(R"({"version":1,"known_hosts":"mine"})"),
                                               SecureBytes(test::from_hex(key)).as_array(), {}, "u1")
                          .value();
    file.insert(file.end(), text.begin(), text.end());
    return file;
}

// Servers, other devices and files hold what was made with these functions: with another result here people
// are locked out of their vaults.
TEST(KnownAnswers, StayTheSameForGood) {
    const auto key = test::counting_key().as_array();
    const auto dek = test::data_key().as_array();
    const Salt salt{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    // Gets the device key and a label, while the row at the end of the table seals with a literal
    // key. That row opens only if key and label still lead to those same 32 bytes.
    const SealedFiles known_hosts(key, "velith-known-hosts-seal-v1", "known_hosts", 1);

    const struct {
        const char* what;
        std::string got, expected;
    } rows[] = {
        {"key from an export key", to_hex(hkdf_sha256(key, "velith-vault-kek")),
         "e089046041d87aecdb2f37610d311e37ba77c97d09b5400ab76327a26dd742ac"},
        {"data key on the server",
         to_hex(derive_kek_and_unwrap_dek_from_export_key(
                    key, sealed("RIVaDbuLMAzYYmYpTM75BL8u/fLCxnZnKmFQGinJGeF8Hu1TdAOvNUFduwaXhxQx"), {},
                    {"3f1c", 2})
                    .value()),
         to_hex(dek)},
        {"content key of a team's record",
         to_hex(
             unwrap_cek(sealed("WWfmKBmxNcrkqF4/8yKmt662tsq+gLIL59QVzlCtPtAWGCgQkie33kh0KuqSEmgD"), {}, dek)
                 .value()),
         to_hex(key)},
        {"data key under a recovery key",
         to_hex(recover_dek_with_recovery_key(
                    words_of_zeros(),
                    sealed("3UWl/BcTejja+NU+MW9KT4lNa+IKoScrUIQRfHCsOK98YcbJXpGudHAE82vBF31Z"), {})
                    .value()),
         to_hex(dek)},
        {"key from a password", to_hex(argon2id_derive(as_bytes("password"), salt, {8, 1, 1}).value()),
         "3a008963c65f7ffa7331a90babd1fd17ea9f03bd05356b857ceb43f7b7080adc"},
        {"device identity", attest(key, "https://api.example.com", "u1", "challenge").value().public_key,
         "euw6kpY/kur+of61SSOMg4kXQm/mBvq8BdGDmcG1hS0="},
        {"recovery-proof key", base64::encode(proof_public_key(dek, "u1")),
         "hb5eyFCOwqmDeSU99L23SDKdUjvnk4quxioilrRnP3Q="},
        {"signed key list", sign_signed_key_list(SigningKey(key), "u1", {9}, 1700000000).value().signature,
         "PYK5eLjOKVmHmqhgtfmX7x/f8IureBXSpg8YALEOL0mM3pBncv1O7HnL4MQSoEK+05tTvrbGv5/+cIxzpYPaCA=="},
        {"name of an account's files", account_file_stem("u1"),
         "bb82030dbc2bcaba32a90bf2e207a84a856fc5f033b77c480836ab6f77f40f19"},
        {"known hosts",
         known_hosts
             .open<std::string>(
                 known_hosts_file("16fe5262b35b7fbb0e8f4d9f717673b1ed9caa3d925dd4e55a968dfe7604140d"), "u1")
             .value(),
         "mine"},
    };

    // EXPECT goes on after a mismatch, so one run names all rows that changed.
    for (const auto& [what, got, expected] : rows)
        EXPECT_EQ(got, expected) << what;
}

} // namespace
} // namespace velith::crypto
