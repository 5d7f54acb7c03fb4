/*
 * Offers the shell the commands about the pinned log and gathers the registration of the audit and
 * safety commands. Both commands here check the user against the account before they touch the
 * pin.
 */
#include "kt/commands/commands.h"

#include "key_manager/same_owner.h"
#include "kt/pin.h"

namespace velith::kt {

namespace {

using key_manager::KeyManagerState;

Result<bool, Refusal> km_kt_log_pinned(KeyManagerState& account, Transparency& transparency,
                                       const std::string& user_id) {
    TRY(account.lock()->require_user(user_id));
    return TRY(pin::pin_for_user(transparency, user_id)).has_value();
}

// The server's announcement is parsed here, so that a malformed one counts as no log and not as a bad call.
Result<pin::PinOutcome, Refusal> km_kt_pin_self_hosted(KeyManagerState& account, Transparency& transparency,
                                                       const std::string& user_id,
                                                       const std::optional<JsonText>& announced) {
    const auto epoch = TRY(key_manager::owner_epoch_of(account, user_id));
    // A missing announcement is read as JSON null, so it takes the same path as one that was sent.
    // A failed read and a failed parse both hand on an empty log.
    const auto log = json::read<pin::AnnouncedLog>(announced ? announced->text.view() : "null");
    const auto outcome =
        TRY(pin::record_self_hosted_pin(transparency.device, user_id, log ? log->parse() : std::nullopt));
    // This runs after the pin is recorded under the user's id, so a refusal here withholds the
    // outcome but doesn't undo the record.
    TRY(key_manager::ensure_same_owner(account, epoch));
    return outcome;
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("km_kt_log_pinned", km_kt_log_pinned);
    commands.add("km_kt_pin_self_hosted", km_kt_pin_self_hosted);
    register_audit_commands(commands);
    register_safety_commands(commands);
}

} // namespace velith::kt
