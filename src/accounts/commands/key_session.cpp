#include "accounts/commands/commands.h"
#include "key_manager/key_manager.h"
#include "shell/copied_secrets.h"
#include "utils/log.h"

namespace velith::accounts {

namespace {

// Pages also ask before anybody has signed in, so that is logged as a warning and not as an error.
Result<const key_manager::KeySession*, std::string> session_for(std::string_view query,
                                                                const key_manager::KeyManager& keys) {
    auto session = keys.require_session();
    if (!session)
        log::warn("[KeyManager] {}: Not logged in", query);
    return session;
}

Result<std::string, Refusal> km_get_user_id(key_manager::KeyManagerState& keys) {
    const auto manager = keys.lock();
    const auto* session = TRY(session_for("km_get_user_id", *manager));
    log::debug("[KeyManager] km_get_user_id: {}", session->user_id);
    return session->user_id;
}

Result<std::int32_t, Refusal> km_get_dek_version(key_manager::KeyManagerState& keys) {
    const auto manager = keys.lock();
    const auto* session = TRY(session_for("km_get_dek_version", *manager));
    log::debug("[KeyManager] km_get_dek_version: {}", session->dek_version);
    return session->dek_version;
}

Result<bool, Refusal> km_is_logged_in(key_manager::KeyManagerState& keys) {
    const bool is_logged_in = keys.lock()->session().has_value();
    log::debug("[KeyManager] km_is_logged_in: {}", is_logged_in);
    return is_logged_in;
}

// A login to another account may be under way. The export key that waits for it, under the given flow, stays.
Result<void, Refusal> km_logout(const shell::App& app, key_manager::KeyManagerState& keys,
                                const std::optional<std::string>& keep_export_key_flow_id) {
    log::info("[KeyManager] km_logout: Starting logout");
    const auto manager = keys.lock();
    const auto user =
        manager->session() ? fmt::format(" (user: {})", manager->session()->user_id) : std::string();
    manager->clear_session_keeping(keep_export_key_flow_id);
    shell::forget_copied_secrets(app);
    log::info("[KeyManager] km_logout: User logged out{}, DEK zeroized", user);
    return {};
}

} // namespace

void register_key_session_commands(shell::Commands& commands) {
    commands.add("km_get_user_id", km_get_user_id);
    commands.add("km_get_dek_version", km_get_dek_version);
    commands.add("km_is_logged_in", km_is_logged_in);
    commands.add("km_logout", km_logout);
}

} // namespace velith::accounts
