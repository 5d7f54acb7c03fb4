#pragma once

#include "crypto/types.h"
#include "kt/records.h"

// The log's sparse Merkle tree. It has 256 levels, and bit k of a leaf's index says which way its path takes
// at level k. An empty leaf is all zeros, and so is every subtree without a leaf.
namespace velith::kt::tree {

using crypto::Digest;

inline constexpr std::size_t levels = 256;
inline constexpr Digest empty{};

// Counted from the highest bit of the first byte.
constexpr bool bit_at(const Digest& bits, std::size_t level) {
    return bits[level / 8] >> (7 - level % 8) & 1;
}

Digest hash_node(const Digest& left, const Digest& right);

// Whether the tree has this leaf at this index. With the empty leaf it proves that nothing is there.
bool verify_co_path(const Digest& root, const Digest& index, const Digest& leaf, const CoPath& path);

} // namespace velith::kt::tree
