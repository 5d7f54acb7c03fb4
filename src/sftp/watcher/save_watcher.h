#pragma once

#include "error/io_error.h"
#include "utils/bytes.h"
#include "utils/guarded.h"
#include "utils/result.h"
#include "utils/tasks.h"
#include "utils/waker.h"

#include <array>
#include <filesystem>
#include <map>
#include <sys/types.h>
#include <vector>

namespace velith::sftp {

struct SaveDelays {
    // How long a copy must be left alone before its save counts as whole.
    std::chrono::milliseconds after_close{300};
    std::chrono::milliseconds while_open{2000};
    // After velith has written a copy, a program may write the same text again. For this long only another
    // text counts as a save.
    std::chrono::milliseconds deaf{2000};
    // A program that ends sooner, without an error, has most likely passed the file on to a window that it
    // had open already.
    std::chrono::milliseconds handed_over{5000};
};

// Notices when programs save edit copies, and remembers each save until it is on the server. One thread and
// one inotify descriptor serve all copies, from the first one on. It watches a copy's folder, because many
// programs save by putting a new file in the old one's place. An id that was removed is ignored everywhere.
class SaveWatcher {
  public:
    using Id = int;

    explicit SaveWatcher(SaveDelays delays) : delays_(delays) {}

    // `report` is called for each whole save. It runs under this object's lock, so it must not wait.
    Result<Id, IoError> add(const std::filesystem::path& copy, std::function<void()> report);
    void remove(Id id);
    // False when the copy holds a save that isn't on the server: it is watched on then.
    bool remove_if_sent(Id id);

    void add_program(Id id, pid_t program);
    bool has_programs(Id id);
    // Reports a save that wasn't reported yet. If the program was killed it may have written only half of
    // that save: then nothing is reported, and the answer is false.
    bool program_ended(Id id, pid_t program, bool was_killed);

    bool is_unsent(Id id);
    // Reports a save again that isn't on the server yet. False when there is none.
    bool report_unsent(Id id);

    // Counts up with each write of a program.
    std::uint64_t changes(Id id);
    // Writes the copy without reporting that. A copy is left alone if it holds an unsent save, or was changed
    // since `seen_changes`: then the answer is false. One call at a time for a copy.
    Result<bool, IoError> overwrite(Id id, ByteView content, std::optional<std::uint64_t> seen_changes = {});

    // An upload may leave half of the file on the server, so from then on the copy alone holds the text. Pass
    // the returned number to `upload_completed`, which forgets the save unless a program has written the copy
    // meanwhile: then it gives false.
    std::uint64_t upload_begins(Id id);
    bool upload_completed(Id id, std::uint64_t seen_changes);

  private:
    using Time = std::chrono::steady_clock::time_point;
    // Inode, size and the time of the last write. They tell whether a file has changed when inotify has lost
    // notices.
    using Version = std::array<std::int64_t, 4>;

    struct OwnWrite {
        std::optional<std::string> digest; // of what velith wrote, once the copy is written
        Time deaf_until = Time::max();
    };

    struct Copy {
        std::filesystem::path path;
        std::function<void()> report;
        Version version{};
        std::vector<pid_t> programs; // those that velith has started on it and that still run
        bool is_open = false;
        bool is_unsent = false;
        std::uint64_t notices = 0; // from inotify, also those that velith's own writes cause
        std::uint64_t changes = 0;
        std::optional<Time> due;
        std::optional<OwnWrite> own_write;
    };

    struct State {
        Descriptor notices;
        std::optional<Waker> waker;
        std::map<Id, Copy> copies; // by inotify's watch descriptor

        Copy* find(Id id);
        void remove(Id id);
    };

    // Handles all of inotify's notices that have come up to now, and returns the locked state.
    Guarded<State>::Lock current();
    // The same. If velith has written the copy lately, it is also compared with what velith wrote.
    Guarded<State>::Lock settled(Id id);
    void take_notice(Copy& copy, std::uint32_t mask) const;
    void note_change(Copy& copy) const;
    static void report_now(Copy& copy);
    void run(const std::stop_token& stop);
    static Version version_of(const std::filesystem::path& path);

    const SaveDelays delays_;
    Guarded<State> state_{Rank::file_watchers};
    tasks::Task thread_; // started by the first `add`, which holds the lock
};

} // namespace velith::sftp
