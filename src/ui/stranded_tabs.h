#pragma once

#include "ui/desktop.h"
#include "ui/session/manager.h"

namespace velith::ui {

// For a window of the model that has no window on the screen, and won't get one. It is closed; the tabs that
// it still lists move to the main window first, which is then shown. That can wait for the main thread.
void rescue_stranded_tabs(Guarded<session::SessionManager>& model, Desktop& desktop,
                          const std::string& window_id);

} // namespace velith::ui
