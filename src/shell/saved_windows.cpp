#include "shell/saved_windows.h"

#include "utils/files.h"
#include "utils/json.h"
#include "utils/log.h"

#include <boost/describe/class.hpp>

namespace velith::shell {

BOOST_DESCRIBE_STRUCT(WindowPlace, (), (x, y, width, height, isMaximised, isFullscreen))

SavedWindows::SavedWindows(const std::filesystem::path& folder) : file_(folder / file_name) {
    if (auto text = read_file(file_))
        if (auto places = json::read<std::map<std::string, WindowPlace>>(*text))
            places_ = *std::move(places);
}

const WindowPlace* SavedWindows::find(const std::string& label) const {
    auto found = places_.find(label);
    return found == places_.end() ? nullptr : &found->second;
}

void SavedWindows::save() const {
    if (auto saved = replace_file(file_, json::to_text(places_)); !saved)
        log::warn("[Window] The windows' places could not be saved: {}", saved.error().text);
}

} // namespace velith::shell
