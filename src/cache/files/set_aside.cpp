#include "cache/files/set_aside.h"

#include "cache/connection/connection.h"
#include "utils/files.h"
#include "utils/log.h"
#include "utils/number.h"
#include "utils/text.h"

#include <algorithm>
#include <cstdio>
#include <fmt/format.h>
#include <ranges>
#include <span>
#include <unistd.h>

namespace velith::cache {

using std::filesystem::path;

namespace {

constexpr std::string_view lost_log = "-wal.lost";
constexpr std::string_view copy_mark = ".set-aside-";
constexpr std::string_view sidecars[] = {"-wal", "-shm", ".pending", ".pending.tmp"};

bool is_sidecar(const path& file) {
    return std::ranges::any_of(sidecars, [&](auto suffix) { return file.native().ends_with(suffix); });
}

// All copies with their logs and notes, in no order.
std::vector<path> files_set_aside(const path& file) {
    const std::string prefix = with_suffix(file, copy_mark).filename();
    std::vector<path> found;
    std::error_code failure;
    for (std::filesystem::directory_iterator entry(file.parent_path(), failure), end;
         !failure && entry != end; entry.increment(failure))
        if (entry->path().filename().native().starts_with(prefix))
            found.push_back(entry->path());
    return found;
}

// The time in a copy's name, and its number among the copies of that time.
std::pair<std::int64_t, std::int64_t> age_of(const path& copy) {
    const std::string_view name = copy.native();
    const auto parts = text::split(name.substr(name.rfind(copy_mark) + copy_mark.size()), '-');
    const auto number = [&](std::size_t part) {
        return part < parts.size() ? text::read_number<std::int64_t>(parts[part]).value_or(0) : 0;
    };
    return {number(0), number(1)};
}

std::uintmax_t size_of(const path& file) {
    std::error_code failure;
    const auto size = std::filesystem::file_size(file, failure);
    return failure ? 0 : size;
}

// Keeps the newest copies, the largest, and those that may have rows that the cache lacks. An empty cache can
// be as large as one with a small vault, so of several largest copies the first and the last stay.
void prune(const path& file) {
    constexpr std::size_t newest = 3;
    const auto copies = set_aside_files(file);
    if (copies.size() <= newest)
        return;
    const path first_largest = std::ranges::max(copies, {}, size_of);
    const path last_largest = std::ranges::max(copies | std::views::reverse, {}, size_of);
    for (const path& copy : std::span(copies).first(copies.size() - newest))
        if (copy != first_largest && copy != last_largest && !file_exists(with_suffix(copy, ".pending")))
            remove_with_sidecars(copy);
}

} // namespace

path with_suffix(const path& file, std::string_view suffix) {
    path longer = file;
    return longer += suffix;
}

bool file_exists(const path& file) {
    std::error_code failure;
    return std::filesystem::exists(file, failure);
}

void sync_parent_dir(const path& file) {
    (void)flush_to_disk(file.parent_path());
}

Result<void, IoError> move_database(const path& from, const path& to) {
    // The write-ahead log holds changes that the database file lacks. During the move the log has both names,
    // so that a kill can't part the two.
    const path log = with_suffix(from, "-wal");
    const path moved_log = with_suffix(to, "-wal");
    ::unlink(moved_log.c_str());
    // An earlier file may have left a journal under the new name. With it SQLite would roll the moved
    // database back, perhaps to an empty one.
    ::unlink(with_suffix(to, "-journal").c_str());
    const bool has_both_names = ::link(log.c_str(), moved_log.c_str()) == 0;
    const bool is_left_behind = !has_both_names && errno != ENOENT; // some file systems have no hard links
    if (std::rename(from.c_str(), to.c_str()) < 0) {
        auto failure = IoError::last();
        ::unlink(moved_log.c_str());
        return Fail(std::move(failure));
    }
    if (is_left_behind && std::rename(log.c_str(), moved_log.c_str()) < 0) {
        auto failure = IoError::last();
        std::rename(to.c_str(), from.c_str());
        return Fail(std::move(failure));
    }
    if (has_both_names)
        ::unlink(log.c_str());
    // The -shm file is an index of the log, which SQLite makes anew.
    ::unlink(with_suffix(from, "-shm").c_str());
    ::unlink(with_suffix(to, "-shm").c_str());
    return {};
}

void remove_with_sidecars(const path& file) {
    // The file goes first: what is left after a kill is then known to be an orphan.
    ::unlink(file.c_str());
    for (const auto suffix : sidecars)
        ::unlink(with_suffix(file, suffix).c_str());
}

std::vector<path> set_aside_files(const path& file) {
    auto copies = files_set_aside(file);
    std::erase_if(copies, is_sidecar);
    std::ranges::sort(copies, {}, age_of);
    return copies;
}

path next_set_aside_path(const path& file, const Clock& clock) {
    auto time = std::max<std::int64_t>(clock.utc_ms(), 0);
    // The clock may have been set back. The newest copy must still be the last one: the first ones are
    // removed.
    if (const auto copies = set_aside_files(file); !copies.empty() && age_of(copies.back()).first > time)
        time = age_of(copies.back()).first + 1;
    const path first = with_suffix(file, fmt::format("{}{}", copy_mark, time));
    path free = first;
    for (int count = 1; file_exists(free); ++count)
        free = with_suffix(first, fmt::format("-{}", count));
    return free;
}

Result<std::optional<path>, CacheError> set_aside_database_files(const path& file) {
    if (!file_exists(file)) {
        ::unlink(with_suffix(file, "-wal").c_str());
        ::unlink(with_suffix(file, "-shm").c_str());
        return std::nullopt;
    }
    path target = next_set_aside_path(file);
    TRY(set_aside_database_files_as(file, target));
    return target;
}

Result<void, CacheError> set_aside_database_files_as(const path& file, const path& target) {
    if (auto moved = move_database(file, target); !moved) {
        const std::string text = "Failed to set database aside: " + moved.error().text;
        log::error("[CacheConnection] {}", text);
        return Fail(CacheError::Database(text));
    }
    prune(file);
    return {};
}

bool has_substitute(const path& file) {
    return file_exists(with_suffix(file, ".rebuild")) || !set_aside_files(file).empty();
}

void keep_lost_log(const path& file) {
    std::rename(with_suffix(file, "-wal").c_str(), with_suffix(file, lost_log).c_str());
}

void remove_orphans(const path& file) {
    for (const path& found : files_set_aside(file)) {
        const std::string& name = found.native();
        for (const auto suffix : sidecars)
            if (name.ends_with(suffix) && !file_exists(name.substr(0, name.size() - suffix.size())))
                ::unlink(found.c_str());
    }
}

Result<void, CacheError> delete_database_files(const path& file) {
    const path rebuild = with_suffix(file, ".rebuild");
    for (const path& copy : set_aside_files(file))
        remove_with_sidecars(copy);
    remove_with_sidecars(rebuild);
    remove_orphans(file);
    if (const auto left = set_aside_files(file).size() + file_exists(rebuild)) {
        log::error("[CacheConnection] Failed to delete {} database file(s) set aside", left);
        return Fail(CacheError::Database("Failed to delete a database set aside"));
    }
    if (::unlink(file.c_str()) == 0) {
        log::debug("[CacheConnection] Deleted main database file");
    } else if (errno != ENOENT) {
        const std::string text = "Failed to delete database: " + IoError::last().text;
        log::error("[CacheConnection] {}", text);
        return Fail(CacheError::Database(text));
    }
    if (::unlink(with_suffix(file, "-wal").c_str()) == 0)
        log::debug("[CacheConnection] Deleted WAL file");
    if (::unlink(with_suffix(file, "-shm").c_str()) == 0)
        log::debug("[CacheConnection] Deleted SHM file");
    ::unlink(with_suffix(file, lost_log).c_str());
    ::unlink(damage_mark(file).c_str());
    return {};
}

} // namespace velith::cache
