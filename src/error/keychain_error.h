/*
 * Lists what can go wrong with the keychain and gives each case a log text and a user text through
 * the shared error macro.
 */
#pragma once

#include "error/described.h"

namespace velith {

// PlatformNotSupported is made without a detail, so `detail()` is empty for it. Of the others,
// ItemNotFound alone names its detail to the user.
#define VELITH_KEYCHAIN_ERRORS(TEXT, BARE, OWN)                                                              \
    TEXT(AccessDenied, "Keychain access denied: {}", "Keychain access denied. Please check permissions.")    \
    TEXT(ItemNotFound, "Item not found: {}", "'{}' not found in keychain.")                                  \
    TEXT(SaveFailed, "Save failed: {}", "Failed to save to keychain.")                                       \
    TEXT(DeleteFailed, "Delete failed: {}", "Failed to delete from keychain.")                               \
    BARE(PlatformNotSupported, "Platform not supported",                                                     \
         "This feature is not supported on this operating system.")                                          \
    TEXT(Other, "Keychain error: {}", "Keychain operation failed.")

class KeychainError : public error::Described {
  public:
    VELITH_ERROR_VARIANTS(KeychainError, VELITH_KEYCHAIN_ERRORS)
};

} // namespace velith
