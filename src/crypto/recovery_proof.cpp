/*
 * Derives an Ed25519 key from the data key and account id, and signs line-based messages with it
 * or about it. The inputs are checked before a message is built, as the line breaks between fields
 * are what keeps them apart.
 */
#include "crypto/recovery_proof.h"

#include "crypto/primitives.h"
#include "utils/base64.h"
#include "utils/text.h"

#include <fmt/core.h>

namespace velith::crypto {

namespace {

// Serves both as the start of the HKDF info and as the first line of a proof, so changing it
// changes the proof key of every account as well.
constexpr std::string_view proof_label = "velith-recovery-proof-v1";
constexpr std::string_view binding_label = "velith-recovery-proof-key-v1";

// A line break in the id could pass for the end of its field.
bool is_account_id(std::string_view id) {
    return !id.empty() && id.find('\n') == id.npos;
}

// 32 bytes make 43 characters of Base64 without padding.
bool is_challenge(std::string_view text) {
    return text.size() == 43 && text::is_url_safe(text);
}

} // namespace

SigningKey proof_signing_key(KeyView dek, std::string_view account_id) {
    std::string info(proof_label);
    info.append(1, '\0').append(account_id);
    return SigningKey(hkdf_sha256(dek, info).as_array());
}

PublicKey proof_public_key(KeyView dek, std::string_view account_id) {
    return proof_signing_key(dek, account_id).public_key();
}

Result<Signature, std::string> sign_proof(KeyView dek, std::string_view account_id, std::string_view purpose,
                                          std::string_view challenge) {
    if (!is_account_id(account_id))
        return Fail(std::string("Invalid account id"));
    if (purpose != "complete-recovery" && purpose != "replace-recovery-key")
        return Fail(fmt::format("Unknown recovery proof purpose: {}", purpose));
    if (!is_challenge(challenge))
        return Fail(std::string("Invalid recovery proof challenge"));
    const auto message = fmt::format("{}\n{}\n{}\n{}", proof_label, account_id, purpose, challenge);
    return proof_signing_key(dek, account_id).sign(as_bytes(message));
}

Result<Signature, std::string> sign_binding(const SigningKey& key, std::string_view account_id,
                                            const PublicKey& proof_key) {
    if (!is_account_id(account_id))
        return Fail(std::string("Invalid account id"));
    // The label differs from that of a proof, so neither message can be taken for the other.
    const auto message = fmt::format("{}\n{}\n{}", binding_label, account_id, base64::encode(proof_key));
    return key.sign(as_bytes(message));
}

} // namespace velith::crypto
