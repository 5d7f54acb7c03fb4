/*
 * Walks a local or a remote folder and sorts what it finds into folders, files, entries left out
 * and entries that can't be read. Both walks take the next folder from a Walk and hand its entries
 * back, until no folder is left and finish puts the results in order. The local walk reads one
 * folder after another. The remote one keeps several listings and status requests under way and
 * takes their answers in the order of asking. An unreadable entry is noted and the walk goes on,
 * but an unreadable root, a lost connection or a broken limit ends it.
 */
#include "sftp/transfer/folder_walk.h"

#include "local_fs/paths.h"
#include "sftp/files/failure.h"
#include "sftp/files/file_status.h"
#include "sftp/files/listing.h"
#include "sftp/paths/paths.h"
#include "utils/files.h"
#include "utils/tasks.h"

#include <algorithm>
#include <climits>
#include <deque>
#include <fmt/core.h>
#include <ranges>
#include <unordered_set>

namespace velith::sftp {

namespace {

using Kind = FileStatus::Kind;

constexpr std::size_t most_questions_under_way = 64; // for the status of one folder's entries
// Only a few, since a server can answer each with many megabytes.
constexpr std::size_t most_listings_under_way = 4;
constexpr std::size_t most_names_left_out = 3;
// Of all reasons why entries can't be read. The page gets them all, and a server can make up long ones for
// many.
constexpr std::size_t most_reason_bytes = 1024 * 1024;
constexpr std::string_view in_remote_walk = "collect_remote_tree";

struct Place {
    std::string path;
    std::string relative_path; // empty for the root
    std::size_t depth = 0;

    // The slash put in front of a name in the root is taken off again: "" and "a" give "a", then
    // "a" and "b" give "a/b". Entries of the root have depth 1.
    Place child(std::string child_path, const std::string& name) const {
        auto relative = relative_path + '/' + name;
        relative.erase(0, relative.find_first_not_of('/'));
        return {std::move(child_path), std::move(relative), depth + 1};
    }
};

// Makes each sort key once instead of at every comparison, and before its item is moved away.
template <class Item, class Path = std::identity>
void sort_by_path(std::vector<Item>& items, Path path_of = {}) {
    std::vector<std::pair<PathOrder, Item>> ordered;
    ordered.reserve(items.size());
    for (auto& item : items) {
        PathOrder order(std::invoke(path_of, item));
        ordered.emplace_back(std::move(order), std::move(item));
    }
    std::ranges::sort(ordered, {}, &std::pair<PathOrder, Item>::first);
    // The number of items hasn't changed, so this fills the emptied vector exactly.
    std::ranges::move(ordered | std::views::values, items.begin());
}

// Walks a tree without recursion, so that a deep one can't overflow the stack.
class Walk {
  public:
    // The report is kept as a reference and must outlive the walk. The list starts with the root,
    // at depth 0 and with an empty relative path.
    Walk(const std::string& root, const FolderReport& report) : to_list_{{root}}, report_(report) {}

    // Takes the folder added last, so the list grows with the folders still open and not with a
    // whole level of the tree.
    std::optional<Place> next_folder() {
        if (to_list_.empty())
            return std::nullopt;
        auto folder = std::move(to_list_.back());
        to_list_.pop_back();
        return folder;
    }

    void add(Place entry, const FileStatus& status) {
        // Counted before the path is moved away, and for entries that are left out too.
        path_bytes_ += entry.path.size();
        if (status.kind == Kind::folder) {
            // Copies the relative path, because the entry itself is moved into the list on the
            // next line. Whether the folder can be read isn't known yet; finish takes it out again
            // if not.
            tree_.directories.push_back({entry.relative_path, status.of_copy()});
            to_list_.push_back(std::move(entry));
        } else if (status.kind == Kind::regular) {
            tree_.files.push_back({std::move(entry.path), std::move(entry.relative_path), status.size});
        } else {
            tree_.left_out.push_back({std::move(entry.relative_path), status.kind == Kind::link});
        }
        if (report_)
            report_(tree_.files.size());
    }

