#include "ssh/host_key/policy.h"

#include "settings/local_settings.h"

namespace velith::ssh {

HostKeyPolicy HostKeyPolicy::from_settings(const shell::App& app) {
    // Settings that can't be read may have held a stricter choice than the usual one.
    if (!local_settings::can_be_read(app))
        return {always_ask};
    return parse(local_settings::read(app, "sshHostKeyPolicy"));
}

HostKeyPolicy HostKeyPolicy::parse(const std::optional<json::Value>& setting) {
    const auto* text = setting ? setting->text() : nullptr;
    const auto name = text ? text->view() : "";
    return {name == "always" ? always_ask : name == "refuse" ? refuse_unknown : ask_before_password};
}

std::string_view HostKeyPolicy::display() const {
    switch (choice) {
    case ask_before_password: return "ask before a password";
    case always_ask: return "always ask";
    case refuse_unknown: return "refuse unknown keys";
    }
    return "";
}

} // namespace velith::ssh
