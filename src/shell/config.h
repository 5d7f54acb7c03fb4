#pragma once

#include "shell/window.h"
#include "utils/result.h"

#include <boost/describe/class.hpp>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace velith::shell {

// Which service the front end talks to. Its members are what the pages see.
struct EnvironmentRecord {
    std::string environment;
    std::string apiUrl;
    std::string releaseApiUrl;
    std::optional<std::string> buildChannel;
    std::string deeplinkScheme;
};

BOOST_DESCRIBE_STRUCT(EnvironmentRecord, (),
                      (environment, apiUrl, releaseApiUrl, buildChannel, deeplinkScheme))

// Address patterns. An address is admitted if a pattern of `allow` matches it and none of `deny` does.
struct GrantScope {
    std::vector<std::string> allow;
    std::vector<std::string> deny;
};

struct UpdaterSettings {
    std::vector<std::string> endpoints;
    std::string pubkey;
    bool requireSignedVersion = true;
    std::string manifestKeys;
};

// What is built in, from config/app.json.
struct AppConfig {
    std::string product;
    std::string versionText;
    std::string identifier;
    std::vector<WindowDefinition> windows;                    // opened at start
    std::map<std::string, std::string> contentSecurityPolicy; // the sources of each directive
    std::string developmentServer;
    std::map<std::string, EnvironmentRecord> environments; // by identifier
    std::map<std::string, GrantScope> scopes; // by the group of commands that they limit: "http", "opener"
    UpdaterSettings updater;

    // The record for this program's identifier. Nothing when there is none.
    const EnvironmentRecord* environment() const;

    static Result<AppConfig, std::string> parse(std::string_view json);
};

} // namespace velith::shell
