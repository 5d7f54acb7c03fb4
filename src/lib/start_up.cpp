#include "lib/start_up.h"

#include "account_scope/key_manager.h"
#include "account_scope/local_vaults/local_vaults.h"
#include "account_scope/pending_export_keys.h"
#include "cache/files/device_cache.h"
#include "fingerprints/manager.h"
#include "hosts/manager.h"
#include "keychain/keychain.h"
#include "lib/log_files.h"
#include "sftp/manager/manager.h"
#include "sftp/watcher/watcher.h"
#include "shell/deep_links.h"
#include "shell/stores.h"
#include "ssh/connect/update_gate.h"
#include "ssh/connection_manager/connection_manager.h"
#include "ssh/session/manager.h"
#include "ssh/session_log/registry.h"
#include "ssh/tunnel/commands/quit_question.h"
#include "teams/team_key_manager/team_key_manager.h"
#include "ui/session/manager.h"
#include "utils/log.h"
#include "vault/entries/manager.h"

#include <span>

namespace velith::lib {

namespace {

// One thing that start-up makes or does. A feature that isn't there yet has its place all the same: the order
// is fixed, since later steps build on earlier ones.
struct Step {
    std::string_view name;
    void (*run)(StartUp&) = nullptr;
};

template <class State>
void make(StartUp& start_up) {
    start_up.app.manage<State>();
}

void make_ssh_sessions(StartUp& start_up) {
    start_up.app.manage<ssh::SshSessionManager>(start_up.app);
    start_up.app.manage<ssh::ConnectionManager>();
    start_up.app.manage<ssh::UpdateGate>();
    auto& logs = start_up.app.manage<ssh::session_log::Registry>(start_up.app);
    start_up.hooks.close_session_logs = [&logs] { logs.close_all(std::chrono::seconds(2)); };
}

void make_sftp_sessions(StartUp& start_up) {
    start_up.app.manage<sftp::SftpSessionManager>(start_up.app);
}

void make_tunnels(StartUp& start_up) {
    const auto& app = start_up.app;
    auto& tunnels = start_up.app.manage<ssh::tunnel::TunnelManager>();
    app.state<ssh::SshSessionManager>()->hooks.gone = [&tunnels](const std::string& session_id) {
        tunnels.session_ended(session_id);
    };
    auto& question = start_up.app.manage<ssh::tunnel::QuitQuestion>(
        app, tunnels, [app](const shell::Question& question, const shell::Window& window) {
            return app.dialogs().ask(question, &window);
        });
    start_up.hooks.may_close = [&question](const shell::Window& window) {
        return question.may_close(window);
    };
}

// Every feature that holds something for the signed-in account says here how it lets go of it.
void make_account_scope(StartUp& start_up) {
    using account_scope::Holding;
    auto& scope = start_up.app.manage<account_scope::AccountScope>();
    const auto reset = [&]<class State>(std::type_identity<State>, Holding holding) {
        scope.on_reset(holding, [&state = *start_up.app.state<State>()](account_scope::OwnerChange& change) {
            state.lock()->reset_for_owner(change.epoch);
        });
    };
    reset(std::type_identity<vault::VaultManagerState>(), Holding::vault);
    reset(std::type_identity<hosts::HostManagerState>(), Holding::hosts);
    reset(std::type_identity<fingerprints::FingerprintManagerState>(), Holding::fingerprints);
    reset(std::type_identity<teams::TeamKeyManagerState>(), Holding::team_keys);
    scope.on_reset(Holding::connection_attempts, [&attempts = *start_up.app.state<ssh::ConnectionManager>()](
                                                     account_scope::OwnerChange&) { attempts.cancel_all(); });
    scope.on_reset(Holding::sessions,
                   [&sessions = *start_up.app.state<ssh::SshSessionManager>()](
                       account_scope::OwnerChange& change) { sessions.reset_for_owner(change.epoch); });
    scope.on_reset(Holding::tunnels,
                   [&tunnels = *start_up.app.state<ssh::tunnel::TunnelManager>()](
                       account_scope::OwnerChange& change) { tunnels.reset_for_owner(change.epoch); });
    scope.on_reset(Holding::file_sessions, [&sessions = *start_up.app.state<sftp::SftpSessionManager>()](
                                               account_scope::OwnerChange& change) {
        change.closed_file_sessions = sessions.close_all_for_owner(change.epoch);
    });
    scope.on_reset(Holding::file_watchers, [&watchers = *start_up.app.state<sftp::FileWatcherManager>()](
                                               account_scope::OwnerChange&) { watchers.stop_all(); });
    scope.on_reset(
        Holding::pending_export_keys,
        [&pending = *start_up.app.state<account_scope::PendingExportKeyState>()](
            account_scope::OwnerChange& change) { pending.lock()->retain_only(change.keep_flow_id); });
}

void make_key_manager(StartUp& start_up) {
    start_up.app.manage<account_scope::KeyManagerState>(*start_up.app.state<account_scope::AccountScope>());
}

void prune_logs(StartUp& start_up) {
    prune_log_files(start_up.app.paths().logs, start_up.log_file);
}

void open_stores(StartUp& start_up) {
    for (const char* name :
         {"settings.local.json", "shortcuts.local.json", "update-state.local.json", "file-associations.json"})
        if (auto opened = start_up.app.stores().open(name); !opened)
            log::warn("[Setup] Store {} not loaded: {}", name, opened.error());
}

void name_keychain(StartUp& start_up) {
    keychain::init_vault_service(start_up.config.identifier);
}

void register_links(StartUp& start_up) {
    auto registered = start_up.app.state<shell::DeepLinks>()->register_with_desktop(
        start_up.config.identifier, start_up.program);
    if (!registered)
        log::warn("[Setup] Failed to register deep-link schemes: {}", registered.error());
}

void make_session_model(StartUp& start_up) {
    start_up.app.manage<Guarded<ui::session::SessionManager>>(Rank::session_model, start_up.app);
}

// The main thread takes the list when it tells it: so the last one that pages hear is the latest.
void announce_tunnels(StartUp& start_up) {
    auto& tunnels = *start_up.app.state<ssh::tunnel::TunnelManager>();
    tunnels.on_change = [app = start_up.app, &tunnels] {
        app.post_to_main([app, &tunnels] mutable { (void)app.emit("tunnels-changed", tunnels.snapshot()); });
    };
}

void make_cache(StartUp& start_up) {
    start_up.app.manage<cache::DeviceCache>(keychain::load_or_generate_device_seed,
                                            start_up.app.paths().data);
    log::info("[Setup] Lazy cache state registered");
}

void make_local_vaults(StartUp& start_up) {
    using account_scope::LocalVaultSetting;
    const auto* given = start_up.app.state<LocalVaultSetting>(); // by tests
    start_up.app.manage<account_scope::LocalVaults>(*start_up.app.state<account_scope::KeyManagerState>(),
                                                    *start_up.app.state<cache::DeviceCache>(),
                                                    given ? *given : LocalVaultSetting());
}

void take_off_frame(StartUp& start_up) {
    if (auto window = start_up.app.window("main"))
        (void)window->decorate(false);
}

constexpr Step shared_state[] = {
    {"SSH sessions", make_ssh_sessions},
    {"SFTP sessions", make_sftp_sessions},
    {"file watchers", make<sftp::FileWatcherManager>},
    {"vault", make<vault::VaultManagerState>},
    {"pending export keys", make<account_scope::PendingExportKeyState>},
    {"hosts", make<hosts::HostManagerState>},
    {"fingerprints", make<fingerprints::FingerprintManagerState>},
    {"team keys", make<teams::TeamKeyManagerState>},
    {"spare window"},
    {"agents"},
    {"tunnels", make_tunnels},
    {"account scope", make_account_scope},
    {"key manager", make_key_manager},
    {"security keys"},
};

constexpr Step setup_steps[] = {
    {"old logs", prune_logs},
    {"stores", open_stores},
    {"keychain", name_keychain},
    {"links", register_links},
    {"session model", make_session_model},
    {"drag coordinator"},
    {"spare window"},
    {"agents"},
    {"tunnel announcer", announce_tunnels},
    {"cache", make_cache},
    {"local vaults", make_local_vaults},
    {"window frame", take_off_frame},
};

void run(std::span<const Step> steps, StartUp& start_up) {
    for (const Step& step : steps) {
        log::debug("[Setup] {}", step.name);
        if (step.run)
            step.run(start_up);
    }
}

} // namespace

void make_shared_state(StartUp& start_up) {
    run(shared_state, start_up);
}

void set_up(StartUp& start_up) {
    run(setup_steps, start_up);
}

} // namespace velith::lib
