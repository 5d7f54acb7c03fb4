#pragma once

#include "crypto/types.h"
#include "error/crypto_error.h"
#include "utils/result.h"

// A key that the user writes down, and that opens the account's data key without the password.
namespace velith::crypto {

struct RecoveryKeyResult {
    SecureString recovery_key_mnemonic; // shown once, and stored nowhere
    Bytes recovery_blob;                // the data key, sealed under the recovery key
    Nonce recovery_nonce{};
};
BOOST_DESCRIBE_STRUCT(RecoveryKeyResult, (), (recovery_key_mnemonic, recovery_blob, recovery_nonce))

Result<RecoveryKeyResult, CryptoError> generate_recovery_key(KeyView dek);
Result<SecureBytes, CryptoError> recover_dek_with_recovery_key(std::string_view mnemonic,
                                                               ByteView recovery_blob, const Nonce& nonce);

} // namespace velith::crypto
