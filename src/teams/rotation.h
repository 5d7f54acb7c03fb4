#pragma once

#include "crypto/teams.h"
#include "error/refusal.h"
#include "kt/served_key.h"
#include "team_keys/new_links.h"
#include "team_keys/team_key_manager.h"

// A team gets a new key, so that whoever has left can't read what is written from now on. Keys, payloads and
// nonces are Base64.
namespace velith::teams {

struct RotateTeamTekEntryInput {
    std::string kind;
    std::string id;
    std::string encryptedCek;
    std::string cekNonce;
    // Only for a "fingerprint" (a trusted host key): it is looked up by a hash under the team's key, which
    // has to be made anew from the payload.
    std::optional<std::string> encryptedPayload;
    std::optional<std::string> payloadNonce;
    std::optional<std::string> payloadAad;
};
BOOST_DESCRIBE_STRUCT(RotateTeamTekEntryInput, (),
                      (kind, id, encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad))

struct RotateTeamTekMemberInput {
    std::string userId;
    std::string x25519PublicKey;
    std::optional<crypto::SignedKeyList> signedKeyList;
    std::optional<kt::KeyTransparencyLookup> keyTransparency;
};
BOOST_DESCRIBE_STRUCT(RotateTeamTekMemberInput, (), (userId, x25519PublicKey, signedKeyList, keyTransparency))

struct RotateTeamTekInput {
    std::string teamId;
    std::vector<RotateTeamTekEntryInput> entries; // all records of the team
    std::vector<RotateTeamTekMemberInput> members;
    std::string inviterEncryptedPrivateKey;
    std::string inviterPrivateKeyNonce;
    std::string expectedUserId;
    std::string encryptedPayload;
    std::string payloadNonce;
    KeyChain keyChain;
};
BOOST_DESCRIBE_STRUCT(RotateTeamTekInput, (),
                      (teamId, entries, members, inviterEncryptedPrivateKey, inviterPrivateKeyNonce,
                       expectedUserId, encryptedPayload, payloadNonce, keyChain))

struct RotatedEntry {
    std::string kind;
    std::string id;
    std::string encryptedCek;
    std::string cekNonce;
    std::optional<std::string> hostnameHash;
};
BOOST_DESCRIBE_STRUCT(RotatedEntry, (), (kind, id, encryptedCek, cekNonce, hostnameHash))

struct RotatedMember {
    std::string userId;
    std::string inviteBlob;
    std::string inviteBlobNonce;
};
BOOST_DESCRIBE_STRUCT(RotatedMember, (), (userId, inviteBlob, inviteBlobNonce))

// The lists are in the order of the input.
struct RotateTeamTekResult {
    std::int32_t tekVersion = 0;
    TeamKeyLink keyLink;
    std::string encryptedTek; // the new key, sealed for the account itself
    std::string tekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::vector<RotatedEntry> entries;
    std::vector<RotatedMember> members;
};
BOOST_DESCRIBE_STRUCT(RotateTeamTekResult, (),
                      (tekVersion, keyLink, encryptedTek, tekNonce, encryptedPayload, payloadNonce, entries,
                       members))

// Seals the new key for all of the input's members: the caller has checked each of them. The new key is
// installed last, so a failure changes nothing.
Result<RotateTeamTekResult, Refusal> rotate(TeamKeyManager& teams, const VerifiedChain& chain,
                                            const LinkSigner& signer, crypto::KeyView dek,
                                            const RotateTeamTekInput& input);

} // namespace velith::teams
