#pragma once

#include "shell/app.h"
#include "utils/json_value.h"

#include <optional>
#include <string_view>

namespace velith::ssh {

// What the user wants for servers whose keys aren't known yet.
struct HostKeyPolicy {
    enum Choice { ask_before_password, always_ask, refuse_unknown };

    Choice choice = ask_before_password;

    static HostKeyPolicy from_settings(const shell::App& app);
    // From the value of the setting "sshHostKeyPolicy".
    static HostKeyPolicy parse(const std::optional<json::Value>& setting);

    std::string_view display() const;

    bool operator==(const HostKeyPolicy&) const = default;
};

} // namespace velith::ssh
