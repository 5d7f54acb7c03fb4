/*
 * Formats log lines on the calling thread and leaves the writing to one background thread. write()
 * goes through add(), which appends under the mutex; serve() swaps the whole text out, then writes
 * it to the file and standard output with the mutex free, so a slow disk holds up no caller. A new
 * file travels the same way: open_file() leaves its descriptor in the queue, and the thread takes
 * it over with the next lines. flush() waits on the state these steps share: text waiting or being
 * written.
 */
#include "utils/log.h"

#include "utils/files.h"
#include "utils/lock_order.h"

#include <atomic>
#include <condition_variable>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <fmt/format.h>
#include <iterator>
#include <mutex>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace velith::log {

namespace {

constexpr std::size_t largest_file = 50'000'000;
constexpr std::size_t largest_queue = 16 << 20; // it fills while the terminal is stopped or the disk hangs

std::string line(Level level, std::string_view text) {
    static constexpr std::string_view names[] = {"ERROR", "WARN", "INFO", "DEBUG", "TRACE"};
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    tm local;
    localtime_r(&now.tv_sec, &local);
    return fmt::format("{:04}-{:02}-{:02} {:02}:{:02}:{:02}.{:03} {} {}\n", local.tm_year + 1900,
                       local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec,
                       now.tv_nsec / 1'000'000, names[static_cast<std::size_t>(level)], text);
}

// Callers only ever append to the queue. One thread takes all of it at a time and writes without the lock.
class Queue {
  public:
    Queue() {
        std::thread([this] { serve(); }).detach();
        std::atexit([] { log::flush(); });
    }

    // The line is built before the mutex is taken, so formatting holds up nobody; two threads may
    // thus append slightly out of time order. A line that no longer fits is counted, not stored:
    // with 16,777,200 bytes waiting, 20 more would pass the limit of 16,777,216.
    void add(Level level, std::string_view text) {
        const auto added = line(level, text);
        note_locked(Rank::log);
        {
            std::lock_guard lock(mutex_);
            if (waiting_.size() + added.size() <= largest_queue)
                waiting_ += added;
            else
                ++dropped_;
        }
        note_unlocked(Rank::log);
        added_.notify_one();
    }

    // Closes only a file that the thread hasn't taken over yet; the one in use is closed by
    // serve(), which alone knows when it is done with it.
    void use_file(int file) {
        std::lock_guard lock(mutex_);
        if (next_file_ >= 0)
            ::close(next_file_);
        next_file_ = file;
    }

    void flush(std::chrono::steady_clock::duration timeout) {
        std::unique_lock lock(mutex_);
        written_.wait_for(lock, timeout, [&] { return waiting_.empty() && !writing_; });
    }

  private:
    void serve() {
        // This thread blocks all signals: other threads handle them, and writing into a closed pipe must not
        // end the program.
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, nullptr);

        int file = -1;
        std::string lines;
        std::unique_lock lock(mutex_);
        for (;;) {
            added_.wait(lock, [&] { return !waiting_.empty(); });
            lines.clear();
            lines.swap(waiting_);
            const auto dropped = std::exchange(dropped_, 0);
            const int next_file = std::exchange(next_file_, -1);
            // Set before unlocking: the queue is empty by now, and without this flag flush() could
            // return while the lines are still unwritten.
            writing_ = true;
            lock.unlock();

            if (next_file >= 0) {
                if (file >= 0)
                    ::close(file);
                file = next_file;
            }
            if (dropped)
                lines +=
                    line(Level::warn, fmt::format("[Log] {} lines were lost: too many at once", dropped));
            if (file >= 0)
                append(file, lines);
            (void)write_all(STDOUT_FILENO, lines); // a failure can't be reported anywhere else

            lock.lock();
            writing_ = false;
            if (waiting_.empty())
                written_.notify_all();
        }
    }

    // A batch that would pass the limit empties the whole file first. O_APPEND from open_file()
    // then makes the write start at the new end, 0.
    static void append(int file, std::string_view lines) {
        struct stat status;
        if (::fstat(file, &status) == 0 && status.st_size + lines.size() > largest_file) [[maybe_unused]]
            int ignored = ::ftruncate(file, 0);
        (void)write_all(file, lines);
    }

    std::mutex mutex_;
    std::condition_variable added_;
    std::condition_variable written_;
    std::string waiting_;
    std::size_t dropped_ = 0;
    int next_file_ = -1;
    bool writing_ = false;
};

// Never destroyed: its thread outlives the statics.
Queue& queue() {
    static auto* queue = new Queue;
    return *queue;
}

std::atomic<Level> most_level = Level::info;

} // namespace

void set_level(Level most) {
    most_level = most;
}

// Levels count up from error = 0, so with info = 2 as the most, warn = 1 passes and debug = 3
// doesn't.
bool is_on(Level level) {
    return level <= most_level.load(std::memory_order_relaxed);
}

Result<void, IoError> open_file(const std::string& path) {
    const int file = ::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
    if (file < 0)
        return Fail(IoError::last());
    queue().use_file(file);
    return {};
}

void flush(int seconds) {
    queue().flush(std::chrono::seconds(seconds));
}

std::string shown(std::optional<std::string_view> text) {
    return text ? fmt::format("Some({:?})", *text) : "None";
}

void write(Level level, std::string_view text) {
    if (is_on(level))
        queue().add(level, text);
}

// Doesn't test the level: Writer has done so before it packs the arguments.
void write(Level level, fmt::string_view text, fmt::format_args arguments) {
    queue().add(level, fmt::vformat(text, arguments));
}

} // namespace velith::log
