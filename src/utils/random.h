#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace velith::random {

// Bytes from the operating system. Never fails: without them the process ends.
void fill_os_random(std::span<std::uint8_t> buffer);

template <std::size_t N>
std::array<std::uint8_t, N> os_random() {
    std::array<std::uint8_t, N> bytes;
    fill_os_random(bytes);
    return bytes;
}

} // namespace velith::random
