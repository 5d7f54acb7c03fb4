#pragma once

#include "crypto/teams.h"
#include "key_manager/key_manager.h"
#include "kt/served_key.h"
#include "team_keys/key_chain.h"
#include "team_keys/team_key_manager.h"

// A team's key on its way to a member: by an invitation, or after a rotation. Nothing here loads a key or
// pins a chain. Keys, blobs and nonces are Base64, and failures are texts for the page.
namespace velith::teams {

struct CreateInviteBlobInput {
    std::string teamId;
    std::string inviterEncryptedPrivateKey;
    std::string inviterPrivateKeyNonce;
    std::string inviteePublicKey;
    std::string inviteeUserId;
    std::optional<crypto::SignedKeyList> inviteeSignedKeyList;
    std::optional<kt::KeyTransparencyLookup> inviteeKeyTransparency;
};
BOOST_DESCRIBE_STRUCT(CreateInviteBlobInput, (),
                      (teamId, inviterEncryptedPrivateKey, inviterPrivateKeyNonce, inviteePublicKey,
                       inviteeUserId, inviteeSignedKeyList, inviteeKeyTransparency))

using CreateInviteBlobResult = crypto::InviteBlob;

// The caller has checked the invitee's key.
Result<CreateInviteBlobResult, std::string>
create_team_invite_blob_with(const key_manager::KeySession& session, const TeamKeyManager& teams,
                             const CreateInviteBlobInput& input);

// A blob for this account, with all that it takes to open it.
struct ReceivedInvite : crypto::InviteBlob {
    std::string teamId;
    std::string inviteeEncryptedPrivateKey;
    std::string inviteePrivateKeyNonce;
    std::string inviterPublicKey;
    KeyChain keyChain;
    std::optional<std::string> inviterUserId;
};
BOOST_DESCRIBE_STRUCT(ReceivedInvite, (crypto::InviteBlob),
                      (teamId, inviteeEncryptedPrivateKey, inviteePrivateKeyNonce, inviterPublicKey, keyChain,
                       inviterUserId))

struct AcceptTeamInviteInput : ReceivedInvite {
    std::optional<OwnKeyWrap> anchor; // an earlier key of the team, which vouches for the chain
    json::Defaulted<bool> trustOnFirstUse;
    std::optional<crypto::SignedKeyList> inviterSignedKeyList;
    std::optional<kt::KeyTransparencyLookup> inviterKeyTransparency;
};
BOOST_DESCRIBE_STRUCT(AcceptTeamInviteInput, (ReceivedInvite),
                      (anchor, trustOnFirstUse, inviterSignedKeyList, inviterKeyTransparency))

// The team's current key, sealed for the account itself.
struct AcceptTeamInviteResult : OwnKeyWrap {
    ChainVerification verification;
};
BOOST_DESCRIBE_STRUCT(AcceptTeamInviteResult, (OwnKeyWrap), (verification))

Result<AcceptTeamInviteResult, std::string> accept_team_invite_with(const key_manager::KeySession& session,
                                                                    const AcceptTeamInviteInput& input,
                                                                    const VerifiedChain& chain);

struct DecryptPendingInviteInput : ReceivedInvite {
    std::string encryptedPayload;
    std::string payloadNonce;
};
BOOST_DESCRIBE_STRUCT(DecryptPendingInviteInput, (ReceivedInvite), (encryptedPayload, payloadNonce))

// Gives the team's name only for showing the invitation: neither the inviter nor the account's place in the
// chain is checked.
Result<std::string, std::string> pending_invite_team_name(const key_manager::KeySession& session,
                                                          const DecryptPendingInviteInput& input,
                                                          const VerifiedChain& chain);

} // namespace velith::teams

template <>
inline constexpr bool velith::json::refuses_unknown<velith::teams::CreateInviteBlobInput> = true;
