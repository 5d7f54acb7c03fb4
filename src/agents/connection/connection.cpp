/*
 * Runs agents' commands and file sessions over one shared SSH connection. A call takes a lease,
 * which keeps the object alive and stops it from being retired as idle, then a permit, and then
 * uses exec or a file session. The counts and the closing flag are in `use_`, whose waiters are
 * woken when a lease or permit comes back. A server that stops answering sets has_stalled_, after
 * which is_reusable says no. An orderly end is refuse_operations, then wait_for_calls, then close.
 */
#include "agents/connection/connection.h"

#include "hosts/manager.h"
#include "sftp/manager/open_session.h"
#include "utils/tasks.h"
#include "utils/text.h"

#include <fmt/format.h>

namespace velith::agents {

namespace {

using namespace std::chrono_literals;
using Time = std::chrono::steady_clock;

constexpr std::size_t permits = 8;
constexpr std::size_t permits_of_agent = 4;
constexpr auto closing_timeout = 5s; // of a channel on the server's side
constexpr char closing[] = "The connection is closing.";

// The server chooses the name, so one outside the list is wrapped and loses its control
// characters: "WINCH" becomes Custom("WINCH").
std::string signal_name(const std::string& name) {
    constexpr std::string_view standard[] = {"ABRT", "ALRM", "FPE",  "HUP",  "ILL",  "INT",
                                             "KILL", "PIPE", "QUIT", "SEGV", "TERM", "USR1"};
    return std::ranges::count(standard, name)
               ? name
               : fmt::format("Custom(\"{}\")", text::without_controls(name, 100));
}

} // namespace

Result<std::shared_ptr<AgentConnection>, std::string>
AgentConnection::open(const shell::App& app, const std::string& host_id, std::uint64_t epoch,
                      const PreparedHost& prepared, const std::optional<ssh::Destination>& destination,
                      const Clock& clock, const std::stop_token& stop) {
    // The lock ends with this condition, so it isn't held while connecting.
    if (!app.state<hosts::HostManagerState>()->lock()->find(host_id))
        return Fail("velith could not load this server.");
    auto options = ssh::unattended_options("Use open_terminal for it.");
    options.tells_causes = true;
    options.expected = destination;
    auto connected = ssh::connect_host(app, epoch, {prepared, host_id}, options, stop);
    if (!connected)
        return Fail(std::move(connected).error().text);
    const bool has_chosen_login =
        prepared.overrideIdentityId.has_value() || !prepared.jumpOverrideIdentityIds.value.empty();
    return std::make_shared<AgentConnection>(std::move(*connected), host_id, epoch, has_chosen_login, clock);
}

AgentConnection::AgentConnection(ssh::ConnectedHost connected, std::string host_id, std::uint64_t epoch,
                                 bool has_chosen_login, const Clock& clock)
    : host_id(std::move(host_id)), username(std::move(connected.username)),
      teams(std::move(connected.team_ids)), destination(std::move(connected.destination)), clock_(clock),
      epoch_(epoch), has_chosen_login_(has_chosen_login), connection_(std::move(connected.connection)) {}

bool AgentConnection::has_team_among(const std::set<std::string>& team_ids) const {
    return std::ranges::any_of(teams, [&](const std::string& id) { return team_ids.contains(id); });
}

// Without teams or a chosen login, age doesn't matter. Otherwise the connection serves until its
// age since opening, not since its last use, reaches longest_word_of_window.
bool AgentConnection::is_reusable(std::uint64_t epoch) const {
    const bool needs_window = !teams.empty() || has_chosen_login_;
    return !has_stalled_ && ssh().is_running() && epoch == epoch_ &&
           (!needs_window || clock_.since_boot() - opened_at_ < longest_word_of_window);
}

std::shared_ptr<AgentConnection> AgentConnection::lease() {
    const auto use = use_.lock();
    if (use->is_closing)
        return nullptr;
    ++use->leases;
    // The deleter frees nothing itself: it holds `self`, so the object lives as long as the lease,
    // and gives the lease back. It locks `use_`, so a lease must not be dropped while that lock is
    // held.
    return {this, [self = shared_from_this()](AgentConnection*) {
                const auto use = self->use_.lock();
                --use->leases;
                use->last = self->clock_.since_boot();
                self->use_.notify();
            }};
}

bool AgentConnection::retire_if_idle(std::chrono::milliseconds time) {
    const bool has_ended = !ssh().is_running();
    const auto use = use_.lock();
    // Once set, is_closing stays set. `last` starts at the opening time, so a connection that was
    // never leased grows idle too. With a time of 60 s, a last use 59 s ago keeps it, and 60 s
    // without a lease retires it.
    use->is_closing |= has_ended || (use->leases == 0 && clock_.since_boot() - use->last >= time);
    return use->is_closing;
}

Result<AgentConnection::Permit, std::string>
AgentConnection::take_permit(const std::string& agent_id, const std::stop_token& stop, Deadline latest) {
    auto use = use_.lock();
    // With permits taken as {A, A, A, A, B}, agent A waits, having its four, while B gets a second
    // one. Closing ends the wait too.
    const auto is_over = [&](const Use& now) {
        const auto& taken = now.permits_taken;
        return now.is_closing || (taken.size() < permits && taken.count(agent_id) < permits_of_agent);
    };
    const bool is_in_time = use_.wait(use, stop, latest, is_over);
    if (use->is_closing || stop.stop_requested())
        return Fail(closing);
    if (!is_in_time)
        return Fail(began_too_late);
    use->permits_taken.insert(agent_id);
    return Permit(*this, agent_id);
}

AgentConnection::Permit::~Permit() {
    // A moved-from permit owns nothing. take_permit moves one into its result while holding
    // `use_`, and without this test the emptied one would lock it again here.
    if (!owner_)
        return;
    const auto use = owner_->use_.lock();
    // Erasing through the iterator removes one entry; erasing by id would give back every permit
    // the agent holds.
    use->permits_taken.erase(use->permits_taken.find(agent_id_));
    owner_->use_.notify();
}

ssh::SshConnection::Opened AgentConnection::open_for(const std::string& command,
                                                     const std::stop_token& stop) {
    const auto open = [&] { return ssh().exec(command, stop, Time::now() + channel_timeout); };
    auto opened = open();
    // Some servers allow a single channel, and the file session keeps it. They allow the next one once their
    // file server has ended.
    if (!opened && opened.error().is_refused_channel() && close_idle_files()) {
        const auto latest = Time::now() + closing_timeout;
        while (!opened && opened.error().is_refused_channel() && Time::now() < latest &&
               tasks::wait_for(stop, 50ms))
            opened = open();
    }
    // A timeout makes is_reusable say no from now on; a refusal doesn't, since the server still
    // answers.
    if (!opened && opened.error().kind == ssh::ConnectionError::Kind::timed_out)
        has_stalled_ = true;
    return opened;
}

Result<ExecOutput, std::string> AgentConnection::exec(const Permit&, const std::string& command,
                                                      std::chrono::milliseconds timeout,
                                                      const std::stop_token& stop) {
    const auto opened = open_for(command, stop);
    if (!opened)
        return Fail((opened.error().is_refused_request() ? "Could not start the command: "
                                                         : "Could not open a channel: ") +
                    opened.error().text);
    const auto& channel = *opened;
    channel->signal_at_hangup("KILL");
    // The time starts once the channel is open, so a slow opening doesn't shorten the command's
    // share.
    const auto deadline = Time::now() + timeout;
    CappedOutput out, err;
    ExecOutput result;
    for (bool has_ended = false; !has_ended;) {
        // `next` alone wouldn't see the deadline: a command that prints without end always has a next event.
        const auto event = Time::now() < deadline ? channel->next(stop, deadline) : std::nullopt;
        if (!event) {
            // Without an event, either time ran out or a stop was asked for; only the first counts
            // as timed_out. What was printed so far is still returned.
            result.timed_out = !stop.stop_requested();
            (void)channel->signal("KILL");
            break;
        }
        switch (event->kind) {
            using enum ssh::ChannelEvent::Kind;
        case data: out.push(event->bytes); break;
        case error_data: err.push(event->bytes); break;
        // An exit status doesn't end the loop, since output can still follow it; `closed` or
        // `lost` does.
        case exit_status: result.exit_code = event->status; break;
        case exit_signal: result.exit_signal = signal_name(event->signal); break;
        case end_of_file: break;
        case closed:
        case lost:
            // Where agents lose a right, velith itself closes the connection.
            result.was_lost = event->kind == lost || (!result.has_ended() && use_.lock()->is_closing);
            has_ended = true;
            break;
        }
    }
    result.out = out.finish();
    result.err = err.finish();
    return result;
}

// The lock is held while the session opens, so calls that come meanwhile wait and then share it.
// After a failure the slot stays empty and the next call tries again.
Result<SharedSftp, std::string> AgentConnection::sftp(const std::stop_token& stop) {
    const auto session = sftp_.lock();
    if (!*session) {
        const auto deadline = Time::now() + channel_timeout;
        auto client = sftp::start_file_server(ssh(), stop, deadline);
        if (!client) {
            const bool lacks_channel = client.error().step == sftp::NoFileServer::Step::channel;
            if (lacks_channel && Time::now() >= deadline)
                has_stalled_ = true;
            return Fail((lacks_channel ? "Could not open a channel: " : "Could not start SFTP: ") +
                        client.error().why);
        }
        *session = std::move(*client);
    }
    return *session;
}

Result<SharedSftp, std::string>
AgentConnection::root_sftp(const std::function<Result<SharedSftp, std::string>()>& open,
                           const std::stop_token& stop, Deadline latest) {
    const auto session = root_sftp_.lock(stop, latest);
    if (!session)
        return Fail(stop.stop_requested() ? closing : began_too_late);
    // `open` runs under this slot's lock, so it must not call root_sftp or drop_root. If it fails,
    // the slot stays empty.
    if (!**session)
        **session = TRY(open());
    return **session;
}

void AgentConnection::forget_if_gone(const SharedSftp& session, const sftp::SftpError& error) {
    if (error.kind == sftp::SftpError::Kind::timeout)
        has_stalled_ = true;
    if (error.kind != sftp::SftpError::Kind::lost)
        return;
    // Another call may have put a new session in the slot already, hence the comparison. A slot
    // that is locked now is passed over.
    for (auto* slot : {&sftp_, &root_sftp_})
        if (const auto held = slot->try_lock(); held && **held == session)
            **held = nullptr;
}

bool AgentConnection::close_idle_files() {
    // A count of 1 means that the slot alone holds the session, and under its lock no call can get
    // a copy. One closed session is enough, so the second slot is tried only if the first yields
    // none.
    for (auto* slot : {&sftp_, &root_sftp_})
        if (const auto held = slot->try_lock(); held && **held && (*held)->use_count() == 1) {
            std::exchange(**held, nullptr)->close();
            return true;
        }
    return false;
}

void AgentConnection::drop_root() {
    // The lock ends with this statement, so it isn't held while the session closes.
    const auto session = std::exchange(*root_sftp_.lock(), nullptr);
    if (session)
        session->close();
}

void AgentConnection::wait_for_calls() {
    auto use = use_.lock();
    // New leases aren't stopped here, so refuse_operations has to come first for the count to stay
    // at zero. The wait has no deadline but ends with the program.
    use_.wait(use, tasks::program_end(), {}, [](const Use& now) { return now.leases == 0; });
}

void AgentConnection::close() {
    // The host's connection goes before the jump hosts it runs through. is_closing isn't set here,
    // though exec reads it to recognize a lost command, so refuse_operations belongs before this.
    ssh().close("Closed by velith");
    connection_.jump_hosts.close();
}

void AgentConnection::refuse_operations() {
    const auto use = use_.lock();
    use->is_closing = true;
    // Wakes calls waiting in take_permit, which then fail; leases already given out stay valid.
    use_.notify();
}

} // namespace velith::agents
