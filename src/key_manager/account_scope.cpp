#include "key_manager/account_scope.h"

#include "utils/log.h"

#include <exception>

namespace velith::key_manager {

void AccountScope::on_reset(ResetStep step, Reset reset) {
    resets_[static_cast<std::size_t>(step)] = std::move(reset);
}

void AccountScope::reset(std::uint64_t epoch, const std::optional<std::string>& keep_flow_id) const {
    log::info("[AccountScope] Signed-in account changed (epoch {}): wiping account-scoped state", epoch);
    OwnerChange change{epoch, keep_flow_id, {}};
    for (std::size_t i = 0; i < resets_.size(); ++i) {
        if (!resets_[i])
            continue;
        try {
            resets_[i](change);
        } catch (const std::exception& fault) {
            // The steps that follow are taken all the same, so that the next account finds nothing of this
            // one.
            log::error("[AccountScope] Step {} of {} failed: {}", i + 1, resets_.size(), fault.what());
        }
    }
}

} // namespace velith::key_manager
