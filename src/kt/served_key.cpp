/*
 * Checks a served key in steps that build on each other: the list must verify for this person, be
 * signed with the known key, and contain the served key in the place for its kind.
 */
#include "kt/served_key.h"

#include "crypto/decode_exact.h"

namespace velith::kt {

const char* reason_to_refuse(const ServedPerson& person, std::string_view known_signing_key) {
    if (!person.list)
        return "no list";
    const auto listed = crypto::verify_signed_key_list(*person.list, person.user_id);
    if (!listed)
        return "list";
    if (base64::encode(listed->signing_public_key) != known_signing_key)
        return "the signing key changed";
    // A key that doesn't decode equals no listed key, so it is refused here too.
    if (crypto::decode_exact<crypto::PublicKey>(person.key.key) != person.key.listed_in(*listed))
        return "the served key is not the listed one";
    return nullptr;
}

} // namespace velith::kt
