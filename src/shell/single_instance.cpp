#include "shell/single_instance.h"

#include "shell/glib.h"

namespace velith::shell {

namespace {

constexpr char object_path[] = "/instance";
constexpr char interface_name[] = "com.morbask.velith.Instance";
constexpr char interface_xml[] = R"(<node><interface name="com.morbask.velith.Instance">
  <method name="StartedAgain"><arg name="arguments" type="aay" direction="in"/></method>
</interface></node>)";

constexpr guint do_not_queue = 4; // a flag of D-Bus's RequestName, and then two of its answers
constexpr guint primary_owner = 1;
constexpr guint already_owner = 4;

GVariant* pack(const CommandLine& arguments) {
    GVariantBuilder list;
    g_variant_builder_init(&list, G_VARIANT_TYPE("aay")); // a path need not be valid UTF-8
    for (const auto& argument : arguments)
        g_variant_builder_add_value(&list, g_variant_new_bytestring(argument.c_str()));
    return g_variant_new("(aay)", &list);
}

CommandLine unpack(GVariant* parameters) {
    CommandLine arguments;
    const GlibOwned<GVariant> list(g_variant_get_child_value(parameters, 0));
    for (gsize i = 0; i < g_variant_n_children(list.get()); ++i) {
        const GlibOwned<GVariant> argument(g_variant_get_child_value(list.get(), i));
        arguments.emplace_back(g_variant_get_bytestring(argument.get()));
    }
    return arguments;
}

GVariant* call_bus(GDBusConnection* bus, const char* method, GVariant* parameters, GlibError& error) {
    return g_dbus_connection_call_sync(bus, "org.freedesktop.DBus", "/org/freedesktop/DBus",
                                       "org.freedesktop.DBus", method, parameters, nullptr,
                                       G_DBUS_CALL_FLAGS_NONE, -1, nullptr, error.out());
}

// Whether the other instance of the program ended before it answered.
bool is_gone(const GlibError& error) {
    return error.is(G_DBUS_ERROR, G_DBUS_ERROR_NO_REPLY) ||
           error.is(G_DBUS_ERROR, G_DBUS_ERROR_NAME_HAS_NO_OWNER) ||
           error.is(G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN);
}

void take_call(GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* parameters,
               GDBusMethodInvocation* invocation, gpointer started_again) {
    (*static_cast<std::function<void(const CommandLine&)>*>(started_again))(unpack(parameters));
    g_dbus_method_invocation_return_value(invocation, nullptr);
}

} // namespace

SingleInstance::~SingleInstance() {
    release();
    if (bus_)
        g_object_unref(bus_);
}

Result<bool, std::string> SingleInstance::claim(const CommandLine& arguments) {
    GlibError error;
    bus_ = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, error.out());
    if (!bus_)
        return Fail(error.text());
    // By itself, GLib ends the program when the bus goes, and with it all terminals and unsaved text.
    g_dbus_connection_set_exit_on_close(bus_, FALSE);

    // The object is there before the name is: the next start may call at once.
    GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(interface_xml, nullptr);
    const GDBusInterfaceVTable calls{.method_call = take_call};
    object_ = g_dbus_connection_register_object(bus_, object_path, node->interfaces[0], &calls,
                                                &started_again_, nullptr, error.out());
    g_dbus_node_info_unref(node);
    if (!object_)
        return Fail(error.text());

    for (;;) {
        const GlibOwned<GVariant> answer(
            call_bus(bus_, "RequestName", g_variant_new("(su)", name_.c_str(), do_not_queue), error));
        if (!answer)
            return Fail(error.text());
        guint owner = 0;
        g_variant_get(answer.get(), "(u)", &owner);
        if (owner == primary_owner || owner == already_owner)
            return true;

        const GlibOwned<GVariant> taken(g_dbus_connection_call_sync(
            bus_, name_.c_str(), object_path, interface_name, "StartedAgain", pack(arguments), nullptr,
            G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr, error.out()));
        if (taken || !is_gone(error))
            return false;
    }
}

void SingleInstance::release() {
    if (!object_)
        return;
    GlibError error;
    const GlibOwned<GVariant> answer(
        call_bus(bus_, "ReleaseName", g_variant_new("(s)", name_.c_str()), error));
    g_dbus_connection_unregister_object(bus_, std::exchange(object_, 0));
}

} // namespace velith::shell
