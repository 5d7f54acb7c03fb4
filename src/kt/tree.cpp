/*
 * Checks a leaf against a known root by hashing from the leaf upwards with the siblings in the
 * path.
 */
#include "kt/tree.h"

#include "crypto/decode_exact.h"
#include "crypto/primitives.h"

namespace velith::kt::tree {

namespace {

std::optional<Digest> lower_hex32(std::string_view text) {
    return hex::is_lower_case(text) ? crypto::hex32(text) : std::nullopt;
}

} // namespace

Digest hash_node(const Digest& left, const Digest& right) {
    // Keeps a subtree without leaves at all zeros, whatever its height, so a path can leave it
    // out.
    if (left == empty && right == empty)
        return empty;
    std::array<std::uint8_t, 65> node{1};
    std::ranges::copy(right, std::ranges::copy(left, node.begin() + 1).out);
    return crypto::sha256(node);
}

bool verify_co_path(const Digest& root, const Digest& index, const Digest& leaf, const CoPath& path) {
    const auto bitmap = lower_hex32(path.bitmap);
    if (!bitmap)
        return false;
    // Siblings are listed from the root down, but hashing starts at level 255, so they are read
    // backwards.
    auto listed = path.siblings.rbegin();
    Digest node = leaf;
    for (std::size_t level = levels; level-- > 0;) {
        Digest sibling = empty;
        if (bit_at(*bitmap, level)) {
            if (listed == path.siblings.rend())
                return false;
            // A clear bit already stands for an empty sibling, so a listed one that is zero or
            // malformed fails.
            sibling = lower_hex32(*listed++).value_or(empty);
            if (sibling == empty)
                return false;
        }
        node = bit_at(index, level) ? hash_node(sibling, node) : hash_node(node, sibling);
    }
    return listed == path.siblings.rend() && node == root;
}

} // namespace velith::kt::tree
