/*
 * Seals a team's key for an invited person, and on the other side opens it and decides whether the
 * chain that came with it may be believed. The functions take no locks: callers pass in the
 * session and the team keys and must keep them valid during the call, and a chain has to be
 * verified beforehand. Accepting an invitation and reading its team name both go through
 * open_invite, which needs the sender's id and checks the key against the head of the chain.
 * Accepting ends with the key wrapped under the account's DEK, while reading the name keeps no
 * key.
 */
#include "teams/invites.h"

#include "teams/team_payload.h"
#include "utils/log.h"
#include "utils/map_error.h"

namespace velith::teams {

namespace {

using key_manager::KeySession;

// These prefixes repeat the names of the commands, so that lines logged here and in the commands
// themselves can be found together.
constexpr std::string_view creating = "[KeyManager] km_create_team_invite_blob:";
constexpr std::string_view accepting = "[KeyManager] km_accept_team_invite:";
constexpr std::string_view naming = "[Teams] tm_decrypt_pending_invite_team_name:";

// Logs the detail of a failure. The page gets only a general text.
template <class T>
Result<T, std::string> logged(std::string_view caller, std::string_view deed, Result<T, CryptoError> result) {
    // deed completes the sentence "Failed to ...", so it has to be a verb phrase such as "create
    // invite blob".
    if (!result)
        log::error("{} Failed to {}: {}", caller, deed, result.error().display());
    return map_error(std::move(result), &CryptoError::user_message);
}

// Gives the team's key from the blob. Fails unless it is the key that the chain commits to.
Result<crypto::SecureBytes, std::string> open_invite(std::string_view caller, const KeySession& session,
                                                     const ReceivedInvite& invite,
                                                     const VerifiedChain& chain) {
    // The private key comes in encrypted, and the session's DEK is what opens it.
    const crypto::OwnAgreementKey own{invite.inviteeEncryptedPrivateKey, invite.inviteePrivateKeyNonce,
                                      session.dek.as_array()};
    // Must be the same as the binding in create_team_invite_blob_with: the team's chain binding,
    // then the sender, then the invitee. If u1 invites u2, both sides use u1 and u2 in this order,
    // though the session belongs to u1 there and to u2 here. The sender's id is read without a
    // test, so callers must refuse a missing one first.
    const crypto::InviteBinding binding{chain.binding(), *invite.inviterUserId, session.user_id};
    auto tek = TRY(logged(caller, "decrypt invite blob",
                          crypto::decrypt_invite_blob(invite, own, invite.inviterPublicKey, binding)));
    TRY(chain.check_current_key(chain.head.tekVersion, tek));
    return tek;
}

// Checks that the account may trust the chain. True when it does so only because this is its first use.
Result<bool, std::string> trust_chain(const KeySession& session, const AcceptTeamInviteInput& input,
                                      const VerifiedChain& chain) {
    // An anchor wins over trustOnFirstUse: if there is one, the chain has to pass against it, and
    // a failure doesn't fall back to first use. The answer can be true here too, since it is
    // whatever first_use the account's own wrap reports.
    if (input.anchor)
        return TRY(open_own_wrap(chain, session.dek.as_array(), *input.anchor)).first_use;
    if (!input.trustOnFirstUse) {
        log::warn("{} no key of team {} of this account's own to check the chain against - refusing",
                  accepting, input.teamId);
        return Fail("This team's new key cannot be checked: the server holds no earlier key of yours for it");
    }
    log::info("{} first key of team {} for this account, taking its chain on first use", accepting,
              input.teamId);
    return chain.trust_on_first_use();
}

// Logs each kind of fault and gives the text for the page. Two cases return a text of their own;
// the others leave the switch and use the text that the fault itself converts to.
std::string refuse_payload(const PayloadFault& fault) {
    using enum PayloadFault::Step;
    // A step added later without a case here would still give the page a text, but would leave
    // nothing in the log.
    switch (fault.step) {
    case payload_base64: log::error("{} Failed to decode encrypted payload: {}", naming, fault.detail); break;
    case nonce_base64: log::error("{} Failed to decode payload nonce: {}", naming, fault.detail); break;
    case nonce_length:
        log::error("{} Invalid payload nonce length", naming);
        return "Invalid payload nonce length";
    case opening:
        log::error("{} Decryption failed: {}", naming, fault.detail);
        return "Team payload decryption failed";
    case utf8: log::error("{} Invalid UTF-8: {}", naming, fault.detail); break;
    case format: log::error("{} Failed to parse payload: {}", naming, fault.detail); break;
    }
    return fault;
}

} // namespace

Result<CreateInviteBlobResult, std::string> create_team_invite_blob_with(const KeySession& session,
                                                                         const TeamKeyManager& teams,
                                                                         const CreateInviteBlobInput& input) {
    const auto* key = teams.find(input.teamId);
    // A loaded key that isn't proven is treated like no key at all, so an invitation can't hand on
    // a key that this device has not yet confirmed.
    if (!key || !key->proven) {
        log::error("{} No proven key loaded for team {}", creating, input.teamId);
        return Fail("This team's key is not unlocked on this device. Open the team once, then invite.");
    }
    const crypto::OwnAgreementKey own{input.inviterEncryptedPrivateKey, input.inviterPrivateKeyNonce,
                                      session.dek.as_array()};
    // The link hash and the version come from the loaded key and not from the input, so they
    // always belong to the very key being sealed.
    const crypto::InviteBinding binding{
        {input.teamId, key->key_link_hash, key->version}, session.user_id, input.inviteeUserId};
    auto blob =
        TRY(logged(creating, "create invite blob",
                   crypto::create_invite_blob(key->tek.as_array(), own, input.inviteePublicKey, binding)));
    log::info("{} Invite blob created successfully", creating);
    return blob;
}

// The order matters: first whether the chain may be trusted, then whether it lists the account,
// then who sent the key. The list of members tells nothing until the chain is trusted. The key is
// opened only after all three.
Result<AcceptTeamInviteResult, std::string> accept_team_invite_with(const KeySession& session,
                                                                    const AcceptTeamInviteInput& input,
                                                                    const VerifiedChain& chain) {
    const bool first_use = TRY(trust_chain(session, input, chain));
    if (!chain.member(session.user_id)) {
        log::warn("{} the key chain of team {} does not list this account - refusing", accepting,
                  input.teamId);
        return Fail(
            "This team's key chain does not list you as a member; ask an owner or admin to invite you again");
    }
    // open_invite reads the sender's id without a test, so this has to come before it.
    if (!input.inviterUserId) {
        log::warn("{} the server names no sender for the key of team {} - refusing", accepting, input.teamId);
        return Fail("This team key cannot be checked: the server did not say who sealed it");
    }
    const auto tek = TRY(open_invite(accepting, session, input, chain));
    // first_use goes into the wrap as well as into the summary, so that the stored key keeps the
    // mark that its chain was taken on trust.
    const auto wrap = TRY(logged(
        accepting, "encrypt TEK",
        crypto::encrypt_tek_with_dek_as(session.dek.as_array(), tek.as_array(), chain.binding(), first_use)));
    log::info("{} Team invite accepted successfully", accepting);
    // The version is that of the chain's head, the same one that open_invite checked the key
    // against.
    return AcceptTeamInviteResult{{wrap.encryptedTek, wrap.tekNonce, chain.head.tekVersion},
                                  chain.summary(first_use)};
}

// Opens the invitation's key just to read the team's name. The key is neither wrapped nor
// returned, so reading the name doesn't accept the invitation.
Result<std::string, std::string> pending_invite_team_name(const KeySession& session,
                                                          const DecryptPendingInviteInput& input,
                                                          const VerifiedChain& chain) {
    if (!input.inviterUserId)
        return Fail("The server did not say who sent this invitation");
    const auto tek = TRY(open_invite(naming, session, input, chain));
    // The payload opens only with the key from this invitation, so a name sealed with another key
    // of the team ends in refuse_payload.
    auto payload =
        read_team_payload(input.encryptedPayload, input.payloadNonce, tek.as_array(), input.teamId);
    if (!payload)
        return Fail(refuse_payload(payload.error()));
    log::debug("{} Successfully decrypted team name", naming);
    return std::move(payload->name);
}

} // namespace velith::teams
