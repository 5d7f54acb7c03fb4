/*
 * Remembers for each account which folder its session logs go to, and prepares that folder for a
 * new log. choose() checks and probes a folder and saves it in the account's record, and reset()
 * removes the record. current() reads it and falls back to the default folder only if there is no
 * record. for_new_log() builds on current(), makes the default folder where needed and tells how
 * strictly files must be kept private.
 */
#include "ssh/session_log/folder.h"

#include "ssh/session_log/log_file.h"
#include "utils/log.h"

#include <fmt/format.h>
#include <sys/stat.h>

namespace velith::ssh::session_log {

namespace fs = std::filesystem;

namespace {

constexpr std::uint32_t version = 2;

struct Stored {
    std::string folder;
    bool private_ = false; // whether files could be kept private there when the user chose the folder
};
// A new field must be listed here as well, or Boost.Describe doesn't know it.
BOOST_DESCRIBE_STRUCT(Stored, (), (folder, private_))

Result<void, std::string> check(const fs::path& folder) {
    if (!folder.is_absolute())
        return Fail("The folder for session logs is not a full path: " + folder.string());
    // stat() follows symbolic links, so a link to a folder is accepted.
    struct stat status;
    if (::stat(folder.c_str(), &status) < 0)
        return Fail(fmt::format("The folder for session logs is not there: {}. Choose another one in "
                                "Settings › Terminal.",
                                folder.string()));
    if (!S_ISDIR(status.st_mode))
        return Fail("The folder for session logs is not a folder: " + folder.string());
    return {};
}

std::string not_made(const IoError& error) {
    return "The folder for session logs could not be made: " + describe(error);
}

// Makes a folder that only its owner can open. One that is there already keeps its permissions.
Result<void, std::string> make_private(const fs::path& folder) {
    // Anything of that name counts as there, even a file. for_new_log() finds that out with
    // check() afterwards.
    if (::mkdir(folder.c_str(), S_IRWXU) < 0) {
        if (errno == EEXIST)
            return {};
        return Fail(not_made(IoError::last()));
    }
    // mkdir() takes the bits of the umask away from the mode, while chmod() sets exactly what is
    // asked for.
    if (::chmod(folder.c_str(), S_IRWXU) < 0) {
        // Read before rmdir(), which may change errno.
        const auto error = IoError::last();
        ::rmdir(folder.c_str());
        return Fail("The folder for session logs could not be kept private: " + error.text);
    }
    return {};
}

} // namespace

AccountFolder::AccountFolder(ByteView session_log_folder_root, fs::path data_folder,
                             std::string_view account_id)
    : files_(session_log_folder_root, "velith-session-log-folder-seal-v1", "folder", version),
      aad_(fmt::format("velith-session-log-folder|v{}|user:{}", version, account_id)),
      all_defaults_(data_folder / "session-logs") {
    const auto stem = crypto::account_file_stem(account_id);
    record_ = data_folder / "session-log-folder" / (stem + ".bin");
    // The folder's name has only the first 16 characters of the stem, while the record's file has
    // all of it.
    default_ = all_defaults_ / stem.substr(0, 16);
}

Result<AccountFolder, std::string> AccountFolder::of(cache::DeviceCache& device,
                                                     std::string_view account_id) {
    const auto keys = cache::encryption::get_device_keys(device.keys);
    if (!keys)
        return Fail(std::string("This device's keys are not ready."));
    return AccountFolder((*keys)->session_log_folder_root, device.folder, account_id);
}

Result<LogFolder, std::string> AccountFolder::current() const {
    const auto stored = files_.load<Stored>(record_, aad_);
    // There are three outcomes: an error, no record, or a record. Only the second means that the
    // user never chose a folder or went back to the default.
    if (stored && !*stored)
        return LogFolder{default_, false, true};
    if (stored && !(*stored)->folder.empty())
        return LogFolder{(*stored)->folder, true, (*stored)->private_};
    if (!stored)
        log::warn("[SessionLog] The folder setting {}: {}",
                  stored.error().kind == crypto::SealedFileError::Kind::not_read ? "cannot be read"
                                                                                 : "does not open",
                  stored.error().text);
    // Writing into the default folder instead would put logs where nobody looks for them.
    return Fail(std::string("velith could not read which folder session logs go to. Choose the folder again "
                            "in Settings › Terminal."));
}

Result<void, std::string> AccountFolder::choose(const std::string& folder) const {
    TRY(check(folder));
    // The probe's value tells whether others could open files there, and its error that writing
    // failed. So a folder that can't keep files private is still accepted, but saved with private_
    // off, and its logs get best_effort.
    const auto is_open_to_others = owner_only::probe(folder);
    if (!is_open_to_others)
        return Fail("velith cannot write to that folder: " + describe(is_open_to_others.error()));
    if (const auto saved = files_.save(record_, aad_, Stored{folder, !*is_open_to_others}); !saved)
        return Fail("The folder could not be kept: " + saved.error());
    return {};
}

Result<void, std::string> AccountFolder::reset() const {
    std::error_code error;
    // A record that isn't there is no error, so resetting twice succeeds. This also helps when the
    // record can't be read, since current() then finds none.
    fs::remove(record_, error);
    if (error)
        return Fail("The setting could not be changed: " + IoError::from_code(error.value()).text);
    return {};
}

Result<AccountFolder::ForNewLog, std::string> AccountFolder::for_new_log() const {
    const auto now = TRY(current());
    // A chosen folder is never created here. If it has gone, perhaps with its drive, check() below
    // fails instead of a new folder appearing in its place.
    if (!now.custom) {
        std::error_code error;
        fs::create_directories(all_defaults_.parent_path(), error);
        if (error)
            return Fail(not_made(IoError::from_code(error.value())));
        // mkdir() makes one level at a time, so the common folder comes before the account's own.
        // Both are made for their owner alone, unlike the folders above them.
        TRY(make_private(all_defaults_));
        TRY(make_private(default_));
    }
    TRY(check(now.path));
    return ForNewLog{now.path, now.private_ ? Strictness::owner_only : Strictness::best_effort};
}

} // namespace velith::ssh::session_log
