#include "local_fs/archives.h"

#include "local_fs/paths.h"
#include "local_fs/tar.h"
#include "local_fs/unpacking_folder.h"
#include "local_fs/zip_reader.h"
#include "local_fs/zip_writer.h"
#include "utils/files.h"
#include "utils/free_space.h"
#include "utils/log.h"
#include "utils/text.h"

#include <fmt/format.h>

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
    // Otherwise root's tar would keep set-id bits, and whoever made the archive could give a program root's
    // rights.
    if (action == 'x')
        command.words.insert(command.words.end(), {"--no-same-owner", "--no-same-permissions"});
    const DiskReserve disk(folder);
    return run_local_command(command, "tar", [&] { return disk.check(); });
}

Result<void, AppError> finish(Result<void, IoError> renamed, const AppError& is_taken) {
    if (!renamed)
        return Fail(renamed.error().code == EEXIST ? is_taken : AppError(renamed.error()));
    return {};
}

Result<void, Refusal> extract(const Archive& archive, const std::filesystem::path& folder) {
    if (archive.kind == "zip")
        return extract_zip(archive.path, folder);
    TRY(run_tar('x', archive, folder));
    return {};
}

// Gives what tar has said of files that changed meanwhile.
Result<std::string, AppError> create_tar(const std::filesystem::path& archive,
                                         const std::filesystem::path& folder,
                                         const std::vector<std::string>& names) {
    auto command = TRY(tar_command());
    std::string changed;
    // GNU tar ends with 1 if somebody wrote to a file meanwhile, such as a log, or removed one. Others have
    // failed then.
    const auto is_harmless = [&changed, asking = command](int code, const std::string& errors) mutable {
        asking.words.push_back("--version");
        if (code != 1 || !run_local_command(asking, "tar").value_or("").contains("GNU"))
            return false;
        changed = errors;
        return true;
    };
    command.folder = folder;
    // tar takes a name with a colon for a file on another computer, unless it begins with "./".
    command.words.insert(command.words.end(), {"-czf", "./" + archive.filename().string(), "--"});
    for (const auto& name : names) {
        TRY(archive_utils::validate_archive_component(name, "Archive source"));
        command.words.push_back("./" + name);
    }
    TRY(run_local_command(command, "tar", {}, is_harmless));
    return changed;
}

// People delete what they have packed, so the archive must be on the disk by the time it has its name. Gives
// what is to be told of files that changed meanwhile.
Result<std::string, Refusal> pack(const std::filesystem::path& archive, const std::filesystem::path& folder,
                                  const std::vector<std::string>& names, std::string_view format) {
    std::string changed;
    if (format == "zip")
        TRY(create_zip(archive, folder, names));
    else
        changed = TRY(create_tar(archive, folder, names));
    if (const auto flushed = flush_to_disk(archive); !flushed)
        return Fail(AppError(flushed.error()));
    return changed;
}

// Beside the file or folder that gets its name in the end, which can be too long for an ending.
std::filesystem::path unfinished(const std::filesystem::path& path) {
    return temporary_name(path.parent_path() / ".velith-archive");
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

Result<void, Refusal> extract_archive(const std::string& archive_path, const std::string& destination_dir,
                                      std::optional<bool> unwraps) {
    log::debug("[LocalFS] local_extract_archive: Extracting {} into {}", archive_path, destination_dir);
    const auto archive = TRY(find(archive_path));
    const auto folder = normalize_path_lexical(destination_dir);
    const auto is_taken =
        AppError::InvalidInput("Destination already exists: " + text::to_utf8(folder.native()));
    if (own_status(folder))
        return Fail(is_taken);
    const auto written = TRY(UnpackingFolder::make(unfinished(folder)));
    TRY(extract(archive, written.path()));
    TRY(finish(written.rename_to(folder, unwraps.value_or(false)), is_taken));
    return {};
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
    const auto is_taken = AppError::InvalidInput("Archive already exists: " + name);
    const auto existing = own_status(archive);
    if (existing)
        return Fail(is_taken);
    if (existing.error().code != ENOENT)
        return Fail(AppError(existing.error()));
    const auto written = unfinished(archive);
    const auto make = [&]() -> Result<std::string, Refusal> {
        auto changed = TRY(pack(written, *folder, source_names, format));
        TRY(finish(rename_to_free_name(written, archive), is_taken));
        return changed;
    };
    const auto changed = make();
    if (!changed) {
        std::error_code ignored;
        std::filesystem::remove(written, ignored);
        return Fail(changed.error());
    }
    if (!changed->empty())
        return Fail(fmt::format("{}\n{}", archive_utils::changed_while_packed, *changed));
    return {};
}

} // namespace velith::local_fs
