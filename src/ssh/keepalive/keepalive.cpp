#include "ssh/keepalive/keepalive.h"

#include "settings/local_settings.h"

namespace velith::ssh {

using namespace std::chrono_literals;

Keepalive Keepalive::from_settings(const shell::App& app) {
    return parse(local_settings::read(app, "sshKeepalive"));
}

Keepalive Keepalive::parse(const std::optional<json::Value>& setting) {
    constexpr std::pair<std::string_view, Keepalive> choices[] = {
        {"off", {}}, {"15s", {15s}}, {"30s", {30s}}, {"60s", {60s}}};
    if (const auto* text = setting ? setting->text() : nullptr)
        for (const auto& [name, keepalive] : choices)
            if (text->view() == name)
                return keepalive;
    return {30s};
}

std::string Keepalive::display() const {
    return interval ? "every " + std::to_string(interval->count()) + "s" : "off";
}

} // namespace velith::ssh
