/*
 * Turns inotify's notices into one report per whole save. The thread in `run` sleeps until a
 * notice or a deadline comes; `current` drains the waiting notices into the copies, `take_notice`
 * sets or moves a copy's `due`, and `run` reports once that has passed. Methods whose answer
 * depends on recent writes go through `current` or `settled` first, so they don't answer from an
 * outdated state. While `own_write` is set, notices count no change, and `settled` tells a
 * program's text from velith's by digest.
 */
#include "sftp/watcher/save_watcher.h"

#include "sftp/watcher/edit_copy.h"
#include "utils/process.h"
#include "utils/sha256.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/inotify.h>
#include <sys/stat.h>

namespace velith::sftp {

namespace {

auto now() {
    return std::chrono::steady_clock::now();
}

// Empty when there is no file to read.
std::string digest_of_file(const std::filesystem::path& path) {
    // Without O_NONBLOCK, opening a named pipe at this path would wait for a writer.
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file)
        return {};
    Sha256 digest;
    Bytes block(64 * 1024);
    for (ssize_t size; (size = ::read(file.get(), block.data(), block.size())) > 0;)
        digest.add(ByteView(block).first(size));
    return digest.finish();
}

std::string digest_of(ByteView content) {
    Sha256 digest;
    digest.add(content);
    return digest.finish();
}

} // namespace

SaveWatcher::Copy* SaveWatcher::State::find(Id id) {
    const auto found = copies.find(id);
    return found == copies.end() ? nullptr : &found->second;
}

