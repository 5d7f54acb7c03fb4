#pragma once

#include "shell/app.h"
#include "ssh/types/login.h"

namespace velith::ssh {

// Wraps a verifier so that pages hear of each key that it accepts ("ssh-fingerprint-seen"): they keep when a
// key was last seen.
HostKeyVerifier telling_of_seen_keys(shell::App app, HostKeyVerifier verify);

} // namespace velith::ssh
