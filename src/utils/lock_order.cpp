#include "utils/lock_order.h"

#include <bitset>
#include <cstdio>
#include <cstdlib>
#include <iterator>

namespace velith {

namespace {

constexpr std::string_view names[] = {
#define LOCK(name, length) #name,
    VELITH_LOCKS(LOCK)
#undef LOCK
};

} // namespace

std::string_view lock_name(Rank rank) {
    return names[static_cast<std::size_t>(rank)];
}

#ifndef NDEBUG

// One bit for each rank that this thread holds. Its type must need no destructor: when the program ends, the
// thread's own variables are destroyed first, and statics that are destroyed after them still take locks.
static thread_local std::bitset<std::size(names)> held;

void note_locked(Rank rank) {
    const auto index = static_cast<std::size_t>(rank);
    if ((held >> index).any()) {
        auto further = index;
        while (!held[further])
            ++further;
        const auto other = static_cast<Rank>(further);
        std::fprintf(stderr, "lock order: %s taken while %s is held\n", lock_name(rank).data(),
                     lock_name(other).data());
        std::abort();
    }
    held.set(index);
}

void note_unlocked(Rank rank) {
    held.reset(static_cast<std::size_t>(rank));
}

#endif

} // namespace velith
