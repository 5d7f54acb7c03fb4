#include "sftp/files/removal.h"

#include "sftp/files/failure.h"
#include "sftp/files/listing.h"
#include "sftp/paths/paths.h"
#include "utils/text.h"

#include <deque>

namespace velith::sftp {

namespace {

constexpr std::string_view operation = "delete";
constexpr std::size_t most_removals_under_way = 64;

Result<void, AppError> removed(Answer<void> answer) {
    return step(std::move(answer), operation, "Failed to remove file");
}

// Doesn't remove the subfolders, but returns their paths, and adds up how long they are.
Result<std::vector<std::string>, AppError> remove_files_in(SftpClient& sftp, const std::string& folder,
                                                           std::size_t& path_bytes) {
    std::vector<std::string> folders;
    std::deque<Pending<void>> removals;
    const auto await_until_left = [&](std::size_t left) -> Result<void, AppError> {
        for (; removals.size() > left; removals.pop_front())
            TRY(removed(removals.front()({})));
        return {};
    };
    const auto entries = TRY(read_remote_dir(sftp, folder, listing_time_limit, operation));
    for (const auto& [name, attributes] : entries) {
        if (attributes.is_dir()) {
            folders.push_back(remote_child_path(folder, name));
            path_bytes += folders.back().size();
            if (path_bytes > most_path_bytes)
                return Fail(AppError::InvalidInput("The folder holds too many others."));
            continue;
        }
        TRY(await_until_left(most_removals_under_way - 1));
        removals.push_back(sftp.begin_remove(remote_child_path(folder, name)));
    }
    TRY(await_until_left(0));
    return folders;
}

// Other accounts may be able to change the folder meanwhile. None of them may lead the deletion into another
// one by a link.
Result<void, AppError> delete_remote_directory_tree(SftpClient& sftp, std::string root) {
    const std::string name(remote_name(root));
    root.resize(root.size() - name.size());
    const auto above = sftp.real_path(root.empty() ? "." : root);
    root = remote_child_path(TRY(step(above, operation, "Failed to find directory")), name);
    const auto within = sftp.refusing_links();
    std::vector<std::string> to_visit{root};
    std::vector<std::string> visited;
    std::size_t path_bytes = 0;
    while (!to_visit.empty()) {
        const auto path = std::move(to_visit.back());
        to_visit.pop_back();
        // A link may have taken the folder's place since it was listed.
        if (path != root && !TRY(step(sftp.lstat(path), operation, "Failed to inspect directory")).is_dir()) {
            TRY(removed(within->remove(path)));
            continue;
        }
        visited.push_back(path);
        const auto folders = TRY(remove_files_in(*within, path, path_bytes));
        to_visit.insert(to_visit.end(), folders.rbegin(), folders.rend());
    }
    for (; !visited.empty(); visited.pop_back()) {
        TRY(step(sftp.remove_dir(visited.back()), operation, "Failed to remove directory"));
        log::debug("[SFTP] delete: Successfully removed directory {}", visited.back());
    }
    log::debug("[SFTP] delete: Successfully removed directory tree {}", root);
    return {};
}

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

Result<void, AppError> delete_remote_path(SftpClient& sftp, std::string path) {
    // With a slash behind it even LSTAT follows a link, and the folder that it leads to would be emptied.
    path.erase(path.find_last_not_of('/') + 1);
    if (TRY(step(sftp.lstat(path), operation, "Failed to get metadata")).is_dir())
        return delete_remote_directory_tree(sftp, path);
    TRY(removed(sftp.remove(path)));
    log::debug("[SFTP] delete: Successfully removed file {}", path);
    return {};
}

} // namespace velith::sftp
