#include "shell/command_table.h"

#include "config/commands.tsv.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::shell {

namespace {

std::vector<CommandRow> read_table() {
    std::vector<CommandRow> rows;
    for (auto line : text::split(text::trim_end(config::commands_tsv), '\n')) {
        auto cells = text::split(line, '\t');
        CommandRow row{std::string(cells[0]), cells[1] == "sync", cells[2] == "main", {}};
        if (cells.size() > 3)
            for (auto key : text::split(cells[3], ' ')) {
                bool is_optional = key.ends_with('?');
                if (is_optional)
                    key.remove_suffix(1);
                row.keys.push_back({std::string(key), is_optional});
            }
        rows.push_back(std::move(row));
    }
    return rows;
}

} // namespace

const std::vector<CommandRow>& command_table() {
    static const auto rows = read_table();
    return rows;
}

const CommandRow* command_row(std::string_view name) {
    auto found = std::ranges::find(command_table(), name, &CommandRow::name);
    return found == command_table().end() ? nullptr : &*found;
}

} // namespace velith::shell
