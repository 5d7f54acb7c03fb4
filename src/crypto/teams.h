#pragma once

#include "crypto/key_hierarchy.h"
#include "crypto/peer_key.h"

// How a team's key travels from one member to another: sealed under a key that follows from their two X25519
// keys. All texts are Base64.
namespace velith::crypto {

// A blob opens only for this version of this team's key, from this sender to this receiver.
struct InviteBinding {
    TekBinding tek;
    std::string_view inviter_id;
    std::string_view invitee_id;

    Result<std::string, CryptoError> aad() const;
};

struct InviteBlob {
    std::string inviteBlob;
    std::string inviteBlobNonce;
};
BOOST_DESCRIBE_STRUCT(InviteBlob, (), (inviteBlob, inviteBlobNonce))

Result<InviteBlob, CryptoError> create_invite_blob(KeyView tek, const OwnAgreementKey& inviter,
                                                   std::string_view invitee_public_key,
                                                   const InviteBinding& binding);
Result<SecureBytes, CryptoError> decrypt_invite_blob(const InviteBlob& blob, const OwnAgreementKey& invitee,
                                                     std::string_view inviter_public_key,
                                                     const InviteBinding& binding);

// A team's key as its member keeps it, under the account's data key.
struct WrappedTek {
    std::string encryptedTek;
    std::string tekNonce;
};
BOOST_DESCRIBE_STRUCT(WrappedTek, (), (encryptedTek, tekNonce))

Result<WrappedTek, CryptoError> encrypt_tek_with_dek_as(KeyView dek, KeyView tek, const TekBinding& binding,
                                                        bool first_use);

} // namespace velith::crypto
