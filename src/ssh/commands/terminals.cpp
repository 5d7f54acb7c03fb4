#include "ssh/commands/terminals.h"

#include "ssh/os_detect/detect.h"
#include "utils/base64.h"

namespace velith::ssh {

namespace {

Result<std::shared_ptr<SshSession>, SshError> find(SshSessionManager& sessions,
                                                   const std::string& session_id) {
    if (auto session = sessions.find(session_id))
        return session;
    return Fail(SshError::SessionNotFound(session_id));
}

Result<SharedRecord, SshError> find_record(SshSessionManager& sessions, const std::string& session_id) {
    if (auto record = sessions.record(session_id))
        return record;
    return Fail(SshError::SessionNotFound(session_id));
}

// Turns a failure to reach the terminal's channel into the error that the page gets.
Result<void, SshError> on_channel(const char* failure, const Result<void, std::string>& outcome) {
    if (outcome)
        return {};
    return Fail(SshError::Channel(failure + outcome.error()));
}

Result<void, SshError> ssh_send_data(SshSessionManager& sessions, const std::string& session_id,
                                     const Bytes& data) {
    if (sessions.hooks.typed)
        sessions.hooks.typed(session_id, data);
    return on_channel("Failed to send data: ", send_to_session(sessions, session_id, data));
}

Result<void, SshError> ssh_resize_terminal(SshSessionManager& sessions, const std::string& session_id,
                                           std::uint32_t columns, std::uint32_t rows) {
    return on_channel("Failed to resize terminal: ", resize_session(sessions, session_id, columns, rows));
}

Result<void, std::string> ssh_ack_output(SshSessionManager& sessions, const std::string& session_id,
                                         std::uint64_t bytes) {
    if (const auto session = sessions.find(session_id))
        session->credit().acknowledge(bytes);
    return {};
}

Result<void, SshError> ssh_disconnect(SshSessionManager& sessions, const std::string& session_id) {
    auto outcome = disconnect_session(sessions, session_id);
    if (sessions.hooks.gone)
        sessions.hooks.gone(session_id);
    return outcome;
}

struct SessionHistory {
    // In Base64. Lists of numbers would keep the page waiting twice as long.
    std::vector<std::string> chunks;
    std::vector<TerminalSize> sizes; // for which the chunks were printed
    std::optional<SessionEnd> ended;
};
BOOST_DESCRIBE_STRUCT(SessionHistory, (), (chunks, sizes, ended))

// The session stays locked until the answer is on its way. So the page has been sent all output of the
// history before the answer, and gets all later output after it.
Result<shell::Held<SessionHistory>, SshError> ssh_get_session_history(SshSessionManager& sessions,
                                                                      const std::string& session_id) {
    struct Guard {
        SharedRecord owner;
        Guarded<SessionRecord>::Lock record = owner->lock();
    };

    const auto guard = std::make_shared<Guard>(TRY(find_record(sessions, session_id)));
    SessionHistory history{{}, guard->record->history.sizes(), guard->record->end};
    for (const auto& chunk : guard->record->history.chunks())
        history.chunks.push_back(base64::encode(chunk));
    return shell::Held<SessionHistory>{std::move(history), guard};
}

Result<void, SshError> ssh_clear_session_history(SshSessionManager& sessions, const std::string& session_id) {
    TRY(find_record(sessions, session_id))->lock()->history.clear();
    return {};
}

Result<std::string, SshError> ssh_get_server_key(SshSessionManager& sessions, const std::string& session_id) {
    return TRY(find(sessions, session_id))->connection().server_key();
}

Result<std::optional<hosts::DetectedOs>, Refusal> ssh_detect_os(SshSessionManager& sessions,
                                                                const std::string& session_id) {
    return TRY(detect_os(TRY(find(sessions, session_id))->connection(), session_id));
}

} // namespace

Result<void, std::string> send_to_session(SshSessionManager& sessions, const std::string& session_id,
                                          ByteView bytes) {
    const auto session = find(sessions, session_id);
    return session ? (*session)->send(bytes) : Fail(session.error().display());
}

Result<void, std::string> resize_session(SshSessionManager& sessions, const std::string& session_id,
                                         std::uint32_t columns, std::uint32_t rows) {
    const auto session = find(sessions, session_id);
    return session ? (*session)->resize(columns, rows) : Fail(session.error().display());
}

Result<void, SshError> disconnect_session(SshSessionManager& sessions, const std::string& session_id) {
    if (const auto session = TRY(sessions.remove_session(session_id)))
        session->close();
    return {};
}

void register_terminal_commands(shell::Commands& commands) {
    commands.add("ssh_send_data", ssh_send_data);
    commands.add("ssh_resize_terminal", ssh_resize_terminal);
    commands.add("ssh_ack_output", ssh_ack_output);
    commands.add("ssh_disconnect", ssh_disconnect);
    commands.add("ssh_get_session_history", ssh_get_session_history);
    commands.add("ssh_clear_session_history", ssh_clear_session_history);
    commands.add("ssh_get_server_key", ssh_get_server_key);
    commands.add("ssh_detect_os", ssh_detect_os);
    commands.declare_byte_event("ssh-data-{}");
    commands.declare_event<std::optional<SessionEnd>>("ssh-disconnected-{}");
}

} // namespace velith::ssh
