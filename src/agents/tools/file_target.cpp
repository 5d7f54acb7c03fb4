#include "agents/tools/file_target.h"

#include "agents/policy/visible_text.h"
#include "agents/runtime/asking.h"
#include "sftp/elevation/start_sftp.h"
#include "utils/log.h"

namespace velith::agents::tools {

namespace {

namespace elevation = sftp::elevation;

constexpr int most_passwords = 3;

Result<void, std::string> root_still_shared(const Mandate& mandate) {
    const auto shares = TRY(mandate.runtime.still_valid(mandate.agent));
    const auto share = TRY(shares.usable(mandate.target.id));
    if (const auto decision = decide(share, mandate.action);
        const auto* refusal = std::get_if<Refuse>(&decision))
        return Fail(refusal->text);
    if (!mandate.target.still_leads_there(mandate.runtime.app()))
        return Fail(ssh::destination_changed);
    return {};
}

Result<SecureString, std::string> ask_for_password(const Mandate& mandate, ActivityKind kind,
                                                   const std::string& username, bool was_wrong) {
    auto request = mandate.new_question();
    request.kind = ApprovalKind::sudo_password;
    request.detail = visible_text(mandate.action.text);
    request.asRoot = true;
    request.action = kind;
    request.username = username;
    request.wrongPassword = if_true(was_wrong);
    TRY(root_still_shared(mandate));
    auto password = ask_password(mandate.runtime, mandate.agent, request);
    mandate.note_answer(password ? Verdict::once : password.error());
    if (!password)
        return Fail(password.error() == Verdict::deny
                        ? "The user did not give velith sudo's password; nothing was done as root."
                        : *refusal_of(password.error()));
    TRY(root_still_shared(mandate));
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
    TRY(root_still_shared(mandate));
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

Result<SharedSftp, std::string> root_sftp(const Mandate& mandate, ActivityKind kind,
                                          AgentConnection& connection) {
    TRY(root_still_shared(mandate));
    auto session = TRY(connection.root_sftp([&] { return open_as_root(mandate, kind, connection); },
                                            mandate.stop, mandate.latest_start()));
    TRY(root_still_shared(mandate));
    return session;
}

} // namespace

Result<FileTarget, std::string> FileTarget::open(const Mandate& mandate, ActivityKind kind) {
    const auto connection = TRY(mandate.connection());
    const auto session =
        TRY(mandate.action.as_root ? root_sftp(mandate, kind, *connection) : connection->sftp(mandate.stop));
    return FileTarget{connection, session, TRY(mandate.begin_on(*connection))};
}

} // namespace velith::agents::tools
