#include "local_fs/stamp.h"

#include "utils/sha256.h"

namespace velith::local_fs {

Stamp Stamp::of(ByteView text) {
    Sha256 digest;
    digest.add(text);
    return {.size = text.size(), .digest = digest.finish()};
}

bool Stamp::is_of(const Stamp& file, const std::function<std::optional<std::string>()>& read) const {
    // The date counts whole seconds, and a program on the server may count up a number right after each save.
    // So a small file is read to be sure, which takes a moment.
    constexpr std::uint64_t most_read = 64 * 1024;
    const bool looks_untouched = file.size == size && file.modified == modified;
    if (!digest || (looks_untouched && modified && size > most_read))
        return looks_untouched;
    // Of what the system makes up, it names no size in /proc, and 4096 bytes in /sys.
    const bool has_other_size = file.size != size && file.size != 0;
    if (has_other_size && file.size > most_read)
        return false;
    // Without root, root's own file can't be read again. It can't be written either, and that tells the
    // reason.
    const auto now = read();
    return now ? *now == *digest : looks_untouched || (!modified && !has_other_size);
}

} // namespace velith::local_fs
