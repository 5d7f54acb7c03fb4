#include "local_fs/text_files.h"

#include "local_fs/paths.h"
#include "local_fs/replacing.h"
#include "utils/descriptor.h"
#include "utils/files.h"
#include "utils/log.h"
#include "utils/text.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <functional>
#include <sys/stat.h>

namespace velith::local_fs {

namespace {

std::string too_large(std::uint64_t size) {
    log::error("[LocalFS] local_read_text_file: File too large: {} bytes", size);
    return fmt::format("File too large: {} bytes (max {} bytes)", size, longest_text);
}

// Fails if somebody else has changed the file since its writer knew it.
Result<void, IoError> check_unchanged(const std::filesystem::path& path, const Stamp& known,
                                      std::string_view content) {
    const auto old = read_secret_file(path, longest_text + 1);
    if (!old && old.error().code == ENOENT)
        return Fail(IoError::other(std::string(gone_meanwhile)));
    if (!old) // what can't be read fails to be written too, with the reason
        return {};
    const auto now = Stamp::of(as_bytes(*old));
    if (*old == content || known.is_of(now, [&] { return now.digest; }))
        return {};
    return Fail(IoError::other(std::string(changed_meanwhile)));
}

// Without room for a second file, a text that isn't longer is written over the old one. Some disks have no
// room for that either, and network drives tell it only when the file is closed. So the old text is written
// over itself first, which harms nothing.
Result<void, IoError> write_over(const std::filesystem::path& old, std::string_view content,
                                 IoError no_room) {
    const auto before = read_secret_file(old, longest_text + 1);
    const bool has_room = before && content.size() <= before->size() && before->size() <= longest_text;
    if (!has_room || (no_room.code != ENOSPC && no_room.code != EDQUOT))
        return Fail(std::move(no_room));
    const auto write = [&](std::string_view text) -> Result<void, IoError> {
        Descriptor file(::open(old.c_str(), O_WRONLY | O_NOFOLLOW | O_CLOEXEC));
        if (!file)
            return Fail(IoError::last());
        TRY(write_all(file.get(), text));
        if (::ftruncate(file.get(), static_cast<off_t>(text.size())) < 0)
            return Fail(IoError::last());
        return close_written(std::move(file));
    };
    if (!write(*before))
        return Fail(std::move(no_room));
    const auto written = write(content);
    if (!written && !write(*before))
        return Fail(IoError{written.error().code, "Failed to write the whole file: " + written.error().text});
    return written;
}

// Right before the old text goes, `check_old` is called.
Result<void, IoError> replace(const std::filesystem::path& path, std::string_view content,
                              const std::function<Result<void, IoError>()>& check_old) {
    const auto old = TRY(resolve(path));
    TRY(check_may_write(old));
    auto whole = StagedFile::at(temporary_name(folder_of_new_file(old) / ".velith"), content);
    TRY(check_old());
    TRY(whole ? put_in_place(whole->release(), old) : write_over(old, content, whole.error()));
    (void)flush_to_disk(old.parent_path()); // or a power cut brings the old file back
    // The system writes it to the disk up to half a minute later, and a power cut by then would lose it.
    return flush_to_disk(old);
}

// Follows a link.
Result<void, IoError> write(const std::filesystem::path& path, std::string_view content,
                            const std::function<Result<void, IoError>()>& check_old) {
    struct stat status;
    const auto has_text = [&] {
        return ::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) && status.st_size > 0;
    };
    if (has_text())
        return replace(path, content, check_old);
    TRY(check_old());
    // With O_NONBLOCK, opening a pipe that nobody reads fails at once and doesn't wait for a reader.
    constexpr int flags = O_WRONLY | O_CREAT | O_NONBLOCK | O_CLOEXEC;
    Descriptor file(::open(path.c_str(), flags, 0666));
    if (!file && errno != EOPNOTSUPP)
        return Fail(IoError::last());
    if (has_text()) // another program has just saved it
        return replace(path, content, check_old);
    if (!file) // network drives open a file only to empty it
        file = Descriptor(::open(path.c_str(), flags | O_TRUNC, 0666));
    if (!file || ::fstat(file.get(), &status) < 0)
        return Fail(IoError::last());
    if (!S_ISREG(status.st_mode))
        return write_all(file.get(), content);
    if (const auto written = write_all(file.get(), content); !written) {
        (void)::ftruncate(file.get(), 0); // half a text would pass for a whole one
        return written;
    }
    TRY(close_written(std::move(file)));
    return flush_to_disk(path);
}

} // namespace

