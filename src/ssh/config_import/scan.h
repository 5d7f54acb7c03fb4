#pragma once

#include "ssh/config_import/config_fs.h"
#include "ssh/config_import/records.h"
#include "ssh/config_import/tokens.h"

namespace velith::ssh::config_import {

std::filesystem::path default_config_path(const std::filesystem::path& home);

// Tells what importing a configuration would bring. It only reads: no command of a configuration ever runs.
Result<SshConfigScan, std::string> scan(const std::filesystem::path& path, ConfigFs& files,
                                        const ScanContext& context);

} // namespace velith::ssh::config_import
