#pragma once

#include "vault/entries/typed_logins.h"

#include <map>
#include <optional>
#include <string>

namespace velith::ssh {

// The identities that replace the logins of hosts' records, by host id.
using ConnectAs = std::map<std::string, std::string>;

// Those of one connection about which somebody is asked where they haven't signed in before. What was typed
// for a host needs no such question.
inline ConnectAs connect_as(const std::string& host_id,
                            const std::optional<std::string>& override_identity_id,
                            ConnectAs jump_overrides) {
    if (override_identity_id)
        jump_overrides.insert_or_assign(host_id, *override_identity_id);
    std::erase_if(jump_overrides, [](const auto& one) { return vault::is_typed(one.second); });
    return jump_overrides;
}

inline std::optional<std::string> identity_for(const ConnectAs& connect_as, const std::string& host_id) {
    const auto named = connect_as.find(host_id);
    return named == connect_as.end() ? std::nullopt : std::optional(named->second);
}

} // namespace velith::ssh
