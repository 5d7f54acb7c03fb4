#include "settings/local_settings.h"

#include "shell/stores.h"

namespace velith::local_settings {

std::optional<json::Value> read(const shell::App& app, std::string_view key) {
    const std::string store = "settings.local.json";
    auto& stores = app.stores();
    if (!stores.is_open(store) && !stores.open(store))
        return std::nullopt;
    return stores.get(store, key).value_or(std::nullopt);
}

std::optional<std::string> read_configured_selfhosted_url(const shell::App& app) {
    const auto url = read(app, "selfHostedUrl");
    if (!url || !url->text())
        return std::nullopt;
    return url->text()->reveal();
}

} // namespace velith::local_settings
