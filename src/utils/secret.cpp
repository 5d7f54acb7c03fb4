/*
 * Hands out memory for secrets and wipes it when it comes back. Small requests to
 * allocate_secret() are cut from mapped chunks as blocks of powers of two and return to a free
 * list for their size; larger ones get a mapping of their own. allocate_wiped() takes ordinary
 * memory instead, with large pages for big blocks. Neither pair records a block's size, so the
 * free call must get the size that was asked for.
 */
#include "utils/secret.h"

#include "utils/guarded.h"

#include <array>
#include <bit>
#include <new>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <vector>

namespace velith {

namespace {

constexpr std::size_t smallest_block = 16;
constexpr std::size_t largest_block = 32 * 1024;
constexpr std::size_t chunk_size = 256 * 1024;
constexpr std::size_t page_size = 4096;
constexpr std::size_t large_page_size = 2 * 1024 * 1024;
constexpr std::size_t worth_large_pages = large_page_size / 4;

// 0 bytes still get a block of 16, and 100 bytes get 128.
std::size_t block_size(std::size_t size) {
    return std::bit_ceil(std::max(size, smallest_block));
}

std::size_t whole_pages(std::size_t size) {
    return (size + page_size - 1) / page_size * page_size;
}

char* map_pages(std::size_t size) {
    void* pages = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (pages == MAP_FAILED)
        throw std::bad_alloc();
    madvise(pages, size, MADV_DONTDUMP);
    // The sanitizers replace mlock() by one that does nothing: tests would never meet the limit for locked
    // memory.
    syscall(SYS_mlock, pages, size);
    return static_cast<char*>(pages);
}

// Blocks of powers of two, each size with its own list of free ones.
struct Arena {
    // 16 bytes to 32 KiB are the powers 2^4 to 2^15, hence 12 lists.
    std::array<std::vector<char*>, 12> free;
    char* next = nullptr;
    std::size_t left = 0;
};

Guarded<Arena>& arena() {
    static auto* arena = new Guarded<Arena>(Rank::secrets); // outlives every static that holds a secret
    return *arena;
}

std::size_t list_of(std::size_t block) {
    return std::countr_zero(block) - std::countr_zero(smallest_block);
}

} // namespace

void wipe(void* data, std::size_t size) {
    if (size)
        explicit_bzero(data, size);
}

void* allocate_secret(std::size_t size) {
    if (size > largest_block)
        return map_pages(whole_pages(size));
    std::size_t block = block_size(size);
    auto blocks = arena().lock();
    auto& free = blocks->free[list_of(block)];
    if (!free.empty()) {
        char* memory = free.back();
        free.pop_back();
        return memory;
    }
    if (blocks->left < block) {
        blocks->next = map_pages(chunk_size);
        blocks->left = chunk_size;
    }
    blocks->left -= block;
    return std::exchange(blocks->next, blocks->next + block);
}

void free_secret(void* memory, std::size_t size) {
    // Wiped before the block enters a free list, where another thread could take it at once.
    wipe(memory, size);
    if (size > largest_block) {
        munmap(memory, whole_pages(size));
        return;
    }
    auto blocks = arena().lock();
    blocks->free[list_of(block_size(size))].push_back(static_cast<char*>(memory));
}

void* allocate_wiped(std::size_t size) {
    if (size < worth_large_pages)
        return ::operator new(size);
    // 600 KiB become 2 MiB, aligned to 2 MiB, since only a whole aligned range can be one large
    // page.
    const std::size_t whole = (size + large_page_size - 1) / large_page_size * large_page_size;
    void* memory = ::operator new(whole, std::align_val_t(large_page_size));
    madvise(memory, whole, MADV_HUGEPAGE);
    return memory;
}

void free_wiped(void* memory, std::size_t size) {
    wipe(memory, size);
    // Must split at the same size as allocate_wiped(): memory from the aligned new has to go to
    // the aligned delete.
    if (size < worth_large_pages)
        ::operator delete(memory);
    else
        ::operator delete(memory, std::align_val_t(large_page_size));
}

bool equal_in_constant_time(std::span<const std::uint8_t> a, std::span<const std::uint8_t> b) {
    if (a.size() != b.size())
        return false;
    // Being volatile, it is read and written in each round, so the compiler can't leave the loop
    // at the first difference.
    volatile std::uint8_t difference = 0;
    for (std::size_t i = 0; i < a.size(); ++i)
        difference = difference | (a[i] ^ b[i]);
    return difference == 0;
}

} // namespace velith