    void leave_unread(Place entry, AppError reason) {
        path_bytes_ += entry.path.size();
        // The full text counts even if it is replaced. So once the limit is passed, all later
        // reasons are replaced too: with texts of 1,000 bytes, the first 1,048 are kept and the
        // 1,049th is not.
        reason_bytes_ += reason.display().size();
        if (reason_bytes_ > most_reason_bytes)
            reason = IoError::other("It can't be read");
        tree_.unread.push_back({std::move(entry.path), std::move(entry.relative_path), std::move(reason)});
    }

    std::size_t entries() const {
        return tree_.directories.size() + tree_.files.size() + tree_.unread.size();
    }

    std::size_t path_bytes() const { return path_bytes_; }

    // Moves the tree out, so it can be called only once, after the last entry.
    FolderTree finish(const FileStatus& root) {
        tree_.permissions_of_copy = root.of_copy();
        // An empty folder in its place would say that there is nothing in it.
        std::unordered_set<std::string_view> unread;
        for (const auto& entry : tree_.unread)
            unread.insert(entry.relative_path);
        std::erase_if(tree_.directories,
                      [&](const auto& folder) { return unread.contains(folder.relative_path); });
        // The sorting must wait until here. The set above holds views of the strings in the unread
        // list, and moving those would leave the views dangling.
        sort_by_path(tree_.directories, &FolderTree::Folder::relative_path);
        sort_by_path(tree_.files, &FolderTree::File::relative_path);
        sort_by_path(tree_.unread, &FolderTree::Unread::relative_path);
        sort_by_path(tree_.left_out, &FolderTree::Unsent::relative_path);
        return std::move(tree_);
    }

  private:
    std::vector<Place> to_list_;
    const FolderReport& report_;
    FolderTree tree_;
    std::size_t path_bytes_ = 0;
    std::size_t reason_bytes_ = 0;
};

// The entries of a folder, from the last name to the first: the walk takes folders off the end of its list.
std::vector<Place> children(const Place& folder, std::vector<std::string> names) {
    sort_by_path(names);
    std::vector<Place> places;
    for (const auto& name : names | std::views::reverse)
        places.push_back(folder.child(remote_child_path(folder.path, name), name));
    return places;
}

template <class... Arguments>
auto refusal(fmt::format_string<Arguments...> text, Arguments&&... arguments) {
    return Fail(AppError::InvalidInput(fmt::format(text, std::forward<Arguments>(arguments)...)));
}

Result<FileStatus, AppError> inspect_local(const std::string& path) {
    const auto status = own_status(path);
    if (!status)
        return Fail(IoError::other(fmt::format("Failed to inspect '{}': {}", path, status.error().text)));
    return status_from(*status);
}

Result<std::vector<std::string>, AppError> local_names(const std::string& folder) {
    auto names = local_fs::names_in(folder);
    if (!names)
        return Fail(IoError::other(fmt::format("Failed to read '{}': {}", folder, names.error().text)));
    return std::move(*names);
}

// A path that couldn't be made on this computer. Without this limit, names that a server makes up could add
// up to gigabytes.
bool is_too_long(const Place& entry) {
    return entry.relative_path.size() > PATH_MAX;
}

// The entries of a folder, and the first requests for their status, which are under way.
struct Listing {
    std::vector<Place> entries;
    std::size_t asked = 0;
    // In the order of the entries: the front one belongs to the first entry that hasn't been
    // handled yet.
    std::deque<Pending<Attributes>> questions;

