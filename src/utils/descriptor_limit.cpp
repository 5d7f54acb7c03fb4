/*
 * Raises this process's soft limit for descriptors, restores it for programs it starts, and checks
 * that a reserve of 100 is left. The raise has to run first, as it stores the old limit.
 */
#include "utils/descriptor_limit.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <sys/resource.h>

namespace velith {

static constexpr rlim_t reserve = 100;
static std::optional<rlim_t> old_limit;

void raise_descriptor_limit() {
    rlimit limit;
    ::getrlimit(RLIMIT_NOFILE, &limit);
    old_limit = limit.rlim_cur;
    limit.rlim_cur = limit.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &limit);
}

void give_old_descriptor_limit() {
    rlimit limit;
    if (!old_limit || ::getrlimit(RLIMIT_NOFILE, &limit) != 0)
        return;
    // The hard limit may have been lowered since, and a soft limit above it would be refused.
    limit.rlim_cur = std::min(*old_limit, limit.rlim_max);
    ::setrlimit(RLIMIT_NOFILE, &limit);
}

static Result<void, std::string> require_spare(rlim_t used) {
    rlimit limit;
    ::getrlimit(RLIMIT_NOFILE, &limit);
    if (used + reserve > limit.rlim_cur)
        return Fail(std::string("Too many connections and files are open. Close some first."));
    return {};
}

Result<void, std::string> require_spare_descriptors() {
    rlim_t used = 0;
    std::error_code failed; // also set when no descriptor is left for reading the folder
    for (std::filesystem::directory_iterator open("/proc/self/fd", failed), end; !failed && open != end;
         open.increment(failed))
        ++used;
    // A failed count becomes the largest number that can take the reserve without wrapping round
    // to a small one.
    return require_spare(failed ? RLIM_INFINITY - reserve : used);
}

Result<void, std::string> require_spare_descriptors(int newest) {
    return require_spare(static_cast<rlim_t>(newest));
}

} // namespace velith
