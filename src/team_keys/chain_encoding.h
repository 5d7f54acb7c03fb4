#pragma once

#include "crypto/types.h"
#include "team_keys/chain_records.h"

// The bytes that a key chain signs and hashes, as docs/server-protocol.md tells them. None may change:
// stored keys and all other devices depend on them. Hashes are SHA-256 in Base64.
namespace velith::teams {

// The commitment lets a member tell the team's key from any other, and tells the server nothing.
std::string key_commitment(std::string_view team_id, std::int32_t version, crypto::KeyView tek);

// All of the link but its signature.
Bytes signing_encoding(std::string_view team_id, const TeamKeyLink& link);
// What remains of a link when the server drops it.
std::string digest_of(ByteView signing_encoding, std::string_view signature);
// The hash stands for one entry of the chain and for all before it.
std::string chained_hash(std::string_view team_id, std::uint32_t seq, std::string_view hash_before,
                         std::string_view digest);
std::string link_hash(std::string_view team_id, const TeamKeyLink& link);

} // namespace velith::teams
