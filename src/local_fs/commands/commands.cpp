/*
 * Puts the local file functions into the command registry, each under a fixed name. The functions
 * for listing, editing, deleting, text and archives are passed on directly from their own headers.
 * The small wrappers here cover the home folder, the downloads folder and the drives; they keep no
 * state and return no error, because each has a fallback or a fixed answer.
 */
#include "local_fs/commands/commands.h"

#include "local_fs/archives.h"
#include "local_fs/entries.h"
#include "local_fs/listing.h"
#include "local_fs/paths.h"
#include "local_fs/text_files.h"
#include "shell/downloads.h"
#include "utils/log.h"
#include "utils/text.h"

namespace velith::local_fs {

namespace {

Result<std::string, std::string> local_get_home_dir() {
    log::info("[LocalFS] local_get_home_dir: Getting home directory");
    // A path is plain bytes on Linux and need not be valid UTF-8, so it goes through to_utf8
    // before it leaves as text.
    auto home = text::to_utf8(get_home_dir_path().native());
    log::debug("[LocalFS] local_get_home_dir: Home directory: {}", home);
    return home;
}

Result<std::string, std::string> local_get_downloads_dir() {
    log::info("[LocalFS] local_get_downloads_dir: Getting downloads directory");
    const auto configured = shell::download_folder();
    if (!configured)
        log::warn("[LocalFS] local_get_downloads_dir: download_dir() returned None, using home");
    // Without a configured downloads folder this becomes the home folder, so the caller gets a
    // path in both cases.
    auto folder = text::to_utf8((configured ? *configured : get_home_dir_path()).native());
    log::debug("[LocalFS] local_get_downloads_dir: Downloads directory: {}", folder);
    return folder;
}

// Linux has a single tree of folders, so the list is just its root.
Result<std::vector<std::string>, std::string> local_get_drives() {
    return std::vector<std::string>{"/"};
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("local_list_dir", list_dir);
    commands.add("local_get_path_info", get_path_info);
    commands.add("local_canonicalize", canonicalize);
    commands.add("local_get_home_dir", local_get_home_dir);
    commands.add("local_get_downloads_dir", local_get_downloads_dir);
    commands.add("local_get_drives", local_get_drives);
    commands.add("local_create_file", create_file);
    commands.add("local_create_dir", create_dir);
    commands.add("local_rename", rename_entry);
    commands.add("local_delete", delete_entry);
    commands.add("local_read_text_file", read_text_file);
    commands.add("local_write_text_file", write_text_file);
    commands.add("local_list_archive_contents", list_archive_contents);
    commands.add("local_extract_archive", extract_archive);
    commands.add("local_create_archive", create_archive);
}

} // namespace velith::local_fs
