#pragma once

#include "shell/commands.h"

#include <string>

namespace velith::support {

// Commands as pages call them: arguments and answers are JSON.
class Calls {
  public:
    std::string operator()(const std::string& name, const std::string& arguments = "{}") {
        return commands.run(*commands.find(name), name, app, window_, arguments).text.reveal();
    }

    shell::App app = shell::App::without_windows();
    shell::Commands commands;

  private:
    shell::Window window_{nullptr};
};

} // namespace velith::support
