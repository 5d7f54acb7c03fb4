#pragma once

#include "crypto/types.h"
#include "utils/secret.h"

#include <chrono>
#include <cstdint>
#include <string>

// It takes several commands to set up an account, or to move a local vault to a server. One command leaves a
// grant for a later one, so that the user needn't enter the password again. Each grant is valid once,
// expires, and is dropped with the session's keys.
namespace velith::key_manager {

using Deadline = std::chrono::steady_clock::time_point;

// A data key was made for a new account.
struct SetupMark {
    std::string flow_id;
    std::string user_id;
    Deadline deadline;
    crypto::Digest dek_digest;
};

// After a new account's set-up, its login has opened the data key that the set-up made, with this export key.
struct SetupGrant {
    std::string flow_id;
    std::string user_id;
    SecureString export_key;
    Deadline deadline;
    std::uint64_t owner_epoch;
};

// The user has allowed a local vault to move to a server, with this export key.
struct UpgradeGrant {
    std::string user_id;
    crypto::Digest export_key_digest;
    Deadline deadline;
};

} // namespace velith::key_manager
