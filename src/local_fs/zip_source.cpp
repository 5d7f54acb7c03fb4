/*
 * Lets libzip read an archive through a source of our own, which clears the UTF-8 marks of the
 * central directory's entries on the way. open_zip makes a Source and gives it to libzip, which
 * then drives it through call and answer until it frees it. The constructor has by then walked the
 * directory once and noted where the marks are, and read changes just those bytes in the caller's
 * buffer, so the file itself stays as it is. Both the walk and the reads go through read_at and
 * its block.
 */
#include "local_fs/zip_source.h"

#include "utils/descriptor.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <fcntl.h>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <vector>

// The records are those of PKWARE's APPNOTE.TXT, sections 4.3.12 to 4.3.16.
namespace velith::local_fs {

namespace {

constexpr std::size_t end_size = 22, most_comment = 0xffff, locator_size = 20, end_64_size = 56;
constexpr std::size_t entry_size = 46;
constexpr std::uint8_t utf8_mark = 1 << 3; // in the second byte of an entry's flags

template <class Number>
Number number_at(std::string_view record, std::size_t at) {
    // The numbers are little-endian, so this goes from the last byte to the first: the bytes 34 12
    // give 0x12, then 0x12 << 8 | 0x34 = 0x1234. Without the cast to an unsigned byte, one above
    // 0x7f could be negative and set all the higher bits.
    Number number = 0;
    for (std::size_t i = sizeof number; i > 0; --i)
        number =
            static_cast<Number>(std::uint64_t{number} << 8 | static_cast<std::uint8_t>(record[at + i - 1]));
    return number;
}

// Gives libzip the archive's bytes, without the marks that say that a name is UTF-8: see open_zip.
class Source {
  public:
    Source(Descriptor file, std::uint64_t size) : file_(std::move(file)), size_(size) {
        ::zip_error_init(&error_);
        find_marks();
    }

    // libzip holds this object's address, and error_ must be freed just once.
    Source(const Source&) = delete;

    ~Source() { ::zip_error_fini(&error_); }

    static zip_int64_t call(void* source, void* data, zip_uint64_t size, zip_source_cmd_t command) {
        return static_cast<Source*>(source)->answer(data, size, command);
    }

  private:
    // Answers as pread does. libzip and find_marks ask for a few bytes at a time and nearly always go
    // forwards, so that one call of pread serves many of theirs.
    ssize_t read_at(std::uint64_t at, char* data, std::size_t size) {
        // A request as large as the block gains nothing from it and goes straight to the file.
        if (size >= block_.size())
            return ::pread(file_.get(), data, size, static_cast<off_t>(at));
        // An archive can name places near the largest number, to which nothing may be added.
        if (at < block_start_ || at - block_start_ > block_length_ ||
            size > block_length_ - (at - block_start_)) {
            // If the block holds 500 bytes from 1000 on, 30 bytes at 1480 don't fit in the 20 that
            // remain, so the block is filled anew from 1480.
            const auto got = ::pread(file_.get(), block_.data(), block_.size(), static_cast<off_t>(at));
            block_start_ = at;
            // After a failure the block counts as empty, so that its old bytes aren't given out
            // for the new place.
            block_length_ = static_cast<std::size_t>(std::max<ssize_t>(got, 0));
            if (got < 0)
                return got;
        }
        const auto from = at - block_start_;
        // Less than `size` only if the read above came up short, as at the end of the file.
        const auto length = std::min(size, block_length_ - static_cast<std::size_t>(from));
        std::copy_n(block_.data() + from, length, data);
        return static_cast<ssize_t>(length);
    }

    // Empty when the file ends within the record.
    std::string record_at(std::uint64_t at, std::size_t size) {
        std::string record(size, '\0');
        const auto got = read_at(at, record.data(), size);
        // A failed read gives -1, which equals no size here, and so counts as empty too.
        return got == static_cast<ssize_t>(size) ? record : "";
    }

