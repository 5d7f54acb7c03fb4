#include "agents/tools/file_target.h"

#include "agents/policy/visible_text.h"
#include "agents/runtime/asking.h"
#include "sftp/elevation/start_sftp.h"
#include "utils/log.h"

namespace velith::agents::tools {

namespace {

namespace elevation = sftp::elevation;

constexpr int most_passwords = 3;

Result<SecureString, std::string> ask_for_password(const Mandate& mandate, ActivityKind kind,
                                                   const std::string& username, bool was_wrong) {
    auto request = mandate.new_question();
    request.kind = ApprovalKind::sudo_password;
    request.detail = visible_text(mandate.action.text);
    request.asRoot = true;
    request.action = kind;
    request.username = username;
    request.wrongPassword = if_true(was_wrong);
    TRY(mandate.recheck());
    auto password = ask_password(mandate.runtime, mandate.agent, request);
    mandate.note_answer(password ? Verdict::once : password.error());
    if (!password)
        return Fail(password.error() == Verdict::deny
                        ? "The user did not give velith sudo's password; nothing was done as root."
                        : *refusal_of(password.error()));
    TRY(mandate.recheck());
    return std::move(*password);
}

// A login by key may have led here without a question about the host's key.
Result<void, std::string> require_confirmed_key(const Mandate& mandate, const AgentConnection& connection) {
    const auto verify =
        TRY(ssh::HostKeyVerifier::for_connection(mandate.runtime.app(), mandate.agent.owner_epoch, {}));
    auto host = connection.key_context();
    host.sends_password = true;
    if (!verify(host, connection.ssh().server_key(), mandate.stop))
        return Fail("Switch to root once in its files in velith, which confirms its host key.");
    return {};
}

Result<SharedSftp, std::string> open_as_root(const Mandate& mandate, ActivityKind kind,
                                             AgentConnection& connection) {
    // The rights may have changed while this call waited for another that asked the user for the password.
    TRY(mandate.recheck());
    const auto probe = elevation::probe_host(connection.ssh());
    if (!probe)
        return Fail(probe.error().user_message());
    std::optional<SecureString> password;
    for (int refused = 0;;) {
        const auto opened = elevation::open_elevated_sftp(connection.ssh(), *probe, password);
        if (opened) {
            log::info("[Agents] Files as root through {}", opened->tool.name());
            // Only links of root (0) are trusted, not those of the account that signed in: the agent acts as
            // that account and could have made them.
            opened->sftp->guard_paths(0);
            return opened->sftp;
        }
        using enum elevation::ElevationError::Kind;
        const auto failure = opened.error().kind;
        const bool asks =
            failure == WrongPassword ? ++refused < most_passwords : failure == PasswordRequired && !password;
        if (!asks)
            return Fail(opened.error().user_message());
        password.reset();
        TRY(require_confirmed_key(mandate, connection));
        password = TRY(ask_for_password(mandate, kind, connection.username, refused > 0));
    }
}

} // namespace

Result<FileTarget, std::string> FileTarget::open(const Mandate& mandate, ActivityKind kind) {
    const auto connection = TRY(mandate.connection());
    const auto open_root = [&] { return open_as_root(mandate, kind, *connection); };
    const auto session =
        TRY(mandate.action.as_root ? connection->root_sftp(open_root, mandate.stop, mandate.latest_start())
                                   : connection->sftp(mandate.stop));
    return FileTarget{connection, session, TRY(mandate.begin_on(*connection))};
}

} // namespace velith::agents::tools
