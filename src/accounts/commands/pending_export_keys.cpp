/*
 * Registers four commands that keep the pending export keys in step with the setup flows. Storing
 * touches PendingExportKeyState alone, while clearing first has KeyManagerState forget the setup
 * flows and then drops the pending keys of the same flows. The two clear-all commands share
 * clear_all_except and differ only in whether they pass it a flow to keep. Each lock is a
 * temporary that ends with its statement, so the two locks are never held together.
 */
#include "key_manager/pending_export_keys.h"

#include "accounts/commands/commands.h"
#include "key_manager/key_manager.h"

namespace velith::accounts {

namespace {

Result<void, Refusal> pending_export_key_store(key_manager::PendingExportKeyState& pending,
                                               const std::string& flow_id, SecureString export_key) {
    // Moved in, so that no second copy of the key stays behind in this function.
    pending.lock()->store(flow_id, std::move(export_key));
    return {};
}

Result<void, Refusal> pending_export_key_clear(key_manager::KeyManagerState& keys,
                                               key_manager::PendingExportKeyState& pending,
                                               const std::string& flow_id) {
    keys.lock()->forget_setup_flows(flow_id, {});
    pending.lock()->clear(flow_id);
    return {};
}

// The flow_id names the one flow to keep. Without it nothing is spared, which is how
// pending_export_key_clear_all uses this.
void clear_all_except(key_manager::KeyManagerState& keys, key_manager::PendingExportKeyState& pending,
                      const std::optional<std::string>& flow_id) {
    keys.lock()->forget_setup_flows({}, flow_id);
    pending.lock()->retain_only(flow_id);
}

Result<void, Refusal> pending_export_key_clear_all(key_manager::KeyManagerState& keys,
                                                   key_manager::PendingExportKeyState& pending) {
    clear_all_except(keys, pending, {});
    return {};
}

Result<void, Refusal> pending_export_key_clear_all_except(key_manager::KeyManagerState& keys,
                                                          key_manager::PendingExportKeyState& pending,
                                                          const std::string& flow_id) {
    clear_all_except(keys, pending, flow_id);
    return {};
}

} // namespace

void register_pending_export_key_commands(shell::Commands& commands) {
    commands.add("pending_export_key_store", pending_export_key_store);
    commands.add("pending_export_key_clear", pending_export_key_clear);
    commands.add("pending_export_key_clear_all", pending_export_key_clear_all);
    commands.add("pending_export_key_clear_all_except", pending_export_key_clear_all_except);
}

} // namespace velith::accounts
