#pragma once

#include <csignal>
#include <sys/resource.h>

namespace velith::support {

// Does the work while no file of this process can grow beyond that size, and gives its answer.
template <typename Work>
auto on_full_disk(rlim_t size, const Work& work) {
    rlimit before;
    ::getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{size, before.rlim_max};
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &small);
    auto answer = work();
    ::setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    return answer;
}

} // namespace velith::support
