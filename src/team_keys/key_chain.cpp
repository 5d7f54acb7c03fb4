/*
 * Checks a served key chain and answers questions about the result. verify_team_chain feeds the
 * entries, oldest first, to one ChainWalk, which holds each against what came before and keeps the
 * running hash. Out of it comes a VerifiedChain with the head, the links that brought in key
 * versions, and the pin. Later steps work from that object: open_own_wrap finds the link that a
 * wrapped key is bound to, check_current_key compares a key with the head's commitment, and the
 * trust methods tell whether the chain's beginning rests on the server's word.
 */
#include "team_keys/key_chain.h"

#include "crypto/decode_exact.h"
#include "crypto/ed25519.h"
#include "team_keys/chain_encoding.h"
#include "utils/log.h"
#include "utils/map_error.h"

#include <unordered_set>

namespace velith::teams {

namespace {

using crypto::decode_exact;
using Fault = const char*;

// Takes a chain's entries one after the other. They must outlive it.
class ChainWalk {
  public:
    explicit ChainWalk(std::string_view team_id) : team_id_(team_id) {}

    Result<void, Fault> take(const LinkStub& stub) {
        // Stubs may only stand at the start. After a whole link, a stub would leave a gap in the
        // member lists that decide who may sign next.
        if (stub.seq != seq + 1 || last_link_)
            return Fail("out of order");
        if (!decode_exact<crypto::Digest>(stub.digest))
            return Fail("malformed");
        advance(stub.digest);
        return {};
    }

    Result<void, Fault> take(const TeamKeyLink& link) {
        if (link.seq != seq + 1)
            return Fail("out of order");
        TRY(check_members(link.members));
        const auto signature = decode_exact<crypto::Signature>(link.signature);
        if (!decode_exact<crypto::Digest>(link.tekCommitment) || !signature || link.signerUserId.empty() ||
            link.tekVersion < 1)
            return Fail("malformed");
        // Both are empty for the root. After stubs, this ties the signed link to the digests of
        // the dropped ones: a different digest in any stub gives a different hash here.
        if (link.prevHash != hash)
            return Fail("it does not follow the link before");
        if (!version_follows(link))
            return Fail("its key version does not follow");
        // The decoded key is used without a check because check_members has already passed for the
        // list it comes from, be it this link's or the one before.
        const auto signer = decode_exact<crypto::PublicKey>(TRY(signer_of(link))->signingPublicKey);
        const auto encoding = signing_encoding(team_id_, link);
        if (!crypto::verify_signature(*signer, encoding, *signature))
            return Fail("bad signature");
        // The state moves only after all checks, so a refused entry leaves seq at the last one
        // taken.
        advance(digest_of(encoding, link.signature));
        // Must follow advance, since hash and seq have to include this link. Versions 1, 1, 2 in
        // links 1 to 3 give entries for links 1 and 3. After stubs, the first whole link gets an
        // entry even if its version is older than the link.
        if (!last_link_ || link.tekVersion != last_link_->tekVersion)
            key_links.push_back({hash, link.signerUserId, link.seq, link.tekVersion});
        last_link_ = &link;
        return {};
    }

    std::uint32_t seq = 0; // of the last entry taken
    std::string hash;      // of the chain up to that entry
    std::vector<KeyLink> key_links;

  private:
    void advance(std::string_view digest) { hash = chained_hash(team_id_, ++seq, hash, digest); }

    Result<void, Fault> check_members(const ChainMembers& members) {
        if (members.empty())
            return Fail("it lists no members (a link from before key transparency phase 5)");
        // Equal neighbours fail too, so no id occurs twice. In ascending order an empty id would
        // come first, which is why looking at the front is enough below.
        const bool is_ascending =
            std::ranges::adjacent_find(members, std::greater_equal(), &ChainMember::userId) == members.end();
        const auto has_valid_key = [&](const ChainMember& member) {
            return is_valid(member.signingPublicKey);
        };
        if (!is_ascending || members.front().userId.empty() || !std::ranges::all_of(members, has_valid_key) ||
            std::ranges::none_of(members, &ChainMember::admin))
            return Fail("malformed member list");
        return {};
    }

