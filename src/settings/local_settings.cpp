/*
 * Reads single settings from the device's store, which is opened when first needed; a store that
 * can't be opened and a failed read both look like a missing setting.
 */
#include "settings/local_settings.h"

#include "shell/stores.h"

namespace velith::local_settings {

static constexpr char store[] = "settings.local.json";

bool can_be_read(const shell::App& app) {
    return app.stores().is_open(store) || app.stores().open(store);
}

std::optional<json::Value> read(const shell::App& app, std::string_view key) {
    return can_be_read(app) ? app.stores().get(store, key).value_or(std::nullopt) : std::nullopt;
}

std::optional<std::string> read_configured_selfhosted_url(const shell::App& app) {
    const auto url = read(app, "selfHostedUrl");
    // A value that is no text counts as no server.
    if (!url || !url->text())
        return std::nullopt;
    return url->text()->reveal();
}

} // namespace velith::local_settings
