#pragma once

#include "shell/app.h"
#include "ssh/connection/signer.h"
#include "ssh/types/login.h"

namespace velith::ssh {

// Where a person is asked for the PIN and the touch. Without these prompts no security key can be used.
struct SecurityKeyPrompts {
    shell::App app;
    std::string session_id; // of the terminal; for forwards, the connection id
    std::chrono::milliseconds pin_timeout = std::chrono::seconds(60);
};

// A signer for logins with a security key. Nobody is asked for a PIN or a touch until a server that knows the
// key wants a signature. Failures, also those of signing, are texts for the user.
Result<SigningKey, std::string> security_key_signer(const SecurityKeyLogin& login,
                                                    const SecurityKeyPrompts& prompts);

} // namespace velith::ssh
