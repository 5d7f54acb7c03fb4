#include "sftp/manager/privilege.h"

#include "sftp/elevation/start_sftp.h"
#include "sftp/files/failure.h"
#include "ssh/host_key/verifier.h"
#include "utils/number.h"
#include "utils/text.h"

namespace velith::sftp {

using namespace elevation;

Result<void, AppError> confirm_host_key(const shell::App& app, SftpSessionManager& sessions,
                                        const std::string& session_id) {
    const auto session = TRY(sessions.get_session(session_id));
    auto host = session->key_context;
    host.sends_password = true;
    const auto attempt = app.state<ssh::ConnectionManager>()->register_connection(session_id);
    const auto confirm = [&]() -> Result<void, std::string> {
        const auto verify =
            TRY(ssh::HostKeyVerifier::for_connection(app, sessions.owner_epoch(), {}, &attempt));
        return verify(host, session->ssh->server_key(), attempt.stop_token());
    };
    return reworded(confirm(), [](std::string& text) -> AppError { return IoError::other(std::move(text)); });
}

Result<SftpElevationOutcome, AppError> enable_elevation(SftpSessionManager& sessions,
                                                        const std::string& session_id,
                                                        std::optional<SecureString> password) {
    const auto session = TRY(sessions.get_session(session_id));
    const auto switching = session->elevation_lock.lock();
    if (auto info = *session->info.lock(); info.privilegeMode == SftpPrivilegeMode::Elevated)
        return Elevated{std::move(info)};

    const auto probe = TRY(reworded(probe_host(*session->ssh), elevation_error));
    log::info("[SFTP] enable_elevation: session {}: sudo {}, doas {}, sftp-server {}", session_id,
              probe.sudo.has_value(), probe.doas.has_value(), probe.sftp_server.value_or("(none)"));
    auto started = open_elevated_sftp(*session->ssh, probe, password);
    if (!started && started.error().kind == ElevationError::Kind::PasswordRequired)
        return PasswordRequired{};
    if (!started && started.error().kind == ElevationError::Kind::WrongPassword)
        return WrongPassword{};
    auto [sftp, tool] = TRY(reworded(std::move(started), elevation_error));

    // As root, the client trusts the links of root and of the account that signed in. If the host doesn't
    // tell that account's id, it trusts only root's.
    const auto uid = run_script(*session->ssh, nullptr, "id -u", probe_limits).value_or("");
    sftp->guard_paths(text::read_number<std::uint32_t>(text::trim(uid)).value_or(0));

    // Root can't see every folder: a home on the network, for one, may be the account's alone.
    TRY(step(sftp->real_path("/"), "enable_elevation", "The elevated sftp-server did not answer"));
    log::info("[SFTP] enable_elevation: session {} elevated through {}", session_id, tool.name());
    if (tool.method != SftpElevationMethod::Sudo)
        password.reset();
    return Elevated{session->set_elevated(std::make_shared<ElevatedBackend>(
        RootAccess{std::move(tool), std::move(password)}, std::move(sftp)))};
}

Result<SftpSessionInfo, AppError> disable_elevation(SftpSessionManager& sessions,
                                                    const std::string& session_id) {
    const auto session = TRY(sessions.get_session(session_id));
    const auto switching = session->elevation_lock.lock();
    auto info = session->clear_elevation();
    log::info("[SFTP] disable_elevation: session {} dropped root", session_id);
    return info;
}

} // namespace velith::sftp
