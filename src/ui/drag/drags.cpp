/*
 * Joins the desktop's view of the windows with the session model and the drag's memory into one
 * reading of the pointer.
 */
#include "ui/drag/drags.h"

namespace velith::ui::drag {

std::vector<std::string> Drags::shown_labels() const {
    auto labels = desktop.labels();
    std::erase_if(labels, [&](const std::string& label) {
        const auto report = desktop.report(label);
        return !report || !report->isVisible || report->isMinimised || !report->isOnShownDesktop ||
               !report->isPlaceKnown;
    });
    return labels;
}

DropReading Drags::read_at(Point pointer) {
    // The desktop is asked before the model and the coordinator are locked, in that order.
    const auto shown = shown_labels();
    const auto now = clock.monotonic();
    const auto sessions = model.lock();
    return compute_drop_target(sessions->state(), *coordinator.lock(), shown, pointer, now);
}

} // namespace velith::ui::drag
