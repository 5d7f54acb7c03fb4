/*
 * Ties the agents' parts to the signed-in account and to the app's windows. A call first gets a
 * `SignedIn` from the key manager, and its epoch is compared again wherever the account's records
 * or sign-in data are read, because the account can change between two steps. Records are opened
 * at their first use, under the lock of `account_`, and are copied together with the team data
 * into a `Shares` on which the checks and the snapshot work. A background task does the
 * housekeeping every minute from `attach` on.
 */
#include "agents/runtime/runtime.h"

#include "cache/files/device_cache.h"
#include "key_manager/key_manager.h"
#include "key_manager/stale_owner.h"
#include "shell/notifications.h"
#include "ui/main_window.h"
#include "utils/log.h"

namespace velith::agents {

namespace {

using namespace std::chrono_literals;
using key_manager::StaleOwner;

// These go only into the snapshot's `suggestedRules`; adding a command here doesn't put it into
// any grants.
constexpr const char* suggested_rules[] = {
    "uptime",      "whoami", "hostname", "id",     "date",   "uname *", "df *",   "du *",
    "free *",      "ls *",   "cat *",    "head *", "tail *", "wc *",    "ps aux", "systemctl status *",
    "docker ps *",
};

// Needs the device's keys and a user id, but no open session. That lets `log` write for an account
// that has been locked meanwhile.
Result<AgentStore, std::string> open_store(const shell::App& app, const std::string& user_id,
                                           const Clock& clock) {
    constexpr char not_ready[] = "This device's keys are not ready.";
    auto* device = app.state<cache::DeviceCache>();
    if (!device)
        return Fail(not_ready);
    const auto keys = cache::encryption::get_device_keys(device->keys);
    if (!keys)
        return Fail(not_ready);
    return AgentStore(device->folder / "agent-access", user_id, (*keys)->agent_access_root, clock);
}

// For an account that isn't open now.
Result<void, std::string> log_in_file(const Result<AgentStore, std::string>& store, ActivityEntry entry) {
    if (!store)
        return Fail(store.error());
    auto activity = TRY(store->load_activity());
    activity.push(std::move(entry));
    return store->save_activity(activity);
}

std::optional<Route> find_route(const shell::App& app, const std::string& host_id) {
    const auto destination = ssh::find_destination(app, host_id);
    if (!destination)
        return std::nullopt;
    Route route;
    // A stop whose user isn't known gets no user name at all, so that it can't be mistaken for one
    // with a known name.
    for (const auto& stop : destination->stops)
        route.push_back(
            {stop.address, stop.port, stop.is_user_known ? std::optional(stop.username) : std::nullopt});
    return route;
}

} // namespace

void AgentsRuntime::attach(shell::App app, Endpoint endpoint) {
    if (is_attached_)
        return;
    app_ = app;
    endpoint_ = std::move(endpoint);
    // Set only after `app_` and `endpoint_`: other threads check this flag before they read them.
    is_attached_ = true;
    if (auto* desktop = app.state<shell::Notifications>())
        desktop->listen([this](std::int32_t id, std::string_view action) {
            if (action == "closed")
                notices.forget(id);
            else if (notices.is_shown(id))
                tasks::spawn([this] {
                    if (const auto shown = ui::show_main_window(*app_); !shown)
                        log::warn("[Agents] Could not bring the main window forward: {}", shown.error());
                });
        });
    housekeeping_ = tasks::Task([this](const std::stop_token& stop) {
        while (tasks::wait_for(stop, 1min))
            keep_house();
        stop_work(std::nullopt);
    });
}

void AgentsRuntime::keep_house() {
    approvals.expire_overdue();
    withdraw_idle_questions();
    connections.close_idle(10min);
    if (terminals.prune() > 0)
        emit_changed();
}

void AgentsRuntime::emit_changed() {
    if (!is_attached_)
        return;
    // Sent before the general change, so that the windows hear which terminals are now the user's
    // before they read the state again.
    for (const auto& session_id : terminals.take_handed_over())
        app().emit(terminal_handed_over_event, session_id);
    app().emit(changed_event, AgentsChanged());
}

void AgentsRuntime::emit_resolved(const Approvals::Ids& ids) {
    for (const auto& id : ids)
        app().emit(approval_resolved_event, ApprovalResolved{id});
}

std::pair<std::uint64_t, std::optional<std::string>> AgentsRuntime::read_key_manager() {
    // One lock covers both reads, so the user's id belongs to the epoch returned with it.
    const auto keys = app_->state<key_manager::KeyManagerState>()->lock();
    return {keys->owner_epoch(), keys->session() ? std::optional(keys->session()->user_id) : std::nullopt};
}

Result<SignedIn, std::string> AgentsRuntime::signed_in() {
    if (!is_attached_)
        return Fail(still_starting);
    auto [epoch, user_id] = read_key_manager();
    if (!user_id)
        return Fail("velith is locked or signed out. Unlock it to let AI agents reach your servers.");
    return SignedIn{epoch, std::move(*user_id)};
}

Result<SignedIn, std::string> AgentsRuntime::signed_in_as(std::uint64_t epoch) {
    auto who = TRY(signed_in());
    if (who.epoch != epoch)
        return Fail(StaleOwner());
    return who;
}

std::stop_token AgentsRuntime::work_token(const AgentIdentity& agent) {
    // The first call for a key creates its stop source and later calls share it, so one request
    // stops all the work of that key. For an account that is over, the token below has already
    // been asked to stop, and the work ends without a special case at the caller.
    if (const auto present = sign_in_.lock(); present->epoch == agent.owner_epoch)
        return present->work[agent.key_id].get_token();
    std::stop_source over;
    over.request_stop();
    return over.get_token();
}

Result<void, std::string> AgentsRuntime::open_account(AccountSlot& slot, const SignedIn& who) {
    if (slot.epoch != who.epoch)
        return Fail(StaleOwner());
    // When opening fails, the slot stays empty and the next call tries again.
    if (!slot.account)
        slot.account.emplace(TRY(Account::open(TRY(open_store(*app_, who.user_id, clock)))));
    return {};
}

Shares AgentsRuntime::shares_of(const SignedIn& who, const Account& account) {
    Shares shares{who.epoch, account.access(), account.grants()};
    // The lookups hold their own copy of the app, since the shares outlive this call. They read
    // the route and the typed user when asked, not now.
    shares.find_route = [app = app()](const std::string& host_id) { return find_route(app, host_id); };
    shares.find_typed_user = [app = app()](const std::string& host_id) {
        return app.state<vault::VaultManagerState>()->lock()->user_typed_for_agents(host_id);
    };
    // Taken while `with_account` holds the records' lock, so code that holds `sign_in_` mustn't
    // ask for the records. If the epoch has moved on, the tree stays null and the snapshot reports
    // it as not loaded.
    if (const auto present = sign_in_.lock(); present->epoch == who.epoch) {
        shares.tree = present->tree;
        shares.teams = present->teams;
    }
    return shares;
}

Result<Shares, std::string> AgentsRuntime::shares(const SignedIn& who) {
    return with_account(
        who, [&](Account& account) -> Result<Shares, std::string> { return shares_of(who, account); });
}

Result<Shares, std::string> AgentsRuntime::still_valid(const AgentIdentity& agent) {
    // The settings are read anew at each call, so a revoked key or the off switch takes effect at
    // the agent's next check, not at its next sign-in.
    auto now = TRY(shares(TRY(signed_in_as(agent.owner_epoch))));
    if (!now.access->enabled)
        return Fail(switched_off);
    if (std::ranges::count(now.access->keys.value, agent.key_id, &AgentKey::id) == 0)
        return Fail("This access key was revoked in velith.");
    return now;
}

Result<AgentsSnapshot, std::string> AgentsRuntime::snapshot() {
    const auto now = TRY(shares(TRY(signed_in())));
    AgentsSnapshot state{
        .enabled = now.access->enabled,
        .port = now.access->port,
        .hosts = now.access->hosts,
        .folders = now.grants->folders,
        .blockedHosts = now.grants->blockedHosts,
        .treeLoaded = now.tree != nullptr,
        .terminals = terminals.list(),
        .approvals = approvals.open_requests(),
        .suggestedRules = {std::begin(suggested_rules), std::end(suggested_rules)},
    };
    for (const auto& key : now.access->keys.value)
        state.keys.push_back(KeyInfo::of(key));
    for (const auto& [id, one] : now.resolved())
        state.resolved.emplace(id, ResolvedInfo{one.source,
                                                one.provisional,
                                                {one.waits() ? now.route_to(id) : std::nullopt},
                                                now.team_allows(one.share),
                                                now.effective(one.share)});
    // The records' lock is already released here. Terminals, questions and server are read one
    // after another, so the snapshot may mix neighbouring moments; `emit_changed` has the windows
    // read again.
    const auto server = server_.lock();
    state.running = server->port.has_value();
    state.listenError = server->listen_error;
    return state;
}

void AgentsRuntime::log(const AgentIdentity& agent, ActivityEntry entry) {
    auto slot = account_.lock();
    // If an agent of user A finishes after user B has signed in, the open account is B's, and the
    // entry goes into A's file instead. The lock is held for that as well, so that A's account
    // can't be opened halfway through loading and saving the file.
    const auto saved = slot->account && slot->account->belongs_to(agent.user_id)
                           ? slot->account->log(std::move(entry))
                           : log_in_file(open_store(*app_, agent.user_id, clock), std::move(entry));
    slot.unlock();
    if (!saved)
        log::warn("[Agents] Could not save the activity log: {}", saved.error());
    emit_changed();
}

} // namespace velith::agents
