#pragma once

#include "crypto/types.h"
#include "utils/clock.h"
#include "utils/guarded.h"

#include <optional>
#include <set>
#include <string_view>

namespace velith::ssh::keys {

// Limits the work that is spent on parsing teams' keys ahead of their use: a key file says itself how much
// work opening it takes, and another member may have made it. Keys that failed are remembered and not tried
// again.
class TeamPreparseLedger {
  public:
    static Guarded<TeamPreparseLedger>& global();

    explicit TeamPreparseLedger(const Clock& clock = system_time());

    // The cost of opening the key, in rounds of bcrypt. For a key that failed with this passphrase before, it
    // is more than any budget holds.
    std::uint64_t cost(std::string_view key, std::optional<std::string_view> passphrase) const;
    void record_failure(std::string_view key, std::optional<std::string_view> passphrase);

    // The start of the current budget window, and what was spent in it. Whoever loads keys updates both.
    std::chrono::steady_clock::time_point window_start;
    std::uint64_t spent = 0;

  private:
    crypto::Digest key_id(std::string_view key, std::optional<std::string_view> passphrase) const;

    crypto::SecureBytes salt_;
    std::set<crypto::Digest> failed_;
};

} // namespace velith::ssh::keys
