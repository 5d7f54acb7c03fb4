#pragma once

#include "utils/result.h"

#include <functional>
#include <string>
#include <vector>

typedef struct _GDBusConnection GDBusConnection;

namespace velith::shell {

using CommandLine = std::vector<std::string>; // the program's path first

// One running program for each session bus: it owns a name there. Nothing here needs a display, so a second
// start can end before it opens one.
class SingleInstance {
  public:
    // The handler gets the command lines of later starts, on the main thread.
    SingleInstance(std::string name, std::function<void(const CommandLine&)> started_again)
        : name_(std::move(name)), started_again_(std::move(started_again)) {}

    SingleInstance(const SingleInstance&) = delete;
    ~SingleInstance();

    // False when another program runs already: it has the command line now, and this one should end. Without
    // a session bus it fails; the program then runs for itself.
    Result<bool, std::string> claim(const CommandLine& arguments);

    // Gives up the name on the bus, so that the next start runs as the first instance.
    void release();

  private:
    std::string name_;
    std::function<void(const CommandLine&)> started_again_;
    GDBusConnection* bus_ = nullptr;
    unsigned object_ = 0;
};

} // namespace velith::shell
