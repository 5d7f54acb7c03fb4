#pragma once

#include "shell/app.h"

namespace velith::support {

// Kept to the end, as the program itself does: its terminals may outlive a test.
inline shell::App kept_app(shell::Paths paths = {}) {
    static auto* apps = new std::vector<shell::App>;
    return apps->emplace_back(shell::App::without_windows(std::move(paths)));
}

} // namespace velith::support
