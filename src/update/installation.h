#pragma once

#include <filesystem>
#include <string>

namespace velith::update {

// The store in the data folder that holds the update record, under the key "updateState".
inline constexpr char state_store[] = "update-state.local.json";

// This copy of velith, and whom it trusts for its updates. Fixed at start.
struct Installation {
    std::string version;
    std::filesystem::path program;
    std::filesystem::path data;
    std::string release_api_url;
    std::string updater_key;   // Base64 of a minisign public key file
    std::string manifest_keys; // "id:Base64,id:Base64"

    bool has_keys() const { return !updater_key.empty() && !manifest_keys.empty(); }
};

} // namespace velith::update
