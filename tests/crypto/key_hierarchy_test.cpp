#include "crypto/key_hierarchy.h"
#include "crypto/primitives.h"
#include "support/keys.h"
#include "utils/base64.h"
#include "utils/json.h"

#include <functional>
#include <gtest/gtest.h>

namespace velith::crypto {
namespace {

using test::counting_key;
using test::data_key;

const auto not_authentic = CryptoError::DecryptionFailed("Authentication tag invalid or wrong key");
constexpr Argon2Params cheap{8, 1, 1};

// Every kind of wrap, bound to the account, entry or team `id`.
struct Kind {
    const char* name;
    std::function<CekWrapResult(KeyView secret, KeyView key, const std::string& id)> wrap;
    std::function<Result<SecureBytes, CryptoError>(const CekWrapResult&, KeyView key, const std::string& id)>
        unwrap;
};

Result<SecureBytes, CryptoError> unwrap_tek(const CekWrapResult& wrap, KeyView key,
                                            const TekBinding& binding) {
    return TRY(unwrap_tek_any(wrap.sealed, wrap.nonce, key, binding)).tek;
}

const Kind unbound = {"record of a team", [](auto secret, auto key, auto&) { return *wrap_cek(secret, key); },
                      [](auto& wrap, auto key, auto&) { return unwrap_cek(wrap.sealed, wrap.nonce, key); }};

const Kind bound_kinds[] = {
    {"personal record", [](auto secret, auto key, auto& id) { return *wrap_personal_cek(secret, key, id); },
     [](auto& wrap, auto key, auto& id) { return unwrap_personal_cek(wrap.sealed, wrap.nonce, key, id); }},
    {"team key",
     [](auto secret, auto key, auto& id) { return *wrap_tek_as(secret, key, {id, "link", 1}, false); },
     [](auto& wrap, auto key, auto& id) { return unwrap_tek(wrap, key, {id, "link", 1}); }},
    {"device", [](auto secret, auto key, auto& id) { return *wrap_dek_with_device_key(secret, key, id); },
     [](auto& wrap, auto key, auto& id) { return unwrap_dek_with_device_key(wrap, key, id); }},
    {"server",
     [](auto secret, auto key, auto& id) {
         auto result = *setup_encryption_with_export_key(secret, key, {id, 1});
         return CekWrapResult{std::move(result.encryptedDek), result.dekNonce};
     },
     [](auto& wrap, auto key, auto& id) {
         return derive_kek_and_unwrap_dek_from_export_key(key, wrap.sealed, wrap.nonce, {id, 1});
     }},
};

void expect_refused(const Kind& kind, const CekWrapResult& wrap, KeyView key, const std::string& id) {
    const auto opened = kind.unwrap(wrap, key, id);
    ASSERT_FALSE(opened) << kind.name;
    EXPECT_EQ(opened.error(), not_authentic) << kind.name;
}

TEST(KeyHierarchy, AWrapOpensOnlyWhereItBelongs) {
    std::vector<Kind> kinds(std::begin(bound_kinds), std::end(bound_kinds));
    kinds.push_back(unbound);
    const auto secret = random_key();
    const auto key = random_key();

    for (const auto& kind : kinds) {
        const auto wrap = kind.wrap(secret.as_array(), key.as_array(), "a");
        ASSERT_EQ(wrap.sealed.size(), 48u) << kind.name;
        EXPECT_EQ(*kind.unwrap(wrap, key.as_array(), "a"), secret) << kind.name;
        EXPECT_NE(kind.wrap(secret.as_array(), key.as_array(), "a"), wrap) << kind.name;

        for (std::size_t i = 0; i < wrap.sealed.size(); ++i) {
            auto changed = wrap;
            changed.sealed[i] ^= 1;
            expect_refused(kind, changed, key.as_array(), "a");
        }
        auto changed = wrap;
        changed.nonce[11] ^= 1;
        expect_refused(kind, changed, key.as_array(), "a");
        auto other_key = key;
        other_key[31] ^= 1;
        expect_refused(kind, wrap, other_key.as_array(), "a");
        if (kind.name != unbound.name)
            expect_refused(kind, wrap, key.as_array(), "b");
        for (const auto& other : kinds)
            if (other.name != kind.name)
                expect_refused(other, wrap, key.as_array(), "a");
    }
}

TEST(KeyHierarchy, AVaultOpensWithItsPassword) {
    const auto dek = random_key();
    const auto wrap = *wrap_dek_with_local_password(dek.as_array(), as_bytes("right"), "a", cheap);
    EXPECT_EQ(wrap.cost, cheap);
    EXPECT_EQ(*unwrap_dek_with_local_password(wrap, as_bytes("right"), "a"), dek);

    auto changed = wrap;
    changed.salt[0] ^= 1;
    for (const auto& opened :
         {unwrap_dek_with_local_password(wrap, as_bytes("wrong"), "a"),
          unwrap_dek_with_local_password(wrap, as_bytes("right"), "b"),
          unwrap_dek_with_local_password(changed, as_bytes("right"), "a"),
          unwrap_dek_with_device_key(wrap, argon2id_derive(as_bytes("right"), wrap.salt, cheap)->as_array(),
                                     "a")}) {
        ASSERT_FALSE(opened);
        EXPECT_EQ(opened.error(), not_authentic);
    }
    EXPECT_EQ(wrap_dek_with_local_password(dek.as_array(), as_bytes("x"), "a", {7, 1, 1}).error().kind(),
              CryptoError::Kind::Argon2);
}

TEST(KeyHierarchy, ATeamKeyTellsHowItCameIn) {
    const TekBinding binding{"t", "link", 1};
    const auto tek = random_key();
    const auto dek = random_key();
    for (const bool first_use : {false, true}) {
        const auto wrap = *wrap_tek_as(tek.as_array(), dek.as_array(), binding, first_use);
        const auto unwrapped = unwrap_tek_any(wrap.sealed, wrap.nonce, dek.as_array(), binding);
        ASSERT_TRUE(unwrapped);
        EXPECT_EQ(unwrapped->tek, tek);
        EXPECT_EQ(unwrapped->first_use, first_use);
        EXPECT_EQ(unwrap_tek(wrap, dek.as_array(), {"t", "link", 2}).error(), not_authentic);
        EXPECT_EQ(unwrap_tek(wrap, dek.as_array(), {"t", "other", 1}).error(), not_authentic);
    }
}

TEST(KeyHierarchy, NothingIsWrappedWithoutAPlainBinding) {
    const auto account = CryptoError::EncryptionFailed("A vault key is bound to a plain account id");
    const auto version = CryptoError::EncryptionFailed("A vault key is bound to a positive version");
    EXPECT_EQ((DekWrapBinding{"3f1c", 2}.aad()), "dek_wrap_v2|user_id:3f1c|dek_version:2");
    for (const char* id : {"", "a|b", "a:b"})
        EXPECT_EQ((DekWrapBinding{id, 0}.aad().error()), account);
    EXPECT_EQ((DekWrapBinding{"a", 0}.aad().error()), version);
    EXPECT_EQ((DekWrapBinding{"a", -1}.aad().error()), version);

    const auto& key = data_key();
    const auto wrap_for_server = [&](std::string_view export_key, const DekWrapBinding& binding) {
        return setup_encryption_with_export_key(key.as_array(), as_bytes(export_key), binding).error();
    };
    EXPECT_EQ(wrap_for_server("", {"a", 1}), CryptoError::KeyDerivationFailed("exportKey must not be empty"));
    EXPECT_EQ(wrap_for_server("", {"a", 0}), version);

    const auto team = CryptoError::InvalidKey("A team key needs its team id");
    const auto link = CryptoError::InvalidKey("A team key needs its version and chain link");
    EXPECT_EQ((TekBinding{"t|1", "l:2", 3}.aad("tek_wrap")), "tek_wrap|team_id:t|1|tek_version:3|link:l:2");
    EXPECT_EQ((TekBinding{"", "", 0}.aad("tek_wrap").error()), team);
    EXPECT_EQ((TekBinding{"t", "", 1}.aad("tek_wrap").error()), link);
    EXPECT_EQ((TekBinding{"t", "l", 0}.aad("tek_wrap").error()), link);
    EXPECT_EQ(unwrap_tek({}, key.as_array(), {"", "l", 1}).error(), team);

    EXPECT_EQ(wrap_personal_cek(key.as_array(), key.as_array(), "").error(),
              CryptoError::InvalidKey("A personal entry key needs its entry id"));
}

TEST(KeyHierarchy, OpensOnlyKeysOf32Bytes) {
    const auto& key = data_key();
    const auto sealed = *chacha20poly1305_encrypt(Bytes(16), key.as_array(), {}, "cek_wrap");
    EXPECT_EQ(unwrap_cek(sealed, {}, key.as_array()).error(), CryptoError::InvalidKeyLength(32, 16));
}

// Vaults on servers and devices hold such wraps: they must open for ever.
TEST(KeyHierarchy, OpensKnownWraps) {
    const auto sealed = [](const char* text) { return *base64::decode(text); };
    EXPECT_EQ(*derive_kek_and_unwrap_dek_from_export_key(
                  counting_key(), sealed("RIVaDbuLMAzYYmYpTM75BL8u/fLCxnZnKmFQGinJGeF8Hu1TdAOvNUFduwaXhxQx"),
                  {}, {"3f1c", 2}),
              data_key());
    EXPECT_EQ(*unwrap_cek(sealed("WWfmKBmxNcrkqF4/8yKmt662tsq+gLIL59QVzlCtPtAWGCgQkie33kh0KuqSEmgD"), {},
                          data_key().as_array()),
              counting_key());
}

TEST(KeyHierarchy, WritesTheWrapForTheServer) {
    EncryptionSetupResult result;
    result.encryptedDek = {1, 255};
    EXPECT_EQ(json::to_text(result), R"({"encryptedDek":[1,255],"dekNonce":[0,0,0,0,0,0,0,0,0,0,0,0],)"
                                     R"("argon2Salt":[0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0],)"
                                     R"("argon2Params":{"memoryKb":0,"iterations":0,"parallelism":0}})");
}

} // namespace
} // namespace velith::crypto
