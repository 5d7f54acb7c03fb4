#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace velith::key_manager {

// The steps of an account's reset, in the order in which they are taken.
enum class ResetStep : std::uint8_t {
    vault,
    hosts,
    fingerprints,
    team_keys,
    pending_export_keys,
    web_sockets,
    agents,
    connection_attempts,
    sessions,
    tunnels,
    file_sessions,
    file_watchers,
    spare_window,
};

struct OwnerChange {
    std::uint64_t epoch;                           // of the new owner
    std::optional<std::string> keep_flow_id;       // the login under way, whose export key is kept
    std::vector<std::string> closed_file_sessions; // the step file_sessions lists them for file_watchers
};

// Resets everything that is held for the signed-in account, without knowing the features that hold it.
class AccountScope {
  public:
    // Runs under the key manager's lock. It can't fail, and never waits for a server, a person or the main
    // thread: closing a connection is left to the background.
    using Reset = std::function<void(OwnerChange&)>;

    // Sets what is done in a step. Call it when the program starts, before any account can change.
    void on_reset(ResetStep step, Reset reset);

    void reset(std::uint64_t epoch, const std::optional<std::string>& keep_flow_id) const;

  private:
    std::array<Reset, static_cast<std::size_t>(ResetStep::spare_window) + 1> resets_;
};

} // namespace velith::key_manager
