#include "vault/backup/writing.h"

#include "utils/id.h"

namespace velith::vault::backup_auto {

static Refusal not_written(const IoError& error) {
    return "The backup could not be written: " + error.text;
}

Result<void, Refusal> create_folder(const std::filesystem::path& folder) {
    std::error_code failure;
    std::filesystem::create_directories(folder, failure);
    if (failure)
        return Fail("The backup folder could not be created: " + failure.message());
    return {};
}

Result<void, Refusal> write_atomically(const std::filesystem::path& path, std::string_view content) {
    auto staged = TRY(stage(path, content));
    return commit(staged, path);
}

Result<StagedFile, Refusal> stage(const std::filesystem::path& path, std::string_view content) {
    if (!path.has_parent_path() || !path.has_filename())
        return Fail("The backup folder is not usable");
    TRY(create_folder(path.parent_path()));
    const auto name = "." + path.filename().string() + "." + id::generate() + ".tmp";
    auto staged = StagedFile::at(path.parent_path() / name, content);
    if (!staged)
        return Fail(not_written(staged.error()));
    return std::move(*staged);
}

Result<void, Refusal> commit(StagedFile& staged, const std::filesystem::path& path) {
    if (const auto renamed = staged.rename_to(path); !renamed)
        return Fail(not_written(renamed.error()));
    return {};
}

} // namespace velith::vault::backup_auto
