#include "sftp/files/check_old.h"

#include <algorithm>

namespace velith::sftp {

namespace {

SftpError outdated(std::string_view how) {
    return {SftpError::Kind::outdated, std::string(how)};
}

// Nothing if it can't be read.
std::optional<std::string> digest_of_old(SftpClient& sftp, const Target::Wish& wish, const Stamp& text,
                                         std::uint64_t size) {
    auto file = sftp.open(wish.path, OpenMode::read, {}, wish.stop);
    if (!file)
        return std::nullopt;
    file->expect_size(size);
    Sha256 digest;
    Bytes buffer(131'072);
    for (std::uint64_t total = 0;;) {
        const auto count = file->read(buffer, wish.stop);
        if (!count)
            return std::nullopt;
        digest.add(ByteView(buffer).first(*count));
        // If it is longer than both texts, it has changed, and an odd server's may have no end.
        if (*count == 0 || (total += *count) > std::max(wish.expected->size, text.size))
            return digest.finish();
        wish.on_progress();
    }
}

} // namespace

Answer<void> check_old(SftpClient& sftp, const Target::Wish& wish, const Stamp& text) {
    if (!wish.expected)
        return {};
    const auto now = sftp.lstat(wish.path, wish.stop);
    if (!now)
        return Fail(now.error().is(StatusCode::no_such_file) ? outdated(local_fs::gone_meanwhile)
                                                             : now.error());
    const auto file = status_from(*now).stamp();
    const auto read = [&] {
        return now->is_regular() ? digest_of_old(sftp, wish, text, file.size) : std::nullopt;
    };
    // What can't be read may still be the old text, but doesn't count as the new one.
    const auto read_or_differ = [&] { return read().value_or("unreadable"); };
    if (wish.expected->is_of(file, read) || text.is_of(file, read_or_differ))
        return {};
    return Fail(outdated(local_fs::changed_meanwhile));
}

} // namespace velith::sftp
