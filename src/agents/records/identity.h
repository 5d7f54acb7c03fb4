#pragma once

#include <cstdint>
#include <string>

namespace velith::agents {

// The agent behind one request. The id of its access key is its id everywhere.
struct AgentIdentity {
    std::string key_id;
    std::string key_name;
    // The key manager's epoch when the access key was accepted. It changes with every change of account.
    std::uint64_t owner_epoch = 0;
    std::string user_id; // of the account whose access key it is
};

// What an agent is told at the end of a call.
struct Outcome {
    std::string text;
    bool is_error = false;

    static Outcome ok(std::string text) { return {std::move(text), false}; }

    static Outcome error(std::string text) { return {std::move(text), true}; }

    bool operator==(const Outcome&) const = default;
};

} // namespace velith::agents
