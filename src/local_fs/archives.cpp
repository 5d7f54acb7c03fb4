#include "local_fs/archives.h"

#include "local_fs/paths.h"
#include "local_fs/tar.h"
#include "local_fs/zip_reader.h"
#include "local_fs/zip_writer.h"
#include "utils/descriptor.h"
#include "utils/log.h"
#include "utils/text.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace velith::local_fs {

namespace {

struct Archive {
    std::filesystem::path path;
    std::string kind;
};

Result<Archive, AppError> find(const std::string& sent) {
    auto path = TRY(resolve(normalize_path_lexical(sent)));
    auto kind = TRY(archive_utils::detect_archive_kind(path));
    std::error_code failed;
    if (!std::filesystem::is_regular_file(path, failed)) // tar would wait for a pipe without end
        return Fail(AppError::InvalidInput("Not a regular file: " + text::to_utf8(path.native())));
    return Archive{std::move(path), std::move(kind)};
}

Result<std::string, AppError> run_tar(char action, const Archive& archive,
                                      const std::filesystem::path& folder = {}) {
    auto command = TRY(tar_command());
    command.folder = folder;
    command.words.push_back(std::string("-") + action +
                            std::string(archive_utils::tar_compression(archive.kind)) + "f");
    command.words.push_back(archive.path);
    return run_local_command(command, "tar");
}

Result<void, AppError> make_new_folder(const std::filesystem::path& folder) {
    TRY(create_parents(folder));
    if (::mkdir(folder.c_str(), 0777) == 0)
        return {};
    if (errno == EEXIST)
        return Fail(AppError::InvalidInput("Destination already exists: " + text::to_utf8(folder.native())));
    return Fail(IoError::last());
}

// The archive may have made its folders read-only, and their files can't be removed then.
void remove_extracted(const std::filesystem::path& folder) {
    namespace fs = std::filesystem;
    std::error_code ignored;
    fs::permissions(folder, fs::perms::owner_all, fs::perm_options::add, ignored);
    for (fs::recursive_directory_iterator entry(folder, ignored), end; entry != end; entry.increment(ignored))
        if (fs::is_directory(entry->symlink_status(ignored)))
            fs::permissions(*entry, fs::perms::owner_all, fs::perm_options::add, ignored);
    fs::remove_all(folder, ignored);
}

Result<void, Refusal> extract(const Archive& archive, const std::filesystem::path& folder) {
    if (archive.kind == "zip")
        return extract_zip(archive.path, folder);
    TRY(run_tar('x', archive, folder));
    return {};
}

AppError already_exists(const std::filesystem::path& archive) {
    return AppError::InvalidInput("Archive already exists: " + archive.filename().string());
}

Result<void, AppError> create_tar(const std::filesystem::path& archive, const std::filesystem::path& folder,
                                  const std::vector<std::string>& names) {
    auto command = TRY(tar_command());
    command.folder = folder;
    // tar takes a name with a colon for a file on another computer, unless it begins with "./".
    command.words.insert(command.words.end(), {"-czf", "./" + archive.filename().string(), "--"});
    for (const auto& name : names) {
        TRY(archive_utils::validate_archive_component(name, "Archive source"));
        command.words.push_back("./" + name);
    }
    // Another program may have made this file by now: tar would overwrite it, and a failure would remove it.
    if (!Descriptor(::open(archive.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666)))
        return Fail(errno == EEXIST ? already_exists(archive) : IoError::last());
    if (const auto packed = run_local_command(command, "tar"); !packed) {
        std::error_code ignored;
        std::filesystem::remove(archive, ignored);
        return Fail(packed.error());
    }
    return {};
}

} // namespace

Result<std::vector<archive_utils::ArchiveContentEntry>, AppError>
list_archive_contents(const std::string& archive_path) {
    log::debug("[LocalFS] local_list_archive_contents: Listing contents of {}", archive_path);
    const auto archive = TRY(find(archive_path));
    if (archive.kind == "zip")
        return list_zip(archive.path);
    const auto listing = TRY(run_tar('t', archive));
    TRY(archive_utils::check_listing_size(listing));
    return archive_utils::parse_tar_listing(listing);
}

Result<void, Refusal> extract_archive(const std::string& archive_path, const std::string& destination_dir) {
    log::debug("[LocalFS] local_extract_archive: Extracting {} into {}", archive_path, destination_dir);
    const auto archive = TRY(find(archive_path));
    const auto folder = normalize_path_lexical(destination_dir);
    TRY(make_new_folder(folder));
    auto extracted = extract(archive, folder);
    if (!extracted)
        remove_extracted(folder);
    return extracted;
}

Result<void, Refusal> create_archive(const std::string& base_dir,
                                     const std::vector<std::string>& source_names,
                                     const std::string& output_name, const std::string& format) {
    log::info("[LocalFS] local_create_archive: Creating {} archive in {} from {} item(s)", format, base_dir,
              source_names.size());
    const auto folder = resolve(normalize_path_lexical(base_dir));
    if (!folder)
        return Fail(AppError(folder.error()));
    if (source_names.empty())
        return Fail(AppError::InvalidInput("Select at least one item."));
    const auto name = TRY(archive_utils::ensure_archive_extension(format, output_name));
    const auto archive = *folder / name;
    const auto existing = own_status(archive);
    if (existing)
        return Fail(already_exists(archive));
    if (existing.error().code != ENOENT)
        return Fail(AppError(existing.error()));
    if (format == "zip")
        return create_zip(archive, *folder, source_names);
    TRY(create_tar(archive, *folder, source_names));
    return {};
}

} // namespace velith::local_fs
