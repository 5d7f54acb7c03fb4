/*
 * Lists the failures of finding, reading and decrypting vault entries, each made from one detail.
 * The workspace binding reports its refusals as Crypto.
 */
#pragma once

#include "error/described.h"

namespace velith {

// The Crypto user text leaves out the detail: for `Crypto("Entry names no personal workspace")`
// the display text gives the reason, while the user reads `Vault encryption operation failed.` The
// details of DecryptionFailed and InvalidPayload are kept back in the same way.
#define VELITH_VAULT_ERRORS(TEXT, BARE, OWN)                                                                 \
    TEXT(EntryNotFound, "Entry not found: {}", "Entry '{}' not found.")                                      \
    TEXT(EntryNotLoaded, "Entry not loaded: {}", "Entry '{}' is not loaded. Please load it first.")          \
    TEXT(InvalidPayload, "Invalid vault payload: {}", "Invalid vault data format.")                          \
    TEXT(MissingField, "Missing required field: {}", "Required field '{}' is missing.")                      \
    TEXT(UnsupportedEntryType, "Unsupported entry type: {}", "Entry type '{}' is not supported.")            \
    TEXT(InvalidEntryType, "Invalid entry type: {}", "Invalid entry type: '{}'.")                            \
    TEXT(DecryptionFailed, "Vault decryption failed: {}",                                                    \
         "Failed to decrypt vault entry. The password may be incorrect.")                                    \
    TEXT(Crypto, "Crypto error: {}", "Vault encryption operation failed.")

class VaultError : public error::Described {
  public:
    VELITH_ERROR_VARIANTS(VaultError, VELITH_VAULT_ERRORS)
};

} // namespace velith
