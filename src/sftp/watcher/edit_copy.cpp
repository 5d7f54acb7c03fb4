/*
 * Keeps each local copy in a random folder of its own below its session's folder, with a hidden
 * note beside it that records the copy's time and size. `create_edit_copy` builds that path from
 * the top down and writes the note last, `rewrite_edit_copy` renews it, and `is_known` compares it
 * with the file as it is now. `is_beside` tells the files that programs made for themselves, which
 * cleanup removes, from those that may be somebody's work, which it leaves.
 */
#include "sftp/watcher/edit_copy.h"

#include "sftp/paths/paths.h"
#include "utils/descriptor.h"
#include "utils/files.h"
#include "utils/log.h"
#include "utils/random.h"
#include "utils/text.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace velith::sftp {

namespace fs = std::filesystem;

namespace {

// An unset, empty or relative value counts as missing, so the root never depends on the directory
// velith was started in.
std::optional<fs::path> absolute_from(const char* variable) {
    const char* value = std::getenv(variable);
    return value && *value == '/' ? std::optional<fs::path>(value) : std::nullopt;
}

// `flags` is O_EXCL for a file that must be new and O_TRUNC for one that may exist. The mode 0600
// counts only when the file is created.
Result<void, IoError> write_copy(const fs::path& copy, ByteView content, int flags) {
    Descriptor file(::open(copy.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | flags, 0600));
    if (!file)
        return Fail(IoError::last());
    TRY(write_all(file.get(), as_text(content)));
    return close_written(std::move(file));
}

constexpr std::string_view note_ending = ".velith-note";

// Whether velith or a program has made the file for itself: a note, a lock, a swap file, a backup, or half of
// a save. Other hidden files can be somebody's work, as ".env" is.
bool is_of_program(std::string_view name) {
    const auto begins = [&](std::string_view with) { return name.starts_with(with); };
    const auto ends = [&](std::string_view with) { return name.ends_with(with); };
    // The swap endings count only behind a leading dot: ".a.txt.swp" is a program's file, "a.swp"
    // may be the user's.
    return ends(note_ending) || begins("#") || ends("~") || begins(".#") || begins(".~lock.") ||
           begins(".goutputstream-") ||
           (begins(".") && (ends(".swp") || ends(".swo") || ends(".swx") || ends(".kate-swp")));
}

fs::path note_of(const fs::path& copy) {
    return copy.parent_path() / fmt::format(".{}{}", copy.filename().native(), note_ending);
}

// The text is only compared, never parsed. A missing file doesn't throw here, it yields fallback
// values.
std::string state_of(const fs::path& copy) {
    std::error_code missing;
    const auto time = fs::last_write_time(copy, missing).time_since_epoch();
    return fmt::format("{} {}", time.count(), fs::file_size(copy, missing));
}

bool is_beside(const fs::path& path, const fs::path& copy) {
    return path != copy && !is_of_program(path.filename().native());
}

} // namespace

fs::path edit_root() {
    auto above = absolute_from("XDG_RUNTIME_DIR");
    if (!above)
        above = absolute_from("XDG_CACHE_HOME");
    // With only HOME=/home/user this gives /home/user/.cache/velith-edit. TMPDIR and then /tmp
    // serve when no other folder was found.
    if (const auto home = absolute_from("HOME"); home && !above)
        above = *home / ".cache";
    return above.value_or(absolute_from("TMPDIR").value_or("/tmp")) / "velith-edit";
}

std::optional<fs::path> session_folder(std::string_view session_id) {
    // An empty id would name the root itself, a separator or ".." another folder, and a null
    // character would end the path early in system calls.
    if (session_id.empty() || session_id.find_first_of("/\\.") != session_id.npos ||
        session_id.contains('\0'))
        return std::nullopt;
    return edit_root() / session_id;
}

