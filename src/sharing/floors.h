#pragma once

#include "kt/state.h"

// What this device remembers of shared entries, so that a server can't bring back an older list or an older
// key. Failures are texts for the page.
namespace velith::sharing {

using kt::state::NumberKey;

// Names the row with the highest number of a share list of one's own that the server has accepted.
Result<NumberKey<std::uint64_t>, std::string> list_seq_key(std::string_view owner_id,
                                                           std::string_view entry_id);
// Names the row with the highest key generation of somebody else's entry that the account has opened.
Result<NumberKey<std::uint32_t>, std::string>
generation_key(std::string_view account_id, std::string_view owner_id, std::string_view entry_id);

Result<void, std::string> check_list_floor(cache::DeviceCache& device, std::string_view owner_id,
                                           std::string_view entry_id, std::uint64_t seq);

// A content key that some list has named may be known to people who have since been removed. It must never
// pass for a new one.
struct ListedWrap {
    std::string_view owner_id;
    std::string_view entry_id;
    std::string_view hash; // crypto::owner_wrap_hash of the encrypted content key
};

Result<void, std::string> remember_listed_wrap(cache::DeviceCache& device, const ListedWrap& wrap);
Result<bool, std::string> wrap_was_listed(cache::DeviceCache& device, const ListedWrap& wrap);

} // namespace velith::sharing
