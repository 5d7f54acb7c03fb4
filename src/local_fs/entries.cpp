#include "local_fs/entries.h"

#include "local_fs/paths.h"
#include "utils/descriptor.h"
#include "utils/log.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace velith::local_fs {

Result<void, std::string> create_file(const std::string& path) {
    log::debug("[LocalFS] local_create_file: Creating file: {}", path);
    const auto normal = normalize_path_lexical(path);
    log::debug("[LocalFS] local_create_file: Normalized path: {:?}", normal.native());
    if (const auto made = create_parents(normal); !made) {
        log::error("[LocalFS] local_create_file: Failed to create parent directories: {}", made.error().text);
        return Fail("Failed to create parent directories: " + made.error().text);
    }
    if (!Descriptor(::open(normal.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666))) {
        const auto error = IoError::last();
        log::error("[LocalFS] local_create_file: Failed to create file: {}", error.text);
        if (error.code == EEXIST)
            return Fail("File already exists: " + path);
        return Fail(worded(error, path, "", "Failed to create file"));
    }
    log::info("[LocalFS] local_create_file: Created successfully");
    return {};
}

Result<void, std::string> create_dir(const std::string& path) {
    log::debug("[LocalFS] local_create_dir: Creating directory: {}", path);
    const auto normal = normalize_path_lexical(path);
    log::debug("[LocalFS] local_create_dir: Normalized path: {:?}", normal.native());
    if (const auto made = create_folders(normal); !made) {
        log::error("[LocalFS] local_create_dir: Failed to create directory: {}", made.error().text);
        return Fail(worded(made.error(), path, "", "Failed to create directory"));
    }
    log::debug("[LocalFS] local_create_dir: Successfully created directory: {}", path);
    return {};
}

Result<void, std::string> rename_entry(const std::string& old_path, const std::string& new_path) {
    log::debug("[LocalFS] local_rename: {} -> {}", old_path, new_path);
    const auto entry = locate(normalize_path_lexical(old_path));
    if (!entry) {
        log::error("[LocalFS] local_rename: Canonicalize failed for {}: {}", old_path, entry.error().text);
        return Fail(worded(entry.error(), old_path, "Path not found", "Failed to resolve path"));
    }
    if (const auto renamed = rename_to_free_name(*entry, normalize_path_lexical(new_path)); !renamed) {
        log::error("[LocalFS] local_rename: Failed: {}", renamed.error().text);
        return Fail("Failed to rename: " + renamed.error().text);
    }
    log::info("[LocalFS] local_rename: Success");
    return {};
}

Result<void, std::string> delete_entry(const std::string& path) {
    log::debug("[LocalFS] local_delete: Deleting {}", path);
    const auto entry = locate(normalize_path_lexical(path));
    if (!entry) {
        log::error("[LocalFS] local_delete: Canonicalize failed for {}: {}", path, entry.error().text);
        return Fail(worded(entry.error(), path, "Path not found", "Failed to resolve path"));
    }
    const auto status = own_status(*entry);
    if (!status) {
        log::error("[LocalFS] local_delete: Failed to get metadata: {}", status.error().text);
        return Fail("Failed to access path: " + status.error().text);
    }
    const std::string kind = S_ISDIR(status->st_mode) ? "directory" : "file";
    std::error_code failed;
    if (!entry->has_relative_path()) // "/" can't be deleted, so nothing in it is either
        failed = std::make_error_code(std::errc::device_or_resource_busy);
    else if (S_ISDIR(status->st_mode))
        std::filesystem::remove_all(*entry, failed);
    else
        std::filesystem::remove(*entry, failed);
    if (failed) {
        const auto error = IoError::from_code(failed.value());
        log::error("[LocalFS] local_delete: Failed to delete {}: {}", kind, error.text);
        return Fail("Failed to delete " + kind + ": " + error.text);
    }
    log::info("[LocalFS] local_delete: Success");
    return {};
}

} // namespace velith::local_fs
