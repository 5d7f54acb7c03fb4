#pragma once

#include "ui/desktop.h"
#include "ui/session/manager.h"

namespace velith::ui {

// For a window of the model that has no window on the screen, and won't get one. Moves its tabs to the main
// window and closes it. If it had tabs, the main window is shown: then the call waits for the main thread.
void rescue_stranded_tabs(Guarded<session::SessionManager>& model, Desktop& desktop,
                          const std::string& window_id);

} // namespace velith::ui
