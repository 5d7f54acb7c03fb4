/*
 * Builds the program's long-lived state in two passes, each a table of steps that run in order on
 * the same StartUp. Steps put objects into the app with manage and find earlier ones with state,
 * so a step's place in its table decides what it can look up. The first pass also fills the hooks
 * that run.cpp uses when windows close, pages crash or the program ends. The second connects
 * objects that need each other and makes what depends on the session model or the keychain. Many
 * callbacks hold plain references to managed objects, which therefore have to outlive them.
 */
#include "lib/start_up.h"

#include "accounts/local_vaults/local_vaults.h"
#include "agents/set_up.h"
#include "cache/files/device_cache.h"
#include "fido2/worker.h"
#include "fingerprints/manager.h"
#include "hosts/manager.h"
#include "key_manager/key_manager.h"
#include "key_manager/pending_export_keys.h"
#include "keychain/keychain.h"
#include "kt/transparency.h"
#include "lib/environment.h"
#include "lib/log_files.h"
#include "proxy/ws_registry.h"
#include "sftp/manager/manager.h"
#include "sftp/watcher/watcher.h"
#include "shell/deep_links.h"
#include "shell/stores.h"
#include "ssh/connect/update_gate.h"
#include "ssh/connection_manager/connection_manager.h"
#include "ssh/session/manager.h"
#include "ssh/session_log/registry.h"
#include "ssh/tunnel/commands/quit_question.h"
#include "sync/commands/commands.h"
#include "team_keys/team_key_manager.h"
#include "teams/chain_pin.h"
#include "ui/attention.h"
#include "ui/drag/drags.h"
#include "ui/main_window.h"
#include "ui/session/manager.h"
#include "ui/spare.h"
#include "ui/stranded_tabs.h"
#include "update/agent_work.h"
#include "update/gate.h"
#include "update/installation.h"
#include "update/run_marker.h"
#include "utils/log.h"
#include "vault/entries/manager.h"

#include <span>

