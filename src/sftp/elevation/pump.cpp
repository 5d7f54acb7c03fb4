#include "sftp/elevation/pump.h"

#include "utils/log.h"
#include "utils/tasks.h"

namespace velith::sftp::elevation {

Result<std::unique_ptr<ssh::Channel>, ElevationError> open_exec(ssh::SshConnection& connection,
                                                                const std::string& command_line,
                                                                const std::function<bool()>& wait_for_room) {
    ssh::SshConnection::Opened channel;
    do
        channel = connection.exec("env LC_MESSAGES=C " + command_line, tasks::program_end(),
                                  std::chrono::steady_clock::now() + start_deadline);
    while (!channel && channel.error().is_refused_channel() && wait_for_room && wait_for_room());
    if (channel)
        return std::move(*channel);
    const auto& error = channel.error();
    const auto* phrase =
        error.is_refused_request() ? "Failed to run a remote command: " : "Failed to open an SSH channel: ";
    // The page recognises a lost session by the text of connection_lost().
    const auto why = error.kind == ssh::ConnectionError::Kind::lost ? connection_lost().detail : error.text;
    return Fail(ElevationError{ElevationError::Kind::Channel, phrase + why});
}

Pump::Pump(ssh::Channel& channel, StdoutTarget& target, std::optional<PasswordPrompt> prompt)
    : channel_(channel), target_(target), prompt_(std::move(prompt)) {
    if (prompt_)
        observed_.stderr_log = StderrLog(prompt_->marker);
}

bool Pump::step(const std::stop_token& stop) {
    // The token is checked before the channel: a host that never stops printing always has a next message.
    if (has_ended_ || stop.stop_requested())
        return false;
    const auto event = channel_.next(stop);
    if (!event && stop.stop_requested())
        return false;
    if (!event || !take(*event, stop)) {
        has_ended_ = true;
        target_.close();
        prompt_.reset();
    }
    return !has_ended_;
}

void Pump::run(const std::stop_token& stop) {
    while (step(stop)) {
    }
}

bool Pump::take(const ssh::ChannelEvent& event, const std::stop_token& stop) {
    using enum ssh::ChannelEvent::Kind;
    switch (event.kind) {
    case data: return target_.accept(observed_, as_text(event.bytes));
    case error_data: return take_stderr(as_text(event.bytes), stop);
    case end_of_file: target_.close(); return true; // the exit status may still come
    case exit_status:
    case exit_signal:
        observed_.exit_status = event.kind == exit_status ? std::optional(event.status) : std::nullopt;
        observed_.exited = true;
        return true;
    case lost: observed_.is_lost = true; break;
    case closed: break;
    }
    return false;
}

bool Pump::take_stderr(std::string_view chunk, const std::stop_token& stop) {
    observed_.stderr_log.append(chunk);
    const auto prompts = observed_.stderr_log.prompts();
    return prompts == 0 || (prompts == 1 && (is_password_sent_ || write_password(stop)));
}

bool Pump::write_password(const std::stop_token& stop) {
    auto line = std::exchange(prompt_, std::nullopt)->password;
    line.push_back('\n');
    const auto written = channel_.write_all(as_bytes(line.view()), stop);
    if (!written)
        log::warn("[SFTP] elevation: could not send the password: {}", written.error());
    is_password_sent_ = written.has_value();
    return is_password_sent_;
}

void abandon(ssh::Channel& channel, const Observed& observed) {
    if (!observed.exited)
        (void)channel.signal("INT");
    channel.close();
}

} // namespace velith::sftp::elevation
