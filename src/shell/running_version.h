#pragma once

#include <string>

namespace velith::shell {

// A shared object of the program: its version, such as "1.4.2-beta.1".
struct RunningVersion {
    std::string text;
};

} // namespace velith::shell
