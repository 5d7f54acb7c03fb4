#pragma once

#include <boost/describe/class.hpp>
#include <cstdint>
#include <optional>
#include <string>

// What the page is told when a team's key goes to somebody new. Sealed keys and nonces are Base64.
namespace velith::account_scope {

struct CreateInviteBlobResult {
    std::string inviteBlob; // the team key, sealed to the invitee
    std::string inviteBlobNonce;
};
BOOST_DESCRIBE_STRUCT(CreateInviteBlobResult, (), (inviteBlob, inviteBlobNonce))

// The last link of a team's key chain that this device has verified.
struct PinnedHead {
    std::uint32_t seq = 0;
    std::string hash;
    std::optional<std::int32_t> tekVersion;
    bool firstUse = false;
};
BOOST_DESCRIBE_STRUCT(PinnedHead, (), (seq, hash, tekVersion, firstUse))

struct ChainVerification {
    PinnedHead head;
    std::int32_t tekVersion = 0;
    std::string keySignerUserId; // who brought in that version of the key
    bool firstUse = false;       // trusted because nothing older was known
};
BOOST_DESCRIBE_STRUCT(ChainVerification, (), (head, tekVersion, keySignerUserId, firstUse))

struct AcceptTeamInviteResult {
    std::string encryptedTek; // the team key, sealed under the account's data key
    std::string tekNonce;
    std::int32_t tekVersion = 0;
    ChainVerification verification;
};
BOOST_DESCRIBE_STRUCT(AcceptTeamInviteResult, (), (encryptedTek, tekNonce, tekVersion, verification))

} // namespace velith::account_scope
