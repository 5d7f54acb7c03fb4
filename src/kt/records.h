#pragma once

#include <boost/describe/class.hpp>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What a key transparency log answers. Pages fetch these records and hand them in as they came; nothing in
// them counts before it is proven. Bytes are hexadecimal.
namespace velith::kt {

inline constexpr std::uint32_t format_version = 1;

// The siblings on the way from the root of the log's tree to one leaf.
struct CoPath {
    std::string bitmap;                // one bit a level, set where the sibling isn't empty
    std::vector<std::string> siblings; // those that aren't empty, from the top
};
BOOST_DESCRIBE_STRUCT(CoPath, (), (bitmap, siblings))

// One state of the tree.
struct LookupEpoch {
    std::uint64_t id = 0;
    std::string rootHash;
    std::string chainHash;
    std::string issuanceTime; // RFC 3339
    std::optional<std::string> previousChainHash;
    std::optional<std::string> certificate; // PEM: the leaf that commits to the epoch, and its issuers
};
BOOST_DESCRIBE_STRUCT(LookupEpoch, (),
                      (id, rootHash, chainHash, issuanceTime, previousChainHash, certificate))

// What was published for one account at one time.
struct Revision {
    static constexpr std::uint8_t key_list = 1;  // the value is the text of a signed key list
    static constexpr std::uint8_t keys_gone = 2; // an earlier vault's keys are gone; value: see is_gone_mark

    std::uint32_t revision = 0; // from 0
    std::uint8_t kind = 0;
    std::string value;
    std::uint64_t minEpochId = 0;
    CoPath coPath;
};
BOOST_DESCRIBE_STRUCT(Revision, (), (revision, kind, value, minEpochId, coPath))

// The log's answer about one person, which comes with their public keys.
struct KeyTransparencyLookup {
    std::uint32_t formatVersion = 0;
    LookupEpoch epoch;
    std::string vrfProof;
    std::optional<Revision> newest;
    CoPath nextAbsence;   // proves that the tree has no revision after the newest
    bool pending = false; // the server has a newer list that no epoch holds yet
};
BOOST_DESCRIBE_STRUCT(KeyTransparencyLookup, (),
                      (formatVersion, epoch, vrfProof, newest, nextAbsence, pending))

struct AuditRevision : Revision {
    std::optional<std::string> signature; // of the key list; the tree doesn't hold it
};
BOOST_DESCRIBE_STRUCT(AuditRevision, (Revision), (signature))

// The history of one account's keys, from some revision on.
struct SelfAnswer {
    std::uint32_t formatVersion = 0;
    std::string vrfPublicKey;
    LookupEpoch epoch;
    std::string label;
    std::string vrfProof;
    std::vector<AuditRevision> revisions;  // oldest first
    std::optional<CoPath> previousAbsence; // proves that the revision before the first has left the tree
    CoPath nextAbsence;
    bool pending = false;
};
BOOST_DESCRIBE_STRUCT(SelfAnswer, (),
                      (formatVersion, vrfPublicKey, epoch, label, vrfProof, revisions, previousAbsence,
                       nextAbsence, pending))

} // namespace velith::kt
