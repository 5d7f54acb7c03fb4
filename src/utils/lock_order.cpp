#include "utils/lock_order.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

namespace velith {

namespace {

constexpr bool long_lock = true;
constexpr bool short_lock = false;

struct Lock {
    std::string_view name;
    bool is_long;
};

constexpr Lock locks[] = {
#define LOCK(name, length) {#name, length},
    VELITH_LOCKS(LOCK)
#undef LOCK
};

} // namespace

std::string_view lock_name(Rank rank) {
    return locks[static_cast<std::size_t>(rank)].name;
}

bool is_long_lock(Rank rank) {
    return locks[static_cast<std::size_t>(rank)].is_long;
}

#ifndef NDEBUG

static std::vector<Rank>& held() {
    static thread_local std::vector<Rank> ranks;
    return ranks;
}

void note_locked(Rank rank) {
    for (Rank other : held()) {
        if (other < rank)
            continue;
        std::fprintf(stderr, "lock order: %s taken while %s is held\n", lock_name(rank).data(),
                     lock_name(other).data());
        std::abort();
    }
    held().push_back(rank);
}

void note_unlocked(Rank rank) {
    auto& ranks = held();
    auto found = std::find(ranks.rbegin(), ranks.rend(), rank);
    if (found != ranks.rend())
        ranks.erase(std::next(found).base());
}

#endif

} // namespace velith
