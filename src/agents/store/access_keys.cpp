/*
 * Makes access keys and finds the stored key that belongs to a token, by hashing the token and
 * comparing it with the stored hashes.
 */
#include "agents/store/access_keys.h"

#include "crypto/primitives.h"
#include "utils/base64.h"
#include "utils/random.h"

namespace velith::agents {

SecureString new_token() {
    SecretArray<std::uint8_t> bytes(32);
    random::fill_os_random(bytes);
    SecureString token("velith_");
    token.append(base64::encode_url<SecureString>(bytes).view());
    return token;
}

std::string token_hash(const SecureString& token) {
    return to_hex(crypto::sha256(as_bytes(token.view())));
}

const AgentKey* key_for_token(const AgentAccess& access, const SecureString& token) {
    const auto hash = token_hash(token);
    const AgentKey* found = nullptr;
    // Going on after a match keeps its position out of the timing. Null means that none matched.
    for (const auto& key : access.keys.value)
        if (equal_in_constant_time(as_bytes(key.tokenHash), as_bytes(hash)))
            found = &key;
    return found;
}

} // namespace velith::agents
