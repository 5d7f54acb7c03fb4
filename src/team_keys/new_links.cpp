/*
 * Makes the signed links that start or extend a team's key chain. Apart from root_link, which has
 * no chain to consult, the builders check the signer against a VerifiedChain, copy its head as the
 * next link, change members or key, and finish with signed_link. The results are returned without
 * being added to the chain. The checks match what ChainWalk demands, so that a mistake shows up
 * before the link is served to other devices.
 */
#include "team_keys/new_links.h"

#include "crypto/decode_exact.h"
#include "crypto/primitives.h"
#include "team_keys/chain_encoding.h"

#include <limits>

namespace velith::teams {

namespace {

Result<void, std::string> require_member(const VerifiedChain& chain, const LinkSigner& signer) {
    const auto* member = chain.member(signer.user_id);
    // The id alone isn't enough: a signature by a key other than the listed one would fail when
    // the chain is verified.
    if (!member || member->signingPublicKey != base64::encode(signer.key.public_key()))
        return Fail("You are not a member in this team's key chain");
    return {};
}

Result<ChainMembers, std::string> apply_member_change(const VerifiedChain& chain,
                                                      const MemberChange& change) {
    if (const auto* revoked = std::get_if<RevokedMember>(&change)) {
        TRY(require_listed(chain, revoked->userId));
        return members_without(chain.head.members, revoked->userId);
    }
    const auto& granted = std::get<ChainMember>(change);
    const auto key = crypto::decode_exact<crypto::PublicKey>(granted.signingPublicKey);
    if (!key || !crypto::is_valid_public_key(*key))
        return Fail("This member has no valid signing key");
    // The whole entry is compared, so a changed key or admin flag still goes through as a
    // replacement.
    if (const auto* listed = chain.member(granted.userId); listed && *listed == granted)
        return Fail("The team's key chain already lists this member");
    // The old entry goes first and the list is sorted again, because verification refuses a
    // repeated id or a list out of order.
    auto members = members_without(chain.head.members, granted.userId);
    members.push_back(granted);
    std::ranges::sort(members, {}, &ChainMember::userId);
    return members;
}

// A copy of the chain's last link, with the next number and the hash before it.
TeamKeyLink next_link(const VerifiedChain& chain) {
    // The signer and signature copied along are stale until signed_link replaces them. The key
    // version and its commitment stay, so a change of members alone brings no new key.
    auto link = chain.head;
    ++link.seq;
    link.prevHash = chain.head_hash;
    return link;
}

} // namespace

crypto::SecureBytes generate_tek() {
    return crypto::random_key();
}

TeamKeyLink root_link(std::string_view team_id, const LinkSigner& signer, crypto::KeyView tek) {
    TeamKeyLink link{.seq = 1, .tekVersion = 1, .tekCommitment = key_commitment(team_id, 1, tek)};
    // The founder is the only member and an admin, as the first link is checked against its own
    // list.
    link.members.value = {{signer.user_id, base64::encode(signer.key.public_key()), true}};
    return signed_link(team_id, std::move(link), signer);
}

Result<TeamKeyLink, std::string> member_link(const VerifiedChain& chain, const LinkSigner& signer,
                                             const MemberChange& change) {
    const auto* revoked = std::get_if<RevokedMember>(&change);
    const bool is_leaving = revoked && revoked->userId == signer.user_id;
    // Members may take themselves out without being admins; any other change needs one.
    TRY(is_leaving ? require_member(chain, signer) : require_admin(chain, signer));
    auto link = next_link(chain);
    link.members = TRY(apply_member_change(chain, change));
    // Catches the last admin leaving, and also a grant that would turn the last admin into a plain
    // member.
    if (std::ranges::none_of(link.members.value, &ChainMember::admin))
        return Fail("The team's key chain must keep an owner or admin");
    return signed_link(chain.team_id, std::move(link), signer);
}

Result<TeamKeyLink, std::string> own_revoke_link(const VerifiedChain& chain, const LinkSigner& signer) {
    return member_link(chain, signer, RevokedMember{signer.user_id});
}

Result<TeamKeyLink, std::string> rotation_link(const VerifiedChain& chain, const LinkSigner& signer,
                                               crypto::KeyView new_tek) {
    TRY(require_admin(chain, signer));
    auto link = next_link(chain);
    // Has to come before the increment below, which would overflow at the maximum.
    if (link.tekVersion == std::numeric_limits<std::int32_t>::max())
        return Fail("The team's key has reached its last version");
    // The increment happens within the call, so the commitment is made for the new number: from
    // version 3, both say 4.
    link.tekCommitment = key_commitment(chain.team_id, ++link.tekVersion, new_tek);
    return signed_link(chain.team_id, std::move(link), signer);
}

Result<void, std::string> require_admin(const VerifiedChain& chain, const LinkSigner& signer) {
    TRY(require_member(chain, signer));
    // require_member has found the entry, so the pointer isn't null.
    if (!chain.member(signer.user_id)->admin)
        return Fail("Only an owner or admin may change this team's members");
    return {};
}

Result<void, std::string> require_listed(const VerifiedChain& chain, std::string_view user_id) {
    if (!chain.member(user_id))
        return Fail("The team's key chain does not list this member");
    return {};
}

TeamKeyLink signed_link(std::string_view team_id, TeamKeyLink link, const LinkSigner& signer) {
    // The signer's id is part of the signed bytes and must be set before encoding. Any field
    // changed after this function, other than the signature, makes the signature invalid.
    link.signerUserId = signer.user_id;
    link.signature = base64::encode(signer.key.sign(signing_encoding(team_id, link)));
    return link;
}

} // namespace velith::teams
