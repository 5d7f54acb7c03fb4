#include "utils/lock_order.h"

#include <bit>
#include <cstdio>
#include <cstdlib>
#include <iterator>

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

static_assert(std::size(locks) <= 64);

// One bit for each rank that this thread holds. It needs no destructor: when the program ends, statics with
// locks inside are destroyed after everything that the thread had to itself.
static thread_local std::uint64_t held = 0;

void note_locked(Rank rank) {
    const int index = static_cast<int>(rank);
    if (const auto further = held >> index) {
        const auto other = static_cast<Rank>(index + std::countr_zero(further));
        std::fprintf(stderr, "lock order: %s taken while %s is held\n", lock_name(rank).data(),
                     lock_name(other).data());
        std::abort();
    }
    held |= std::uint64_t{1} << index;
}

void note_unlocked(Rank rank) {
    held &= ~(std::uint64_t{1} << static_cast<int>(rank));
}

#endif

} // namespace velith
