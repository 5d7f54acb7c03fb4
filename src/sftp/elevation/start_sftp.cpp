#include "sftp/elevation/start_sftp.h"

#include "sftp/elevation/run_script.h"
#include "sftp/elevation/server_stream.h"
#include "utils/log.h"
#include "utils/tasks.h"

namespace velith::sftp::elevation {

namespace {

using Kind = ElevationError::Kind;

// How long a command that has closed its output is given to say why.
constexpr std::chrono::seconds last_words(2);

} // namespace

Result<std::shared_ptr<SftpClient>, ElevationError>
start_sftp(ssh::SshConnection& connection, const std::string& command_line, const ElevationTool& tool,
           std::optional<PasswordPrompt> prompt, std::chrono::milliseconds timeout) {
    const bool asks_for_password = prompt.has_value();
    const auto command =
        std::make_shared<ServerCommand>(TRY(open_exec(connection, command_line)), std::move(prompt));
    auto& pump = command->pump();
    const auto give_up = [&](bool is_late) {
        const auto& observed = pump.observed();
        abandon(command->channel(), observed);
        if (is_late)
            return Fail(ElevationError{Kind::TimedOut, observed.stderr_log.summary(), tool.name()});
        return Fail(failure(observed, tool));
    };

    // The client starts only after the password was sent: sudo would take its first request for the password.
    if (asks_for_password) {
        const tasks::TimeLimit asking(tasks::program_end(), timeout);
        while (!pump.is_password_sent() && pump.step(asking.token())) {
        }
        if (!pump.is_password_sent())
            return give_up(!pump.has_ended());
    }

    const auto client =
        SftpClient::start(ServerCommand::stream_of(command), tasks::program_end(), system_time(), timeout);
    if (client) {
        command->channel().receive_window(receive_window);
        command->leave_to_stream();
        return *client;
    }
    if (client.error().kind == SftpError::Kind::timeout)
        return give_up(true);
    log::debug("[SFTP] elevation: SFTP did not start: {}", client.error().text);
    pump.run(tasks::TimeLimit(tasks::program_end(), last_words).token());
    return give_up(false);
}

Result<HostProbe, ElevationError> probe_host(ssh::SshConnection& connection) {
    return parse_probe(TRY(run_script(connection, nullptr, probe_script(), probe_limits)));
}

Result<ElevatedSftp, ElevationError> open_elevated_sftp(ssh::SshConnection& connection,
                                                        const HostProbe& probe,
                                                        const std::optional<SecureString>& password) {
    const auto tools = probe.tools();
    if (tools.empty())
        return Fail(ElevationError{Kind::NoTool});
    if (!probe.sftp_server)
        return Fail(ElevationError{Kind::NoSftpServer});
    if (password)
        TRY(check_sendable(*password));

    const auto program = posix_quote(*probe.sftp_server);
    std::string last_refusal;
    for (const auto& tool : tools) {
        log::info("[SFTP] elevation: trying {} without a password", tool.name());
        auto started = start_sftp(connection, tool.without_password(program), tool);
        if (started || started.error().kind != Kind::Refused)
            return ElevatedSftp{TRY(std::move(started)), tool};
        last_refusal = started.error().detail;
    }

    const auto& sudo = tools.front();
    if (sudo.method != SftpElevationMethod::Sudo)
        return Fail(ElevationError{Kind::DoasNeedsPassword, last_refusal});
    if (!password)
        return Fail(ElevationError{Kind::PasswordRequired});
    log::info("[SFTP] elevation: trying sudo with a password");
    const auto marker = nonce("PROMPT");
    auto sftp = TRY(
        start_sftp(connection, sudo.with_password(marker, program), sudo, PasswordPrompt{marker, *password}));
    return ElevatedSftp{std::move(sftp), sudo};
}

} // namespace velith::sftp::elevation
