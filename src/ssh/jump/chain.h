#pragma once

#include "ssh/connection/connection.h"

#include <memory>
#include <string>
#include <vector>

namespace velith::ssh::jump {

// The jump hosts under a connection, signed in, the one nearest to this computer first. Dropping it closes
// them in the background.
class JumpChain {
  public:
    JumpChain() = default;
    JumpChain(JumpChain&&) noexcept = default;
    JumpChain& operator=(JumpChain&& other) noexcept;
    ~JumpChain();

    void add(std::shared_ptr<SshConnection> hop) { hops_.push_back(std::move(hop)); }

    std::size_t size() const { return hops_.size(); }

    const std::vector<std::shared_ptr<SshConnection>>& hops() const { return hops_; }

    // The jump host through which the next connection runs.
    const std::shared_ptr<SshConnection>& last() const { return hops_.back(); }

    // One after the other, the last one first. Waits 5 s at most for each.
    void close();

  private:
    std::vector<std::shared_ptr<SshConnection>> hops_;
};

// Says goodbye to a host and then to the jump hosts under it, without keeping the caller waiting.
void close_in_background(std::shared_ptr<SshConnection> target, JumpChain chain, std::string text = "");

} // namespace velith::ssh::jump
