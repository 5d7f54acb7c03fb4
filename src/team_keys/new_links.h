#pragma once

#include "crypto/ed25519.h"
#include "team_keys/key_chain.h"

// The links that this account signs. Failures are texts for the page.
namespace velith::teams {

struct LinkSigner {
    std::string user_id;
    crypto::SigningKey key;
};

crypto::SecureBytes generate_tek();

TeamKeyLink root_link(std::string_view team_id, const LinkSigner& signer, crypto::KeyView tek);
// A member who is no admin may only take themselves out.
Result<TeamKeyLink, std::string> member_link(const VerifiedChain& chain, const LinkSigner& signer,
                                             const MemberChange& change);
Result<TeamKeyLink, std::string> own_revoke_link(const VerifiedChain& chain, const LinkSigner& signer);
// A link with the same members and the next version of the key.
Result<TeamKeyLink, std::string> rotation_link(const VerifiedChain& chain, const LinkSigner& signer,
                                               crypto::KeyView new_tek);

Result<void, std::string> require_admin(const VerifiedChain& chain, const LinkSigner& signer);
Result<void, std::string> require_listed(const VerifiedChain& chain, std::string_view user_id);

// Signs the link without checking what it says.
TeamKeyLink signed_link(std::string_view team_id, TeamKeyLink link, const LinkSigner& signer);

} // namespace velith::teams
