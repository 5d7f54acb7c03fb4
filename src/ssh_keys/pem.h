#pragma once

#include "ssh_keys/opening.h"

#include <optional>
#include <string_view>

namespace velith::ssh::keys {

// A key as openssl writes it: PKCS#8 (RFC 5958), or the older form of RSA (RFC 8017), DSA and ECDSA (RFC
// 5915) keys. One that asks for too much work is refused before any of it, with the message `too_much_work`.
Result<ForeignKey, OpeningFailure> open_pem(std::string_view text,
                                            std::optional<std::string_view> passphrase);

} // namespace velith::ssh::keys