Result<SaveWatcher::Id, IoError> SaveWatcher::add(const std::filesystem::path& copy,
                                                  std::function<void()> report) {
    const auto state = state_.lock();
    // The lock is held until the copy is entered, and the new thread begins by taking it. If
    // inotify can't be set up, `notices` stays empty and the next call tries again.
    if (!state->notices) {
        Descriptor notices(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
        if (!notices || !state->waker.emplace().is_ready())
            return Fail(IoError::other("Failed to create file watcher: " + IoError::last().text));
        state->notices = std::move(notices);
        thread_ = tasks::Task([this](const std::stop_token& stop) { run(stop); });
    }
    // inotify gives one descriptor per folder, so each copy needs a folder of its own.
    // IN_EXCL_UNLINK silences a replaced file that a program still holds open.
    const Id id = ::inotify_add_watch(state->notices.get(), copy.parent_path().c_str(),
                                      IN_CREATE | IN_MODIFY | IN_MOVED_TO | IN_CLOSE_WRITE | IN_EXCL_UNLINK);
    if (id < 0)
        return Fail(IoError::other("Failed to watch file: " + IoError::last().text));
    // The version is read once the watch is on: an earlier write is in it, a later one brings a
    // notice.
    state->copies[id] = {.path = copy, .report = std::move(report), .version = version_of(copy)};
    return id;
}

void SaveWatcher::State::remove(Id id) {
    if (copies.erase(id))
        ::inotify_rm_watch(notices.get(), id);
}

void SaveWatcher::remove(Id id) {
    state_.lock()->remove(id);
}

bool SaveWatcher::remove_if_sent(Id id) {
    // The lock stays held from the question to the removal, so no save is taken in between. An
    // unknown id holds nothing to keep, hence true.
    const auto state = settled(id);
    const auto* copy = state->find(id);
    if (copy && copy->is_unsent)
        return false;
    state->remove(id);
    return true;
}

void SaveWatcher::add_program(Id id, pid_t program) {
    const auto state = state_.lock();
    if (auto* copy = state->find(id))
        copy->programs.push_back(program);
}

bool SaveWatcher::has_programs(Id id) {
    const auto state = state_.lock();
    const auto* copy = state->find(id);
    return copy && !copy->programs.empty();
}

bool SaveWatcher::program_ended(Id id, pid_t program, bool was_killed) {
    const auto state = settled(id);
    auto* copy = state->find(id);
    if (!copy)
        return true;
    std::erase(copy->programs, program);
    // `is_unsent` stays set, so `remove_if_sent` goes on keeping the half-written copy.
    if (copy->due && was_killed) {
        copy->due.reset();
        return false;
    }
    if (copy->due && !copy->is_open) // if it is open, another program is writing it
        report_now(*copy);
    return true;
}

bool SaveWatcher::is_unsent(Id id) {
    const auto state = settled(id);
    const auto* copy = state->find(id);
    return copy && copy->is_unsent;
}

bool SaveWatcher::report_unsent(Id id) {
    const auto state = settled(id);
    const auto* copy = state->find(id);
    if (!copy || !copy->is_unsent)
        return false;
    if (!copy->due) // a save that is due may not be whole yet, and will be reported anyway
        copy->report();
    return true;
}

std::uint64_t SaveWatcher::changes(Id id) {
    const auto state = current();
    const auto* copy = state->find(id);
    return copy ? copy->changes : 0;
}

Result<bool, IoError> SaveWatcher::overwrite(Id id, ByteView content,
                                             std::optional<std::uint64_t> seen_changes) {
    auto state = settled(id);
    auto* copy = state->find(id);
    if (!copy || copy->is_unsent || copy->changes != seen_changes.value_or(copy->changes))
        return false;
    // No digest yet and no end to the deafness: until the write is done, notices for this copy are
    // taken as velith's own.
    copy->own_write = OwnWrite{};
    const auto path = copy->path;
    state.unlock();

    const auto written = rewrite_edit_copy(path, content);
    // What a failed write leaves in the copy must not count as a program's save either.
    auto digest = written ? digest_of(content) : digest_of_file(path);

    // Drains the notices of this write while `own_write` still mutes them.
    state = current();
    if ((copy = state->find(id))) {
        copy->own_write = OwnWrite{std::move(digest), now() + delays_.deaf};
        copy->version = version_of(path);
        if (copy->is_unsent && written) // an upload that began meanwhile may have read half of the text
            note_change(*copy);
        state->waker->wake();
    }
    TRY(written);
    return true;
}

std::uint64_t SaveWatcher::upload_begins(Id id) {
    const auto state = current();
    auto* copy = state->find(id);
    if (!copy)
        return 0;
    copy->is_unsent = true;
    return copy->changes;
}

bool SaveWatcher::upload_completed(Id id, std::uint64_t seen_changes) {
    const auto state = current();
    auto* copy = state->find(id);
    // If `upload_begins` gave 4 and a program has written since, `changes` is 5 and the save stays
    // unsent.
    if (!copy || copy->changes != seen_changes)
        return false;
    copy->is_unsent = false;
    return true;
}

Guarded<SaveWatcher::State>::Lock SaveWatcher::current() {
    auto state = state_.lock();
    char block[16 * 1024];
    for (ssize_t size; state->notices && (size = ::read(state->notices.get(), block, sizeof block)) > 0;) {
        for (const char* at = block; at < block + size;) {
            inotify_event notice;
            std::memcpy(&notice, at, sizeof notice);
            const char* name = at + sizeof notice;
            // The name field is padded, and `len` counts the padding: with a `len` of 16 the next
            // record lies 32 bytes on.
            at = name + notice.len;
            // Lost notices may concern any copy, so each version is compared. IN_MODIFY assumes a
            // file that is still open and takes the longer delay.
            if (notice.mask & IN_Q_OVERFLOW) {
                for (auto& [id, copy] : state->copies)
                    if (version_of(copy.path) != copy.version)
                        take_notice(copy, IN_MODIFY);
            } else if (auto* copy = state->find(notice.wd);
                       copy && notice.len && copy->path.filename() == name) {
                take_notice(*copy, notice.mask);
            }
        }
        state->waker->wake(); // the thread's next deadline may be another one now
    }
    return state;
}

Guarded<SaveWatcher::State>::Lock SaveWatcher::settled(Id id) {
    auto state = current();
    // The file is read without the lock. If notices came meanwhile, the digest may be of a
    // mixture, so the loop starts again.
    for (auto* copy = state->find(id); copy && copy->own_write && copy->own_write->digest;) {
        const auto path = copy->path;
        const auto notices = copy->notices;
        state.unlock();
        const auto found = digest_of_file(path);
        state = current();
        copy = state->find(id);
        if (!copy || !copy->own_write || !copy->own_write->digest || copy->notices != notices)
            continue;
        // Another text is a program's save, even before the deafness ends. The same text is
        // velith's, and an absent file may be about to be replaced; both only end `own_write` once
        // its time is over.
        if (!found.empty() && found != *copy->own_write->digest) {
            copy->own_write.reset();
            note_change(*copy);
            state->waker->wake();
        } else if (copy->own_write->deaf_until <= now()) {
            copy->own_write.reset();
        }
        break;
    }
    return state;
}

void SaveWatcher::take_notice(Copy& copy, std::uint32_t mask) const {
    ++copy.notices;
    copy.is_open = mask & (IN_CREATE | IN_MODIFY);
    if (copy.own_write)
        return;
    // With the default delays a write at 0 ms is due at 2000 ms; closing at 50 ms brings that
    // forward to 350 ms. Closing alone is no change, so it starts no report.
    if (!(mask & IN_CLOSE_WRITE))
        note_change(copy);
    else if (copy.due)
        copy.due = now() + delays_.after_close;
}

void SaveWatcher::note_change(Copy& copy) const {
    ++copy.changes;
    copy.is_unsent = true;
    copy.due = now() + (copy.is_open ? delays_.while_open : delays_.after_close);
}

void SaveWatcher::report_now(Copy& copy) {
    copy.due.reset();
    copy.version = version_of(copy.path);
    copy.report();
}

void SaveWatcher::run(const std::stop_token& stop) {
    auto state = state_.lock();
    const auto& waker = *state->waker;
    pollfd sources[] = {{state->notices.get(), POLLIN, 0}, {waker.descriptor(), POLLIN, 0}};
    state.unlock();
    const std::stop_callback wake(stop, [&] { waker.wake(); });
    while (!stop.stop_requested()) {
        auto next = Time::max();
        std::vector<Id> no_longer_deaf;
        state = current();
        for (auto& [id, copy] : state->copies) {
            // A program that was killed has closed its file too, whole or not. So once a program has ended,
            // the thread that waits for it decides whether this is a save.
            if (copy.due && *copy.due <= now() && std::ranges::none_of(copy.programs, has_process_ended)) {
                report_now(copy);
            } else if (copy.due) {
                // A save can be overdue here, when its program has ended but `program_ended`
                // hasn't been called. Then the next look is 10 ms away, so the loop doesn't spin.
                next = std::min(next, std::max(*copy.due, now() + std::chrono::milliseconds(10)));
            }
            if (copy.own_write && copy.own_write->deaf_until <= now())
                no_longer_deaf.push_back(id);
            if (copy.own_write)
                next = std::min(next, copy.own_write->deaf_until);
        }
        state.unlock();
        // `settled` takes the lock itself, and is what ends `own_write` when no notice comes.
        for (const auto id : no_longer_deaf)
            settled(id);
        // Rounded up, since a remainder below 1 ms would become 0 and make `poll` return at once,
        // again and again.
        const auto wait = std::chrono::ceil<std::chrono::milliseconds>(next - now()).count();
        ::poll(sources, std::size(sources),
               next == Time::max() ? -1 : static_cast<int>(std::max<long>(wait, 0)));
        waker.clear();
    }
}

SaveWatcher::Version SaveWatcher::version_of(const std::filesystem::path& path) {
    // Zeroed first, so a file that is gone gives zeros.
    struct stat status{};
    ::stat(path.c_str(), &status);
    return {static_cast<std::int64_t>(status.st_ino), status.st_size, status.st_mtim.tv_sec,
            status.st_mtim.tv_nsec};
}

} // namespace velith::sftp
