#include "sftp/files/listing.h"

#include "sftp/files/failure.h"
#include "sftp/listing_guard/listing_guard.h"
#include "sftp/paths/paths.h"
#include "utils/file_lists.h"
#include "utils/tasks.h"

namespace velith::sftp {

namespace {

SftpFileEntry describe(std::string name, std::string path, const Attributes& attributes) {
    SftpFileEntry entry{.name = std::move(name), .path = std::move(path), .isDir = attributes.is_dir()};
    entry.isHidden = entry.name.starts_with('.');
    if (!entry.isDir)
        entry.size = attributes.size.value_or(0);
    if (attributes.times)
        entry.modified = attributes.times->modified;
    if (attributes.permissions)
        entry.permissions = format_permissions_unix(*attributes.permissions);
    if (attributes.owner)
        entry.uid = attributes.owner->uid;
    if (attributes.is_link())
        entry.isLink = true;
    return entry;
}

} // namespace

Result<std::vector<DirEntry>, AppError> read_remote_dir(SftpClient& sftp, const std::string& path,
                                                        std::chrono::seconds limit, std::string_view label,
                                                        bool* is_cut) {
    const tasks::TimeLimit time({}, limit);
    auto entries = sftp.read_dir(path, time.token(), is_cut);
    if (!entries && entries.error().kind == SftpError::Kind::stopped) {
        log::warn("[SFTP] {}: directory listing timed out", label);
        return Fail(IoError{ETIMEDOUT, fmt::format("Listing the folder {} took longer than {} seconds.", path,
                                                   limit.count())});
    }
    if (!entries && entries.error().text == listing_too_large) {
        log::warn("[SFTP] {}: directory listing too large, stopped", label);
        return Fail(AppError::InvalidInput(too_large_to_list(path)));
    }
    if (entries && entries->size() * path.size() > most_path_bytes)
        return Fail(AppError::InvalidInput(fmt::format(
            "A folder with {} entries can't have a path of {} bytes.", entries->size(), path.size())));
    return step(std::move(entries), label, "Failed to read directory");
}

Result<SftpDirListing, AppError> list_dir(SftpClient& sftp, const std::string& path) {
    SftpDirListing listing{.path = sftp.real_path(path).value_or(path)};
    const auto prefix = listing.path.ends_with('/') ? listing.path : listing.path + '/';
    const auto entries = TRY(read_remote_dir(sftp, listing.path, listing_time_limit, "list_dir"));
    listing.entries.reserve(entries.size());
    for (const auto& [name, attributes] : entries)
        listing.entries.push_back(describe(name, prefix + name, attributes));
    listing.entries = folders_first(std::move(listing.entries));
    log::debug("[SFTP] list_dir: Returning {} entries for {}", listing.entries.size(), listing.path);
    return listing;
}

Result<std::optional<SftpFileEntry>, AppError> check_remote_exists(SftpClient& sftp,
                                                                   const std::string& path) {
    const auto attributes = sftp.stat(path);
    if (!attributes && attributes.error().is(StatusCode::no_such_file))
        return std::nullopt;
    if (!attributes)
        return Fail(IoError::other(attributes.error().text));
    return describe(std::string(remote_name(path)), path, *attributes);
}

} // namespace velith::sftp