Result<void, IoError> ensure_private_dir(const fs::path& folder) {
    struct stat status;
    // `lstat` looks at a link itself instead of its target, so a link fails the S_ISDIR test
    // below. A folder that exists already is no error yet.
    if ((::mkdir(folder.c_str(), 0700) < 0 && errno != EEXIST) || ::lstat(folder.c_str(), &status) < 0)
        return Fail(IoError::last());
    if (!S_ISDIR(status.st_mode) || status.st_uid != ::geteuid())
        return Fail(
            IoError{EACCES, text::to_utf8(folder.native()) + " is not a private folder of this user"});
    if ((status.st_mode & 0077) && ::chmod(folder.c_str(), 0700) < 0)
        return Fail(IoError::last());
    return {};
}

std::string local_leaf_name(std::string_view remote_path) {
    std::string leaf;
    for (auto rest = remote_name(remote_path); !rest.empty();) {
        const auto letter = text::take(rest);
        const bool is_unsafe =
            text::is_control(letter) || std::u32string_view(U"\"*:<>?\\|").contains(letter);
        text::append(leaf, is_unsafe ? U'_' : letter);
    }
    // A name like "a:b?.txt" has become "a_b_.txt" by now. These three can't name a file inside
    // the folder.
    return leaf.empty() || leaf == "." || leaf == ".." ? "file" : leaf;
}

Result<fs::path, IoError> create_edit_copy(const fs::path& session_folder, const std::string& leaf_name,
                                           ByteView content) {
    const auto root = session_folder.parent_path();
    // `create_directories` also returns false when the folder exists, so only the error code tells
    // a failure.
    if (std::error_code failure; !fs::create_directories(root.parent_path(), failure) && failure)
        return Fail(IoError::from_code(failure.value()));
    TRY(ensure_private_dir(root));
    TRY(ensure_private_dir(session_folder));
    const auto folder = session_folder / to_hex(random::os_random<16>());
    if (::mkdir(folder.c_str(), 0700) < 0)
        return Fail(IoError::last());
    auto copy = folder / leaf_name;
    if (const auto written = write_copy(copy, content, O_EXCL); !written) {
        cleanup_local_file(copy); // the runtime folder is memory, which half a file would go on filling
        return Fail(written.error());
    }
    note_known(copy);
    return copy;
}

Result<void, IoError> rewrite_edit_copy(const fs::path& copy, ByteView content) {
    TRY(write_copy(copy, content, O_TRUNC));
    note_known(copy);
    return {};
}

void note_known(const fs::path& copy) {
    // If this fails, the copy merely looks unknown later, so the caller goes on.
    if (const auto noted = write_copy(note_of(copy), as_bytes(state_of(copy)), O_TRUNC); !noted)
        log::warn("[FileWatcher] Could not note the state of a copy: {}", noted.error().text);
}

bool is_known(const fs::path& copy) {
    return read_file(note_of(copy)) == state_of(copy);
}

std::vector<fs::path> files_beside(const fs::path& copy) {
    std::vector<fs::path> found;
    std::error_code missing;
    for (const auto& entry : fs::directory_iterator(copy.parent_path(), missing))
        if (is_beside(entry.path(), copy))
            found.push_back(entry.path());
    return found;
}

std::vector<fs::path> all_edit_copies() {
    std::vector<fs::path> found;
    std::error_code missing;
    for (const auto& session : fs::directory_iterator(edit_root(), missing))
        for (const auto& folder : fs::directory_iterator(session, missing))
            std::ranges::copy(files_beside(folder.path() / ""), std::back_inserter(found));
    return found;
}

void cleanup_local_file(const fs::path& copy) {
    std::error_code missing;
    for (const auto& entry : fs::directory_iterator(copy.parent_path(), missing)) {
        if (is_beside(entry.path(), copy))
            continue;
        std::error_code failure;
        fs::remove_all(entry.path(), failure);
        if (failure)
            log::warn("[FileWatcher] cleanup: failed to remove: {}", failure.message());
        else
            log::debug("[FileWatcher] cleanup: removed temp file \"{}\"", entry.path().native());
    }
    ::rmdir(copy.parent_path().c_str()); // unless something was saved beside the copy
}

} // namespace velith::sftp
