// Teams also work with a server that has no key-transparency log and can't prove anybody's keys. So these
// commands accept every verdict of check_for_account, even no_log, and stop only when it returns an error.
#include "teams/invites.h"

#include "key_manager/same_owner.h"
#include "kt/lookup.h"
#include "teams/chain_pin.h"
#include "teams/commands/commands.h"
#include "teams/loaded_key.h"
#include "utils/log.h"

namespace velith::teams {

namespace {

using key_manager::KeyManagerState;
using kt::lookup::check_for_account;
using KeyKind = kt::ServedKey::Kind;

// The account's lock is held just long enough to read the session and its owner epoch, and is free
// while the invitee's key is checked. The epoch then goes to lock_for_owner, which ties the team
// keys used for sealing to the account that started the command.
Result<CreateInviteBlobResult, Refusal> km_create_team_invite_blob(KeyManagerState& account,
                                                                   TeamKeyManagerState& teams,
                                                                   kt::Transparency& transparency,
                                                                   const CreateInviteBlobInput& input) {
    log::info("[KeyManager] km_create_team_invite_blob: Creating invite blob for team {}", input.teamId);
    auto keys = account.lock();
    // What session() returns is still used after the unlock below, for the check and for the
    // sealing, so it must not depend on the lock.
    const auto session = keys->session();
    const auto epoch = keys->owner_epoch();
    keys.unlock();
    if (!session) {
        log::error("[KeyManager] km_create_team_invite_blob: User not logged in");
        return Fail("DEK not loaded. Please login first.");
    }
    // The key checked here is the same inviteePublicKey that create_team_invite_blob_with seals
    // to. An error ends the command before any team key is touched.
    TRY(check_for_account(transparency, session->user_id,
                          {input.inviteeUserId,
                           {KeyKind::agreement, input.inviteePublicKey},
                           input.inviteeSignedKeyList,
                           input.inviteeKeyTransparency}));
    const auto team_keys = TRY(key_manager::lock_for_owner(teams, epoch));
    return create_team_invite_blob_with(*session, *team_keys, input);
}

// Checks the sender's key and the chain with no lock held, then locks the account again for the
// same epoch and leaves the rest to accept_team_invite_with. The team's key comes back only
// wrapped; it is not loaded here, and the chain is not pinned.
Result<AcceptTeamInviteResult, Refusal>
km_accept_team_invite(KeyManagerState& account, TeamKeyManagerState& teams, kt::Transparency& transparency,
                      chain_pin::StalePinRefusals& refusals, const AcceptTeamInviteInput& input) {
    log::info("[KeyManager] km_accept_team_invite: Accepting team invite for team {}", input.teamId);
    auto keys = account.lock();
    const auto user_id = TRY(keys->require_session())->user_id;
    const auto epoch = keys->owner_epoch();
    keys.unlock();
    // A missing sender is not refused here. accept_team_invite_with does so later, once it has
    // judged the chain, so a refusal over the chain comes first.
    if (input.inviterUserId)
        TRY(check_for_account(transparency, user_id,
                              {*input.inviterUserId,
                               {KeyKind::agreement, input.inviterPublicKey},
                               input.inviterSignedKeyList,
                               input.inviterKeyTransparency}));
    // Without the keys' lock: others can send a chain of so many links that all else would wait for it.
    const auto chain =
        TRY(chain_pin::verify_against_pin(transparency.device, user_id, input.teamId, input.keyChain));
    // The session has to be asked for again, since the account was unlocked in between and this
    // pointer is good only under the lock.
    keys = TRY(key_manager::lock_for_owner(account, epoch));
    const auto* session = TRY(keys->require_session());
    // With an anchor this test is not needed, because trust_chain then checks the chain against
    // the anchor and ignores trustOnFirstUse.
    if (input.trustOnFirstUse && !input.anchor && teams.lock()->find(input.teamId)) {
        log::warn("[KeyManager] km_accept_team_invite: team {} is loaded here, refusing to take its chain on "
                  "first use",
                  input.teamId);
        return Fail("This device already holds a key of this team; its new key needs your own earlier key to "
                    "check against");
    }
    // tm_forget_team_chain_pin later looks in refusals under a user and a team, so both ids passed
    // here must be the ones that the chain was verified with.
    return refusals.noting_stale_pin(user_id, input.teamId, accept_team_invite_with(*session, input, chain));
}

Result<std::string, Refusal> tm_decrypt_pending_invite_team_name(KeyManagerState& account,
                                                                 cache::DeviceCache& device,
                                                                 const DecryptPendingInviteInput& input) {
    log::debug("[Teams] tm_decrypt_pending_invite_team_name: Decrypting team name for pending invite");
    constexpr std::string_view caller = "tm_decrypt_pending_invite_team_name";
    auto keys = account.lock();
    TRY(signed_in(*keys, caller));
    // verify_unlocked gets the lock itself, so nothing read from the session before this call may
    // be used after it. That is why signed_in is asked a second time below.
    const auto chain = TRY(verify_unlocked(account, keys, device, input.teamId, input.keyChain));
    return pending_invite_team_name(*TRY(signed_in(*keys, caller)), input, chain);
}

} // namespace

void register_invite_commands(shell::Commands& commands) {
    commands.add("km_create_team_invite_blob", km_create_team_invite_blob);
    commands.add("km_accept_team_invite", km_accept_team_invite);
    commands.add("tm_decrypt_pending_invite_team_name", tm_decrypt_pending_invite_team_name);
}

} // namespace velith::teams
