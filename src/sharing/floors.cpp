/*
 * Builds the cache keys under which a device remembers share lists, key generations and listed
 * content keys, and compares or raises the numbers stored there. Ids are checked while a key is
 * built, so a bad one fails before the cache is touched. check_list_floor only reads: passing it
 * doesn't move the floor.
 */
#include "sharing/floors.h"

#include "crypto/decode_exact.h"
#include "utils/text.h"

namespace velith::sharing {

namespace {

// Joins the ids to the key with colons, so no id may contain one.
Result<std::string, std::string> key_of(std::string key, std::initializer_list<std::string_view> plain_ids) {
    const auto fits = [](char c) { return text::is_letter(c) || text::is_digit(c) || c == '-'; };
    for (const auto id : plain_ids) {
        // The test for emptiness is needed because all_of holds for an empty id.
        if (id.empty() || id.size() > 128 || !std::ranges::all_of(id, fits))
            return Fail("Not a plain id");
        // With the key "share_seq" and the ids "u1" and "e1" this gives "share_seq:u1:e1".
        key.append(":").append(id);
    }
    return key;
}

Result<NumberKey<std::uint8_t>, std::string> wrap_listed_key(const ListedWrap& wrap) {
    if (!crypto::hex32(wrap.hash))
        return Fail("Not a wrap hash");
    return NumberKey<std::uint8_t>{
        TRY(key_of("share_wrap_listed", {wrap.owner_id, wrap.entry_id, wrap.hash}))};
}

} // namespace

Result<NumberKey<std::uint64_t>, std::string> list_seq_key(std::string_view owner_id,
                                                           std::string_view entry_id) {
    return NumberKey<std::uint64_t>{TRY(key_of("share_seq", {owner_id, entry_id}))};
}

Result<NumberKey<std::uint32_t>, std::string>
generation_key(std::string_view account_id, std::string_view owner_id, std::string_view entry_id) {
    return NumberKey<std::uint32_t>{TRY(key_of("share_generation", {account_id, owner_id, entry_id}))};
}

Result<void, std::string> check_list_floor(cache::DeviceCache& device, std::string_view owner_id,
                                           std::string_view entry_id, std::uint64_t seq) {
    const auto key = TRY(list_seq_key(owner_id, entry_id));
    // An empty optional is less than any number, so a list without a stored floor passes. With 7
    // stored, 6 fails and 7 passes.
    if (seq < TRY(kt::state::read_number(device, key)))
        return Fail("An older share list than this account saw");
    return {};
}

Result<void, std::string> remember_listed_wrap(cache::DeviceCache& device, const ListedWrap& wrap) {
    // The 1 is only a mark: wrap_was_listed asks whether a number is there, not which.
    return kt::state::raise_number(device, TRY(wrap_listed_key(wrap)), 1);
}

Result<bool, std::string> wrap_was_listed(cache::DeviceCache& device, const ListedWrap& wrap) {
    const auto key = TRY(wrap_listed_key(wrap));
    return TRY(kt::state::read_number(device, key)).has_value();
}

} // namespace velith::sharing