    // Checking a key costs as much as a signature, and every link repeats all members: so valid keys are
    // remembered.
    bool is_valid(std::string_view key_text) {
        if (valid_keys_.contains(key_text))
            return true;
        const auto key = decode_exact<crypto::PublicKey>(key_text);
        // The set keeps views into the entries' own strings, not copies. The insertion always
        // reports success here, as the lookup above found nothing.
        return key && crypto::is_valid_public_key(*key) && valid_keys_.insert(key_text).second;
    }

    bool version_follows(const TeamKeyLink& link) const {
        // Without a whole link before, only the root's version is known: it must be 1. Behind
        // stubs, any version from 1 up is accepted.
        if (!last_link_)
            return link.seq > 1 || link.tekVersion == 1;
        if (link.tekVersion == last_link_->tekVersion)
            return link.tekCommitment == last_link_->tekCommitment;
        // A new version is exactly one higher. Subtracting can't overflow, because take has
        // refused versions below 1, while adding to the older version could.
        return link.tekVersion - 1 == last_link_->tekVersion;
    }

    // The members in the link before decide who may sign. The first link is checked against its own members.
    Result<const ChainMember*, Fault> signer_of(const TeamKeyLink& link) const {
        const ChainMembers& before = (last_link_ ? *last_link_ : link).members;
        const auto* signer = find_member(before, link.signerUserId);
        if (!signer || (!signer->admin && !last_link_))
            return Fail("signed by somebody who may not sign it");
        // Past the check above, a signer who is no admin implies a link before, so last_link_
        // isn't null. With members a (admin), b and c before, b may only sign the list a, c with
        // the version unchanged.
        if (!signer->admin && (link.members.value != members_without(before, signer->userId) ||
                               link.tekVersion != last_link_->tekVersion))
            return Fail("signed by a member who may only take themselves out");
        return signer;
    }

