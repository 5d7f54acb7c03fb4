#include "sftp/files/reading.h"

#include "local_fs/text_files.h"
#include "sftp/files/failure.h"
#include "utils/text.h"

namespace velith::sftp {

namespace {

constexpr std::size_t mebibyte = 1024 * 1024;
constexpr std::size_t searched_for_nul = 8192;
constexpr std::size_t chunk_size = 64 * 1024;

// A folder or a missing file is opened all the same, so that the error is the server's own.
Result<RemoteFile, AppError> open_regular(SftpClient& sftp, const std::string& path, std::uint64_t most,
                                          std::string_view operation, std::string_view failure) {
    const auto found = sftp.stat(path);
    if (!found && found.error().kind == SftpError::Kind::timeout)
        return Fail(failed_step(operation, failure, found.error().text));
    if (found && !found->is_regular() && !found->is_dir())
        return Fail(not_a_regular_file(path));
    auto file = TRY(step(sftp.open(path, OpenMode::read), operation, failure));
    if (found && found->size)
        file.expect_size(std::min(*found->size, most + chunk_size));
    file.require_whole();
    return file;
}

} // namespace

Result<std::string, AppError> without_link(SftpClient& sftp, const std::string& path) {
    const auto found = sftp.lstat(path);
    if (!found || !found->is_link())
        return path; // if there is no such file, reading it says so
    return reworded(sftp.follow(path),
                    [](const SftpError& error) -> AppError { return IoError::other(error.text); });
}

Result<std::string, AppError> read_text_file(SftpClient& sftp, const std::string& path) {
    auto file = TRY(open_regular(sftp, path, local_fs::longest_text, "read_file", "Failed to open file"));
    std::string content;
    Bytes buffer(chunk_size);
    while (const auto size = TRY(step(file.read(buffer), "read_file", "Failed to read chunk"))) {
        const auto chunk = as_text(buffer).substr(0, size);
        if (content.size() < searched_for_nul &&
            chunk.substr(0, searched_for_nul - content.size()).contains('\0'))
            return Fail(AppError::InvalidInput("File appears to be binary and cannot be edited as text."));
        if (content.size() + size > local_fs::longest_text)
            return Fail(AppError::InvalidInput("File exceeds the 5 MB size limit for the built-in editor."));
        content += chunk;
    }
    if (!text::is_utf8(content))
        return Fail(AppError::InvalidInput("File is not valid UTF-8 text."));
    log::debug("[SFTP] read_file: Successfully read {} ({} bytes)", path, content.size());
    return content;
}

Result<FileContent, AppError> read_remote_file_capped(SftpClient& sftp, const std::string& path,
                                                      std::string_view label, std::uint64_t cap) {
    const auto too_large = [&] {
        return Fail(AppError::InvalidInput(
            fmt::format("{} is larger than {} MiB and cannot be opened this way.", path, cap / mebibyte)));
    };
    auto file = TRY(open_regular(sftp, path, cap, label, "Failed to open remote file"));
    const auto attributes = file.stat();
    if (attributes && attributes->size > cap)
        return too_large();

    Bytes content;
    content.reserve(attributes ? attributes->size.value_or(0) : 0);
    Bytes buffer(chunk_size);
    while (content.size() <= cap) {
        const auto size =
            file.read(std::span(buffer).first(std::min(buffer.size(), cap + 1 - content.size())));
        if (!size) {
            log::error("[SFTP] {}: Failed to read remote file: {}", label, size.error().text);
            return Fail(IoError::other(size.error().text));
        }
        if (*size == 0) {
            auto stamp = Stamp::of(content);
            stamp.modified = status_from(attributes.value_or(Attributes())).modified;
            return FileContent{std::move(content), stamp};
        }
        content.insert(content.end(), buffer.begin(), buffer.begin() + *size);
    }
    return too_large();
}

} // namespace velith::sftp
