#include "ui/stranded_tabs.h"

#include "utils/log.h"

namespace velith::ui {

void rescue_stranded_tabs(Guarded<session::SessionManager>& model, Desktop& desktop,
                          const std::string& window_id) {
    auto sessions = model.lock();
    const auto window = sessions->get_window(window_id);
    if (!window || !window->id)
        return;
    // Neither move_tab nor close_window can be refused: the model has the window, and each of these tabs.
    for (const auto& tab_id : window->tabIds)
        (void)sessions->move_tab(tab_id, std::nullopt, std::nullopt);
    (void)sessions->close_window(window_id);
    sessions.unlock();

    if (window->tabIds.empty())
        return;
    log::warn("[WINDOW] The tabs of {} have moved to the main window", window->label);
    if (const auto shown = desktop.show_main_window(); !shown)
        log::error("[WINDOW] {}", shown.error());
}

} // namespace velith::ui
