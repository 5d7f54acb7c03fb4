/*
 * Parses a server's key line into its algorithm and fingerprint; a line that can't be parsed gives
 * an error instead.
 */
#include "ssh/host_key/presented_key.h"

#include "ssh_keys/key.h"

namespace velith::ssh {

Result<PresentedKey, std::string> inspect_presented_key(std::string_view key_line) {
    const auto key = keys::PublicKey::from_line(key_line);
    if (!key)
        return Fail("Failed to calculate fingerprint: " + key.error());
    return PresentedKey{std::string(key->algorithm()), key->fingerprint()};
}

} // namespace velith::ssh
