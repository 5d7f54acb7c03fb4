/*
 * Opens encrypted settings records and checks how each fault in one is reported. The data key
 * unwraps the record's own content key, which then opens the payload together with its additional
 * data. decrypt_settings_record names the fault in detail and settings_decrypt reduces it to a
 * general answer, so the table compares both. One fixed record checks the format itself, and
 * sealed() makes records with other contents.
 */
#include "crypto/key_hierarchy.h"
#include "crypto/primitives.h"
#include "settings/settings_sync.h"
#include "utils/base64.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::settings_sync {
namespace {

const crypto::SecureBytes data_key(Bytes(32, 0x11));

// As another device made it.
EncryptedSettingsRecord known_record() {
    // Sealed under data_key, so neither of the two can be changed alone.
    return *json::read<EncryptedSettingsRecord>(
        R"({"userId":"u1","encryptedCek":"V6McqCgqbsb8p+UrHPkwGgnIQyokHwcHuFGeFiEbR8m3K1TdTamwggiqgQeV3/q7",)"
        R"("cekNonce":"AQEBAQEBAQEBAQEB","encryptedPayload":"BsFDfQAbsn9YKvOWdKWv3pZPcXKzp4LF23Cx7kRvsHU=",)"
        R"("payloadNonce":"AgICAgICAgICAgIC",)"
        R"("payloadAad":"user_id:u1|entry_id:settings-u1|type:settings|version:1"})");
}

// The record with another payload, sealed by the same rules but for its additional data.
EncryptedSettingsRecord sealed(std::string_view settings, std::string_view aad) {
    // The user and the payloadAad stay those of the known record. The given aad is used only for
    // sealing, so one that differs yields a record whose tag does not match.
    auto record = known_record();
    const auto cek = crypto::random_key();
    const auto wrap = *crypto::wrap_personal_cek(cek.as_array(), data_key.as_array(), "settings-u1");
    // The constant nonce does not repeat under one key, because each call makes a new key and
    // seals a single payload with it.
    const crypto::Nonce nonce{};
    record.encryptedCek = base64::encode(wrap.sealed);
    record.cekNonce = base64::encode(wrap.nonce);
    record.encryptedPayload =
        base64::encode(*crypto::chacha20poly1305_encrypt(as_bytes(settings), cek.as_array(), nonce, aad));
    record.payloadNonce = base64::encode(nonce);
    return record;
}

TEST(SettingsSync, OpensTheAccountsRecord) {
    EXPECT_EQ(settings_decrypt(known_record(), data_key, "u1").value().view(), R"({"theme":"dark"})");
    // Decryption asks only for valid UTF-8; whether the text is JSON is not its concern.
    EXPECT_EQ(settings_decrypt(sealed("no JSON", known_record().payloadAad), data_key, "u1").value().view(),
              "no JSON");
}

TEST(SettingsSync, RefusesEverythingElse) {
    const std::string other = "Vault encryption operation failed.";
    const std::string malformed = "Invalid vault data format.";
    const std::string unopened = "Failed to decrypt vault entry. The password may be incorrect.";
    const std::string tag = "Decryption failed: Authentication tag invalid or wrong key";
    using Record = EncryptedSettingsRecord;

    // Each row keeps the faults of the rows before it: the check that comes first answers.
    const struct {
        // Lambdas without captures convert to this plain function pointer, so each row can carry
        // its own change.
        void (*spoil)(Record&);
        std::string display, answer;
    } rows[] = {
        {[](Record& record) { record.encryptedPayload[0] = 'C'; }, "Vault decryption failed: " + tag,
         unopened},
        {[](Record& record) { record.encryptedCek[0] = 'W'; }, "Crypto error: " + tag, other},
        {[](Record& record) { record.payloadNonce = "AgICAgICAgICAgICAg=="; },
         "Invalid vault payload: Invalid payload nonce length", malformed},
        {[](Record& record) { record.payloadNonce = "A"; },
         "Invalid vault payload: Invalid payload nonce Base64: Base64 decoding failed: Invalid input length: "
         "1",
         malformed},
        {[](Record& record) { record.encryptedPayload = "A"; },
         "Invalid vault payload: Invalid payload Base64: Base64 decoding failed: Invalid input length: 1",
         malformed},
        {[](Record& record) { record.cekNonce = "AQEBAQEBAQEBAQE="; },
         "Invalid vault payload: Invalid CEK nonce length", malformed},
        {[](Record& record) { record.encryptedCek = "A"; },
         "Invalid vault payload: Invalid CEK Base64: Base64 decoding failed: Invalid input length: 1",
         malformed},
        {[](Record& record) { record.payloadAad.back() = '2'; },
         "Crypto error: Entry is not this account's settings record", other},
        {[](Record& record) { record.userId = "u2"; },
         "Crypto error: Settings record belongs to another account", other},
    };

    // Made once outside the loop, so that the faults pile up.
    auto record = known_record();
    for (const auto& [spoil, display, answer] : rows) {
        spoil(record);
        EXPECT_EQ(decrypt_settings_record(record, data_key, "u1").error().display(), display);
        EXPECT_EQ(settings_decrypt(record, data_key, "u1").error(), answer);
    }
    const auto aad = known_record().payloadAad;
    // The brace is byte 0, so the bad one is reported at 1. The tag matches here, and the text is
    // checked only after decryption.
    EXPECT_EQ(decrypt_settings_record(sealed("{\xff}", aad), data_key, "u1").error().display(),
              "Invalid vault payload: Invalid UTF-8 in decrypted payload: invalid UTF-8 at byte 1");
    // Sealed with empty additional data while the record states the usual one, so the tag fails
    // although key and nonce are right.
    EXPECT_EQ(settings_decrypt(sealed("{}", ""), data_key, "u1").error(), unopened);
}

} // namespace
} // namespace velith::settings_sync
