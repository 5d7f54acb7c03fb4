#pragma once

#include "crypto/ed25519.h"
#include "utils/result.h"

#include <string>

// How a device shows that it holds an account's data key, without revealing it: with an Ed25519 key that
// follows from the data key and the account.
namespace velith::crypto {

SigningKey proof_signing_key(KeyView dek, std::string_view account_id);
PublicKey proof_public_key(KeyView dek, std::string_view account_id);

// `purpose` is "complete-recovery" or "replace-recovery-key", `challenge` what the server issued.
Result<Signature, std::string> sign_proof(KeyView dek, std::string_view account_id, std::string_view purpose,
                                          std::string_view challenge);
// Signs the public half of the proof key with the account's own signing key.
Result<Signature, std::string> sign_binding(const SigningKey& key, std::string_view account_id,
                                            const PublicKey& proof_key);

} // namespace velith::crypto
