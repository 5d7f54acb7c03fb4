#pragma once

#include "shell/app.h"
#include "utils/json_value.h"

#include <optional>
#include <string>
#include <string_view>

// The settings of this device alone. The page writes them; the back end reads one each time that it needs it,
// and uses its own default when it is missing.
namespace velith::local_settings {

// False while the file is there and damaged: nobody knows then what the user has chosen.
bool can_be_read(const shell::App& app);

std::optional<json::Value> read(const shell::App& app, std::string_view key);

// The server that the user has set up in place of the cloud, as it was typed.
std::optional<std::string> read_configured_selfhosted_url(const shell::App& app);

} // namespace velith::local_settings
