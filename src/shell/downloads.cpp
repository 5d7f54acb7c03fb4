#include "shell/downloads.h"

#include "error/io_error.h"
#include "shell/page_window.h"
#include "shell/signals.h"
#include "utils/files.h"
#include "utils/tasks.h"

#include <boost/describe/class.hpp>
#include <fcntl.h>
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

// The web view writes each download in a folder of this name, with six letters behind it.
constexpr std::string_view workshop_name = ".velith-download-";

// A page may suggest a file's name, but never a path.
std::string safe_name(std::string_view suggested) {
    std::string name(suggested.substr(suggested.rfind('/') + 1));
    std::erase_if(name, [](char c) { return static_cast<unsigned char>(c) < 0x20 || c == 0x7f; });
    return name.empty() || name == "." || name == ".." ? "download" : name;
}

std::string label_of(const App& app, WebKitWebView* view) {
    for (const auto& label : app.labels())
        if (auto window = app.window(label);
            window && window->link()->window && window->link()->window->view() == view)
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
// writes in a folder that only the user can read, and the file is moved out of there once only the user can
// read the file itself.
void prepare(Download& download) {
    download.folder = download_folder().value_or(std::filesystem::path(g_get_home_dir()) / "Downloads");
    std::error_code ignored; // the next step says what is wrong
    std::filesystem::create_directories(download.folder, ignored);
    std::string workshop = download.folder / fmt::format("{}XXXXXX", workshop_name);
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
    std::error_code failure;
    std::filesystem::permissions(written, perms::owner_read | perms::owner_write, failure);
    if (failure)
        return Fail(failure.message());
    for (;;) {
        auto path = free_path(download.folder, download.name);
        const auto renamed = rename_to_free_name(written, path);
        if (renamed)
            return path;
        if (renamed.error().code != EEXIST) // another program may have taken the name just then
            return Fail(renamed.error().text);
    }
}

// The file must be on the disk before the user hears that it is saved: it may be the only backup. Network
// drives tell only now that they are full.
void flush(Download& download) {
    if (download.error)
        return;
    if (const auto flushed = flush_to_disk(download.workshop / download.name); !flushed)
        download.error = flushed.error().text;
}

// Removes the folders that stayed when the program was killed during a download. After a day nobody writes
// into them any more.
void clear_leftovers(const std::filesystem::path& folder) {
    namespace fs = std::filesystem;
    const auto yesterday = fs::file_time_type::clock::now() - std::chrono::days(1);
    std::vector<fs::path> leftovers;
    std::error_code unknown;
    for (fs::directory_iterator at(folder, unknown), end; !unknown && at != end; at.increment(unknown)) {
        std::error_code gone;
        if (at->path().filename().string().starts_with(workshop_name) &&
            fs::is_directory(at->symlink_status(gone)) && at->last_write_time(gone) < yesterday && !gone)
            leftovers.push_back(at->path());
    }
    for (const auto& leftover : leftovers)
        fs::remove_all(leftover, unknown);
}

void finish(Download& download) {
    const auto path = deliver(download);
    std::error_code ignored;
    if (!download.workshop.empty())
        std::filesystem::remove_all(download.workshop, ignored);
    if (path)
        download.app.emit_to(download.label, "download-finished", Finished{download.name, *path});
    else
        download.app.emit_to(download.label, "download-failed", Failed{download.name, path.error()});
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
    // This signal also comes after a failure. The main thread gives the files their names, so that no two
    // downloads find the same name free.
    on(download, "finished", [state] {
        tasks::spawn([state] {
            flush(*state);
            clear_leftovers(state->folder);
            state->app.post_to_main([state] { finish(*state); });
        });
    });
}

} // namespace

std::optional<std::filesystem::path> download_folder() {
    if (const char* folder = g_get_user_special_dir(G_USER_DIRECTORY_DOWNLOAD))
        return folder;
    return std::nullopt;
}

std::filesystem::path documents_folder() {
    const char* folder = g_get_user_special_dir(G_USER_DIRECTORY_DOCUMENTS);
    return folder ? folder : g_get_home_dir();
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
