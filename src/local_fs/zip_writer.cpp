/*
 * Packs files and folders into a new ZIP archive. create_zip gives each name to ZipWriter::add,
 * which goes down into folders by itself, and then calls finish, which must come last: it writes
 * the central directory and closes the file. A file's header is written before its sizes and
 * checksum are known; pack streams the compressed bytes behind it, and add_file then overwrites
 * the header with the true values. Meanwhile the directory's entries gather in memory. Output
 * joins small writes into large ones and makes the overwriting possible.
 */
#include "local_fs/zip_writer.h"

#include "local_fs/paths.h"
#include "utils/archive_utils.h"
#include "utils/descriptor.h"
#include "utils/files.h"
#include "utils/text.h"
#include "utils/zip_records.h"

#include <algorithm>
#include <fcntl.h>
#include <memory>
#include <new>
#include <sys/stat.h>
#include <unordered_set>
#include <zlib.h>

namespace velith::local_fs {

namespace {

// Writes in large pieces, and can still change what it has written.
class Output {
  public:
    explicit Output(Descriptor file) : file_(std::move(file)) {}

    // The place where the next byte will land, whether or not those before it have reached the
    // file. The members' offsets come from here.
    std::uint64_t size() const { return written_ + waiting_.size(); }

    // Can't report a failure, so it only gathers. The next append that reaches a full piece, or
    // flush, writes the byte.
    void push_back(std::uint8_t byte) { waiting_.push_back(static_cast<char>(byte)); }

    Result<void, IoError> append(std::string_view bytes) {
        waiting_ += bytes;
        return waiting_.size() < piece ? Result<void, IoError>() : flush();
    }

    // The bytes must have been appended before, and must lie wholly in the file or wholly in
    // waiting_. If 1000 bytes are written, the place 1100 is index 100 of waiting_.
    Result<void, IoError> replace(std::uint64_t at, std::string_view bytes) {
        if (at >= written_) {
            std::ranges::copy(bytes, waiting_.begin() + static_cast<std::ptrdiff_t>(at - written_));
            return {};
        }
        if (::lseek(file_.get(), static_cast<off_t>(at), SEEK_SET) < 0)
            return Fail(IoError::last());
        TRY(write_all(file_.get(), bytes));
        // flush writes wherever the descriptor stands, so it has to be back at the end.
        if (::lseek(file_.get(), 0, SEEK_END) < 0)
            return Fail(IoError::last());
        return {};
    }

    Result<void, IoError> flush() {
        TRY(write_all(file_.get(), waiting_));
        written_ += waiting_.size();
        waiting_.clear();
        return {};
    }

    Result<void, IoError> close() {
        TRY(flush());
        return close_written(std::move(file_));
    }

  private:
    static constexpr std::size_t piece = 1024 * 1024;

    Descriptor file_;
    std::string waiting_;
    // Bytes that are in the file. waiting_ begins at this place.
    std::uint64_t written_ = 0;
};

// One compressor, one pair of buffers and one member_ serve all members in turn, so each member
// must be ended before the next begins.
class ZipWriter {
  public:
    explicit ZipWriter(Descriptor file) : out_(std::move(file)) {
        // The negative window size makes raw deflate data, without zlib's own header and checksum,
        // as ZIP wants it.
        if (deflateInit2(&stream_, 6, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) != Z_OK)
            throw std::bad_alloc();
    }

    // zlib's state points back to stream_, so neither may be copied.
    ZipWriter(const ZipWriter&) = delete;

    ~ZipWriter() { deflateEnd(&stream_); }

    // `name` is the path within the archive. is_inner says that add_folder found the entry; one
    // that the caller named must not be left out silently.
    Result<void, Refusal> add(const std::filesystem::path& path, std::string name, bool is_inner = false) {
        const auto status = own_status(path);
        if (!status)
            return Fail(unreadable(name, status.error()));
        if (S_ISLNK(status->st_mode))
            return Fail(Refusal("Symbolic links are not supported in local ZIP archives yet."));
        std::ranges::replace(name, '\\', '/');
        if (S_ISDIR(status->st_mode))
            return add_folder(path, std::move(name), *status);
        if (S_ISREG(status->st_mode)) {
            // Refuses a large file before any of it is written. pack counts again, since the file
            // may grow while it is read.
            if (status->st_size >= zip::most_32)
                return Fail(too_large());
            TRY(add_file(path, std::move(name), *status));
            return {};
        }
        if (is_inner) // pipes, sockets and devices in a folder are left out
            return {};
        return Fail(AppError::InvalidInput("Not a regular file: " + name));
    }

    Result<void, AppError> finish() {
        // Taken before the directory is appended, as the end record must say where it starts.
        const auto directory_at = out_.size();
        TRY(out_.append(directory_));
        // begin puts each member's name into names_ and refuses repeated ones, so its size is the
        // number of members.
        zip::put_end(out_, names_.size(), directory_at, directory_.size());
        TRY(out_.close());
        return {};
    }

  private:
    Result<void, Refusal> add_folder(const std::filesystem::path& path, std::string name,
                                     const struct stat& status) {
        // A source given as "docs//" is stored as "docs/", and its files as "docs/a.txt".
        while (name.ends_with('/'))
            name.pop_back();
        // The folder gets an entry of its own, so that an empty one isn't lost.
        TRY(begin(name + "/", status));
        // Must come before the loop, where add replaces member_.
        end();
        const auto inner_names = names_in(path);
        if (!inner_names)
            return Fail(unreadable(name, inner_names.error()));
        for (const auto& inner : *inner_names)
            TRY(add(path / inner, name + "/" + text::to_utf8(inner), true));
        return {};
    }

