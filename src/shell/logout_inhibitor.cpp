#include "shell/logout_inhibitor.h"

#include "shell/glib.h"
#include "utils/text.h"

// A client of GNOME's session manager, which some other desktops have too, and of the desktop portal
// "Inhibit".
namespace velith::shell {

namespace {

struct Service {
    const char* name;
    const char* path;
    const char* interface;
};

constexpr Service manager{"org.gnome.SessionManager", "/org/gnome/SessionManager",
                          "org.gnome.SessionManager"};
constexpr Service portal{"org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                         "org.freedesktop.portal.Inhibit"};
constexpr guint logout = 1; // a flag of both, which stands for a shutdown too

GVariant* reason_option(const std::string& reason) {
    GVariantDict options;
    g_variant_dict_init(&options, nullptr);
    g_variant_dict_insert(&options, "reason", "s", reason.c_str());
    return g_variant_dict_end(&options);
}

void inhibit(const std::string& reason, const tasks::Event& is_over) {
    const ObjectOwned<GCancellable> patience(g_cancellable_new());
    const std::stop_callback at_end(tasks::program_end(), [&] { g_cancellable_cancel(patience.get()); });
    const ObjectOwned<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, patience.get(), nullptr));
    if (!bus)
        return;
    // There is no timeout: what is granted late must be given back too.
    const auto ask = [&](const Service& service, GVariant* arguments, const char* answer) {
        return GlibOwned<GVariant>(g_dbus_connection_call_sync(
            bus.get(), service.name, service.path, service.interface, "Inhibit", arguments,
            G_VARIANT_TYPE(answer), G_DBUS_CALL_FLAGS_NONE, G_MAXINT, patience.get(), nullptr));
    };
    const auto give_back = [&](const Service& service, const char* method, GVariant* arguments) {
        is_over.wait(tasks::program_end());
        g_dbus_connection_call(bus.get(), service.name, service.path, service.interface, method, arguments,
                               nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr, nullptr);
    };

    // The portal comes second: it often can't tell GNOME which program asks, and GNOME's dialog leaves out
    // the reasons of programs that it doesn't know.
    if (const auto cookie = ask(manager, g_variant_new("(susu)", "velith", 0, reason.c_str(), logout), "(u)"))
        give_back(manager, "Uninhibit", cookie.get());
    else if (const auto request =
                 ask(portal, g_variant_new("(su@a{sv})", "", logout, reason_option(reason)), "(o)")) {
        const char* path = nullptr;
        g_variant_get(request.get(), "(&o)", &path);
        give_back({portal.name, path, "org.freedesktop.portal.Request"}, "Close", nullptr);
    }
}

} // namespace

bool takes_inhibitors() {
    const ObjectOwned<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!bus)
        return false;
    const GlibOwned<GVariant> answer(g_dbus_connection_call_sync(
        bus.get(), "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "NameHasOwner",
        g_variant_new("(s)", manager.name), G_VARIANT_TYPE("(b)"), G_DBUS_CALL_FLAGS_NONE, -1, nullptr,
        nullptr));
    gboolean has_owner = FALSE;
    if (answer)
        g_variant_get(answer.get(), "(b)", &has_owner);
    return has_owner;
}

LogoutInhibitor::LogoutInhibitor(std::string reason) {
    tasks::spawn([reason = text::to_utf8(reason), is_over = is_over_] { inhibit(reason, *is_over); });
}

} // namespace velith::shell
