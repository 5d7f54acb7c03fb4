/*
 * Reads the built-in settings from JSON and tests those whose form the types alone can't ensure.
 * The lists of members tell the JSON reader what to fill in, so a new setting needs a place in its
 * struct and in its list.
 */
#include "shell/config.h"

#include "utils/json.h"
#include "utils/url.h"
#include "utils/version.h"

namespace velith::shell {

BOOST_DESCRIBE_STRUCT(WindowDefinition, (),
                      (label, url, title, width, height, minWidth, minHeight, visible, backgroundColor))
BOOST_DESCRIBE_STRUCT(GrantScope, (), (allow, deny))
BOOST_DESCRIBE_STRUCT(UpdaterSettings, (), (endpoints, pubkey, requireSignedVersion, manifestKeys))
BOOST_DESCRIBE_STRUCT(AppConfig, (),
                      (product, versionText, identifier, windows, contentSecurityPolicy, developmentServer,
                       environments, scopes, updater))

const EnvironmentRecord* AppConfig::environment() const {
    // The pointer leads into the map of this config, and holds no longer than the config does.
    auto found = environments.find(identifier);
    return found == environments.end() ? nullptr : &found->second;
}

Result<AppConfig, std::string> AppConfig::parse(std::string_view text) {
    auto config = TRY(json::read<AppConfig>(text));
    // This test and the next one discard what they parse: the config keeps both values as text.
    if (!Version::parse(config.versionText))
        return Fail("the version \"" + config.versionText + "\" is no semantic version");
    if (!Url::parse(config.developmentServer))
        return Fail("the development server \"" + config.developmentServer + "\" is no URL");
    return config;
}

} // namespace velith::shell
