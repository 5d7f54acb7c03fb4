/*
 * Keeps what the device remembers about key transparency as text rows in the metadata table: plain
 * numbers, the newest revision seen of a person, and open promises. Writes keep these records from
 * slipping back: numbers only rise, a seen revision gives way only to a newer or more complete
 * one, and a repeated promise leaves the first untouched. A row that doesn't parse is an error,
 * never a missing one. Functions ending in `_in` work on a database that the caller has open,
 * while read_number and raise_number open the store themselves.
 */
#include "kt/state.h"

#include "crypto/decode_exact.h"
#include "crypto/primitives.h"
#include "utils/log.h"
#include "utils/number.h"
#include "utils/text.h"

namespace velith::kt::state {

namespace {

template <class T>
Result<T, CacheError> explained(Result<T, cache::SqlError> result) {
    return cache::explain("key transparency state: {}", std::move(result));
}

// Reporting the row as absent would let a lower number or an older revision be stored as if it
// were the first.
std::unexpected<CacheError> unreadable(std::string_view key) {
    log::warn("[KT] state: {} does not read back", key);
    return Fail(CacheError::Database(fmt::format(
        "key transparency state {} does not read back; clear the app's cache to start over", key)));
}

// Three results: empty when there is no row, the value when it parses, and an error when the text
// is damaged.
template <class T>
Result<std::optional<T>, CacheError> read_parsed(Database& database, const std::string& key,
                                                 std::optional<T> (*parse)(std::string_view)) {
    const auto text = TRY(explained(cache::read_metadata(database, key)));
    if (!text)
        return std::nullopt;
    if (auto value = parse(*text))
        return value;
    return unreadable(key);
}

Result<void, CacheError> write_raw(Database& database, const std::string& key, const std::string& value) {
    return explained(cache::write_metadata(database, key, value));
}

template <class Number>
Result<std::optional<Number>, CacheError> read_number_in(Database& database, const std::string& key) {
    return read_parsed(database, key, text::read_number_after_plus<Number>);
}

template <class Number>
Result<void, CacheError> raise_number_in(Database& database, const std::string& key, Number number) {
    // An empty optional compares below any number, so the first one is written even if it is 0.
    // With 7 stored, 5 and 7 change nothing and 9 replaces it.
    if (TRY(read_number_in<Number>(database, key)) >= number)
        return {};
    return write_raw(database, key, std::to_string(number));
}

// The revision and the hash of its list, "12:HASH", or the revision alone, "12".
std::optional<Seen> parse_seen(std::string_view text) {
    // Without a colon `find` gives npos, and substr(0, npos) is the whole text, so "12" is read as
    // a revision without a hash.
    const auto colon = text.find(':');
    const auto revision = text::read_number_after_plus<std::uint32_t>(text.substr(0, colon));
    const auto hash = colon == text.npos ? std::nullopt : crypto::hex32(text.substr(colon + 1));
    // Once there is a colon, a good hash must follow. "12:" is rejected and not taken for a bare
    // 12, which would quietly lose the hash.
    if (!revision || (colon != text.npos && !hash))
        return std::nullopt;
    return Seen{*revision, hash};
}

// The colon at the end keeps a search for owner "ab" from also finding the rows of "abc".
std::string promise_prefix(std::string_view owner) {
    return fmt::format("kt_promise:{}:", owner);
}

// The list's hash is part of the key, so several promises about one person can stand side by side,
// one for each list.
std::string promise_key(std::string_view owner, std::string_view person, const crypto::Digest& list_hash) {
    return fmt::format("{}{}:{}", promise_prefix(owner), person, to_hex(list_hash));
}

std::optional<Promise> parse_promise(std::string_view person_and_hash, std::string_view value) {
    // Searching from the right finds the colon before the hash, since hexadecimal has none; a
    // person's id may therefore contain colons itself.
    const auto colon = person_and_hash.rfind(':');
    const auto numbers = text::split(value, ':');
    if (colon == 0 || colon == person_and_hash.npos || numbers.size() != 3)
        return std::nullopt;
    const auto hash = crypto::hex32(person_and_hash.substr(colon + 1));
    const auto from_revision = text::read_number_after_plus<std::uint32_t>(numbers[0]);
    const auto epoch_id = text::read_number_after_plus<std::uint64_t>(numbers[1]);
    const auto made_at = text::read_number_after_plus<std::uint64_t>(numbers[2]);
    if (!hash || !from_revision || !epoch_id || !made_at)
        return std::nullopt;
    // The order differs from the row's. A value of "4:17:1000" means from revision 4, epoch 17,
    // made at 1000, and the revision goes last here.
    return Promise{std::string(person_and_hash.substr(0, colon)), *hash, *epoch_id, *made_at, *from_revision};
}

} // namespace

// The type of the key fixes the type of the number, so reads and writes through one key agree on
// the range.
NumberKey<std::uint64_t> epoch_floor_key(std::string_view user_id) {
    return {fmt::format("kt_epoch:{}", user_id)};
}

NumberKey<std::uint32_t> audited_key(std::string_view user_id) {
    return {fmt::format("kt_audited:{}", user_id)};
}

NumberKey<std::uint64_t> self_due_key(std::string_view user_id) {
    return {fmt::format("kt_self_due:{}", user_id)};
}

template <class Number>
Result<std::optional<Number>, std::string> read_number(cache::DeviceCache& device,
                                                       const NumberKey<Number>& key) {
    return in_store(device, read_number_in<Number>, key.text);
}

// type_identity_t keeps the argument out of type deduction: the key alone decides `Number`, and a
// plain integer converts to it.
template <class Number>
Result<void, std::string> raise_number(cache::DeviceCache& device, const NumberKey<Number>& key,
                                       std::type_identity_t<Number> number) {
    return in_store(device, raise_number_in<Number>, key.text, number);
}

// The two templates are defined in this source file, so other files can link only against the
// types instantiated here. A key with a new number type needs a line below.
#define VELITH_STORED_NUMBER(Number)                                                                         \
    template Result<std::optional<Number>, std::string> read_number(cache::DeviceCache&,                     \
                                                                    const NumberKey<Number>&);               \
    template Result<void, std::string> raise_number(cache::DeviceCache&, const NumberKey<Number>&, Number);
VELITH_STORED_NUMBER(std::uint8_t)
VELITH_STORED_NUMBER(std::uint32_t)
VELITH_STORED_NUMBER(std::uint64_t)

Seen Seen::of(std::uint32_t revision, std::string_view list) {
    return {revision, list_hash_of(list)};
}

std::string seen_key(std::string_view owner, std::string_view person) {
    return fmt::format("kt_seen:{}:{}", owner, person);
}

std::string foreign_key(std::string_view user_id) {
    return fmt::format("kt_foreign:{}", user_id);
}

Result<std::optional<Seen>, CacheError> read_seen_in(Database& database, const std::string& key) {
    return read_parsed(database, key, parse_seen);
}

Result<void, CacheError> record_seen_in(Database& database, const std::string& key, const Seen& seen) {
    // At the same revision a stored hash stays, even if the new one differs, but a missing hash
    // can be filled in: "12" becomes "12:HASH". A later revision replaces the row whole, so
    // without a hash of its own it drops the old one.
    const auto stored = TRY(read_seen_in(database, key));
    if (stored &&
        (stored->revision > seen.revision || (stored->revision == seen.revision && stored->list_hash)))
        return {};
    const auto hash = seen.list_hash ? ":" + to_hex(*seen.list_hash) : "";
    return write_raw(database, key, std::to_string(seen.revision) + hash);
}

// Taken over the exact bytes of the text, so the same list with different spacing has another
// hash.
crypto::Digest list_hash_of(std::string_view list) {
    return crypto::sha256(as_bytes(list));
}

Result<std::vector<Promise>, CacheError> read_promises_in(Database& database, std::string_view owner) {
    const auto prefix = promise_prefix(owner);
    std::vector<Promise> promises;
    for (const auto& [key, value] : TRY(explained(cache::metadata_with_prefix(database, prefix)))) {
        auto promise = parse_promise(std::string_view(key).substr(prefix.size()), value);
        // One damaged row fails the whole read; skipping it would silently drop a promise that
        // still has to be checked.
        if (!promise)
            return unreadable(key);
        promises.push_back(std::move(*promise));
    }
    return promises;
}

Result<void, CacheError> record_promise_in(Database& database, std::string_view owner,
                                           const Promise& promise) {
    // When the same list is promised again, the first row stays with its time. Overwriting it
    // would move `made_at` forward and put off the moment when the promise counts as broken.
    TRY(explained(database.execute(
        "INSERT INTO cache_metadata (key, value) VALUES (?1, ?2) ON CONFLICT(key) DO NOTHING",
        promise_key(owner, promise.person, promise.list_hash),
        fmt::format("{}:{}:{}", promise.from_revision, promise.epoch_id, promise.made_at))));
    return {};
}

// Removes the promise for this one list; others about the same person remain.
Result<void, CacheError> forget_promise_in(Database& database, std::string_view owner,
                                           std::string_view person, const crypto::Digest& list_hash) {
    return explained(cache::delete_metadata(database, promise_key(owner, person, list_hash)));
}

} // namespace velith::kt::state