    // `status` gives only the mode and the date. The size and the checksum come from the bytes
    // that are really read.
    Result<void, AppError> add_file(const std::filesystem::path& path, std::string name,
                                    const struct stat& status) {
        // Since its status was read, a pipe or a link may have taken the file's place.
        const Descriptor file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
        if (!file)
            return Fail(unreadable(name, IoError::last()));
        TRY(begin(std::move(name), status));
        TRY(pack(file));
        // Must be as long as the first header, or it would run into the packed data. The name is
        // the same, and only values found by pack have changed.
        std::string header;
        zip::put_header(header, member_);
        TRY(out_.replace(member_.offset, header));
        end();
        return {};
    }

    Result<void, AppError> begin(std::string name, const struct stat& status) {
        // Keeps the kind of the file and its permissions, but no set-user-ID, set-group-ID or
        // sticky bit.
        zip::Member member{.name = std::move(name), .mode = status.st_mode & (S_IFMT | 0777)};
        member.modified = status.st_mtim.tv_sec;
        if (member.name.size() >= zip::most_16)
            return Fail(AppError::InvalidInput("The name is too long"));
        // A name that isn't UTF-8 or has a "\" has been changed by now. So two files may have the same name,
        // and unpacking would lose one. Or a file's name may end with "/", which would make it an empty
        // folder.
        if (member.name.ends_with('/') != S_ISDIR(member.mode) || !names_.insert(member.name).second)
            return Fail(IoError::other("ZIP archives can't hold this name: " + member.name));
        member_ = std::move(member);
        // Taken before the header is put, so that it points to the header and not behind it.
        member_.offset = out_.size();
        zip::put_header(out_, member_);
        return {};
    }

    // For a file this must wait until pack has set the sizes and the checksum, which the directory
    // repeats.
    void end() { zip::put_entry(directory_, member_); }

    static AppError unreadable(const std::string& name, const IoError& why) {
        return IoError{why.code, name + ": " + why.text};
    }

    static AppError too_large() { return IoError::other("Large file option has not been set"); }

    Result<void, AppError> pack(const Descriptor& file) {
        // Keeps the settings but forgets the member before, so that each can be unpacked by
        // itself.
        deflateReset(&stream_);
        std::uint64_t size = 0, packed_size = 0;
        // Only a read of 0 bytes leads to Z_FINISH, and only that to Z_STREAM_END. An empty file
        // gets there in the first round and still yields a complete deflate stream.
        for (int state = Z_OK; state != Z_STREAM_END;) {
            const auto got = ::read(file.get(), content_.get(), piece);
            if (got < 0 && errno == EINTR)
                continue;
            if (got < 0)
                return Fail(IoError::last());
            size += static_cast<std::uint64_t>(got);
            member_.crc = static_cast<std::uint32_t>(
                crc32_z(member_.crc, content_.get(), static_cast<std::size_t>(got)));
            stream_.next_in = content_.get();
            stream_.avail_in = static_cast<uInt>(got);
            // A full buffer means that deflate may have more to give. If it had just finished, the
            // next call makes nothing and may report Z_BUF_ERROR, which does no harm: only
            // Z_STREAM_END is looked at.
            do {
                stream_.next_out = packed_.get();
                stream_.avail_out = piece;
                state = deflate(&stream_, got ? Z_NO_FLUSH : Z_FINISH);
                const std::size_t made = piece - stream_.avail_out;
                packed_size += made;
                TRY(out_.append({reinterpret_cast<const char*>(packed_.get()), made}));
            } while (stream_.avail_out == 0);
            // Both are counted in 64 bits and checked here, before they are cut to 32 below. Data
            // that can't be compressed may grow, so packed_size has to be checked too.
            if (size >= zip::most_32 || packed_size >= zip::most_32)
                return Fail(too_large());
        }
        member_.size = static_cast<std::uint32_t>(size);
        member_.packed_size = static_cast<std::uint32_t>(packed_size);
        return {};
    }

    static constexpr std::size_t piece = 64 * 1024;

    Output out_;
    std::string directory_;
    std::unordered_set<std::string> names_;
    zip::Member member_;
    // Zeroed, which tells zlib to use its default allocator.
    z_stream stream_{};
    std::unique_ptr<Bytef[]> content_ = std::make_unique_for_overwrite<Bytef[]>(piece);
    std::unique_ptr<Bytef[]> packed_ = std::make_unique_for_overwrite<Bytef[]>(piece);
};

} // namespace

Result<void, Refusal> create_zip(const std::filesystem::path& path, const std::filesystem::path& folder,
                                 const std::vector<std::string>& names) {
    Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (!file)
        return Fail(AppError(IoError::last()));
    ZipWriter writer(std::move(file));
    for (const auto& name : names) {
        TRY(archive_utils::validate_archive_component(name, "Archive source"));
        struct stat status;
        // stat follows links: one that leads nowhere is reported as not found, while one that
        // leads somewhere gets past this and is refused by add.
        if (::stat((folder / name).c_str(), &status) < 0)
            return Fail(AppError::NotFound(name));
        TRY(writer.add(folder / name, name));
    }
    // Without this the last bytes would stay in memory and the archive would have no directory.
    TRY(writer.finish());
    return {};
}

} // namespace velith::local_fs
