#pragma once

#include "shell/app.h"
#include "utils/json_value.h"

#include <chrono>
#include <optional>
#include <string>

namespace velith::ssh {

// How often a connection asks its server for a sign of life.
struct Keepalive {
    std::optional<std::chrono::seconds> interval; // nothing: never

    static Keepalive from_settings(const shell::App& app);
    // From the value of the setting "sshKeepalive". The default is every 30 seconds.
    static Keepalive parse(const std::optional<json::Value>& setting);

    std::string display() const; // "every 30s" or "off"

    bool operator==(const Keepalive&) const = default;
};

} // namespace velith::ssh
