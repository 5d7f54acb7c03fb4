#pragma once

#include "crypto/key_hierarchy.h"
#include "team_keys/chain_records.h"

// Whether a served chain is one that the team's admins have signed, link by link, and that goes on from what
// this device saw before. Failures are texts for the page.
namespace velith::teams {

// This text in a refusal says that the device must forget its pin before it can accept the chain.
inline constexpr std::string_view stale_pin_reason =
    "this device saw this team before the links the server no longer keeps";

// A link that brought in a version of the team's key. Each copy of that version that is encrypted for a
// member or an invitation is bound to the link's hash: if it decrypts, whoever made it had the same chain up
// to here.
struct KeyLink {
    std::string hash;
    std::string signer_user_id;
    std::uint32_t seq = 0;
    std::int32_t tek_version = 0;
};

struct VerifiedChain {
    std::string team_id;
    TeamKeyLink head;
    std::string head_hash;
    std::vector<KeyLink> key_links; // oldest first, beginning with the first link that is no stub
    std::optional<PinnedHead> pin;  // the link that the chain had to contain

    // Null when the head doesn't list them.
    const ChainMember* member(std::string_view user_id) const;

    // What the encrypted copies of the current key are bound to.
    crypto::TekBinding binding() const { return binding_of(key_links.back()); }

    crypto::TekBinding binding_of(const KeyLink& link) const {
        return {team_id, link.hash, link.tek_version};
    }

    ChainVerification summary(bool first_use) const;

    Result<void, std::string> check_current_key(std::int32_t version, const crypto::SecureBytes& tek) const;

    // Whether accepting the chain means taking the server's word for the links that it has dropped.
    Result<bool, std::string> trust_on_first_use() const;
    // The same for a team key that another device of the account accepted on the server's word.
    Result<bool, std::string> trust_through() const;
};

Result<VerifiedChain, std::string> verify_team_chain(const std::string& team_id, const KeyChain& entries,
                                                     const std::optional<PinnedHead>& pin);

using OpenedWrap = crypto::UnwrappedTek;

Result<OpenedWrap, std::string> open_own_wrap(const VerifiedChain& chain, crypto::KeyView dek,
                                              const OwnKeyWrap& wrap);

const ChainMember* find_member(const ChainMembers& members, std::string_view user_id);
ChainMembers members_without(ChainMembers members, std::string_view user_id);

std::unexpected<std::string> chain_refused(std::string_view reason);

} // namespace velith::teams