    std::string_view team_id_;
    const TeamKeyLink* last_link_ = nullptr;
    std::unordered_set<std::string_view> valid_keys_;
};

// Whether only the server vouches for the beginning of the chain: it sent no more than stubs of the oldest
// links, and this device has never checked them whole. Then the first whole link can only be checked against
// the members that it lists itself, so anybody could have made it.
Result<bool, std::string> rests_on_first_use(const VerifiedChain& chain, std::string_view way_out) {
    // There is at least one key link, since verify_team_chain insists on a whole link at the end.
    // With stubs 1 to 4 and a whole link 5, a pin at 4 is refused here, although its hash matched
    // during the walk.
    const auto first_full_link = chain.key_links.front().seq;
    if (chain.pin && chain.pin->seq < first_full_link)
        return chain_refused(fmt::format("{}; {}", stale_pin_reason, way_out));
    // A pin at 5 or later passes on its own firstUse; no pin gives true. A chain that is whole
    // from link 1 always gives false.
    return first_full_link > 1 && (!chain.pin || chain.pin->firstUse);
}

} // namespace

const ChainMember* VerifiedChain::member(std::string_view user_id) const {
    return find_member(head.members, user_id);
}

ChainVerification VerifiedChain::summary(bool first_use) const {
    return {
        {.seq = head.seq, .hash = head_hash}, head.tekVersion, key_links.back().signer_user_id, first_use};
}

Result<void, std::string> VerifiedChain::check_current_key(std::int32_t version,
                                                           const crypto::SecureBytes& tek) const {
    if (version != head.tekVersion)
        return chain_refused(
            fmt::format("v{} is not the team's current key (v{})", version, head.tekVersion));
    // The commitment covers team and version too, so the same key bytes under another number would
    // not match.
    if (key_commitment(team_id, version, tek.as_array()) != head.tekCommitment)
        return chain_refused(fmt::format("the key is not the one the chain commits to for v{}", version));
    return {};
}

Result<bool, std::string> VerifiedChain::trust_on_first_use() const {
    return rests_on_first_use(*this, "accepting needs this device to forget what it saw");
}

Result<bool, std::string> VerifiedChain::trust_through() const {
    return rests_on_first_use(*this, "the key offered instead rests on another device's first use");
}

Result<VerifiedChain, std::string> verify_team_chain(const std::string& team_id, const KeyChain& entries,
                                                     const std::optional<PinnedHead>& pin) {
    if (team_id.empty())
        return chain_refused("no team id");
    if (entries.empty())
        return chain_refused("the team has no key chain");
    // Checked before the walk, as the result needs the head's members and version, which a stub
    // lacks.
    const auto* head = entries.back().link();
    if (!head)
        return chain_refused("the head of the chain was dropped");
    ChainWalk walk(team_id);
    bool holds_pin = false;
    for (const auto& entry : entries) {
        const auto taken = entry.link() ? walk.take(*entry.link()) : walk.take(std::get<LinkStub>(entry));
        if (!taken)
            return chain_refused(fmt::format("link {}: {}", walk.seq + 1, taken.error()));
        // Compared after every entry, because the pin may lie anywhere in the chain. The hash
        // covers all entries up to it, so a match means the same history.
        holds_pin |= pin && pin->seq == walk.seq && pin->hash == walk.hash;
    }
    // A pin without a version makes the second comparison false, so then only its place and hash
    // count.
    if (pin && (!holds_pin || head->tekVersion < pin->tekVersion)) {
        log::warn("[Teams] team {}: the served key chain (link {}, v{}) does not extend the pinned link {}",
                  team_id, head->seq, head->tekVersion, pin->seq);
        return chain_refused("it does not extend the chain this device verified before");
    }
    return VerifiedChain{team_id, *head, std::move(walk.hash), std::move(walk.key_links), pin};
}

Result<OpenedWrap, std::string> open_own_wrap(const VerifiedChain& chain, crypto::KeyView dek,
                                              const OwnKeyWrap& wrap) {
    // Versions never fall and grow by one along the walk, so at most one link matches. It may be
    // older than the head's, but a version from before the first whole link isn't found.
    const auto link = std::ranges::find(chain.key_links, wrap.tekVersion, &KeyLink::tek_version);
    if (link == chain.key_links.end())
        return chain_refused(
            fmt::format("it has no key link for v{}, the key this account holds", wrap.tekVersion));
    constexpr auto told = &CryptoError::user_message;
    const auto sealed = TRY(map_error(base64::decode(wrap.encryptedTek), told));
    const auto nonce = crypto::as_fixed<crypto::Nonce>(TRY(map_error(base64::decode(wrap.tekNonce), told)));
    if (!nonce)
        return Fail("Invalid TEK nonce length");
    auto opened = TRY(map_error(crypto::unwrap_tek_any(sealed, *nonce, dek, chain.binding_of(*link)), told));
    // Only a refusal matters here; the returned bool is dropped, and the caller still sees
    // first_use in the result.
    if (opened.first_use)
        TRY(chain.trust_through());
    return opened;
}

// The pointer leads into the given list and lasts no longer than that list stays unchanged.
const ChainMember* find_member(const ChainMembers& members, std::string_view user_id) {
    const auto found = std::ranges::find(members, user_id, &ChainMember::userId);
    return found == members.end() ? nullptr : &*found;
}

// Works on its own copy and keeps the order, so the result is still sorted. An unknown id changes
// nothing.
ChainMembers members_without(ChainMembers members, std::string_view user_id) {
    std::erase_if(members, [&](const ChainMember& member) { return member.userId == user_id; });
    return members;
}

std::unexpected<std::string> chain_refused(std::string_view reason) {
    return Fail(fmt::format("Team key chain refused: {}", reason));
}

} // namespace velith::teams
