#include "local_fs/zip_reader.h"

#include "local_fs/paths.h"
#include "local_fs/zip_source.h"
#include "utils/descriptor.h"
#include "utils/files.h"
#include "utils/free_space.h"
#include "utils/text.h"
#include "utils/zip_records.h"

#include <algorithm>
#include <fcntl.h>
#include <fmt/format.h>
#include <memory>
#include <optional>
#include <sys/stat.h>

namespace velith::local_fs {

namespace {

constexpr zip_int64_t most_members = 100'000;

using Member = std::unique_ptr<zip_file_t, decltype([](zip_file_t* member) { ::zip_fclose(member); })>;

IoError last_error(zip_t* archive) {
    return IoError::other(::zip_strerror(archive));
}

// The name as UTF-8 if it is valid, else read as code page 437.
Result<std::string, AppError> name_of(zip_t* archive, zip_uint64_t index) {
    const char* name = ::zip_get_name(archive, index, ZIP_FL_ENC_RAW);
    if (name && !text::is_utf8(name))
        name = ::zip_get_name(archive, index, ZIP_FL_ENC_GUESS);
    if (!name)
        return Fail(last_error(archive));
    return name;
}

std::optional<mode_t> mode_of(zip_t* archive, zip_uint64_t index) {
    zip_uint8_t host = 0;
    zip_uint32_t attributes = 0;
    if (::zip_file_get_external_attributes(archive, index, 0, &host, &attributes) < 0 || attributes == 0)
        return std::nullopt;
    if (host != ZIP_OPSYS_DOS)
        return attributes >> 16 ? std::optional<mode_t>(attributes >> 16) : std::nullopt;
    const mode_t mode = attributes & 0x10 ? 040775 : 0100664;
    return attributes & 0x01 ? mode & ~mode_t{0222} : mode;
}

// In seconds. Nothing if the archive's writer knew no date.
std::optional<std::int64_t> date_of(zip_t* archive, zip_uint64_t index) {
    zip_uint16_t size = 0;
    const auto* field =
        ::zip_file_extra_field_get_by_id(archive, index, zip::time_field, 0, &size, ZIP_FL_CENTRAL);
    if (field && size >= 5 && (field[0] & 1))
        return static_cast<std::int32_t>(std::uint32_t{field[4]} << 24 | field[3] << 16 | field[2] << 8 |
                                         field[1]);
    constexpr std::int64_t second_day = 3653 * 86'400; // of 1980, which is 1 January for all without a date
    zip_stat_t status;
    if (::zip_stat_index(archive, index, 0, &status) < 0 || !(status.valid & ZIP_STAT_MTIME) ||
        status.mtime <= second_day)
        return std::nullopt;
    return status.mtime;
}

// A member's path within the target folder. Nothing when the member's name leads out of that folder.
std::optional<std::filesystem::path> inner_path(std::string name) {
    std::ranges::replace(name, '\\', '/');
    if (name.starts_with('/') || (name.size() > 1 && text::is_letter(name[0]) && name[1] == ':'))
        return std::nullopt;
    std::vector<std::string_view> parts;
    for (const auto part : text::split(name, '/')) {
        if (part == ".." && parts.empty())
            return std::nullopt;
        if (part == "..")
            parts.pop_back();
        else if (!part.empty() && part != ".")
            parts.push_back(part);
    }
    std::filesystem::path path;
    for (const auto part : parts)
        path /= part;
    return path;
}

Result<void, AppError> as_app_error(Result<void, IoError> result) {
    TRY(result);
    return {};
}

// Copies at most one byte more than `left`, which tells the caller that the member is too large.
Result<std::uint64_t, AppError> copy(zip_file_t* member, int file, std::uint64_t left,
                                     const DiskReserve& disk) {
    constexpr std::uint64_t check_interval = 1 << 20;
    std::uint64_t copied = 0;
    char block[16384];
    for (std::uint64_t next_check = 0; copied <= left;) {
        if (copied >= next_check) {
            TRY(disk.check());
            next_check = copied + check_interval;
        }
        const auto size =
            ::zip_fread(member, block, std::min<std::uint64_t>(sizeof block, left - copied + 1));
        if (size < 0)
            return Fail(IoError::other(::zip_file_strerror(member)));
        if (size == 0)
            break;
        TRY(write_all(file, {block, static_cast<std::size_t>(size)}));
        copied += static_cast<std::uint64_t>(size);
    }
    return copied;
}

Result<std::uint64_t, Refusal> extract_member(zip_t* archive, zip_uint64_t index,
                                              const std::filesystem::path& folder, std::uint64_t left,
                                              const DiskReserve& disk) {
    const Member member(::zip_fopen_index(archive, index, 0));
    if (!member)
        return Fail(AppError(last_error(archive)));
    const auto mode = mode_of(archive, index);
    if (mode && S_ISLNK(*mode))
        return Fail(Refusal("Symbolic links in ZIP archives are not supported yet."));
    const auto name = TRY(name_of(archive, index));
    const auto inner = inner_path(name);
    if (!inner)
        return Fail(AppError::InvalidInput("Archive contains an unsafe path: " + name));
    const auto path = folder / *inner;
    if (name.ends_with('/') || name.ends_with('\\')) {
        TRY(as_app_error(disk.check())); // one name can stand for two thousand folders
        TRY(as_app_error(create_folders(path)));
        return 0;
    }
    TRY(as_app_error(create_parents(path)));
    Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0666));
    if (!file)
        return Fail(AppError(IoError::last()));
    const auto copied = TRY(copy(member.get(), file.get(), left, disk));
    if (copied <= left && mode && ::fchmod(file.get(), *mode & 0777) < 0)
        return Fail(AppError(IoError::last()));
    if (const auto date = date_of(archive, index))
        (void)set_modified(file.get(), *date); // not every drive can keep it
    TRY(as_app_error(close_written(std::move(file))));
    return copied;
}

} // namespace

