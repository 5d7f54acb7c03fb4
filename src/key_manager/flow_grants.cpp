/*
 * Carries proof of an earlier step to a later command, through one slot each for the set-up mark,
 * the set-up grant and the upgrade grant. For a set-up the order is mark_setup, take_setup_mark,
 * set_session, grant_setup, take_setup_grant: the mark must be out of its slot before the login
 * calls set_session, which wipes all three. Deadlines run on a monotonic clock, so a change of the
 * system time doesn't move them.
 */
#include "key_manager/flow_grants.h"

#include "crypto/primitives.h"
#include "key_manager/key_manager.h"
#include "utils/log.h"

#include <utility>

namespace velith::key_manager {

namespace {

constexpr std::chrono::minutes setup_time{10};
constexpr std::chrono::minutes upgrade_time{30};

bool is_digest_of(const crypto::Digest& digest, ByteView secret) {
    return equal_in_constant_time(digest, crypto::sha256(secret));
}

} // namespace

void KeyManager::mark_setup(std::string flow_id, std::string user_id, crypto::KeyView new_dek) {
    setup_mark_ = {std::move(flow_id), std::move(user_id), clock_.monotonic() + setup_time,
                   crypto::sha256(new_dek)};
}

std::optional<SetupMark> KeyManager::take_setup_mark(std::string_view flow_id) {
    // A mark of another flow stays where it is. The deadline is left for grant_setup to check.
    if (!setup_mark_ || setup_mark_->flow_id != flow_id)
        return std::nullopt;
    return std::exchange(setup_mark_, std::nullopt);
}

void KeyManager::grant_setup(const SetupMark& mark, SecureString export_key) {
    const auto now = clock_.monotonic();
    if (!session_ || session_->user_id != mark.user_id || !is_digest_of(mark.dek_digest, session_->dek) ||
        now >= mark.deadline) {
        log::warn("[KeyManager] grant_setup: the login did not load the DEK its setup made");
        return;
    }
    // The time starts anew: a mark made at minute 0 and a login at minute 9 give a grant that ends
    // at minute 19.
    setup_grant_ = {mark.flow_id, mark.user_id, std::move(export_key), now + setup_time, owner_epoch_};
}

std::optional<SecureString> KeyManager::take_setup_grant(std::string_view flow_id, std::string_view user_id) {
    // The slot is emptied before the checks, so a call with the wrong flow or user uses the grant
    // up too.
    auto grant = std::exchange(setup_grant_, std::nullopt);
    if (!grant || grant->flow_id != flow_id || grant->user_id != user_id || !session_ ||
        session_->user_id != user_id || grant->owner_epoch != owner_epoch_ ||
        clock_.monotonic() >= grant->deadline)
        return std::nullopt;
    return std::move(grant->export_key);
}

void KeyManager::forget_setup_flows(const std::optional<std::string>& flow_id,
                                    const std::optional<std::string>& except) {
    const auto forget = [&](auto& record) {
        // An empty `except` equals no flow id, so it spares nothing.
        if (record && (!flow_id || record->flow_id == *flow_id) && record->flow_id != except)
            record.reset();
    };
    forget(setup_mark_);
    forget(setup_grant_);
}

void KeyManager::grant_upgrade(std::string user_id, const SecureString& export_key) {
    // Only the digest is kept: the later command must bring the export key itself.
    upgrade_grant_ = {std::move(user_id), crypto::sha256(as_bytes(export_key.view())),
                      clock_.monotonic() + upgrade_time};
}

bool KeyManager::take_upgrade_grant(std::string_view user_id, const SecureString& export_key) {
    const auto grant = std::exchange(upgrade_grant_, std::nullopt);
    return grant && grant->user_id == user_id &&
           is_digest_of(grant->export_key_digest, as_bytes(export_key.view())) &&
           clock_.monotonic() < grant->deadline;
}

} // namespace velith::key_manager
