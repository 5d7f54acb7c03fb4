#pragma once

#include "cache/store/metadata.h"
#include "crypto/types.h"

// What this device has seen of a log, so that the log can't take it back. A row that doesn't read back is a
// failure, never a missing row: else damaging it would be a way to make the device forget.
namespace velith::kt::state {

using cache::Database;

// The key of a row whose number only ever rises. `Number` is the number's type, so that no caller reads it
// with another width.
template <std::unsigned_integral Number>
struct NumberKey {
    std::string text;
};

// The newest epoch that the account has accepted.
NumberKey<std::uint64_t> epoch_floor_key(std::string_view user_id);
// The newest revision of the account's own keys that an audit found clean.
NumberKey<std::uint32_t> audited_key(std::string_view user_id);
// By when the log must have answered an audit again, in seconds since 1970.
NumberKey<std::uint64_t> self_due_key(std::string_view user_id);

// `Number` has 8, 32 or 64 bits.
template <class Number>
Result<std::optional<Number>, std::string> read_number(cache::DeviceCache& device,
                                                       const NumberKey<Number>& key);
template <class Number>
Result<void, std::string> raise_number(cache::DeviceCache& device, const NumberKey<Number>& key,
                                       std::type_identity_t<Number> number);

// The newest revision of a person's keys that the log has shown to an account.
struct Seen {
    std::uint32_t revision = 0;
    std::optional<crypto::Digest> list_hash;

    static Seen of(std::uint32_t revision, std::string_view list);
};

std::string seen_key(std::string_view owner, std::string_view person);
// The newest revision in the account's own history that an audit found not to be the account's.
std::string foreign_key(std::string_view user_id);
Result<std::optional<Seen>, CacheError> read_seen_in(Database& database, const std::string& key);
// The record only moves forward, and the hash of a revision is never replaced.
Result<void, CacheError> record_seen_in(Database& database, const std::string& key, const Seen& seen);

// A key list that was used before the log held it, because the log had promised to add it.
struct Promise {
    std::string person;
    crypto::Digest list_hash;
    std::uint64_t epoch_id = 0;
    std::uint64_t made_at = 0;       // in seconds since 1970
    std::uint32_t from_revision = 0; // the first that may hold the list
};

crypto::Digest list_hash_of(std::string_view list);

// Sorted by the keys of their rows.
Result<std::vector<Promise>, CacheError> read_promises_in(Database& database, std::string_view owner);
// An earlier promise of the same list stays, so that a log gains no time by repeating it.
Result<void, CacheError> record_promise_in(Database& database, std::string_view owner,
                                           const Promise& promise);
Result<void, CacheError> forget_promise_in(Database& database, std::string_view owner,
                                           std::string_view person, const crypto::Digest& list_hash);

} // namespace velith::kt::state
