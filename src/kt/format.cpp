/*
 * Computes where an account's revisions lie in the log's tree and what their leaves hash to, and
 * checks proofs against the tree's root. In verify_label, the VRF proof yields the label's output,
 * and this output and a revision number give a leaf's index. The newest revision must then be in
 * the tree, and the number after it must be absent.
 */
#include "kt/format.h"

#include "crypto/primitives.h"
#include "kt/tree.h"
#include "utils/hex.h"
#include "utils/text.h"

#include <limits>

namespace velith::kt::format {

namespace {

// A number of up to 12 digits without a leading zero, a colon, and 40 hexadecimal digits.
bool is_gone_mark(std::string_view value) {
    const auto parts = text::split(value, ':');
    if (parts.size() != 2)
        return false;
    const auto number = parts[0];
    // The test for an empty number has to precede number[0]. A lone "0" passes, while "07"
    // doesn't.
    return !number.empty() && number.size() <= 12 && std::ranges::all_of(number, text::is_digit) &&
           (number == "0" || number[0] != '0') && parts[1].size() == 40 && hex::is_lower_case(parts[1]);
}

} // namespace

std::string label_of(std::string_view user_id) {
    return std::string("uid:").append(user_id);
}

// 28 bytes of the VRF output and 4 of the revision make the 32 of a Digest, so the dereference
// below always finds a value. Indexes of one label differ only in their last 4 bytes.
Digest leaf_index(const vrf::Output& label, std::uint32_t revision) {
    Bytes index(label.begin(), label.begin() + 28);
    append_big_endian(index, revision);
    return *crypto::as_fixed<Digest>(index);
}

std::optional<Digest> leaf_hash(const Digest& index, std::uint8_t kind, std::string_view value,
                                std::uint64_t min_epoch_id) {
    if (!(kind == Revision::key_list && !value.empty()) &&
        !(kind == Revision::keys_gone && is_gone_mark(value)))
        return std::nullopt;
    // Hashing the value first gives each leaf the same length, 1 + 32 + 1 + 32 + 8 = 74 bytes, so
    // a long value can't run into the fields after it.
    const auto value_hash = crypto::sha256(as_bytes(value));
    Bytes leaf{0};
    leaf.insert(leaf.end(), index.begin(), index.end());
    leaf.push_back(kind);
    leaf.insert(leaf.end(), value_hash.begin(), value_hash.end());
    append_big_endian(leaf, min_epoch_id);
    return crypto::sha256(leaf);
}

Result<void, LabelProofError> verify_revision(const Digest& root, const vrf::Output& label,
                                              const Revision& revision) {
    const auto index = leaf_index(label, revision.revision);
    const auto leaf = leaf_hash(index, revision.kind, revision.value, revision.minEpochId);
    // A revision is the current one if the tree lacks the next number, and the last number has none.
    if (!leaf || revision.revision == std::numeric_limits<std::uint32_t>::max())
        return Fail(LabelProofError::Undecodable(std::to_string(revision.revision)));
    if (!tree::verify_co_path(root, index, *leaf, revision.coPath))
        return Fail(LabelProofError::NotInTree(std::to_string(revision.revision)));
    return {};
}

// Absence is proven like presence, but with the empty leaf at the revision's index.
bool verify_absence(const Digest& root, const vrf::Output& label, std::uint32_t revision,
                    const CoPath& path) {
    return tree::verify_co_path(root, leaf_index(label, revision), tree::empty, path);
}

Result<ProvenLabel, LabelProofError> verify_label(ByteView vrf_public_key, std::string_view label,
                                                  const LabelProof& proof,
                                                  std::optional<std::uint32_t> newest_at_least) {
    const Revision* newest = proof.newest;
    // Having no revision at all also counts as older than one seen, and is reported as revision 0.
    // The same revision as before passes.
    if (newest_at_least && (!newest || newest->revision < *newest_at_least))
        return Fail(LabelProofError::OlderThanSeen(newest ? newest->revision : 0, *newest_at_least));
    const auto place = vrf::verify(vrf_public_key, label, proof.vrf_proof);
    if (!place)
        return Fail(LabelProofError::NotThisLabel());
    if (newest)
        TRY(verify_revision(proof.root, *place, *newest));
    // After revision 4, number 5 must be absent. Without a revision, number 0 must be, which
    // proves that the label has none.
    if (!verify_absence(proof.root, *place, newest ? newest->revision + 1 : 0, proof.next_absence))
        return Fail(LabelProofError::NewerInTree());
    return ProvenLabel{*place, newest};
}

} // namespace velith::kt::format
