// The commands that sign a link of a team's key chain. None of them pins it: the server may still refuse it.
#include "crypto/decode_exact.h"
#include "key_manager/same_owner.h"
#include "kt/lookup.h"
#include "team_keys/chain_encoding.h"
#include "teams/chain_pin.h"
#include "teams/commands/commands.h"
#include "teams/loaded_key.h"
#include "teams/rotation.h"
#include "utils/log.h"

namespace velith::teams {

namespace {

using key_manager::KeyManager;
using key_manager::KeyManagerState;
using key_manager::lock_for_owner;
using key_manager::owner_epoch_of;
using kt::lookup::check_for_account;
using KeyKind = kt::ServedKey::Kind;
using Text = std::string;

// Pairs the user id with the signing key that the account gives for this very id, so a link can't
// name one user and be signed with the key of another. If the account has no such key to give, its
// error goes to the caller.
Result<LinkSigner, Refusal> signer_of(const KeyManager& account, const Text& user_id) {
    return LinkSigner{user_id, TRY(account.session_signing_key(user_id))};
}

// The members of the wrapped key come from the base, so in the result they stand beside keyLink
// and not in an object of their own.
struct TeamTekPasswordlessResult : crypto::WrappedTek {
    TeamKeyLink keyLink;
};
// Code that goes through the description sees only what is listed here, the base included. A new
// member has to be added to this list too.
BOOST_DESCRIBE_STRUCT(TeamTekPasswordlessResult, (crypto::WrappedTek), (keyLink))

// Makes the key of a new team. The page gets it only wrapped, and it isn't loaded yet.
Result<TeamTekPasswordlessResult, Refusal>
tm_generate_team_tek_passwordless(KeyManagerState& account, const Text& team_id, const Text& user_id) {
    log::info("[Teams] tm_generate_team_tek_passwordless: Generating new TEK (passwordless)");
    const auto keys = account.lock();
    const auto signer = TRY(signer_of(*keys, user_id));
    // The order is fixed: the root link is made from the key, and the wrap is bound to the hash of
    // that link. The wrap must therefore come last, and the link can't change after it.
    const auto tek = generate_tek();
    auto link = root_link(team_id, signer, tek.as_array());
    // Version 1 is the first key of the team. The last argument is the place where
    // accept_team_invite_with passes first_use; it is false here, as this device made the key
    // itself and took no chain on trust.
    const auto wrap = crypto::encrypt_tek_with_dek_as(keys->session()->dek.as_array(), tek.as_array(),
                                                      {team_id, link_hash(team_id, link), 1}, false);
    if (!wrap) {
        log::error("[Teams] tm_generate_team_tek_passwordless: Failed to wrap TEK with DEK: {}",
                   wrap.error().display());
        return Fail(wrap.error());
    }
    log::info("[Teams] tm_generate_team_tek_passwordless: TEK generated successfully");
    return TeamTekPasswordlessResult{*wrap, std::move(link)};
}

// The two grantee members matter only if change holds a ChainMember, that is, if the link grants
// something to a person. For other changes they are not read.
struct SignTeamAdminLinkInput {
    std::string teamId;
    KeyChain keyChain;
    MemberChange change;
    std::string expectedUserId;
    std::optional<crypto::SignedKeyList> granteeSignedKeyList;
    std::optional<kt::KeyTransparencyLookup> granteeKeyTransparency;
};
BOOST_DESCRIBE_STRUCT(SignTeamAdminLinkInput, (),
                      (teamId, keyChain, change, expectedUserId, granteeSignedKeyList,
                       granteeKeyTransparency))

Result<void, Refusal> check_grantee(const kt::Transparency& transparency, const SignTeamAdminLinkInput& input,
                                    const ChainMember& grantee) {
    // The list must verify for the grantee's own user id, and the signing key in it must be the
    // one about to enter the chain. The keys are compared as base64 text, so the same bytes
    // written in another form would be refused. Without a list only the check below is made.
    if (input.granteeSignedKeyList) {
        const auto listed = crypto::verify_signed_key_list(*input.granteeSignedKeyList, grantee.userId);
        if (!listed || base64::encode(listed->signing_public_key) != grantee.signingPublicKey)
            return Fail("This person's signing key is not the one their signed key list holds");
    }
    // The key in question is the signing key, since that is what the chain records for a member.
    // Invitations and rotations check the agreement key instead, because they seal to it.
    TRY(check_for_account(transparency, input.expectedUserId,
                          {grantee.userId,
                           {KeyKind::signing, grantee.signingPublicKey},
                           input.granteeSignedKeyList,
                           input.granteeKeyTransparency}));
    return {};
}

// Verifies the chain and checks the grantee before it takes any lock, then locks the account and
// the teams for the epoch read at the start. Only under both locks does it fetch the signing key,
// compare the chain with the loaded key and sign.
Result<TeamKeyLink, Refusal> tm_sign_team_admin_link(KeyManagerState& account, TeamKeyManagerState& teams,
                                                     kt::Transparency& transparency,
                                                     const SignTeamAdminLinkInput& input) {
    const auto& user_id = input.expectedUserId;
    const auto epoch = TRY(owner_epoch_of(account, user_id));
    const auto chain =
        TRY(chain_pin::verify_against_pin(transparency.device, user_id, input.teamId, input.keyChain));
    if (const auto* grantee = std::get_if<ChainMember>(&input.change))
        TRY(check_grantee(transparency, input, *grantee));
    // The account is locked before the teams, as in the other commands that hold both. Taking them
    // the other way round in one place could let two commands wait for each other.
    const auto keys = TRY(lock_for_owner(account, epoch));
    const auto team_keys = TRY(lock_for_owner(teams, epoch));
    const auto signer = TRY(signer_of(*keys, user_id));
    // This belongs under the lock: the loaded key could have changed while the chain was being
    // verified, and the new link must continue the chain of the key that is loaded now.
    TRY(require_chain_of_loaded_key(*team_keys, chain));
    return member_link(chain, signer, input.change);
}

struct SignOwnChainRevokeInput {
    std::string teamId;
    KeyChain keyChain;
    std::string expectedUserId;
};
BOOST_DESCRIBE_STRUCT(SignOwnChainRevokeInput, (), (teamId, keyChain, expectedUserId))

// Whether the account has signed a link since it last became a member. Earlier links don't count, since
// declining and leaving are signed links too.
bool has_acted_as_member(const KeyChain& chain, std::string_view user_id) {
    // Each link that leaves the account out of its members sets this back to false. Say u1 adds
    // u2: false for u2, as u1 signed. If u2 then signs a link and stays a member, it turns true
    // and stays so through links by others. If u2 signs its own leaving, u2 is no longer among the
    // members, so it is false again, also after a new invitation by u1. Entries without a link
    // change nothing.
    bool has_signed = false;
    for (const auto& entry : chain)
        if (const auto* link = entry.link())
            has_signed = find_member(link->members, user_id) && (has_signed || link->signerUserId == user_id);
    return has_signed;
}

// Declines an invitation. The account has no key of the team yet to check the chain against, and needs none.
Result<TeamKeyLink, Refusal> tm_sign_own_chain_revoke(KeyManagerState& account, TeamKeyManagerState& teams,
                                                      const SignOwnChainRevokeInput& input) {
    const auto& user_id = input.expectedUserId;
    // This comes first because has_acted_as_member below reads the raw input.keyChain, which means
    // something only once the chain has been verified.
    const auto chain = TRY(verify_team_chain(input.teamId, input.keyChain, std::nullopt));
    auto keys = account.lock();
    const auto signer = TRY(signer_of(*keys, user_id));
    // The lock on the teams ends with this statement, so only the yes or no is kept and not the
    // pointer.
    const bool has_key = TRY(lock_for_owner(teams, keys->owner_epoch()))->find(input.teamId) != nullptr;
    keys.unlock();
    if (has_key || has_acted_as_member(input.keyChain, user_id))
        return Fail(
            "This account is a member of the team; it leaves the team instead of declining an invitation.");
    auto link = TRY(own_revoke_link(chain, signer));
    log::info("[Teams] tm_sign_own_chain_revoke: team {} link {} by {}", input.teamId, link.seq, user_id);
    return link;
}

// Checks the key that the server gives for a member. The server needn't keep a key-transparency log, but it
// can't pass off another key: the team's chain holds the member's signing key, which must vouch for it.
Result<void, Refusal> check_member(const kt::Transparency& transparency, const Text& user_id,
                                   const VerifiedChain& chain, const RotateTeamTekMemberInput& member) {
    const kt::ServedPerson person{member.userId,
                                  {KeyKind::agreement, member.x25519PublicKey},
                                  member.signedKeyList,
                                  member.keyTransparency};
    TRY(check_for_account(transparency, user_id, person));
    // The member must be in the chain, or the pointer from chain.member would be null here.
    // tm_rotate_team_tek sees to that by calling require_listed for each member beforehand.
    const char* reason = kt::reason_to_refuse(person, chain.member(member.userId)->signingPublicKey);
    if (!reason)
        return {};
    log::warn("[Teams] tm_rotate_team_tek: refused the keys of {}, a member of team {}: {}", member.userId,
              chain.team_id, reason);
    return Fail(
        "The keys that the server handed out for a member are not the ones the team knows them by, so the "
        "team got no new key. Ask all members to open velith once; if it keeps happening, compare your "
        "safety numbers.");
}

// Settles who may rotate and who gets the new key first, with no lock held during the checks of
// the members, and calls rotate only at the end under both locks. One member who fails a check
// stops the whole rotation, so no key is made for just some of them.
Result<RotateTeamTekResult, Refusal> tm_rotate_team_tek(KeyManagerState& account, TeamKeyManagerState& teams,
                                                        kt::Transparency& transparency,
                                                        RotateTeamTekInput input) {
    const auto& user_id = input.expectedUserId;
    const auto epoch = TRY(owner_epoch_of(account, user_id));
    const auto chain =
        TRY(chain_pin::verify_against_pin(transparency.device, user_id, input.teamId, input.keyChain));
    // The lock lasts only for this statement. The signer is kept for the end, which works because
    // the later locks are taken for the same epoch.
    const auto signer = TRY(signer_of(*TRY(lock_for_owner(account, epoch)), user_id));
    TRY(require_admin(chain, signer));
    // The server gave the list of members, and could name the very person who was just removed.
    for (const auto& member : input.members)
        TRY(require_listed(chain, member.userId));
    // The account's own entry goes after require_listed but before check_member. With u1 calling
    // and u1, u2 and u3 in the list, all three must be in the chain, but only u2 and u3 have their
    // keys checked and are passed on to rotate. The input is taken by value so that it can be
    // changed here.
    std::erase_if(input.members, [&](const auto& member) { return member.userId == user_id; });
    for (const auto& member : input.members)
        TRY(check_member(transparency, user_id, chain, member));
    // Both the lock and the user are checked anew, since the account was free during the member
    // checks. This lock is held through rotate, which uses the session's DEK.
    const auto keys = TRY(lock_for_owner(account, epoch));
    TRY(keys->require_user(user_id));
    const auto team_keys = TRY(lock_for_owner(teams, epoch));
    return rotate(*team_keys, chain, signer, keys->session()->dek.as_array(), input);
}

} // namespace

void register_link_commands(shell::Commands& commands) {
    commands.add("tm_generate_team_tek_passwordless", tm_generate_team_tek_passwordless);
    commands.add("tm_sign_team_admin_link", tm_sign_team_admin_link);
    commands.add("tm_sign_own_chain_revoke", tm_sign_own_chain_revoke);
    commands.add("tm_rotate_team_tek", tm_rotate_team_tek);
}

} // namespace velith::teams
