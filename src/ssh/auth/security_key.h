#pragma once

#include "shell/app.h"
#include "ssh/connection/signer.h"
#include "ssh/types/login.h"

namespace velith::ssh {

// Where a person is asked for the PIN and the touch. Who connects without one can't use a security key.
struct SecurityKeyPrompts {
    shell::App app;
    std::string session_id; // of the terminal; for forwards, the connection id
    std::chrono::milliseconds pin_timeout = std::chrono::seconds(60);
};

// Nobody is asked for anything until a server that knows the key wants a signature. Failures, its own and
// those of signing, are texts for the user.
Result<SigningKey, std::string> security_key_signer(const SecurityKeyLogin& login,
                                                    const SecurityKeyPrompts& prompts);

} // namespace velith::ssh
