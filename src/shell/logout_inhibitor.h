#pragma once

#include "utils/tasks.h"

#include <memory>
#include <string>

namespace velith::shell {

// Whether the desktop has GNOME's session manager, which asks the person by itself. Waits for the session
// bus.
bool takes_inhibitors();

// Has the desktop hold back a log-out or a shutdown while this object lives, and show the person the reason
// when they ask for one. Where the desktop can't, it does nothing.
class LogoutInhibitor {
  public:
    explicit LogoutInhibitor(std::string reason); // doesn't wait for the desktop
    LogoutInhibitor(const LogoutInhibitor&) = delete;

    ~LogoutInhibitor() { is_over_->set(); }

  private:
    std::shared_ptr<tasks::Event> is_over_ = std::make_shared<tasks::Event>();
};

} // namespace velith::shell
