// The part of the desktop that can hold back a log-out, for as long as standard input is open: GNOME's
// session manager, or the desktop portal when that is named. Prints each call on a line.
#include <cstdio>
#include <gio/gio.h>
#include <string_view>
#include <unistd.h>

namespace {

// Given out as the handle of a portal request and also registered as an object below, so that a
// Close on the handle arrives here.
constexpr char request[] = "/org/freedesktop/portal/desktop/request/1";

// The portal has two rows under one name, so asking for it registers both the desktop object and
// the request.
const struct {
    const char* name;
    const char* path;
    const char* xml;
} services[] = {
    {"org.gnome.SessionManager", "/org/gnome/SessionManager",
     R"(<node><interface name="org.gnome.SessionManager">
       <method name="Inhibit">
         <arg type="s" direction="in"/><arg type="u" direction="in"/><arg type="s" direction="in"/>
         <arg type="u" direction="in"/><arg type="u" direction="out"/>
       </method>
       <method name="Uninhibit"><arg type="u" direction="in"/></method>
     </interface></node>)"},
    {"org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
     R"(<node><interface name="org.freedesktop.portal.Inhibit">
       <method name="Inhibit">
         <arg type="s" direction="in"/><arg type="u" direction="in"/><arg type="a{sv}" direction="in"/>
         <arg type="o" direction="out"/>
       </method>
     </interface></node>)"},
    {"org.freedesktop.portal.Desktop", request,
     R"(<node><interface name="org.freedesktop.portal.Request"><method name="Close"/></interface></node>)"},
};

// Flushed at once, because output into a pipe is otherwise held back until a buffer fills, and the
// reader waits for single lines.
void print(const char* line) {
    std::puts(line);
    std::fflush(stdout);
}

void take_call(GDBusConnection*, const char*, const char*, const char* interface, const char* method,
               GVariant* arguments, GDBusMethodInvocation* invocation, gpointer) {
    // Counts across calls, so the first Inhibit is answered with 1, the second with 2.
    static guint cookie = 0;
    // Printed without type names: an Uninhibit of cookie 1 gives the line "Uninhibit (1,)".
    gchar* text = g_variant_print(arguments, FALSE);
    gchar* line = g_strconcat(method, " ", text, nullptr);
    print(line);
    g_free(line);
    g_free(text);
    // Stays null for Uninhibit and Close, which return no values; the caller then gets an empty
    // reply.
    GVariant* answer = nullptr;
    // Each interface has its own type of answer: a number for the session manager, an object path
    // for the portal.
    if (std::string_view(method) == "Inhibit")
        answer = std::string_view(interface) == "org.gnome.SessionManager" ? g_variant_new("(u)", ++cookie)
                                                                           : g_variant_new("(o)", request);
    g_dbus_method_invocation_return_value(invocation, answer);
}

} // namespace

int main(int count, char** arguments) {
    const std::string_view wanted = count > 1 ? arguments[1] : "org.gnome.SessionManager";
    GDBusConnection* bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    const GDBusInterfaceVTable calls{.method_call = take_call};
    // The objects are registered before the name is requested, so whoever finds the name can
    // already call them.
    for (const auto& [name, path, xml] : services)
        if (name == wanted)
            g_dbus_connection_register_object(bus, path,
                                              g_dbus_node_info_new_for_xml(xml, nullptr)->interfaces[0],
                                              &calls, nullptr, nullptr, nullptr);
    // "ready" is printed only when the bus has granted the name, which makes it the signal that
    // calls can begin.
    g_bus_own_name_on_connection(
        bus, wanted.data(), G_BUS_NAME_OWNER_FLAGS_NONE,
        [](GDBusConnection*, const char*, gpointer) { print("ready"); }, nullptr, nullptr, nullptr);
    // When the other end of standard input closes, the process ends on the spot; the main loop
    // below has no other way out.
    g_io_add_watch(
        g_io_channel_unix_new(0), G_IO_HUP, [](GIOChannel*, GIOCondition, gpointer) -> gboolean { _exit(0); },
        nullptr);
    g_main_loop_run(g_main_loop_new(nullptr, FALSE));
}