    // Finds the start of the central directory from the end record, which a comment of up to 65535
    // bytes may follow; so the last 20 + 22 + 65535 bytes are searched backwards. The file's size
    // stands for "not found": nothing can be read there, and find_marks stops at once.
    std::uint64_t directory_place() {
        const auto tail_size = std::min<std::uint64_t>(size_, locator_size + end_size + most_comment);
        const auto tail = record_at(size_ - tail_size, tail_size);
        const auto end = tail.rfind("PK\5\6");
        if (end == tail.npos || tail.size() - end < end_size)
            return size_;
        const auto place = number_at<std::uint32_t>(tail, end + 16);
        // This value says that the true place is in the ZIP64 end record. The locator, 20 bytes
        // that lie right before the end record, tells where that is.
        if (place != 0xffff'ffff || end < locator_size)
            return place;
        const auto end_64 = record_at(number_at<std::uint64_t>(tail, end - locator_size + 8), end_64_size);
        return end_64.empty() ? size_ : number_at<std::uint64_t>(end_64, 48);
    }

    // Goes from entry to entry until something else follows or the file ends. Each step is at
    // least 46 bytes, so a false length can't keep the walk in one place.
    void find_marks() {
        for (auto at = directory_place();;) {
            const auto entry = record_at(at, entry_size);
            if (!entry.starts_with("PK\1\2"))
                return;
            if (entry[9] & utf8_mark)
                marks_.push_back(at + 9);
            // An entry with a name of 10 bytes, 4 of extra fields and no comment is 60 bytes long.
            at += entry_size;
            for (const std::size_t length : {28, 30, 32}) // of the name, the extra fields and the comment
                at += number_at<std::uint16_t>(entry, length);
        }
    }

    zip_int64_t read(std::uint8_t* data, zip_uint64_t size) {
        const auto got = read_at(at_, reinterpret_cast<char*>(data), size);
        if (got < 0) {
            ::zip_error_set(&error_, ZIP_ER_READ, errno);
            return -1;
        }
        const auto end = at_ + static_cast<std::uint64_t>(got);
        // Clears only the marks within the bytes just read. With 100 bytes from 1000 on, a mark at
        // 1009 changes data[9].
        for (auto mark = std::ranges::lower_bound(marks_, at_); mark != marks_.end() && *mark < end; ++mark)
            data[*mark - at_] &= static_cast<std::uint8_t>(~utf8_mark);
        at_ = end;
        return got;
    }

    zip_int64_t answer(void* data, zip_uint64_t size, zip_source_cmd_t command) {
        switch (command) {
        case ZIP_SOURCE_OPEN: at_ = 0; return 0;
        case ZIP_SOURCE_READ: return read(static_cast<std::uint8_t*>(data), size);
        case ZIP_SOURCE_CLOSE: return 0;
        case ZIP_SOURCE_STAT: {
            auto& status = *static_cast<zip_stat_t*>(data);
            ::zip_stat_init(&status);
            status.size = size_;
            // Tells libzip that no field but the size is filled in.
            status.valid = ZIP_STAT_SIZE;
            return sizeof status;
        }
        case ZIP_SOURCE_ERROR: return ::zip_error_to_data(&error_, data, size);
        // Nothing may touch the object after this.
        case ZIP_SOURCE_FREE: delete this; return 0;
        case ZIP_SOURCE_SEEK: {
            // Gives -1 and fills error_ when the target lies outside the file; at_ then stays
            // where it was.
            const auto place = ::zip_source_seek_compute_offset(at_, size_, data, size, &error_);
            if (place >= 0)
                at_ = static_cast<std::uint64_t>(place);
            return place < 0 ? -1 : 0;
        }
        case ZIP_SOURCE_TELL: return static_cast<zip_int64_t>(at_);
        case ZIP_SOURCE_SUPPORTS: return ZIP_SOURCE_SUPPORTS_SEEKABLE;
        default: ::zip_error_set(&error_, ZIP_ER_OPNOTSUPP, 0); return -1;
        }
    }

    Descriptor file_;
    std::vector<char> block_ = std::vector<char>(64 * 1024);
    std::uint64_t block_start_ = 0;
    std::size_t block_length_ = 0; // how much of block_ the file has filled
    std::uint64_t size_;
    std::uint64_t at_ = 0;
    // Ascending, since find_marks only goes forwards. The binary search in read needs that.
    std::vector<std::uint64_t> marks_;
    zip_error_t error_{};
};

} // namespace

Result<ZipArchive, AppError> open_zip(const std::filesystem::path& path) {
    Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status;
    if (!file || ::fstat(file.get(), &status) < 0)
        return Fail(IoError::last());
    auto source = std::make_unique<Source>(std::move(file), static_cast<std::uint64_t>(status.st_size));
    zip_error_t error;
    ::zip_error_init(&error);
    ZipArchive archive;
    if (auto* made = ::zip_source_function_create(Source::call, source.get(), &error)) {
        // Until here the unique_ptr would free the source if libzip couldn't take it.
        source.release(); // libzip frees it with ZIP_SOURCE_FREE
        archive.reset(::zip_open_from_source(made, ZIP_RDONLY, &error));
        // libzip takes the source over only when opening succeeds. Otherwise it is still ours, and
        // freeing it also deletes the Source.
        if (!archive)
            ::zip_source_free(made);
    }
    Result<ZipArchive, AppError> opened = std::move(archive);
    // The message belongs to `error`, so it is read before zip_error_fini.
    if (!*opened)
        opened = Fail(IoError::other(::zip_error_strerror(&error)));
    ::zip_error_fini(&error);
    return opened;
}

} // namespace velith::local_fs
