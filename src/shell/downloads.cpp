#include "shell/downloads.h"

#include "shell/page_window.h"
#include "shell/signals.h"

#include <boost/describe/class.hpp>
#include <fmt/format.h>

namespace velith::shell {

namespace {

struct Finished {
    std::string name;
    std::string path;
};

struct Failed {
    std::string name;
    std::string error;
};

BOOST_DESCRIBE_STRUCT(Finished, (), (name, path))
BOOST_DESCRIBE_STRUCT(Failed, (), (name, error))

// What a page suggests is a name, never a path.
std::string safe_name(std::string_view suggested) {
    std::string name(suggested.substr(suggested.rfind('/') + 1));
    std::erase_if(name, [](char c) { return static_cast<unsigned char>(c) < 0x20 || c == 0x7f; });
    return name.empty() || name == "." || name == ".." ? "download" : name;
}

std::string label_of(const App& app, WebKitWebView* view) {
    for (const auto& label : app.labels())
        if (auto window = app.window(label);
            window && window->state()->window && window->state()->window->view() == view)
            return label;
    return {};
}

struct Download {
    App app;
    std::string label;
    std::string name;
    std::filesystem::path path;
    bool has_failed = false;
};

void start(WebKitDownload* download, App app) {
    auto state = std::make_shared<Download>(app, label_of(app, webkit_download_get_web_view(download)));
    on(download, "decide-destination", [state, download](const char* suggested) -> gboolean {
        state->name = safe_name(suggested ? suggested : "");
        const auto folder = download_folder().value_or(std::filesystem::path(g_get_home_dir()) / "Downloads");
        std::error_code failed; // the download says what is wrong
        std::filesystem::create_directories(folder, failed);
        state->path = free_path(folder, state->name);
        webkit_download_set_destination(download, state->path.c_str());
        return TRUE;
    });
    on(download, "failed", [state](GError* error) {
        state->has_failed = true;
        (void)state->app.emit_to(state->label, "download-failed", Failed{state->name, error->message});
    });
    on(download, "finished", [state] {
        if (!state->has_failed)
            (void)state->app.emit_to(state->label, "download-finished", Finished{state->name, state->path});
    });
}

} // namespace

std::optional<std::filesystem::path> download_folder() {
    if (const char* folder = g_get_user_special_dir(G_USER_DIRECTORY_DOWNLOAD))
        return folder;
    return std::nullopt;
}

std::filesystem::path free_path(const std::filesystem::path& folder, const std::string& name) {
    const std::filesystem::path wanted(name);
    std::error_code unknown;
    auto path = folder / wanted;
    for (int i = 2; std::filesystem::exists(std::filesystem::symlink_status(path, unknown)); ++i)
        path = folder / fmt::format("{} ({}){}", wanted.stem().string(), i, wanted.extension().string());
    return path;
}

void take_downloads(WebKitWebContext* context, App app) {
    on(context, "download-started", [app](WebKitDownload* download) { start(download, app); });
}

} // namespace velith::shell
