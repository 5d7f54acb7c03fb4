#pragma once

#include "utils/json_text.h"
#include "utils/result.h"

#include <boost/describe/class.hpp>
#include <filesystem>
#include <string>
#include <vector>

// The programs that the desktop knows, by their desktop entries
// (https://specifications.freedesktop.org/desktop-entry-spec/).
namespace velith::shell {

struct InstalledProgram {
    std::string name;
    std::string path; // of its desktop entry
};
BOOST_DESCRIBE_STRUCT(InstalledProgram, (), (name, path))

// The programs that open files of that name, the desktop's first choice first.
std::vector<InstalledProgram> programs_for(const std::string& file_name);

// The words that start the program of a desktop entry with that file.
Result<std::vector<std::string>, std::string> command_of(const std::string& entry,
                                                         const std::filesystem::path& file);

} // namespace velith::shell
