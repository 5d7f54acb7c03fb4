/*
 * Makes and checks a signed statement of an account's two public keys. The statement is a JSON
 * text with one accepted spelling, which `canonical_data` produces for both directions. Signing
 * covers that text behind a tag; verifying parses it, builds it again from the parsed values and
 * demands the same bytes before it checks the signature.
 */
#include "crypto/signed_key_list.h"

#include "crypto/decode_exact.h"
#include "utils/base64.h"
#include "utils/json.h"

namespace velith::crypto {

namespace {

// `canonical_data` writes this struct and leaves `v` and `flags` at their defaults. A changed
// member or default therefore changes the signed text, and lists signed before no longer pass the
// comparison in `verified_keys`.
struct SklDataIn {
    std::uint8_t v = 1;
    std::string userId;
    std::string signingPublicKey;
    std::string x25519PublicKey;
    std::uint32_t flags = 0;
    std::int64_t createdAt = 0;
};
BOOST_DESCRIBE_STRUCT(SklDataIn, (), (v, userId, signingPublicKey, x25519PublicKey, flags, createdAt))

} // namespace

} // namespace velith::crypto

// C++ doesn't allow this specialisation inside velith::crypto, so the namespaces are closed around
// it. It must also stand before the first `json::read` of the type.
template <>
inline constexpr bool velith::json::refuses_unknown<velith::crypto::SklDataIn> = true;

namespace velith::crypto {

namespace {

// The first line is a tag that is signed but isn't part of `list.data`; signer and verifier both
// add it here.
Bytes signed_bytes(std::string_view data) {
    const auto message = std::string("velith-skl-v1\n").append(data);
    return Bytes(message.begin(), message.end());
}

std::optional<VerifiedKeys> verified_keys(const SignedKeyList& list, std::string_view user_id) {
    const auto data = json::read<SklDataIn>(list.data);
    // An empty expected id is refused by itself, as it would otherwise equal an empty `userId` in
    // the list.
    if (!data || user_id.empty() || data->v != 1 || data->flags != 0 || data->userId != user_id)
        return std::nullopt;
    const auto signing = decode_exact<PublicKey>(data->signingPublicKey);
    const auto agreement = decode_exact<PublicKey>(data->x25519PublicKey);
    const auto signature = decode_exact<Signature>(list.signature);
    // The decoded values are tested first because the later conditions dereference them. Text with
    // an extra space may parse to the same values, but it differs from the rebuilt text and is
    // refused. The signature is checked with the signing key that the list itself carries, so it
    // shows that the holder of that key made the list; the caller gets the key back to compare.
    if (!signing || !agreement || !signature ||
        canonical_data(user_id, *signing, *agreement, data->createdAt) != list.data ||
        !verify_signature(*signing, signed_bytes(list.data), *signature))
        return std::nullopt;
    return VerifiedKeys{*signing, *agreement, data->createdAt};
}

} // namespace

std::string canonical_data(std::string_view user_id, const PublicKey& signing_public_key,
                           const PublicKey& x25519_public_key, std::int64_t created_at) {
    return json::to_text(SklDataIn{.userId = std::string(user_id),
                                   .signingPublicKey = base64::encode(signing_public_key),
                                   .x25519PublicKey = base64::encode(x25519_public_key),
                                   .createdAt = created_at});
}

Result<SignedKeyList, std::string> sign_signed_key_list(const SigningKey& key, std::string_view user_id,
                                                        const PublicKey& x25519_public_key,
                                                        std::int64_t created_at) {
    if (user_id.empty())
        return Fail(std::string("signed key list: no account"));
    // Zero is the default of `createdAt`, so it counts as no time, and negative values are refused
    // with it.
    if (created_at <= 0)
        return Fail(std::string("signed key list: no time"));
    auto data = canonical_data(user_id, key.public_key(), x25519_public_key, created_at);
    // Must come before `data` is moved into the result.
    auto signature = base64::encode(key.sign(signed_bytes(data)));
    return SignedKeyList{std::move(data), std::move(signature)};
}

Result<VerifiedKeys, std::string> verify_signed_key_list(const SignedKeyList& list,
                                                         std::string_view expected_user_id) {
    if (auto keys = verified_keys(list, expected_user_id))
        return *keys;
    return Fail(std::string("The person's signed key list is not valid."));
}

} // namespace velith::crypto
