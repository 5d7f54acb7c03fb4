/*
 * Signs lists that tie an account to its two public keys, and checks what the verifier turns down.
 * A list is one JSON text in a fixed form, signed behind a label, with the signature beside it as
 * base64. Tests of the form change a good text and sign it again, so the signature is right and
 * only the form can be at fault. Tests of the signature keep the form and spoil the signature or
 * the data under it.
 */
#include "crypto/signed_key_list.h"
#include "support/keys.h"
#include "utils/base64.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::crypto {
namespace {

constexpr PublicKey agreement{9};

// Made at first use and then shared, so all lists here come from the same key.
const SigningKey& signer() {
    static const SigningKey key(test::counting_key().as_array());
    return key;
}

// Any text, signed as a list is: only its content can be at fault then.
SignedKeyList signed_text(std::string data) {
    // Signs before the text is moved away on the next line; the other way round would sign an
    // emptied text. The label has to match the verifier's.
    auto signature = signer().sign(as_bytes("velith-skl-v1\n" + data));
    return {std::move(data), base64::encode(signature)};
}

// Replaces the first hit only. A text without the wanted part throws, so a case that changes
// nothing cannot pass unnoticed.
std::string changed(std::string text, std::string_view from, std::string_view to) {
    const auto at = text.find(from);
    if (at == text.npos)
        throw std::invalid_argument("the text has no " + std::string(from));
    return text.replace(at, from.size(), to);
}

// Needs this exact message, which is the same for all causes, so the caller does not learn what
// was wrong.
bool is_refused(const SignedKeyList& list, std::string_view account = "u1") {
    const auto keys = verify_signed_key_list(list, account);
    return !keys && keys.error() == "The person's signed key list is not valid.";
}

TEST(SignedKeyList, VouchesForTheKeysOfItsAccount) {
    // The second id has quotes, a backslash, a line break, a control byte and a letter outside
    // ASCII, so it must survive escaping when signed and reading when verified.
    for (const std::string account : {"u1", "a \"quoted\" \\ id\n\x01/ü"}) {
        const auto list = sign_signed_key_list(signer(), account, agreement, 1700000000).value();
        const auto keys = verify_signed_key_list(list, account).value();
        EXPECT_EQ(keys.signing_public_key, signer().public_key());
        EXPECT_EQ(keys.x25519_public_key, agreement);
        EXPECT_EQ(keys.createdAt, 1700000000);
        // A good list still fails for another account, so the caller has to say whose list it
        // expects.
        EXPECT_TRUE(is_refused(list, "u2"));
    }
    EXPECT_EQ(canonical_data("a\"\\\b\x1f/ü", {}, {}, 5),
              R"({"v":1,"userId":"a\"\\\b\u001f/ü",)"
              R"("signingPublicKey":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=",)"
              R"("x25519PublicKey":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=","flags":0,"createdAt":5})");
    EXPECT_EQ(json::to_text(SignedKeyList{"{}", "s"}), R"({"data":"{}","signature":"s"})");
}

TEST(SignedKeyList, IsNotSignedWithoutAccountOrTime) {
    // Account and time are both missing here, and the account is reported first.
    EXPECT_EQ(sign_signed_key_list(signer(), "", agreement, 0).error(), "signed key list: no account");
    EXPECT_EQ(sign_signed_key_list(signer(), "u1", agreement, 0).error(), "signed key list: no time");
    EXPECT_EQ(sign_signed_key_list(signer(), "u1", agreement, -1).error(), "signed key list: no time");
}

TEST(SignedKeyList, IsRefusedInAnyOtherForm) {
    // Time 0 passes the verifier although signing refuses it, so the text is built directly.
    const auto data = canonical_data("u1", signer().public_key(), agreement, 0);
    // Shows that the helpers make a valid list, so the refusals below come from the change and not
    // from the setup.
    EXPECT_FALSE(is_refused(signed_text(data)));
    EXPECT_TRUE(is_refused(signed_text(canonical_data("", signer().public_key(), agreement, 0)), ""));

    const struct {
        const char *from, *to;
    } changes[] = {
        {":1", ": 1"},
        {":1", ":1.0"},
        {":1", ":2"},
        {":1", ":257"},
        {R"("v":1,"userId":"u1")", R"("userId":"u1","v":1)"},
        {"u1", R"(\u00751)"},
        {"=", ""},
        {R"("flags":0,)", ""},
        {R"("flags":0)", R"("flags":1)"},
        {R"("flags":0)", R"("flags":0,"flags":0)"},
        {R"("flags":0)", R"("flags":0,"more":0)"},
        {"}", "} "},
        {"}", "}{}"},
    };

    for (const auto& [from, to] : changes)
        EXPECT_TRUE(is_refused(signed_text(changed(data, from, to)))) << from << " -> " << to;
}

TEST(SignedKeyList, NeedsTheSignatureOfItsOwnKey) {
    const auto list = sign_signed_key_list(signer(), "u1", agreement, 5).value();
    const auto with = [&](const Signature& signature) {
        return SignedKeyList{list.data, base64::encode(signature)};
    };
    EXPECT_TRUE(is_refused(with(signer().sign(as_bytes(list.data))))); // without the label
    EXPECT_TRUE(is_refused(
        with(SigningKey(test::data_key().as_array()).sign(as_bytes("velith-skl-v1\n" + list.data)))));
    // Without its padding the base64 still holds the same signature, but only one spelling is
    // accepted.
    EXPECT_TRUE(is_refused({list.data, changed(list.signature, "==", "")}));
    EXPECT_TRUE(is_refused({list.data, ""}));
    EXPECT_TRUE(is_refused({changed(list.data, ":5", ":6"), list.signature}));

    // Lax verifiers take this signature for every message under this key.
    const PublicKey small_order{1};
    // The first half is the neutral point and the second half is zero. With the neutral point as
    // the key too, both sides of the equation are neutral whatever the message is, so such keys
    // must be refused as keys.
    const Signature fits_all{1};
    EXPECT_TRUE(is_refused({canonical_data("u1", small_order, agreement, 5), base64::encode(fits_all)}));
}

// With the group's order added to its second half a signature still fits the equation.
TEST(SignedKeyList, HasOneSignatureOnly) {
    // Lowest byte first, the order in which the signature stores its second half.
    constexpr std::uint8_t order[32] = {0xed, 0xd3, 0xf5, 0x5c, 0x1a, 0x63, 0x12, 0x58, 0xd6, 0x9c, 0xf7,
                                        0xa2, 0xde, 0xf9, 0xde, 0x14, 0,    0,    0,    0,    0,    0,
                                        0,    0,    0,    0,    0,    0,    0,    0,    0,    0x10};
    const auto list = sign_signed_key_list(signer(), "u1", agreement, 5).value();
    auto signature = *as_fixed<Signature>(base64::decode(list.signature).value());
    int carry = 0;
    for (int i = 0; i < 32; ++i) {
        // Adds byte by byte and takes the carry along: 0xff + 0xed is 0x1ec, so 0xec is stored and
        // 1 goes to the next byte. The second half is below the order, so the sum fits into 32
        // bytes and no carry is left at the end.
        carry += signature[32 + i] + order[i];
        signature[32 + i] = static_cast<std::uint8_t>(carry);
        carry >>= 8;
    }
    // The second half must be below the order; otherwise one list would have several valid
    // signatures.
    EXPECT_TRUE(is_refused({list.data, base64::encode(signature)}));
}

} // namespace
} // namespace velith::crypto