    // Fills up to 64 open requests. With 100 entries, the 65th is asked about once the first
    // answer has been taken. It goes no further than an entry with too long a path, which never
    // gets a question; require_bounds ends the walk at that entry before one would be taken for
    // it.
    void ask_on(SftpClient& sftp) {
        while (asked < entries.size() && questions.size() < most_questions_under_way &&
               !is_too_long(entries[asked]))
            questions.push_back(sftp.begin_lstat(entries[asked++].path));
    }
};

// Uses only the names from the listing and asks for the status of each entry by itself. The first
// of these requests go out here, in the listing's own task, so they are under way before the walk
// gets to this folder.
Result<Listing, AppError> list(SftpClient& sftp, const Place& folder) {
    auto entries = TRY(read_remote_dir(sftp, folder.path, listing_time_limit, in_remote_walk));
    std::vector<std::string> names;
    for (auto& entry : entries)
        names.push_back(std::move(entry.name));
    Listing listing{children(folder, std::move(names))};
    listing.ask_on(sftp);
    return listing;
}

// Lists a folder in a task of its own. The task holds a pointer to this object, which must
// therefore stay where it is. A deque allows that, as adding at the back and removing at the front
// don't move the other elements.
class ListingUnderWay {
  public:
    ListingUnderWay(SftpClient& sftp, Place folder)
        : folder_(std::move(folder)),
          task_([this, &sftp](const std::stop_token&) { listing_ = list(sftp, folder_); }) {}

    const Place& folder() const { return folder_; }

    // Call it once. The task writes the result, so it may be touched only after the wait, and it
    // is moved out then.
    Result<Listing, AppError> finish() {
        task_.wait();
        return std::move(listing_);
    }

