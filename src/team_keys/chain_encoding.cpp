/*
 * Builds the byte strings that a team's key chain commits to, signs and hashes. A link's fields go
 * through signing_encoding, that encoding and the signature make a digest, and the digest is
 * chained onto the hash before it; link_hash runs these steps in one go. Each message begins with
 * a tag of its own, so that bytes made for one purpose can't pass for another.
 */
#include "team_keys/chain_encoding.h"

#include "crypto/length_prefixed.h"
#include "crypto/primitives.h"
#include "utils/base64.h"

namespace velith::teams {

namespace {

using crypto::length_prefixed;
using std::to_string;

std::string hash(ByteView message) {
    return base64::encode(crypto::sha256(message));
}

} // namespace

std::string key_commitment(std::string_view team_id, std::int32_t version, crypto::KeyView tek) {
    // The key is appended by hand as the last field, so that it only gets into memory that is wiped.
    crypto::SecureBytes message(
        length_prefixed({"velith-team-key-commitment-v1", team_id, to_string(version)}));
    // Eight bytes of length and then the content, the layout that the other fields have.
    append_little_endian(message, std::uint64_t{tek.size()});
    message.append(tek.data(), tek.size());
    return hash(message);
}

Bytes signing_encoding(std::string_view team_id, const TeamKeyLink& link) {
    const ChainMembers& members = link.members;
    auto message = length_prefixed({"velith-team-key-link-v1", team_id, to_string(link.seq), link.prevHash,
                                    to_string(link.tekVersion), link.tekCommitment, link.signerUserId,
                                    to_string(members.size())});
    // The count written above fixes where the list ends: two members add six fields. Their order
    // counts, so the same members sorted otherwise would need another signature.
    for (const auto& member : members)
        crypto::append_length_prefixed(message,
                                       {member.userId, member.signingPublicKey, member.admin ? "1" : "0"});
    return message;
}

// Covers the signature as well, so a link signed anew changes every hash after it.
std::string digest_of(ByteView signing_encoding, std::string_view signature) {
    return hash(length_prefixed({"velith-team-key-digest-v1", as_text(signing_encoding), signature}));
}

std::string chained_hash(std::string_view team_id, std::uint32_t seq, std::string_view hash_before,
                         std::string_view digest) {
    return hash(length_prefixed({"velith-team-key-chain-v1", team_id, to_string(seq), hash_before, digest}));
}

// Takes prevHash as the link states it, whereas ChainWalk chains onto the hash that it has
// computed itself.
std::string link_hash(std::string_view team_id, const TeamKeyLink& link) {
    return chained_hash(team_id, link.seq, link.prevHash,
                        digest_of(signing_encoding(team_id, link), link.signature));
}

} // namespace velith::teams
