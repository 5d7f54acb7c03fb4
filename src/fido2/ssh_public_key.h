#pragma once

#include "fido2/error.h"
#include "utils/bytes.h"
#include "utils/result.h"

// The public keys of OpenSSH's PROTOCOL.u2f, made from the authenticator data of WebAuthn, section 6.1.
namespace velith::fido2 {

inline constexpr std::string_view sk_ed25519 = "sk-ssh-ed25519@openssh.com";
inline constexpr std::string_view sk_ecdsa = "sk-ecdsa-sha2-nistp256@openssh.com";

struct OpenSshPublicKey {
    std::string line;
    std::string fingerprint;
};

// The public key of a credential that was just made. `key_type` is "sk-ecdsa" or "sk-ed25519".
// Control characters are removed from `comment`, since what follows a line break would count as another key.
Result<OpenSshPublicKey, Fido2Error> openssh_public_key_of(ByteView authenticator_data,
                                                           std::string_view key_type,
                                                           std::string_view application_id,
                                                           const std::optional<std::string>& comment);

Result<std::string, Fido2Error> extract_application_id_from_public_key(std::string_view line);
Result<std::string, Fido2Error> extract_application_id_from_key_blob(ByteView blob);

} // namespace velith::fido2