  private:
    const Place folder_;
    Result<Listing, AppError> listing_;
    tasks::Task task_; // last: it uses the others
};

// A link to a file gets the file's status, and other links stay links. Fails when the server doesn't answer
// where a link leads: it might be a file, which the download would lack.
Answer<FileStatus> inspect_remote(SftpClient& sftp, const std::string& path, Pending<Attributes> question) {
    const auto own = status_from(TRY(question({})));
    if (own.kind != Kind::link)
        return own;
    const auto target = sftp.stat(path);
    // A refusal is an answer: the link leads nowhere that can be read, and it stays a link.
    if (!target && !target.error().is_refusal())
        return Fail(target.error());
    // A link to a folder stays a link as well and isn't walked into, so links can't lead the walk
    // round in circles.
    return target && target->is_regular() ? status_from(*target) : own;
}

Result<void, AppError> require_bounds(const Place& entry, const std::string& root, std::size_t most_entries,
                                      const Walk& walk) {
    // Asked before the entry is added: with a limit of 3, the fourth entry ends the walk.
    if (walk.entries() >= most_entries)
        return refusal("Folder download stopped: more than {} entries in {}", most_entries, root);
    if (is_too_long(entry))
        return refusal("Folder download stopped: a path longer than {} bytes in {}", PATH_MAX, root);
    // The path that passes the limit has been added by then, and the entry after it ends the walk.
    if (walk.path_bytes() > most_path_bytes)
        return refusal("Folder download stopped: too many long paths in {}", root);
    return {};
}

Result<void, AppError> add_entries(SftpClient& sftp, Listing& listing, const std::string& root,
                                   std::size_t most_entries, Walk& walk) {
    for (auto& entry : listing.entries) {
        TRY(require_bounds(entry, root, most_entries, walk));
        const auto answer = inspect_remote(sftp, entry.path, std::move(listing.questions.front()));
        // Noted before step turns the answer into a general error, in which a refusal can't be
        // told from a lost connection here.
        const bool is_refused = !answer && answer.error().is_refusal();
        auto inspected = step(answer, in_remote_walk, "Failed to inspect remote entry");
        listing.questions.pop_front();
        // Sends the next request as soon as one is answered. It reads only entries further on, so
        // those moved into the walk are not touched again.
        listing.ask_on(sftp);
        if (is_refused) {
            walk.leave_unread(std::move(entry), std::move(inspected.error()));
            continue;
        }
        // Ends the whole walk if there was no answer, since the tree would lack an entry without
        // saying so.
        const auto status = TRY(std::move(inspected));
        // Only folders are held to this. One at the greatest depth is still listed, and its files
        // lie one level deeper.
        if (status.kind == Kind::folder && entry.depth > MAX_DOWNLOAD_DEPTH)
            return refusal("Folder download stopped: deeper than {} levels in {}", MAX_DOWNLOAD_DEPTH, root);
        walk.add(std::move(entry), status);
    }
    return {};
}

} // namespace

AppError not_uploaded(const std::string& path, bool is_link) {
    return AppError::InvalidInput((is_link ? "Folder upload does not support symbolic links: "
                                           : "Folder upload only supports regular files and directories: ") +
                                  path);
}

LeftOut summary_of(const std::vector<FolderTree::Unsent>& left_out) {
    LeftOut summary;
    // Counts go on after the names stop: five links and two others give 5 and 2, but only the
    // first three paths.
    for (const auto& [path, is_link] : left_out) {
        ++(is_link ? summary.links : summary.others);
        if (summary.names.size() < most_names_left_out)
            summary.names.push_back(path);
    }
    return summary;
}

Result<FolderTree, AppError> collect_local_tree(const std::string& root,
                                                const std::function<Result<void, AppError>()>& is_wanted,
                                                const FolderReport& report) {
    const auto own = TRY(inspect_local(root));
    // A link is refused even if it leads to a folder.
    if (own.kind == Kind::link)
        return Fail(not_uploaded(root, true));
    if (own.kind != Kind::folder)
        return refusal("Folder upload requires a directory: {}", root);
    Walk walk(root, report);
    while (const auto folder = walk.next_folder()) {
        // Asked once for each folder, so a cancelled walk still looks at the rest of the folder it
        // is in.
        TRY(is_wanted());
        auto names = local_names(folder->path);
        // Without the root there is nothing to transfer, so this fails as a whole. Folders further
        // down are only noted.
        if (!names && folder->depth == 0)
            return Fail(std::move(names.error()));
        if (!names) {
            walk.leave_unread(*folder, std::move(names.error()));
            continue;
        }
        for (auto& entry : children(*folder, std::move(*names))) {
            const auto status = inspect_local(entry.path);
            if (status)
                walk.add(std::move(entry), *status);
            else
                walk.leave_unread(std::move(entry), status.error());
        }
    }
    return walk.finish(own);
}

Result<FolderTree, AppError> collect_remote_tree(SftpClient& sftp, const std::string& root,
                                                 std::size_t most_entries, const FolderReport& report) {
    // Follows links, so a root that is a link to a folder can be downloaded, unlike one for an
    // upload.
    const auto own =
        status_from(TRY(step(sftp.stat(root), in_remote_walk, "Failed to inspect remote directory")));
    if (own.kind != Kind::folder)
        return refusal("Folder download requires a directory: {}", root);
    Walk walk(root, report);
    std::deque<ListingUnderWay> listings;
    for (;;) {
        // Tops up the listings on every round, as handling one may have added new folders. They
        // aren't finished strictly depth first, which is why the order of the tree comes from the
        // sorting in finish.
        while (listings.size() < most_listings_under_way) {
            auto folder = walk.next_folder();
            if (!folder)
                break;
            listings.emplace_back(sftp, *std::move(folder));
        }
        // Nothing is under way and the loop above found nothing more to list, so the walk is
        // complete.
        if (listings.empty())
            return walk.finish(own);
        auto listed = listings.front().finish();
        // Copied, because the next line destroys the listing that owns it.
        auto folder = listings.front().folder();
        listings.pop_front();
        if (!listed) {
            // Without an answer to this either, the connection is lost, and nothing more can be read.
            const auto still_there = sftp.stat(root);
            // A refusal to this question shows that the server still answers, so only the one
            // folder is given up.
            if (folder.depth == 0 || (!still_there && !still_there.error().is_refusal()))
                return Fail(std::move(listed.error()));
            walk.leave_unread(std::move(folder), std::move(listed.error()));
            continue;
        }
        TRY(add_entries(sftp, *listed, root, most_entries, walk));
    }
}

} // namespace velith::sftp
