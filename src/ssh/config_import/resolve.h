#pragma once

#include "ssh/config_import/parsed_config.h"

// What ssh would take from a configuration for each of its hosts.
namespace velith::ssh::config_import {

struct ResolvedHost {
    ScannedHost host;                             // scan() adds the local user and the key
    std::vector<std::string_view> identity_files; // as they stand in the configuration
};

struct Resolution {
    std::vector<ResolvedHost> hosts;
    std::vector<SkippedHost> skipped;
};

// Fails when the configuration would take too much time or memory.
Result<Resolution, std::string> resolve_all(const ParsedConfig& config);

// Whether a name on a Host line stands for one host, and is no pattern.
bool is_alias(std::string_view name);

} // namespace velith::ssh::config_import