namespace velith::lib {

namespace {

// One thing that start-up makes or does. The order is fixed, since later steps build on earlier ones.
struct Step {
    // Logged before the step runs, so the last name in a debug log is the step that was reached.
    std::string_view name;
    // A plain function pointer lets the tables be constexpr. It returns nothing, so a step has to
    // deal with its own failures.
    void (*run)(StartUp&);
};

// For state that needs neither arguments nor wiring. An instantiation fits into the table like any
// other step.
template <class State>
void make(StartUp& start_up) {
    start_up.app.manage<State>();
}

// Comes first because the steps for hosts, tunnels, the account scope and updates look up what is
// made here.
void make_ssh_sessions(StartUp& start_up) {
    start_up.app.manage<ssh::SshSessionManager>(start_up.app);
    start_up.app.manage<ssh::ConnectionManager>();
    // The gate gets its check only in make_updates, at the end of this pass.
    start_up.app.manage<ssh::UpdateGate>();
    auto& logs = start_up.app.manage<ssh::session_log::Registry>(start_up.app);
    start_up.hooks.close_session_logs = [&logs] { logs.close_all(std::chrono::seconds(2)); };
}

// The file watchers and the account scope need these sessions, so this step comes before both.
void make_sftp_sessions(StartUp& start_up) {
    auto& sessions = start_up.app.manage<sftp::SftpSessionManager>(start_up.app);
    start_up.hooks.end_transfers = [&sessions] { sessions.transfer_queue().shut_down(); };
}

// Passes a loaded host's id and its team, if it has one, on to the session logs. The registry is
// looked up now and kept by reference, so make_ssh_sessions must have run.
void make_hosts(StartUp& start_up) {
    start_up.app.manage<hosts::HostManagerState>().on_loaded =
        [&logs = *start_up.app.state<ssh::session_log::Registry>()](
            const std::string& host_id, const std::optional<std::string>& team_id) {
            logs.host_belongs_to(host_id, team_id);
        };
}

// Makes the objects that deal with windows and sets both window hooks. The tunnels' quit question
// needs the spare window, so this step precedes make_tunnels.
void make_spare_window(StartUp& start_up) {
    auto& app = start_up.app;
    app.manage<ui::BuiltInWindows>(start_up.config.windows);
    auto& desktop = app.manage<ui::Desktop>(app);
    auto& spare = app.manage<ui::SpareWindow>(desktop);
    ui::follow_notifications(app);
    // The session model doesn't exist yet, since the second pass makes it. The hook therefore
    // keeps the app and looks the model up when a window goes, while desktop and spare can be
    // captured right away.
    start_up.hooks.window_destroyed = [app, &desktop, &spare](const std::string& label) {
        // A detached window whose page crashed hasn't closed its tabs. They move to the main window.
        if (const auto id = ui::detached_window_id(label))
            ui::rescue_stranded_tabs(*app.state<Guarded<ui::session::SessionManager>>(), desktop, *id);
        // Runs for detached windows and others alike, and only after stranded tabs have been
        // rescued.
        spare.window_destroyed(label);
    };
    // The page_crashed function in run.cpp calls this and hands its answer back to the shell.
    start_up.hooks.page_crashed = [&desktop, &spare](const std::string& label, bool keeps_crashing) {
        // A spare window goes at its first crash, a detached one only once it keeps crashing. For
        // any other label the result is false and this hook leaves the window alone.
        const bool goes = spare.is_spare(label) || (keeps_crashing && ui::detached_window_id(label));
        if (goes)
            desktop.destroy(label);
        return goes;
    };
}

void make_file_watchers(StartUp& start_up) {
    auto& watchers = start_up.app.manage<sftp::FileWatcherManager>();
    watchers.listen_for_pages(start_up.app);
    start_up.app.state<sftp::SftpSessionManager>()->transfer_queue().on_upload(
        std::bind_front(&sftp::FileWatcherManager::upload_begins, watchers));
    // At the end of the program run.cpp calls this after end_transfers, so the copies are still
    // there while transfers shut down.
    start_up.hooks.remove_edit_copies = [&watchers] { watchers.clean_up(); };
}

// Links tunnels to the SSH sessions they depend on and to the question asked before quitting. It
// looks up the session manager and the spare window, so both must exist.
void make_tunnels(StartUp& start_up) {
    const auto& app = start_up.app;
    auto& tunnels = start_up.app.manage<ssh::tunnel::TunnelManager>();
    app.state<ssh::SshSessionManager>()->hooks.gone = [&tunnels](const std::string& session_id) {
        tunnels.session_ended(session_id);
    };
    auto& question = start_up.app.manage<ssh::tunnel::QuitQuestion>(
        tunnels, [app](const shell::Question& question, const shell::Window& window) {
            return app.dialogs().ask(question, &window);
        });
    // SpareWindow answers this, which is why the quit question can't be completed before
    // make_spare_window has run.
    question.is_last_window = [&spare = *app.state<ui::SpareWindow>()](const shell::Window& window) {
        return spare.is_last_window(window.label());
    };
}

// Every feature that holds something for the signed-in account says here how it is reset.
void make_account_scope(StartUp& start_up) {
    using key_manager::ResetStep;
    // KeyManagerState gets this scope in the next step, so every reset is registered before the
    // key manager exists.
    auto& scope = start_up.app.manage<key_manager::AccountScope>();
    // Serves the states that sit behind a lock, which is held while reset_for_owner runs. The
    // type_identity argument carries the type, because a lambda's template parameter can't be
    // given in angle brackets at the call.
    const auto reset = [&]<class State>(std::type_identity<State>, ResetStep step) {
        // The state is looked up at registration and not at the reset, so each type passed below
        // must have been made by an earlier step.
        scope.on_reset(step, [&state = *start_up.app.state<State>()](key_manager::OwnerChange& change) {
            state.lock()->reset_for_owner(change.epoch);
        });
    };
    reset(std::type_identity<vault::VaultManagerState>(), ResetStep::vault);
    reset(std::type_identity<hosts::HostManagerState>(), ResetStep::hosts);
    reset(std::type_identity<fingerprints::FingerprintManagerState>(), ResetStep::fingerprints);
    reset(std::type_identity<teams::TeamKeyManagerState>(), ResetStep::team_keys);
    scope.on_reset(ResetStep::web_sockets,
                   [&sockets = *start_up.app.state<ws_proxy::Registry>()](key_manager::OwnerChange& change) {
                       sockets.close_all_for_owner(change.epoch);
                   });
    // Takes no account of the epoch: all attempts are cancelled, whichever owner they were begun
    // for.
    scope.on_reset(ResetStep::connection_attempts,
                   [&attempts = *start_up.app.state<ssh::ConnectionManager>()](key_manager::OwnerChange&) {
                       attempts.cancel_all();
                   });
    scope.on_reset(ResetStep::sessions,
                   [&sessions = *start_up.app.state<ssh::SshSessionManager>()](
                       key_manager::OwnerChange& change) { sessions.reset_for_owner(change.epoch); });
    scope.on_reset(ResetStep::tunnels,
                   [&tunnels = *start_up.app.state<ssh::tunnel::TunnelManager>()](
                       key_manager::OwnerChange& change) { tunnels.reset_for_owner(change.epoch); });
    scope.on_reset(ResetStep::file_sessions, [&sessions = *start_up.app.state<sftp::SftpSessionManager>()](
                                                 key_manager::OwnerChange& change) {
        // The reset of the file watchers reads this list, so the file sessions have to be reset
        // before them.
        change.closed_file_sessions = sessions.close_all_for_owner(change.epoch);
    });
    scope.on_reset(ResetStep::file_watchers,
                   [&watchers = *start_up.app.state<sftp::FileWatcherManager>()](
                       key_manager::OwnerChange& change) { watchers.stop_all(change.closed_file_sessions); });
    // The only reset here that is told what to keep, by the flow id in the owner change.
    scope.on_reset(
        ResetStep::pending_export_keys,
        [&pending = *start_up.app.state<key_manager::PendingExportKeyState>()](
            key_manager::OwnerChange& change) { pending.lock()->retain_only(change.keep_flow_id); });
    // Ignores the owner change, since the spare window is discarded whoever comes next.
    scope.on_reset(ResetStep::spare_window, [&spare = *start_up.app.state<ui::SpareWindow>()](
                                                key_manager::OwnerChange&) { spare.discard(); });
}

void make_key_manager(StartUp& start_up) {
    start_up.app.manage<key_manager::KeyManagerState>(*start_up.app.state<key_manager::AccountScope>());
}

// Stands at the end of the pass because it needs the agents' runtime and fills in the gate from
// make_ssh_sessions.
void make_updates(StartUp& start_up) {
    const auto& config = start_up.config;
    const auto& data = start_up.app.paths().data;
    start_up.app.manage<update::Installation>(
        update::Installation{config.versionText, start_up.program, data, environment::release_api_url(config),
                             config.updater.pubkey, config.updater.manifestKeys});
    auto& guard = start_up.app.manage<update::RunGuard>(update::run_marker::path_in(data));
    // When the program ends, run.cpp calls this before the slower clean-up, so that being killed
    // during the latter doesn't count as a crash.
    start_up.hooks.confirm_run = [&guard] { guard.confirm(); };
    // Keeps a reference to the requests and counts them at each question, so the answer isn't a
    // number from start-up.
    start_up.app.manage<update::AgentWork>(
        [&requests = start_up.app.state<agents::AgentsRuntime>()->requests] {
            return requests.count_running();
        });
    // The app and the data path are captured by value, because the check outlives this function
    // and its local references.
    start_up.app.state<ssh::UpdateGate>()->check = [app = start_up.app,
                                                    data](std::string_view activity) mutable {
        auto allowed = update::ensure_mandatory_update_gate_allows(data, activity);
        // The refused work waits for an update that only the main window's page installs.
        if (!allowed && !app.window("main"))
            if (const auto shown = ui::show_main_window(app); !shown)
                log::error("[WINDOW] {}", shown.error());
        // Showing the main window doesn't lift the refusal. The caller still gets it and has to
        // try again later.
        return allowed;
    };
}

// Belongs to the second pass, when run.cpp has already opened this run's log. Its name goes along
// so that it can be told from those of earlier runs.
void prune_logs(StartUp& start_up) {
    prune_log_files(start_up.app.paths().logs, start_up.log_file);
}

// A store that can't be opened doesn't stop the start. Most are only reported, but the update
// record is moved aside and opened anew.
void open_stores(StartUp& start_up) {
    auto& stores = start_up.app.stores();
    for (const std::string name :
         {"settings.local.json", "shortcuts.local.json", update::state_store, "file-associations.json"}) {
        const auto opened = stores.open(name);
        if (opened)
            continue;
        log::warn("[Setup] Store {} not loaded: {}", name, opened.error());
        if (name != update::state_store)
            continue;
        // With a damaged update record no update could be installed, so the page starts a new one.
        const auto path = start_up.app.paths().data / name;
        std::error_code ignored; // a file that can't be renamed stays as it is
        // The old record stays beside the new one with ".damaged" after its name. A file left
        // there by an earlier failure is replaced.
        std::filesystem::rename(path, path.string() + ".damaged", ignored);
        (void)stores.open(name);
    }
}

// Must stay ahead of make_cache, whose device seed comes from the keychain.
void name_keychain(StartUp& start_up) {
    keychain::init_vault_service(start_up.config.identifier);
}

// Failure is only logged, and the start goes on without the registration.
void register_links(StartUp& start_up) {
    auto registered = start_up.app.state<shell::DeepLinks>()->register_with_desktop(
        start_up.config.identifier, start_up.program);
    if (!registered)
        log::warn("[Setup] Failed to register deep-link schemes: {}", registered.error());
}

// The drag coordinator dereferences this in the next step, and the window_destroyed hook looks it
// up for stranded tabs.
void make_session_model(StartUp& start_up) {
    start_up.app.manage<Guarded<ui::session::SessionManager>>(Rank::session_model, start_up.app);
}

// The runtime itself dates from the first pass, where make_updates already needs its requests.
// Only the rest of its set-up waits until now.
void attach_agents(StartUp& start_up) {
    agents::set_up(start_up.app);
}

void make_drag_coordinator(StartUp& start_up) {
    auto& app = start_up.app;
    app.manage<ui::drag::Drags>(*app.state<Guarded<ui::session::SessionManager>>(),
                                *app.state<ui::Desktop>());
}

// Connects the two in both directions: the spare window asks whether a drag is going on, and the
// drag model calls ensure when bounds are registered. This can't be done in the first pass, where
// Drags doesn't exist yet.
void attach_spare_window(StartUp& start_up) {
    auto& drags = *start_up.app.state<ui::drag::Drags>();
    auto& spare = *start_up.app.state<ui::SpareWindow>();
    spare.attach([&drags] { return drags.coordinator.lock()->is_dragging(); });
    drags.model.lock()->on_bounds_registered = [&spare] { spare.ensure(); };
}

// The main thread makes the list right before it sends it, so the last list that pages get is the latest.
void announce_tunnels(StartUp& start_up) {
    auto& tunnels = *start_up.app.state<ssh::tunnel::TunnelManager>();
    tunnels.on_change = [app = start_up.app, &tunnels] {
        // Two quick changes post two functions. If both changes are made before the first one
        // runs, it already sends the complete list, and the second sends the same list again.
        app.post_to_main([app, &tunnels] mutable { app.emit("tunnels-changed", tunnels.snapshot()); });
    };
}

// Passes the function that gets the seed, not a seed, so DeviceCache decides when to call it. The
// program can end before this step, so run.cpp checks for null before its last checkpoint.
void make_cache(StartUp& start_up) {
    start_up.app.manage<cache::DeviceCache>(keychain::load_or_generate_device_seed,
                                            start_up.app.paths().data);
    log::info("[Setup] Lazy cache state registered");
}

void make_local_vaults(StartUp& start_up) {
    using accounts::LocalVaultSetting;
    // Null unless somebody has managed one. The adjust function in run.cpp gets the app before
    // this pass, so a setting made there is found here.
    const auto* given = start_up.app.state<LocalVaultSetting>(); // only tests set one
    start_up.app.manage<accounts::LocalVaults>(*start_up.app.state<key_manager::KeyManagerState>(),
                                               *start_up.app.state<cache::DeviceCache>(),
                                               given ? *given : LocalVaultSetting());
}

// Unlike make_local_vaults, this hands on the pointer itself, so Transparency receives null when
// no trust was set.
void make_transparency(StartUp& start_up) {
    const auto* given = start_up.app.state<kt::Trust>(); // only tests set one
    start_up.app.manage<kt::Transparency>(*start_up.app.state<cache::DeviceCache>(), given);
}

// SFTP sessions come before file watchers, the spare window before tunnels, and agents before
// updates. Whatever is reset with the account comes before the account scope, and that before the
// key manager. A step moved ahead of something it looks up would dereference null.
constexpr Step shared_state[] = {
    {"SSH sessions", make_ssh_sessions},
    {"SFTP sessions", make_sftp_sessions},
    {"file watchers", make_file_watchers},
    {"vault", make<vault::VaultManagerState>},
    {"pending export keys", make<key_manager::PendingExportKeyState>},
    {"hosts", make_hosts},
    {"fingerprints", make<fingerprints::FingerprintManagerState>},
    {"team keys", make<teams::TeamKeyManagerState>},
    {"sync", make<sync::SyncState>},
    {"stale pins", make<teams::chain_pin::StalePinRefusals>},
    {"spare window", make_spare_window},
    {"agents", make<agents::AgentsRuntime>},
    {"tunnels", make_tunnels},
    {"web sockets", make<ws_proxy::Registry>},
    {"account scope", make_account_scope},
    {"key manager", make_key_manager},
    {"security keys", make<fido2::HidWorker>},
    {"updates", make_updates},
};

// The session model leads to the drag coordinator, and that to the spare window's connection. The
// keychain is named before the cache is made, and local vaults and key transparency both take the
// cache.
constexpr Step setup_steps[] = {
    {"old logs", prune_logs},
    {"stores", open_stores},
    {"keychain", name_keychain},
    {"links", register_links},
    {"session model", make_session_model},
    {"drag coordinator", make_drag_coordinator},
    {"spare window", attach_spare_window},
    {"agents", attach_agents},
    {"tunnel announcer", announce_tunnels},
    {"cache", make_cache},
    {"local vaults", make_local_vaults},
    {"key transparency", make_transparency},
};

// Runs the steps one by one on the calling thread. Nothing is caught here, so an exception would
// skip the remaining steps.
void run(std::span<const Step> steps, StartUp& start_up) {
    for (const Step& step : steps) {
        log::debug("[Setup] {}", step.name);
        step.run(start_up);
    }
}

} // namespace

// Directly afterwards run.cpp copies window_destroyed into the shell's setup, so setting that hook
// in the second pass would come too late.
void make_shared_state(StartUp& start_up) {
    run(shared_state, start_up);
}

void set_up(StartUp& start_up) {
    run(setup_steps, start_up);
}

} // namespace velith::lib
