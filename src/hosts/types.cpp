#include "hosts/types.h"

#include "crypto/length_prefixed.h"
#include "crypto/primitives.h"
#include "utils/random.h"
#include "utils/text.h"

namespace velith::hosts {

SshHostMetadata DecryptedSshHost::to_metadata(std::string id) const {
    return {
        .id = std::move(id),
        .name = name,
        .host = host,
        .port = port,
        .username = username,
        .authType = authType,
        .sshKeyId = sshKeyId,
        .identityId = identityId,
        .fido2KeyId = fido2KeyId,
        .tags = tags,
        .jumpHostIds = {jumpHostIds.begin(), jumpHostIds.end()},
        .portForwards = {portForwards.begin(), portForwards.end()},
        .icon = icon,
        .os = os,
        .createdAt = createdAt,
        .passwordLength = password ? std::optional(text::count_code_points(password->view())) : std::nullopt,
        .loginDigest = login_digest(),
    };
}

std::string DecryptedSshHost::login_digest() const {
    static const auto key = random::os_random<32>();
    // The password is hashed first, so that the memory of the message never holds a copy of it.
    const auto secret = crypto::hmac_sha256(key, as_bytes(password ? password->view() : ""));
    const auto message = crypto::length_prefixed(
        {host, std::to_string(port), username, json::word_of(authType), as_text(secret),
         sshKeyId.value_or(""), identityId.value_or(""), fido2KeyId.value_or("")});
    return to_hex(crypto::hmac_sha256(key, message));
}

} // namespace velith::hosts
