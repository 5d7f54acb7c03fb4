#include "shell/opener.h"

#include "shell/glib.h"
#include "utils/process.h"

namespace velith::shell {

static Result<std::string, std::string> address_of(const std::filesystem::path& path) {
    std::error_code failed;
    if (!std::filesystem::exists(path, failed))
        return Fail(failed ? failed.message() : "there is no " + path.string());
    GlibError error;
    const GlibOwned<char> address(g_filename_to_uri(path.c_str(), nullptr, error.out()));
    if (!address)
        return Fail(error.text());
    return address.get();
}

Result<void, std::string> Opener::open_url(const std::string& url) const {
    const ObjectOwned<GAppLaunchContext> context(g_app_launch_context_new());
    for (const auto& name : own_variables())
        g_app_launch_context_unsetenv(context.get(), name.c_str());
    GlibError error;
    if (!g_app_info_launch_default_for_uri(url.c_str(), context.get(), error.out()))
        return Fail(error.text());
    return {};
}

Result<void, std::string> Opener::open_path(const std::filesystem::path& path) const {
    return open_url(TRY(address_of(path)));
}

Result<void, std::string> Opener::reveal(const std::filesystem::path& path) const {
    const auto address = TRY(address_of(path));
    const char* const items[] = {address.c_str(), nullptr};
    const ObjectOwned<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (bus && GlibOwned<GVariant>(g_dbus_connection_call_sync(
                   bus.get(), "org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                   "org.freedesktop.FileManager1", "ShowItems", g_variant_new("(^ass)", items, ""), nullptr,
                   G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr)))
        return {};
    return open_path(path.parent_path()); // without a file manager that selects
}

} // namespace velith::shell
