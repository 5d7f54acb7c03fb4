/*
 * Opens addresses with the default program for them and shows files in the file manager. Paths are
 * first turned into file addresses, which fails if nothing is there. Failures come back as text,
 * but when the file manager can't be asked, reveal opens the parent folder instead.
 */
#include "shell/opener.h"

#include "shell/glib.h"
#include "utils/descriptor_limit.h"
#include "utils/process.h"

#include <gio/gdesktopappinfo.h>

namespace velith::shell {

static Result<std::string, std::string> address_of(const std::filesystem::path& path) {
    std::error_code failed;
    if (!std::filesystem::exists(path, failed))
        return Fail(failed ? failed.message() : "there is no " + path.string());
    GlibError error;
    // GLib converts only absolute paths, so a relative one fails here even if the file exists.
    const GlibOwned<char> address(g_filename_to_uri(path.c_str(), nullptr, error.out()));
    if (!address)
        return Fail(error.text());
    return address.get();
}

Result<void, std::string> Opener::open_url(const std::string& url) const {
    TRY(require_spare_descriptors());
    const ObjectOwned<GAppLaunchContext> context(g_app_launch_context_new());
    for (const auto& name : own_variables())
        g_app_launch_context_unsetenv(context.get(), name.c_str());
    const ObjectOwned<GFile> address(g_file_new_for_uri(url.c_str()));
    GlibError error;
    const ObjectOwned<GAppInfo> program(g_file_query_default_handler(address.get(), nullptr, error.out()));
    if (!program)
        return Fail(error.text());
    // A list of one on the stack: the links that aren't named are null. GList has no const data,
    // hence the cast.
    GList addresses{.data = const_cast<char*>(url.c_str())};
    // Runs in the child before the program starts, so this process keeps its own limit.
    const auto prepare_child = [](gpointer) { give_old_descriptor_limit(); };
    if (!g_desktop_app_info_launch_uris_as_manager(G_DESKTOP_APP_INFO(program.get()), &addresses,
                                                   context.get(), G_SPAWN_SEARCH_PATH, prepare_child, nullptr,
                                                   nullptr, nullptr, error.out()))
        return Fail(error.text());
    return {};
}

Result<void, std::string> Opener::open_path(const std::filesystem::path& path) const {
    return open_url(TRY(address_of(path)));
}

Result<void, std::string> Opener::reveal(const std::filesystem::path& path) const {
    const auto address = TRY(address_of(path));
    TRY(require_spare_descriptors());
    // The format "^as" reads the array up to the null pointer at its end.
    const char* const items[] = {address.c_str(), nullptr};
    const ObjectOwned<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (bus && GlibOwned<GVariant>(g_dbus_connection_call_sync(
                   bus.get(), "org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                   "org.freedesktop.FileManager1", "ShowItems", g_variant_new("(^ass)", items, ""), nullptr,
                   G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr)))
        return {};
    return open_path(path.parent_path()); // no file manager can select the file
}

} // namespace velith::shell
