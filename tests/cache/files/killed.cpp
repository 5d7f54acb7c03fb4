#include "killed.h"

#include "utils/log.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr int killed = 77;
int steps_left = 0; // 0 for no limit

template <class... Arguments>
int step(long call, Arguments... arguments) {
    const auto result = static_cast<int>(::syscall(call, arguments...));
    if (result == 0 && steps_left > 0 && --steps_left == 0)
        ::_exit(killed);
    return result;
}

} // namespace

// These take the place of the C library's, for SQLite as well.
extern "C" {

int rename(const char* from, const char* to) noexcept {
    return step(SYS_rename, from, to);
}

int link(const char* from, const char* to) noexcept {
    return step(SYS_link, from, to);
}

int unlink(const char* file) noexcept {
    return step(SYS_unlink, file);
}

int fsync(int file) {
    return step(SYS_fsync, file);
}

int fdatasync(int file) {
    return step(SYS_fdatasync, file);
}
}

namespace velith::test {

bool is_killed_after(int steps, const std::function<void()>& work) {
    log::flush(); // the log's thread must not hold its lock when the process splits
    const pid_t child = ::fork();
    if (child == 0) {
        steps_left = steps;
        work();
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    EXPECT_TRUE(WIFEXITED(status)) << "ended by signal " << WTERMSIG(status);
    EXPECT_TRUE(WEXITSTATUS(status) == 0 || WEXITSTATUS(status) == killed) << WEXITSTATUS(status);
    return WEXITSTATUS(status) == killed;
}

} // namespace velith::test
