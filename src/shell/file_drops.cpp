/*
 * Follows GTK's drag signals on a window's view and tells the page as files enter, move, drop or
 * leave. The paths arrive with the drag's data and stay in `paths_` until the drop or the leave;
 * while it is empty, no event is sent. The flag in `leaving_` links a leave with the drop that may
 * follow it.
 */
#include "shell/file_drops.h"

#include "shell/glib.h"
#include "shell/main_loop.h"
#include "shell/signals.h"

namespace velith::shell {

namespace {

struct Over {
    Position position;
};

struct Dropped {
    std::vector<std::string> paths;
    Position position;
};

BOOST_DESCRIBE_STRUCT(Over, (), (position))
BOOST_DESCRIBE_STRUCT(Dropped, (), (paths, position))

} // namespace

std::vector<std::string> local_paths(gchar** addresses) {
    std::vector<std::string> paths;
    for (; addresses && *addresses; ++addresses) {
        char* name = nullptr;
        const GlibOwned<char> path(g_filename_from_uri(*addresses, &name, nullptr));
        const GlibOwned<char> computer(name);
        // Another computer's file may have a namesake here.
        if (path &&
            (!name || name == std::string_view("localhost") || name == std::string_view(g_get_host_name())))
            paths.emplace_back(path.get());
    }
    return paths;
}

FileDrops::FileDrops(App app, std::string label, GtkWidget* view)
    : app_(std::move(app)), label_(std::move(label)), view_(view) {
    on(view, "drag-data-received",
       [this](GdkDragContext*, int, int, GtkSelectionData* data, guint, guint) { receive(data); });
    // FALSE here and in "drag-drop" leaves the signal to the view's own handling.
    on(view, "drag-motion", [this](GdkDragContext*, int x, int y, guint) -> gboolean {
        move(x, y);
        return FALSE;
    });
    on(view, "drag-drop", [this](GdkDragContext*, int x, int y, guint) -> gboolean {
        drop(x, y);
        return FALSE;
    });
    on(view, "drag-leave", [this](GdkDragContext*, guint) { leave(); });
}

void FileDrops::receive(GtkSelectionData* data) {
    gchar** addresses = gtk_selection_data_get_uris(data);
    // Once a drag's paths are known, further data is ignored, so the page hears of one enter.
    // g_strfreev accepts null.
    if (!addresses || !paths_.empty())
        return g_strfreev(addresses);
    paths_ = local_paths(addresses);
    g_strfreev(addresses);
    if (!paths_.empty())
        app_.emit_to(label_, "window-drag-enter", Dropped{paths_, place_});
}

void FileDrops::move(int x, int y) {
    // GTK counts in logical pixels, the page is told device pixels: 100, 50 at scale 2 becomes
    // 200, 100.
    const int scale = gtk_widget_get_scale_factor(view_);
    place_ = {x * scale, y * scale};
    if (!paths_.empty())
        app_.emit_to(label_, "window-drag-over", Over{place_});
}

// Lowers the flag that a pending leave looks at and puts a new one in its place, so that leave
// does nothing. This has to happen even when there are no paths to send.
void FileDrops::drop(int x, int y) {
    const int scale = gtk_widget_get_scale_factor(view_);
    *std::exchange(leaving_, std::make_shared<bool>(false)) = false;
    if (auto paths = std::exchange(paths_, {}); !paths.empty())
        app_.emit_to(label_, "window-drag-drop", Dropped{std::move(paths), {x * scale, y * scale}});
}

// GTK announces a drop as a leave first: only the main loop's next turn tells whether the files were dropped
// or went away.
void FileDrops::leave() {
    if (paths_.empty())
        return;
    *leaving_ = true;
    // The weak pointer also covers a FileDrops that is destroyed before the next turn: its flag is
    // gone then, and `this` is not touched. After two leaves in a row the second finds the flag
    // lowered.
    post_to_main([this, leaving = std::weak_ptr(leaving_)] {
        auto still = leaving.lock();
        if (!still || !*still)
            return;
        *still = false;
        paths_.clear();
        app_.emit_to(label_, "window-drag-leave", json::Value());
    });
}

} // namespace velith::shell
