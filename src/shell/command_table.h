#pragma once

#include "shell/commands.h"

#include <string>
#include <string_view>
#include <vector>

namespace velith::shell {

// One line of config/commands.tsv.
struct CommandRow {
    std::string name;
    bool is_synchronous;   // runs on the main thread, in order of arrival
    bool is_for_main_only; // else detached windows may call it too
    std::vector<Key> keys;
};

const std::vector<CommandRow>& command_table();
const CommandRow* command_row(std::string_view name);

} // namespace velith::shell
