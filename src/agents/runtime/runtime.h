#pragma once

#include "agents/connection/connections.h"
#include "agents/policy/shares.h"
#include "agents/runtime/account.h"
#include "agents/runtime/approvals.h"
#include "agents/runtime/bridge.h"
#include "agents/runtime/notices.h"
#include "agents/runtime/requests.h"
#include "agents/terminal/terminals.h"
#include "mcp/http.h"

namespace velith::agents {

inline constexpr char switched_off[] = "AI agents are switched off in velith.";

struct Timeouts {
    std::chrono::milliseconds answer = std::chrono::seconds(45); // clients give a call up after a minute
    std::chrono::milliseconds approval = std::chrono::minutes(10);
    // From the user's yes until the action begins: later they have forgotten it, and it is refused.
    std::chrono::milliseconds start = std::chrono::minutes(1);
    std::chrono::milliseconds window = std::chrono::seconds(30);
    std::chrono::milliseconds open_terminal = std::chrono::minutes(2); // the window may have to ask the user
};

struct SignedIn {
    std::uint64_t epoch = 0;
    std::string user_id;
};

// All that velith holds for the agents of the signed-in account. The key manager's epoch changes with every
// change of account: whatever is done for an account names its epoch, and is refused once that is over.
// Failures are texts for the window or the agent.
class AgentsRuntime {
  public:
    // Makes the handler for the requests that agents send to a port.
    using Endpoint = std::function<mcp::Handler(std::uint16_t port)>;

    explicit AgentsRuntime(const Clock& clock = system_time(), Timeouts timeouts = {})
        : clock(clock), timeouts(timeouts) {}

    const Clock& clock;
    const Timeouts timeouts;
    Approvals approvals{clock};
    Notices notices;
    Requests requests{clock};
    Bridge bridge;
    Connections connections;
    Terminals terminals;

    // Call it once, on the main thread. Until then nobody counts as signed in.
    void attach(shell::App app, Endpoint endpoint);

    // Call it only after `attach`.
    shell::App app() const { return *app_; }

    // Tells the windows to read the state again.
    void emit_changed();
    void emit_resolved(const Approvals::Ids& ids);

    Result<SignedIn, std::string> signed_in();
    // Like `signed_in`, but fails when the account has changed since that epoch.
    Result<SignedIn, std::string> signed_in_as(std::uint64_t epoch);
    // The token is asked to stop when the agent loses its key or its account, and when the program ends.
    std::stop_token work_token(const AgentIdentity& agent);

    // Runs the work under the lock of the records, which are read at their first use.
    template <class Work>
    std::invoke_result_t<Work, Account&> with_account(const SignedIn& who, Work work) {
        const auto slot = account_.lock();
        TRY(open_account(*slot, who));
        return work(*slot->account);
    }

    Result<Shares, std::string> shares(const SignedIn& who);
    // The shares for an agent. Fails when its account isn't signed in any more, agents are switched off or
    // its key was revoked.
    Result<Shares, std::string> still_valid(const AgentIdentity& agent);
    Result<AgentsSnapshot, std::string> snapshot();
    // Adds an entry to the activity log of the agent's account, which may have been locked meanwhile: what
    // its agents did until then belongs there too. A failure here doesn't fail the agent's action.
    void log(const AgentIdentity& agent, ActivityEntry entry);

    // Each changes a copy of the stored records and saves it. Only then does the change count: agents lose
    // what it takes from them, and the windows are told. `update_grants` also notes the confirmed routes and
    // those of newly shared hosts, and fails when a host no longer leads where the user saw it lead. It may
    // call `change` more than once.
    Result<void, std::string>
    update_access(const SignedIn& who, const std::function<Result<void, std::string>(AgentAccess&)>& change);
    Result<void, std::string>
    update_grants(const SignedIn& who, const std::function<void(AgentGrants&, const Shares& before)>& change,
                  const ConfirmedRoutes& confirmed = {});
    Result<void, std::string> set_tree(const SignedIn& who, Tree tree);
    // The shared hosts that lead through a record, be it a host or an identity, and that don't wait for the
    // user to confirm them.
    Result<std::vector<std::string>, std::string> hosts_through(const SignedIn& who,
                                                                const std::string& record_id);
    // The shared hosts that wait for the user to confirm them, and of which they haven't been told. From now
    // on they count as told.
    Result<std::vector<std::string>, std::string> newly_waiting(const SignedIn& who);
    Result<void, std::string> set_team_policy(const SignedIn& who, TeamPolicies teams);

    // Starts the agents' server, moves it to another port or stops it, as the account's settings say.
    void apply();
    // Ends the questions, the work and the terminals of the agent with that key. Without a key it ends those
    // of all agents, and the connections too.
    void wind_down(const std::optional<std::string>& key_id);
    // Withdraws the questions to which a yes would lead nowhere: the server isn't shared any more, or the
    // terminal is the user's.
    void withdraw_idle_questions();
    // For a host that agents can't use any more: its terminals go to the user, and what was typed for agents
    // there is forgotten.
    void release_host(const std::string& host_id);
    // After a change of a host's share, agents connect there anew. What they are doing ends only if the
    // change takes something away, and with it the questions for its sudo's password.
    void follow_share(const std::string& host_id, const HostShare* before, const HostShare* after);
    // Forgets the earlier account. Called at every change of account, under the key manager's lock.
    void reset_for_owner(std::uint64_t epoch);
    // Runs once a minute. Ends questions that are overdue or have become pointless, closes idle connections
    // and forgets terminals that have ended or belong to the user.
    void keep_house();

  private:
    struct AccountSlot {
        std::uint64_t epoch = 0;
        std::optional<Account> account;
    };

    struct Server {
        std::uint64_t epoch = 0;
        std::optional<std::uint16_t> port; // set while the server runs
        tasks::Task listener;
        std::optional<std::string> listen_error;

        void stop();
    };

    using Work = std::map<std::string, std::stop_source>; // by the agents' keys

    // What lasts for one sign-in, and is never stored.
    struct SignIn {
        std::uint64_t epoch = 0;
        std::shared_ptr<const Tree> tree;
        TeamPolicies teams;
        Work work;
    };

    // The epoch, and the user's id when somebody is signed in.
    std::pair<std::uint64_t, std::optional<std::string>> read_key_manager();
    Result<void, std::string> open_account(AccountSlot& slot, const SignedIn& who);
    Shares shares_of(const SignedIn& who, const Account& account);
    // Closes the agents' connections to the hosts whose effective share has changed. Their terminals on hosts
    // that aren't shared any more, or now belong to another team, go to the user.
    void settle(const ShareMap& before, const ShareMap& after);
    void stop_work(const std::optional<std::string>& key_id);

    std::optional<shell::App> app_;
    Endpoint endpoint_;
    std::atomic<bool> is_attached_ = false; // once it is true, app_ and endpoint_ never change
    Guarded<Server> server_{Rank::agent_server};
    Guarded<AccountSlot> account_{Rank::agent_records};
    Guarded<SignIn> sign_in_{Rank::agent_tree};
    tasks::Task housekeeping_;
};

} // namespace velith::agents
