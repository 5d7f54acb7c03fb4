#include "ssh/jump/chain.h"

#include "utils/log.h"
#include "utils/tasks.h"

namespace velith::ssh::jump {

JumpChain& JumpChain::operator=(JumpChain&& other) noexcept {
    std::swap(hops_, other.hops_);
    return *this;
}

JumpChain::~JumpChain() {
    if (!hops_.empty())
        close_in_background(nullptr, std::move(*this));
}

void JumpChain::close() {
    if (hops_.empty())
        return;
    log::info("[SSH] Closing {} jump host session(s)", hops_.size());
    for (; !hops_.empty(); hops_.pop_back())
        hops_.back()->close();
}

void close_in_background(std::shared_ptr<SshConnection> target, JumpChain chain, std::string text) {
    tasks::spawn([target = std::move(target), chain = std::move(chain), text = std::move(text)]() mutable {
        if (target)
            target->close(text);
        chain.close();
    });
}

} // namespace velith::ssh::jump
