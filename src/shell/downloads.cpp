#include "shell/downloads.h"

#include "error/io_error.h"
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
    std::filesystem::path folder;
    std::filesystem::path workshop;
    std::optional<std::string> error;
};

// What a page hands out may be a private key, and the web view writes files that everybody can read. So it
// writes in a folder of the user alone, and the file leaves that with the user's rights only.
void prepare(Download& download) {
    download.folder = download_folder().value_or(std::filesystem::path(g_get_home_dir()) / "Downloads");
    std::error_code ignored; // the next step says what is wrong
    std::filesystem::create_directories(download.folder, ignored);
    std::string workshop = download.folder / ".velith-XXXXXX";
    if (::mkdtemp(workshop.data()))
        download.workshop = workshop;
    else
        download.error = IoError::last().text;
}

Result<std::filesystem::path, std::string> deliver(const Download& download) {
    using std::filesystem::perms;
    if (download.error)
        return Fail(*download.error);
    const auto written = download.workshop / download.name;
    auto path = free_path(download.folder, download.name);
    std::error_code failure;
    std::filesystem::permissions(written, perms::owner_read | perms::owner_write, failure);
    if (!failure)
        std::filesystem::rename(written, path, failure);
    if (failure)
        return Fail(failure.message());
    return path;
}

void start(WebKitDownload* download, App app) {
    auto state = std::make_shared<Download>(app, label_of(app, webkit_download_get_web_view(download)));
    on(download, "decide-destination", [state, download](const char* suggested) -> gboolean {
        state->name = safe_name(suggested ? suggested : "");
        prepare(*state);
        if (state->error)
            webkit_download_cancel(download);
        else
            webkit_download_set_destination(download, (state->workshop / state->name).c_str());
        return TRUE;
    });
    on(download, "failed", [state](GError* error) { state->error = state->error.value_or(error->message); });
    // Also after a failure.
    on(download, "finished", [state] {
        const auto path = deliver(*state);
        std::error_code ignored;
        if (!state->workshop.empty())
            std::filesystem::remove_all(state->workshop, ignored);
        if (path)
            (void)state->app.emit_to(state->label, "download-finished", Finished{state->name, *path});
        else
            (void)state->app.emit_to(state->label, "download-failed", Failed{state->name, path.error()});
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
