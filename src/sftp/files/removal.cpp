#include "sftp/files/removal.h"

#include "sftp/files/failure.h"
#include "sftp/files/listing.h"
#include "sftp/paths/paths.h"
#include "utils/file_lists.h"
#include "utils/folder_deletion.h"
#include "utils/text.h"

#include <algorithm>
#include <deque>

namespace velith::sftp {

namespace {

constexpr std::string_view operation = "delete";
constexpr std::size_t most_removals_under_way = 64;

Result<void, AppError> removed(Answer<void> answer) {
    return step(std::move(answer), operation, "Failed to remove file");
}

// Deletes a folder with all that is in it, up to the first failure.
class TreeRemoval {
  public:
    // Other accounts may be able to change the folder meanwhile. None of them may lead the deletion into
    // another one by a link.
    TreeRemoval(SftpClient& sftp, std::string root)
        : sftp_(sftp), within_(sftp.for_deletion()), root_(std::move(root)) {}

    Result<void, AppError> run() {
        auto done = remove_all();
        if (!done && (state_.gone > 0 || !state_.failed_at.empty()))
            return Fail(IoError::other(state_.failure(done.error().detail())));
        return done;
    }

  private:
    Result<void, AppError> remove_all() {
        std::vector<std::string> to_visit{root_};
        std::vector<std::string> visited;
        while (!to_visit.empty()) {
            const auto path = std::move(to_visit.back());
            to_visit.pop_back();
            // A link may have taken the folder's place since it was listed.
            if (path != root_ &&
                !TRY(at(path, step(sftp_.lstat(path), operation, "Failed to inspect directory"))).is_dir()) {
                TRY(gone(path, removed(within_->remove(path))));
                continue;
            }
            visited.push_back(path);
            const auto folders = TRY(remove_files_in(path));
            to_visit.insert(to_visit.end(), folders.rbegin(), folders.rend());
        }
        // The deepest come last, and those in one folder stand together, so that each folder is opened once.
        std::ranges::sort(visited, {}, [](const std::string& path) {
            return std::pair(std::ranges::count(path, '/'), std::string_view(path));
        });
        for (; !visited.empty(); visited.pop_back()) {
            const auto& path = visited.back();
            // The folder above the root may be one that the user can change but not read.
            auto& client = path == root_ ? sftp_ : *within_;
            TRY(gone(path, step(client.remove_dir(path), operation, "Failed to remove directory")));
            log::debug("[SFTP] delete: Successfully removed directory {}", path);
        }
        log::debug("[SFTP] delete: Successfully removed directory tree {}", root_);
        return {};
    }

    // Doesn't remove the subfolders, but returns their paths. Of a folder that is too large to list, the
    // first files are removed until it can be.
    Result<std::vector<std::string>, AppError> remove_files_in(const std::string& folder) {
        for (;;) {
            bool is_cut = false;
            auto entries =
                TRY(at(folder, read_remote_dir(*within_, folder, listing_time_limit, operation, &is_cut)));
            if (!is_cut)
                return remove_files(folder, entries);
            std::erase_if(entries, [](const DirEntry& entry) { return entry.attributes.is_dir(); });
            if (entries.empty())
                return at(folder, Result<std::vector<std::string>, AppError>(
                                      Fail(AppError::InvalidInput(too_large_to_list(folder)))));
            TRY(remove_files(folder, entries));
        }
    }

    Result<std::vector<std::string>, AppError> remove_files(const std::string& folder,
                                                            const std::vector<DirEntry>& entries) {
        std::vector<std::string> folders;
        std::deque<std::pair<std::string, Pending<void>>> removals;
        const auto await_until_left = [&](std::size_t left) {
            Result<void, AppError> outcome;
            // After a failure, the answers to the other requests still tell what else is gone.
            while (removals.size() > (outcome ? left : 0)) {
                auto [path, answer] = std::move(removals.front());
                removals.pop_front();
                if (auto answered = answer({}); answered)
                    ++state_.gone;
                else if (outcome)
                    outcome = at(path, removed(std::move(answered)));
            }
            return outcome;
        };
        for (const auto& [name, attributes] : entries) {
            auto path = remote_child_path(folder, name);
            if (attributes.is_dir()) {
                folders.push_back(std::move(path));
                path_bytes_ += folders.back().size();
                if (path_bytes_ > most_path_bytes)
                    return Fail(AppError::InvalidInput("The folder holds too many others."));
                continue;
            }
            TRY(await_until_left(most_removals_under_way - 1));
            auto removal = within_->begin_remove(path);
            removals.emplace_back(std::move(path), std::move(removal));
        }
        TRY(await_until_left(0));
        return folders;
    }

    // Notes where a failure was.
    template <class T>
    Result<T, AppError> at(const std::string& path, Result<T, AppError> result) {
        if (!result)
            state_.failed_at = path == root_ ? "" : path.substr(root_.size() + 1);
        return result;
    }

    Result<void, AppError> gone(const std::string& path, Result<void, AppError> removal) {
        state_.gone += removal.has_value();
        return at(path, std::move(removal));
    }

    SftpClient& sftp_;
    const std::shared_ptr<SftpClient> within_;
    const std::string root_;
    std::size_t path_bytes_ = 0;
    FolderDeletion state_;
};

} // namespace

Result<void, AppError> check_delete_path(std::string_view path) {
    // The path is trimmed for these checks alone: "/srv/data " is another entry than "/srv/data".
    const auto trimmed = text::trim(path);
    if (trimmed.empty())
        return Fail(AppError::InvalidInput("Delete requires a remote path."));
    if (trimmed.find_first_not_of('/') == trimmed.npos)
        return Fail(AppError::InvalidInput("Refusing to delete the remote root directory."));
    return {};
}

Result<void, AppError> delete_remote_path(SftpClient& sftp, std::string path, bool listed_as_file) {
    // With a slash behind it even LSTAT follows a link, and the folder that it leads to would be emptied.
    path.erase(path.find_last_not_of('/') + 1);
    const bool is_folder = TRY(step(sftp.lstat(path), operation, "Failed to get metadata")).is_dir();
    if (is_folder && listed_as_file)
        return Fail(IoError::other(std::string(became_folder)));
    if (is_folder)
        return TreeRemoval(sftp, path).run();
    TRY(removed(sftp.remove(path)));
    log::debug("[SFTP] delete: Successfully removed file {}", path);
    return {};
}

} // namespace velith::sftp
