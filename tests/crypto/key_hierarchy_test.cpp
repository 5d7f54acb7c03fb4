/*
 * Checks how keys are wrapped with other keys: content keys, team keys and the vault key (DEK),
 * the last with a device key, a password, an export key or a recovery key. The table of kinds
 * gives every wrap the same shape, so one test can try each of them with changed bytes, other
 * keys, other ids and the unwrapping of every other kind. Further tests cover passwords, team
 * keys, the texts that wraps are bound to, key lengths and the JSON for the server.
 */
#include "crypto/bip39.h"
#include "crypto/key_hierarchy.h"
#include "crypto/primitives.h"
#include "crypto/recovery.h"
#include "support/keys.h"
#include "utils/json.h"

#include <functional>
#include <gtest/gtest.h>

namespace velith::crypto {
namespace {

using test::data_key;

const auto not_authentic = CryptoError::DecryptionFailed("Authentication tag invalid or wrong key");
// 8 KiB of memory, one pass and one lane. That is the least memory Argon2 takes for one lane,
// which keeps the many derivations below quick.
constexpr Argon2Params cheap{8, 1, 1};

using Unwrapped = Result<SecureBytes, CryptoError>;

// Drops first_use and keeps the key, so that team keys fit the table of kinds.
Unwrapped unwrap_tek(const CekWrapResult& wrap, KeyView key, const TekBinding& binding) {
    return TRY(unwrap_tek_any(wrap.sealed, wrap.nonce, key, binding)).tek;
}

// Every kind of wrap, most of them bound to the account, entry or team `id`. A password's has the most parts,
// so it stands for all.
struct Kind {
    const char* name;
    // Here `secret` is the key being wrapped and `key` is what opens it again. For the password
    // kind the bytes of `key` are the password.
    std::function<PasswordWrap(KeyView secret, KeyView key, const std::string& id)> wrap;
    std::function<Unwrapped(const PasswordWrap&, KeyView key, const std::string& id)> unwrap;
    // False where the wrap ignores `id`. It would then open under any id, so the test must not
    // expect a refusal.
    bool bound = true;
};

// Fills the parts that only a password wrap has. The cost must be a valid one: when such a wrap is
// tried as a password's, the derivation has to succeed for the attempt to end in the
// authentication error and not in one from Argon2.
PasswordWrap carried(CekWrapResult wrap) {
    return {std::move(wrap), {}, cheap};
}

const Kind kinds[] = {
    {"record of a team", [](auto secret, auto key, auto&) { return carried(*wrap_cek(secret, key)); },
     [](auto& wrap, auto key, auto&) { return unwrap_cek(wrap.sealed, wrap.nonce, key); }, false},
    {"personal record",
     [](auto secret, auto key, auto& id) { return carried(*wrap_personal_cek(secret, key, id)); },
     [](auto& wrap, auto key, auto& id) { return unwrap_personal_cek(wrap.sealed, wrap.nonce, key, id); }},
    {"team key",
     [](auto secret, auto key, auto& id) {
         // The link and version are fixed here and in the unwrapping, so the team id is all that
         // varies.
         return carried(*wrap_tek_as(secret, key, {id, "link", 1}, false));
     },
     [](auto& wrap, auto key, auto& id) { return unwrap_tek(wrap, key, {id, "link", 1}); }},
    {"device",
     [](auto secret, auto key, auto& id) { return carried(*wrap_dek_with_device_key(secret, key, id)); },
     [](auto& wrap, auto key, auto& id) { return unwrap_dek_with_device_key(wrap, key, id); }},
    {"password",
     [](auto secret, auto key, auto& id) { return *wrap_dek_with_local_password(secret, key, id, cheap); },
     [](auto& wrap, auto key, auto& id) { return unwrap_dek_with_local_password(wrap, key, id); }},
    {"server",
     [](auto secret, auto key, auto& id) {
         // Of the whole setup result only the wrapped key and its nonce are needed, because
         // unwrapping starts from the export key again.
         auto result = *setup_encryption_with_export_key(secret, key, {id, 1});
         return carried({std::move(result.encryptedDek), result.dekNonce});
     },
     [](auto& wrap, auto key, auto& id) {
         return derive_kek_and_unwrap_dek_from_export_key(key, wrap.sealed, wrap.nonce, {id, 1});
     }},
    {"recovery key",
     [](auto secret, auto key, auto&) { return carried(*wrap_with_aad(secret, key, "recovery_wrap")); },
     [](auto& wrap, auto key, auto&) {
         // The recovery key is entered as words. Its 32 bytes become 24 words, which are read back
         // into the same bytes before the wrap is opened.
         return recover_dek_with_recovery_key(to_mnemonic(key).view(), wrap.sealed, wrap.nonce);
     },
     false},
};

// The error must be the same whatever was wrong, so that it does not tell which part failed. The
// ASSERT leaves this function alone; the calling test goes on with its next case.
void expect_refused(const Kind& kind, const PasswordWrap& wrap, KeyView key, const std::string& id) {
    const auto opened = kind.unwrap(wrap, key, id);
    ASSERT_FALSE(opened) << kind.name;
    EXPECT_EQ(opened.error(), not_authentic) << kind.name;
}

TEST(KeyHierarchy, AWrapOpensOnlyWhereItBelongs) {
    const auto secret = random_key();
    const auto key = random_key();

    for (const auto& kind : kinds) {
        const auto wrap = kind.wrap(secret.as_array(), key.as_array(), "a");
        // 32 bytes of key and 16 of authentication tag.
        ASSERT_EQ(wrap.sealed.size(), 48u) << kind.name;
        EXPECT_EQ(kind.unwrap(wrap, key.as_array(), "a").value(), secret) << kind.name;
        // Wrapping the same key again must give something else, so each wrap needs fresh
        // randomness, such as a new nonce.
        EXPECT_NE(kind.wrap(secret.as_array(), key.as_array(), "a"), wrap) << kind.name;

        // Goes through all 48 bytes, so both the encrypted key and the tag are covered.
        for (std::size_t i = 0; i < wrap.sealed.size(); ++i) {
            auto changed = wrap;
            changed.sealed[i] ^= 1;
            expect_refused(kind, changed, key.as_array(), "a");
        }
        for (std::size_t i = 0; i < wrap.nonce.size(); ++i) {
            auto changed = wrap;
            changed.nonce[i] ^= 1;
            expect_refused(kind, changed, key.as_array(), "a");
        }
        auto other_key = key;
        // The last byte, which would go unnoticed if a key were cut short.
        other_key[31] ^= 1;
        expect_refused(kind, wrap, other_key.as_array(), "a");
        if (kind.bound)
            expect_refused(kind, wrap, key.as_array(), "b");
        // The wrap and the key are right, but the kind is not. Each kind must therefore mix in
        // something of its own, or a wrap could be passed off as one of another kind. With seven
        // kinds this makes 42 pairs.
        for (const auto& other : kinds)
            if (&other != &kind)
                expect_refused(other, wrap, key.as_array(), "a");
    }
}

TEST(KeyHierarchy, AVaultOpensWithItsPassword) {
    const auto dek = random_key();
    const auto wrap = *wrap_dek_with_local_password(dek.as_array(), as_bytes("right"), "a", cheap);
    // The cost travels with the wrap, as the salt does, so unwrapping needs just the password and
    // the account.
    EXPECT_EQ(wrap.cost, cheap);
    EXPECT_EQ(*unwrap_dek_with_local_password(wrap, as_bytes("right"), "a"), dek);

    auto changed = wrap;
    changed.salt[0] ^= 1;
    // A wrong password, another account and a changed salt all look alike. The fourth case derives
    // the right key from the password but opens the wrap as a device's, so knowing the derived key
    // is not enough to change its kind.
    for (const auto& opened :
         {unwrap_dek_with_local_password(wrap, as_bytes("wrong"), "a"),
          unwrap_dek_with_local_password(wrap, as_bytes("right"), "b"),
          unwrap_dek_with_local_password(changed, as_bytes("right"), "a"),
          unwrap_dek_with_device_key(wrap, argon2id_derive(as_bytes("right"), wrap.salt, cheap)->as_array(),
                                     "a")}) {
        ASSERT_FALSE(opened);
        EXPECT_EQ(opened.error(), not_authentic);
    }
    // 7 KiB is below the minimum of 8, and the error from Argon2 is passed on.
    EXPECT_EQ(wrap_dek_with_local_password(dek.as_array(), as_bytes("x"), "a", {7, 1, 1}).error().kind(),
              CryptoError::Kind::Argon2);
}

TEST(KeyHierarchy, ATeamKeyTellsHowItCameIn) {
    const TekBinding binding{"t", "link", 1};
    const auto tek = random_key();
    const auto dek = random_key();
    // The flag is not handed to the unwrapping but found out by it, so it must be told correctly
    // for both values.
    for (const bool first_use : {false, true}) {
        const auto wrap = *wrap_tek_as(tek.as_array(), dek.as_array(), binding, first_use);
        const auto unwrapped = unwrap_tek_any(wrap.sealed, wrap.nonce, dek.as_array(), binding);
        ASSERT_TRUE(unwrapped);
        EXPECT_EQ(unwrapped->tek, tek);
        EXPECT_EQ(unwrapped->first_use, first_use);
        // The version and the link are bound as well as the team, and a change in either one is
        // enough to refuse.
        EXPECT_EQ(unwrap_tek(wrap, dek.as_array(), {"t", "link", 2}).error(), not_authentic);
        EXPECT_EQ(unwrap_tek(wrap, dek.as_array(), {"t", "other", 1}).error(), not_authentic);
    }
}

TEST(KeyHierarchy, NothingIsWrappedWithoutAPlainBinding) {
    const auto account = CryptoError::EncryptionFailed("A vault key is bound to a plain account id");
    const auto version = CryptoError::EncryptionFailed("A vault key is bound to a positive version");
    EXPECT_EQ((DekWrapBinding{"3f1c", 2}.aad()), "dek_wrap_v2|user_id:3f1c|dek_version:2");
    // Version 0 is wrong too, so the error shows that the account is checked first. Both
    // separators are forbidden in an account id, as "a|b" could otherwise pass for more than one
    // field.
    for (const char* id : {"", "a|b", "a:b"})
        EXPECT_EQ((DekWrapBinding{id, 0}.aad().error()), account);
    EXPECT_EQ((DekWrapBinding{"a", 0}.aad().error()), version);
    EXPECT_EQ((DekWrapBinding{"a", -1}.aad().error()), version);

    const auto& key = data_key();
    const auto wrap_for_server = [&](std::string_view export_key, const DekWrapBinding& binding) {
        return setup_encryption_with_export_key(key.as_array(), as_bytes(export_key), binding).error();
    };
    EXPECT_EQ(wrap_for_server("", {"a", 1}), CryptoError::KeyDerivationFailed("exportKey must not be empty"));
    // Both the export key and the version are bad. The version is reported, so the binding is
    // checked before a key is derived.
    EXPECT_EQ(wrap_for_server("", {"a", 0}), version);

    const auto team = CryptoError::InvalidKey("A team key needs its team id");
    const auto link = CryptoError::InvalidKey("A team key needs its version and chain link");
    // Unlike an account id, a team id and a link may contain "|" and ":", and they are written as
    // they are.
    EXPECT_EQ((TekBinding{"t|1", "l:2", 3}.aad("tek_wrap")), "tek_wrap|team_id:t|1|tek_version:3|link:l:2");
    // With everything missing the team id is reported first; the version and the link share one
    // message.
    EXPECT_EQ((TekBinding{"", "", 0}.aad("tek_wrap").error()), team);
    EXPECT_EQ((TekBinding{"t", "", 1}.aad("tek_wrap").error()), link);
    EXPECT_EQ((TekBinding{"t", "l", 0}.aad("tek_wrap").error()), link);
    // The wrap is empty, yet the binding is what gets reported, so it is checked before anything
    // is decrypted.
    EXPECT_EQ(unwrap_tek({}, key.as_array(), {"", "l", 1}).error(), team);

    EXPECT_EQ(wrap_personal_cek(key.as_array(), key.as_array(), "").error(),
              CryptoError::InvalidKey("A personal entry key needs its entry id"));
}

TEST(KeyHierarchy, OpensOnlyKeysOf32Bytes) {
    const auto& key = data_key();
    // Sealed with the right key, nonce and label, so it authenticates. What refuses it is the
    // length of the key inside: 32 bytes expected, 16 found.
    const auto sealed = *chacha20poly1305_encrypt(Bytes(16), key.as_array(), {}, "cek_wrap");
    EXPECT_EQ(unwrap_cek(sealed, {}, key.as_array()).error(), CryptoError::InvalidKeyLength(32, 16));
}

TEST(KeyHierarchy, WritesTheWrapForTheServer) {
    // Bytes are written as arrays of numbers from 0 to 255, not as Base64. Fields that were not
    // set are still written, with the nonce at its full 12 bytes and the salt at 16.
    EncryptionSetupResult result;
    result.encryptedDek = {1, 255};
    EXPECT_EQ(json::to_text(result), R"({"encryptedDek":[1,255],"dekNonce":[0,0,0,0,0,0,0,0,0,0,0,0],)"
                                     R"("argon2Salt":[0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0],)"
                                     R"("argon2Params":{"memoryKb":0,"iterations":0,"parallelism":0}})");
}

} // namespace
} // namespace velith::crypto
