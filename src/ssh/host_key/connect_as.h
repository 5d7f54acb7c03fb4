#pragma once

#include <map>
#include <optional>
#include <string>

namespace velith::ssh {

// With whose identity somebody signs in, by host id, where it isn't the login of the host's record.
using ConnectAs = std::map<std::string, std::string>;

inline ConnectAs connect_as(const std::string& host_id,
                            const std::optional<std::string>& override_identity_id,
                            ConnectAs jump_overrides) {
    if (override_identity_id)
        jump_overrides.insert_or_assign(host_id, *override_identity_id);
    return jump_overrides;
}

inline std::optional<std::string> identity_for(const ConnectAs& connect_as, const std::string& host_id) {
    const auto named = connect_as.find(host_id);
    return named == connect_as.end() ? std::nullopt : std::optional(named->second);
}

} // namespace velith::ssh
