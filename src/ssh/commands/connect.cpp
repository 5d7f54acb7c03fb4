#include "ssh/commands/connect.h"

#include "ssh/connect/connect_host.h"
#include "ssh/connect/update_gate.h"
#include "ssh/session/manager.h"
#include "ssh/session_log/start.h"
#include "ssh/types/connect_input.h"
#include "utils/id.h"
#include "utils/locale.h"
#include "utils/log.h"

namespace velith::ssh {

namespace {

using Attempt = ConnectionManager::Attempt;

struct Connected {
    std::string connectionId;
    std::string sessionId;
    std::optional<session_log::SessionLogStatus> sessionLog;
    json::Omitted<bool> isOtherMachine = {}; // than that of the session that this one continues
};
BOOST_DESCRIBE_STRUCT(Connected, (), (connectionId, sessionId, sessionLog, isOtherMachine))

struct Terminal {
    jump::HostConnection connection;
    std::unique_ptr<Channel> shell;
    hosts::DecryptedSshHost host;
    Destination destination;
};

// Connects to the host and opens its shell, with questions to the user.
Result<Terminal, std::string> open_terminal(const shell::App& app, std::uint64_t epoch,
                                            const HostChoice& choice, const std::string& session_id,
                                            const Attempt& attempt,
                                            std::optional<known_hosts::Place> former_place) {
    const ConnectOptions options{
        .attempt = &attempt,
        .report = jump::ProgressReporter(app, attempt.id()),
        .listener = DecryptionListener{app, session_id},
        .security_key_prompts = SecurityKeyPrompts{app, session_id},
        .former_place = std::move(former_place),
    };
    auto connected = connect_host(app, epoch, choice, options, attempt.stop_token());
    if (!connected)
        return Fail(std::move(connected).error().text);
    auto& [connection, names, host, username, team_ids, destination] = *connected;
    auto shell = connection.host->open_shell(
        {.columns = first_terminal_size.columns, .rows = first_terminal_size.rows, .locale = utf8_locale()},
        attempt.stop_token());
    if (!shell) {
        const auto& error = shell.error();
        const auto* failure =
            error.is_refused_request() ? "Failed to request shell" : "Failed to open SSH channel";
        if (error.kind != ConnectionError::Kind::cancelled)
            log::error("[SSH] Authentication failed: {}: {}", failure, error.text);
        return Fail("Failed to connect: " + names.target_error(failure));
    }
    return Terminal{std::move(connection), std::move(*shell), std::move(host), std::move(destination)};
}

Result<std::string, std::string> ssh_connect_with_vault_entry(const shell::App& app,
                                                              SshSessionManager& sessions,
                                                              ConnectionManager& attempts,
                                                              const SshConnectInput& input) {
    TRY(app.state<UpdateGate>()->allows("SSH session"));
    Connected answer{id::or_generate(input.connectionId), id::or_generate(input.sessionId), {}};
    // Registered before the account's epoch is read: a change of account cancels only what is registered.
    auto attempt = attempts.register_connection(answer.connectionId);
    const auto epoch = sessions.owner_epoch();
    const auto before = input.continues ? sessions.record(input.continues->sessionId) : nullptr;
    std::optional<known_hosts::Place> former_place;
    if (before)
        former_place = before->lock()->place;
    auto terminal = open_terminal(app, epoch, input, answer.sessionId, attempt, std::move(former_place));
    if (!attempt.complete()) {
        log::info("[SSH] Connection cancelled: {}", answer.connectionId);
        return Fail("Connection cancelled");
    }
    auto [connection, shell, host, destination] = TRY(std::move(terminal));
    auto started = session_log::start_for_session(app, epoch, host, input, answer.sessionId);
    answer.sessionLog = std::move(started.status);
    OpenedShell opened{std::move(connection.host), std::move(shell), std::move(connection.jump_hosts),
                       std::move(destination), connection.key_context.place()};
    if (before) {
        const auto record = before->lock();
        opened.history = record->history;
        answer.isOtherMachine = record->server_key != opened.connection->server_key();
    }
    if (input.continues)
        opened.divider = input.continues->divider;
    TRY(sessions.add_session_for_owner(epoch, answer.sessionId, std::move(opened), std::move(started.log)));
    log::info("[SSH] Connection established for host {} (session_id: {})", input.hostEntryId,
              answer.sessionId);
    return json::to_text(answer);
}

Result<void, std::string> ssh_cancel_connection(ConnectionManager& attempts,
                                                const std::string& connection_id) {
    return attempts.cancel_connection(connection_id);
}

Result<void, std::string> ssh_confirm_fingerprint(ConnectionManager& attempts,
                                                  const std::string& connection_id, bool accept,
                                                  const std::optional<std::string>& host_id) {
    log::info("[SSH] ssh_confirm_fingerprint: connection_id={}, host_id={}, accept={}", connection_id,
              log::shown(host_id), accept);
    auto confirmed = attempts.confirm_fingerprint(connection_id, host_id, accept);
    if (!confirmed)
        log::error("[SSH] ssh_confirm_fingerprint: Failed to confirm fingerprint: {}", confirmed.error());
    return confirmed;
}

} // namespace

void register_connect_commands(shell::Commands& commands) {
    commands.add("ssh_connect_with_vault_entry", ssh_connect_with_vault_entry);
    commands.add("ssh_cancel_connection", ssh_cancel_connection);
    commands.add("ssh_confirm_fingerprint", ssh_confirm_fingerprint);
    commands.declare_event<JumpProgress>("ssh-jump-progress");
    commands.declare_event<PasswordServed>("ssh-password-served");
    commands.declare_event<HostKeyQuestion>("ssh-fingerprint-question-{}");
    commands.declare_event<HostKeyQuestion>("ssh-fingerprint-mismatch-{}");
    commands.declare_event<HostKeyTrusted>("ssh-fingerprint-saved-{}");
    commands.declare_event<HostKeyTrusted>("ssh-fingerprint-updated-{}");
    commands.declare_event<HostKeyTrusted>("ssh-fingerprint-seen");
    commands.declare_event<KeyDecryption>("ssh-key-decrypt-start");
    commands.declare_event<KeyDecryption>("ssh-key-decrypt-complete");
}

} // namespace velith::ssh
