#pragma once

#include "utils/json_untagged.h"

// A team's key chain is the signed history of its members and of the versions of its key. The server keeps
// it, and pages hand it in as it came. Bytes are Base64.
namespace velith::teams {

struct ChainMember {
    std::string userId;
    std::string signingPublicKey;
    bool admin = false; // an owner or admin of the team, who may sign its changes

    bool operator==(const ChainMember&) const = default;
};
BOOST_DESCRIBE_STRUCT(ChainMember, (), (userId, signingPublicKey, admin))

using ChainMembers = std::vector<ChainMember>; // in the order of their ids' bytes

struct TeamKeyLink {
    std::uint32_t seq = 0; // from 1
    std::string prevHash;  // empty in the root
    std::int32_t tekVersion = 0;
    std::string tekCommitment;
    json::Defaulted<ChainMembers> members; // after this link
    std::string signerUserId;
    std::string signature;
};
BOOST_DESCRIBE_STRUCT(TeamKeyLink, (),
                      (seq, prevHash, tekVersion, tekCommitment, members, signerUserId, signature))

// What is left of an old link that the server has dropped: enough to compute the hashes after it.
struct LinkStub {
    std::uint32_t seq = 0;
    std::string digest;
};
BOOST_DESCRIBE_STRUCT(LinkStub, (), (seq, digest))

struct ChainEntry : json::Untagged<TeamKeyLink, LinkStub> {
    using Untagged::Untagged;

    // Null for a stub.
    const TeamKeyLink* link() const { return std::get_if<TeamKeyLink>(this); }
};

using KeyChain = std::vector<ChainEntry>; // oldest first

struct RevokedMember {
    std::string userId;
};
BOOST_DESCRIBE_STRUCT(RevokedMember, (), (userId))

// A ChainMember adds the member, or replaces the entry that they have.
using MemberChange = std::variant<ChainMember, RevokedMember>;

// One version of the team's key under the account's data key.
struct OwnKeyWrap {
    std::string encryptedTek;
    std::string tekNonce;
    std::int32_t tekVersion = 0;
};
BOOST_DESCRIBE_STRUCT(OwnKeyWrap, (), (encryptedTek, tekNonce, tekVersion))

// The last link of a team's key chain that this device has verified.
struct PinnedHead {
    std::uint32_t seq = 0;
    std::string hash;
    std::optional<std::int32_t> tekVersion;
    bool firstUse = false;
};
BOOST_DESCRIBE_STRUCT(PinnedHead, (), (seq, hash, tekVersion, firstUse))

struct ChainVerification {
    PinnedHead head;
    std::int32_t tekVersion = 0;
    std::string keySignerUserId; // who brought in that version of the key
    bool firstUse = false;       // trusted because nothing older was known
};
BOOST_DESCRIBE_STRUCT(ChainVerification, (), (head, tekVersion, keySignerUserId, firstUse))

} // namespace velith::teams

template <>
inline constexpr bool velith::json::refuses_unknown<velith::teams::LinkStub> = true;

template <>
inline constexpr velith::json::Tags<2> velith::json::tags<velith::teams::MemberChange> = {
    "MemberChange", "kind", {"grant", "revoke"}};
