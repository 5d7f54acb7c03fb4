#pragma once

#include "error/described.h"
#include "kt/records.h"
#include "kt/vrf.h"
#include "utils/result.h"

// How an account's revisions lie in the log's tree, and the proof of which one is the newest.
namespace velith::kt::format {

using crypto::Digest;

#define VELITH_LABEL_PROOF_ERRORS(TEXT, BARE, OWN)                                                           \
    BARE(NotThisLabel, "the VRF proof does not belong to this label", "")                                    \
    TEXT(NotInTree, "revision {} is not in the tree", "")                                                    \
    BARE(NewerInTree, "a newer revision than the one shown is in the tree", "")                              \
    TEXT(Undecodable, "revision {} does not decode", "")                                                     \
    OWN(OlderThanSeen, "revision {} is older than revision {}, seen before", "", "shown", "seen")

class LabelProofError : public error::Described {
  public:
    VELITH_ERROR_VARIANTS(LabelProofError, VELITH_LABEL_PROOF_ERRORS)

    static LabelProofError OlderThanSeen(std::uint32_t shown, std::uint32_t seen) {
        return LabelProofError(Kind::OlderThanSeen, {std::to_string(shown), std::to_string(seen)});
    }
};

std::string label_of(std::string_view user_id);

Digest leaf_index(const vrf::Output& label, std::uint32_t revision);
// Nothing for an unknown kind, or a value that its kind can't have.
std::optional<Digest> leaf_hash(const Digest& index, std::uint8_t kind, std::string_view value,
                                std::uint64_t min_epoch_id);

Result<void, LabelProofError> verify_revision(const Digest& root, const vrf::Output& label,
                                              const Revision& revision);
bool verify_absence(const Digest& root, const vrf::Output& label, std::uint32_t revision, const CoPath& path);

// What a server says of a label at one epoch.
struct LabelProof {
    Digest root;
    ByteView vrf_proof;
    const Revision* newest; // null when the label has no revision
    const CoPath& next_absence;
};

// A label with its newest revision, or with null when it is proven to have none.
struct ProvenLabel {
    vrf::Output place; // from which the indexes of its leaves follow
    const Revision* newest;
};

// Checks only the newest revision, as a log may drop older ones. `newest_at_least` is a revision that is
// known to exist.
Result<ProvenLabel, LabelProofError> verify_label(ByteView vrf_public_key, std::string_view label,
                                                  const LabelProof& proof,
                                                  std::optional<std::uint32_t> newest_at_least);

} // namespace velith::kt::format
