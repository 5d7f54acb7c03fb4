/*
 * Shows notifications through the desktop's server and reports clicks and closings. Callers use
 * their own ids and the server gives its own; shown_ maps one to the other, written by show once
 * the server has answered and searched backwards by take_signal when a signal comes in. Its lock
 * isn't held while the bus or a listener is called. Without a session bus, show fails and
 * take_back finds nothing to close.
 */
#include "shell/notifications.h"

#include "shell/glib.h"
#include "utils/text.h"

#include <algorithm>
#include <cstring>
#include <gdk/gdkwayland.h>

namespace velith::shell {

namespace {

constexpr char service[] = "org.freedesktop.Notifications";
constexpr char path[] = "/org/freedesktop/Notifications";

// Waits for the reply, and on failure returns null with the error filled in. The call takes over
// the floating parameters, so callers don't free them.
GVariant* call(GDBusConnection* bus, const char* method, GVariant* parameters, GlibError& error) {
    return g_dbus_connection_call_sync(bus, service, path, service, method, parameters, nullptr,
                                       G_DBUS_CALL_FLAGS_NONE, -1, nullptr, error.out());
}

// Some desktops read the body as markup: a name in it must not become a link or a picture.
bool reads_markup(GDBusConnection* bus) {
    GlibError error;
    const GlibOwned<GVariant> answer(call(bus, "GetCapabilities", nullptr, error));
    if (!answer)
        return false;
    const GlibOwned<GVariant> list(g_variant_get_child_value(answer.get(), 0));
    // This frees only the array; the strings in it still belong to list, which therefore has to
    // outlive it.
    const GlibOwned<const char*> capabilities(g_variant_get_strv(list.get(), nullptr));
    return g_strv_contains(capabilities.get(), "body-markup");
}

// Under Wayland a click brings a window forward only with the token that the desktop sends ahead of it. The
// next window that asks for the focus uses it up.
void keep_token(GVariant* parameters) {
    GdkDisplay* display = gdk_display_get_default();
    if (!GDK_IS_WAYLAND_DISPLAY(display))
        return;
    const char* token = nullptr;
    g_variant_get_child(parameters, 1, "&s", &token);
    gdk_wayland_display_set_startup_notification_id(display, token);
}

} // namespace

Notifications::Notifications() : bus_(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr)) {
    if (!bus_)
        return;
    // GDBus delivers the signals to the main context of the thread that subscribes. The callback
    // holds a bare pointer to this object, so the destructor has to end the subscription.
    subscription_ = g_dbus_connection_signal_subscribe(
        bus_, service, service, nullptr, path, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
        [](GDBusConnection*, const char*, const char*, const char*, const char* name, GVariant* parameters,
           gpointer self) { static_cast<Notifications*>(self)->take_signal(name, parameters); },
        this, nullptr);
}

Notifications::~Notifications() {
    if (!bus_)
        return;
    g_dbus_connection_signal_unsubscribe(bus_, subscription_);
    g_object_unref(bus_);
}

Result<void, std::string> Notifications::show(std::int32_t id, std::string_view title,
                                              std::string_view body) {
    if (!bus_)
        return Fail(std::string("there is no session bus"));
    const auto summary = text::to_utf8(title); // the bus takes only valid UTF-8
    auto content = text::to_utf8(body);
    if (reads_markup(bus_))
        content = GlibOwned<char>(g_markup_escape_text(content.c_str(), -1)).get();

    std::uint32_t replaced = 0;
    {
        // The server takes 0 as a new notification. If id 7 was shown before as the server's 42,
        // then 42 is sent and that one is replaced.
        auto shown = shown_.lock();
        if (auto found = shown->find(id); found != shown->end())
            replaced = found->second;
    }
    GVariantBuilder actions;
    g_variant_builder_init(&actions, G_VARIANT_TYPE("as"));
    g_variant_builder_add(&actions, "s", "default"); // what a click on the notification itself means
    g_variant_builder_add(&actions, "s", "Open");
    GVariantBuilder hints;
    g_variant_builder_init(&hints, G_VARIANT_TYPE("a{sv}"));
    GlibError error;
    const GlibOwned<GVariant> answer(
        call(bus_, "Notify",
             g_variant_new("(susssasa{sv}i)", "velith", replaced, "velith", summary.c_str(), content.c_str(),
                           &actions, &hints, -1),
             error));
    if (!answer)
        return Fail(error.text());
    // The lock lasts to the end of the statement, so the server's number is written into the map
    // under it.
    g_variant_get(answer.get(), "(u)", &(*shown_.lock())[id]);
    return {};
}

void Notifications::take_back(std::span<const std::int32_t> ids) {
    for (const auto id : ids) {
        auto shown = shown_.lock();
        // Taking the entry out before the call means that the NotificationClosed that follows
        // finds no id, so listeners don't hear of a closing that the program asked for.
        const auto node = shown->extract(id);
        shown.unlock();
        if (node) // nobody waits for the answer
            g_dbus_connection_call(bus_, service, path, service, "CloseNotification",
                                   g_variant_new("(u)", node.mapped()), nullptr, G_DBUS_CALL_FLAGS_NONE, -1,
                                   nullptr, nullptr, nullptr);
    }
}

void Notifications::listen(Listener listener) {
    listeners_.push_back(std::move(listener));
}

void Notifications::take_signal(std::string_view name, GVariant* parameters) {
    const bool has_text = g_variant_is_of_type(parameters, G_VARIANT_TYPE("(us)"));
    const bool announced = name == "ActivationToken" && has_text;
    const bool clicked = name == "ActionInvoked" && has_text;
    const bool closed =
        name == "NotificationClosed" && g_variant_is_of_type(parameters, G_VARIANT_TYPE("(uu)"));
    if (!announced && !clicked && !closed)
        return;

    std::uint32_t number = 0;
    g_variant_get_child(parameters, 0, "u", &number);
    auto shown = shown_.lock();
    const auto found = std::ranges::find(*shown, number, [](const auto& entry) { return entry.second; });
    // A number that isn't in the map, such as that of another program's notification, is ignored.
    if (found == shown->end())
        return;
    // Copied first, because erasing ends the iterator. A click leaves the entry in place, so a
    // closing that follows it is still reported under the same id.
    const auto id = found->first;
    if (closed)
        shown->erase(found);
    shown.unlock();

    if (announced)
        keep_token(parameters);
    if (clicked || closed)
        for (const auto& listener : listeners_)
            listener(id, clicked ? "tap" : "closed");
}

} // namespace velith::shell
