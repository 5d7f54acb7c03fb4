/*
 * Defines the failures of the local cache as one table, from which the shared macro makes the
 * kinds, factories and texts. A caller makes one with, for example, `CacheError::NotFound("e7")`,
 * reads `kind()` to react to it and takes `display()` or `user_message()` as its text.
 */
#pragma once

#include "error/described.h"

namespace velith {

// A row's position is both its `Kind` value and its index in the generated `texts`, so the two
// stay in step when rows are added or moved. Database, DiskFull and Damaged share a display text:
// a log line with it doesn't tell them apart, but `kind()` and `debug()` do. Only NotFound and
// AlreadyExists put the detail into the user text.
#define VELITH_CACHE_ERRORS(TEXT, BARE, OWN)                                                                 \
    TEXT(Connection, "Database connection failed: {}", "Failed to connect to local cache.")                  \
    TEXT(Database, "Database operation failed: {}", "Cache operation failed.")                               \
    TEXT(DiskFull, "Database operation failed: {}", "Cache operation failed. The disk is full.")             \
    TEXT(Damaged, "Database operation failed: {}",                                                           \
         "velith's data on this device is damaged. Quit velith and start it again: it then keeps what can "  \
         "still be read.")                                                                                   \
    TEXT(NotFound, "Entry not found in cache: {}", "Entry '{}' not found in cache.")                         \
    TEXT(AlreadyExists, "Entry already exists: {}", "Entry '{}' already exists in cache.")                   \
    TEXT(Serialization, "Serialization failed: {}", "Failed to save data to cache.")                         \
    TEXT(Deserialization, "Deserialization failed: {}", "Failed to read data from cache.")                   \
    TEXT(Transaction, "Transaction failed: {}", "Cache transaction failed.")                                 \
    TEXT(Migration, "Migration failed: {}", "Cache database migration failed.")                              \
    TEXT(InvalidState, "Invalid cache state: {}", "Cache is in an invalid state.")                           \
    TEXT(Corruption, "Cache corruption detected: {}",                                                        \
         "Cache corruption detected. Please clear cache and re-sync.")                                       \
    TEXT(Conflict, "Conflict detected: {}", "Data conflict detected during sync.")                           \
    TEXT(Encryption, "Encryption error: {}", "Failed to encrypt/decrypt cache database.")                    \
    TEXT(KeyDerivation, "Key derivation failed: {}",                                                         \
         "Failed to derive cache encryption key. Please check keychain access.")

// BARE and OWN have no rows here, but the table still takes them, because the shared macro passes
// three row makers.
class CacheError : public error::Described {
  public:
    VELITH_ERROR_VARIANTS(CacheError, VELITH_CACHE_ERRORS)
};

} // namespace velith
