/*
 * Asks the installed ssh how it reads a configuration and sorts what it prints for several names
 * into one map for each.
 */
#pragma once

#include "support/command.h"
#include "utils/text.h"

#include <filesystem>
#include <map>

namespace velith::support {

using SshSettings = std::map<std::string, std::vector<std::string>>;

// What ssh itself would do for each of the names, by keywords in lower case.
inline std::vector<SshSettings> ssh_settings(const std::filesystem::path& config,
                                             const std::vector<std::string>& names) {
    // Gives the first && something to follow, so no names at all yield an empty list.
    std::string line = "true";
    for (const auto& name : names)
        line += " && ssh -T -G -F " + config.string() + " '" + name + "'";
    const auto output = output_of(line);
    std::vector<SshSettings> all;
    for (const auto setting : text::split(output, '\n')) {
        const auto blank = setting.find(' ');
        // The blank keeps "hostname" from beginning a new map. A keyword printed repeatedly
        // collects its values in order.
        if (setting.starts_with("host "))
            all.emplace_back();
        if (blank != setting.npos && !all.empty())
            all.back()[std::string(setting.substr(0, blank))].emplace_back(setting.substr(blank + 1));
    }
    return all;
}

} // namespace velith::support