Result<std::vector<archive_utils::ArchiveContentEntry>, AppError>
list_zip(const std::filesystem::path& path) {
    const auto archive = TRY(open_zip(path));
    std::vector<archive_utils::ArchiveContentEntry> entries;
    const auto count = static_cast<zip_uint64_t>(::zip_get_num_entries(archive.get(), 0));
    std::uint64_t folders = 0;
    for (zip_uint64_t i = 0; i < count; ++i) {
        zip_stat_t status;
        if (::zip_stat_index(archive.get(), i, 0, &status) < 0)
            return Fail(last_error(archive.get()));
        std::string name(text::trim(TRY(name_of(archive.get(), i))));
        std::ranges::replace(name, '\\', '/');
        TRY(archive_utils::check_listing_size(count, folders += std::ranges::count(name, '/')));
        if (!name.empty())
            entries.push_back({name, name.ends_with('/'), status.size});
    }
    return entries;
}

Result<void, Refusal> extract_zip(const std::filesystem::path& path, const std::filesystem::path& folder,
                                  std::uint64_t most_bytes) {
    const auto archive = TRY(open_zip(path));
    const auto count = ::zip_get_num_entries(archive.get(), 0);
    if (count > most_members)
        return Fail(AppError::InvalidInput(
            fmt::format("Archive has {} entries; at most {} are supported.", count, most_members)));
    const DiskReserve disk(folder);
    std::uint64_t left = most_bytes;
    for (zip_int64_t i = 0; i < count; ++i) {
        const auto copied =
            TRY(extract_member(archive.get(), static_cast<zip_uint64_t>(i), folder, left, disk));
        if (copied > left)
            return Fail(AppError::InvalidInput(
                fmt::format("Archive expands to more than {} bytes; extraction stopped.", most_bytes)));
        left -= copied;
    }
    return {};
}

} // namespace velith::local_fs
