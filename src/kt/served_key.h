#pragma once

#include "crypto/signed_key_list.h"
#include "kt/records.h"

namespace velith::kt {

// One public key that the server handed out for a person.
struct ServedKey {
    enum class Kind : std::uint8_t { agreement, signing }; // X25519, Ed25519

    Kind kind;
    std::string_view key; // Base64

    const crypto::PublicKey& listed_in(const crypto::VerifiedKeys& list) const {
        return kind == Kind::signing ? list.signing_public_key : list.x25519_public_key;
    }
};

// A served key, with all that the server gave to prove it.
struct ServedPerson {
    std::string_view user_id;
    ServedKey key;
    const std::optional<crypto::SignedKeyList>& list;
    const std::optional<KeyTransparencyLookup>& lookup;
};

// Gives the reason to refuse the served key, or null. Once a person's signing key is known (here in Base64),
// only a key list signed with it vouches for their keys, so the server can't replace them.
const char* reason_to_refuse(const ServedPerson& person, std::string_view known_signing_key);

} // namespace velith::kt
