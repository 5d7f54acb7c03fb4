/*
 * Takes the build's environment from its config, as a script for pages and as the address for
 * updates.
 */
#include "lib/environment.h"

#include "utils/json.h"

namespace velith::lib::environment {

std::string init_script(const shell::EnvironmentRecord* record) {
    // Object.freeze returns null unchanged, so the script also works without a record.
    return R"(Object.defineProperty(window, "__VELITH_ENVIRONMENT__", { value: Object.freeze()" +
           (record ? json::to_text(*record) : "null") + "), writable: false, configurable: false });";
}

const std::string& release_api_url(const shell::AppConfig& config) {
    const auto* record = config.environment();
    return (record ? *record : config.environments.at("com.morbask.velith")).releaseApiUrl;
}

} // namespace velith::lib::environment