Result<WipedString, std::string> read_text_file(const std::string& path) {
    log::debug("[LocalFS] local_read_text_file: Reading file: {}", path);
    const auto resolved = resolve(normalize_path_lexical(path));
    if (!resolved) {
        log::error("[LocalFS] local_read_text_file: Canonicalize failed for {}: {}", path,
                   resolved.error().text);
        return Fail(worded(resolved.error(), path, "File not found", "Failed to resolve path"));
    }
    log::debug("[LocalFS] local_read_text_file: Resolved path: {}", resolved->native());
    struct stat status;
    if (::stat(resolved->c_str(), &status) < 0) {
        const auto error = IoError::last();
        log::error("[LocalFS] local_read_text_file: Failed to get metadata: {}", error.text);
        return Fail(worded(error, path, "File not found", "Failed to access file"));
    }
    if (status.st_size > static_cast<off_t>(longest_text))
        return Fail(too_large(static_cast<std::uint64_t>(status.st_size)));
    const auto failed = [](const std::string& text) {
        log::error("[LocalFS] local_read_text_file: Failed to read file: {}", text);
        return Fail("Failed to read file: " + text);
    };
    // Reading a pipe could wait for ever, and a device may never end. Reading a folder fails by itself.
    if (!S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode))
        return failed("not a regular file");
    auto content = read_secret_file(*resolved, longest_text + 1);
    if (!content)
        return failed(content.error().text);
    if (content->size() > longest_text) // the file grows, or the system doesn't know its length
        return Fail(too_large(content->size()));
    if (!text::is_utf8(*content)) {
        log::error("[LocalFS] local_read_text_file: Failed to read file: invalid UTF-8");
        return Fail("File contains invalid UTF-8 data: " + path);
    }
    log::debug("[LocalFS] local_read_text_file: Read {} bytes from {}", content->size(), resolved->native());
    return std::move(*content);
}

Result<void, std::string> write_text_file(const std::string& path, const SecureString& content,
                                          std::optional<bool> secret, const std::optional<Stamp>& replaces) {
    log::debug("[LocalFS] local_write_text_file: Writing file: {}", path);
    const auto normal = normalize_path_lexical(path);
    log::debug("[LocalFS] local_write_text_file: Normalized path: {:?}", normal.native());
    if (const auto made = replaces ? check_path(normal) : create_parents(normal); !made) {
        log::error("[LocalFS] local_write_text_file: Failed to create parent directories: {}",
                   made.error().text);
        return Fail("Failed to create parent directories: " + made.error().text);
    }
    const auto check_old = [&] {
        return replaces ? check_unchanged(normal, *replaces, content.view()) : Result<void, IoError>();
    };
    // For a secret, somebody has just chosen the path, and a new file takes the place of what is there.
    const auto written = secret.value_or(false) ? replace_file(normal, content.view())
                                                : write(normal, content.view(), check_old);
    if (!written) {
        log::error("[LocalFS] local_write_text_file: Failed to write file: {}", written.error().text);
        return Fail(worded(written.error(), path, "", "Failed to write file"));
    }
    log::debug("[LocalFS] local_write_text_file: Written {} bytes to {}", content.size(), normal.native());
    return {};
}

} // namespace velith::local_fs
