/*
 * Keeps at most one hidden window in stock. ensure() reserves the slot under the lock and
 * schedules build(). After that, mark_built() and mark_ready() each set a flag, in either order,
 * and take() empties the slot once both are set. Each reservation has a fresh id, so late work for
 * a discarded spare finds another id, or none, and leaves a newer spare alone.
 */
#include "ui/spare.h"

#include "ui/detached_window.h"
#include "utils/id.h"
#include "utils/log.h"
#include "utils/tasks.h"

#include <algorithm>

namespace velith::ui {

static constexpr std::chrono::seconds longest_loading{30};

TakenSpare::~TakenSpare() {
    if (desktop_)
        desktop_->destroy(window_label(id_));
}

// Clears desktop_ first, so that the destructor leaves the window open. Call it at most once,
// since the pointer is null afterwards.
bool TakenSpare::keep() {
    return std::exchange(desktop_, nullptr)->report(window_label(id_)).has_value();
}

void SpareWindow::after_delay(std::function<void()> work) {
    tasks::Task([work = std::move(work)](std::stop_token stop) {
        if (tasks::wait_for(stop, std::chrono::milliseconds(1500)))
            work();
    }).detach();
}

void SpareWindow::ensure() {
    if (!is_dragging_)
        return;
    const auto now = clock_.monotonic();
    // Copies the slot and lets go of the lock at the end of the statement, because discard() takes
    // it again.
    const auto known = *spare_.lock();
    // A page that never reports would hold the slot for good. Requested at second 100, a spare is
    // still awaited at 130 and given up at 131.
    if (known && !known->is_ready && now - known->requested > longest_loading)
        discard();
    auto spare = spare_.lock();
    // Looked at again, since another thread may have filled the slot between the two locks.
    if (*spare || is_dragging_())
        return;
    *spare = Spare{id::generate(), now};
    // Runs with the lock held, and build() takes it too, so run_later_ has to return before the
    // work starts.
    run_later_([this, id = (*spare)->id] { build(id); });
}

void SpareWindow::build(const std::string& id) {
    if (!is_current(id))
        return;
    // A drag may have begun during the delay. Freeing the slot lets a later ensure() start afresh.
    if (is_dragging_())
        return forget(id);
    const auto url = detached_window_url(id, "connection");
    if (!url) {
        log::error("[spare] Invalid spare window URL: {}", url.error());
        return forget(id);
    }
    const DeferredWindowParams plan{
        .label = window_label(id), .url = *url + "&spare=1", .width = 1000, .height = 650};
    if (const auto built = create_detached_os_window_with_visibility(desktop_, plan, false); !built) {
        log::warn("[spare] Could not build a spare window: {}", built.error());
        forget(id);
    } else if (!mark_built(id)) {
        // Discarded during the build, when discard() may have found no window to destroy yet.
        desktop_.destroy(plan.label);
    } else {
        log::info("[spare] Built spare window {}", plan.label);
    }
}

void SpareWindow::mark_ready(const std::string& label) {
    auto spare = spare_.lock();
    if (!*spare || (*spare)->is_ready || window_label((*spare)->id) != label)
        return;
    (*spare)->is_ready = true;
    desktop_.prepare(label);
}

std::optional<TakenSpare> SpareWindow::take() {
    auto spare = spare_.lock();
    if (!*spare || !(*spare)->is_built || !(*spare)->is_ready)
        return std::nullopt;
    return TakenSpare(desktop_, std::exchange(*spare, std::nullopt)->id);
}

void SpareWindow::discard() {
    const auto spare = std::exchange(*spare_.lock(), std::nullopt);
    if (spare)
        desktop_.destroy(window_label(spare->id));
}

bool SpareWindow::is_spare(const std::string& label) {
    const auto id = detached_window_id(label);
    return id && is_current(*id);
}

bool SpareWindow::is_last_window(const std::string& label) {
    return !is_spare(label) && std::ranges::all_of(desktop_.labels(), [&](const std::string& other) {
        return other == label || is_spare(other);
    });
}

void SpareWindow::window_destroyed(const std::string& label) {
    // The window is gone already, so only the slot is cleared.
    if (is_spare(label))
        forget(*detached_window_id(label));
    else if (is_last_window(label))
        discard();
}

bool SpareWindow::is_current(const std::string& id) {
    const auto spare = spare_.lock();
    return *spare && (*spare)->id == id;
}

bool SpareWindow::mark_built(const std::string& id) {
    const auto spare = spare_.lock();
    if (!*spare || (*spare)->id != id)
        return false;
    (*spare)->is_built = true;
    return true;
}

void SpareWindow::forget(const std::string& id) {
    const auto spare = spare_.lock();
    if (*spare && (*spare)->id == id)
        spare->reset();
}

} // namespace velith::ui
