/*
 * Connects pages to the program's events. Pages subscribe and unsubscribe through the events of
 * the app's core, and send through the app itself. `listen` and `unlisten` both identify the
 * calling page by what `page_of` builds, so the two must go on using the same pair.
 */
#include "shell/app_core.h"
#include "shell/commands.h"
#include "shell/shell_commands.h"
#include "shell/window_link.h"

namespace velith::shell {

namespace {

struct EventTarget {
    std::string kind; // "Any" for all windows; every other kind means the window of that label
    std::optional<std::string> label;
};

BOOST_DESCRIBE_STRUCT(EventTarget, (), (kind, label))

Events::Page page_of(const Window& window) {
    // The outbox alone would not tell apart two loads in the same window, so the load is part of
    // the page's identity.
    return {window.link()->outbox, window.load()};
}

Result<std::uint32_t, std::string> listen(App& app, Window& window, const std::string& event,
                                          const EventTarget& target, std::uint32_t handler) {
    // Without a label, the subscription is for the calling window. The number returned is what the
    // page later hands to `unlisten` as `eventId`.
    return app.core().events.listen(page_of(window), event, target.label.value_or(window.label()), handler);
}

Result<void, std::string> unlisten(App& app, Window& window, const std::string& event,
                                   std::uint32_t eventId) {
    app.core().events.unlisten(page_of(window), event, eventId);
    return {};
}

Result<void, std::string> emit(App& app, const std::string& event, const JsonText& payload) {
    app.emit(event, payload);
    return {};
}

// The presence of a label decides, and not the kind: a target without one is treated just as in
// `emit`.
Result<void, std::string> emit_to(App& app, const EventTarget& target, const std::string& event,
                                  const JsonText& payload) {
    if (target.label)
        app.emit_to(*target.label, event, payload);
    else
        app.emit(event, payload);
    return {};
}

} // namespace

void register_event_commands(Commands& commands) {
    // In place: a subscription holds before the page's next call runs.
    commands.add("plugin:event|listen", {"event", "target", "handler"}, listen, Mode::in_place);
    commands.add("plugin:event|unlisten", {"event", "eventId"}, unlisten, Mode::in_place);
    commands.add("plugin:event|emit", {"event", "payload"}, emit, Mode::in_place);
    commands.add("plugin:event|emit_to", {"target", "event", "payload"}, emit_to, Mode::in_place);
}

} // namespace velith::shell
