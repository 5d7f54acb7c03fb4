#include "sftp/manager/route_auth.h"

#include "ssh/auth/hardware_key.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::sftp {

namespace {

using Kind = ssh::CredentialFault::Kind;

constexpr char caller[] = "open_session_from_host_entry"; // as the log names it

AppError refusal(const ssh::CredentialFault& fault) {
    const auto log_error = [&](std::string_view what) { log::error("[SFTP] {}: {}", caller, what); };
    switch (fault.kind) {
    case Kind::no_credentials: log_error("Host has no default credentials"); break;
    case Kind::no_password: log_error("Password auth selected but no password"); break;
    case Kind::no_key: log_error("PublicKey auth selected but no ssh_key_id"); break;
    case Kind::no_identity: log_error("Identity auth selected but no identity_id"); break;
    case Kind::no_security_key:
    case Kind::no_key_handle:
    case Kind::other_kind: log_error(describe(fault)); break;
    case Kind::no_private_part:
        log_error(fmt::format("FIDO2 key {} has no private key. FIDO2 SFTP not supported.", fault.entry_id));
        return AppError::InvalidInput(
            fmt::format("FIDO2 key type '{}' is not supported for SFTP", fault.key_type));
    case Kind::not_loaded:
        log_error(fmt::format("{} not loaded: {}", fault.entry_kind, fault.entry_id));
        return AppError::NotFound(describe(fault));
    case Kind::other_vault:
        log::warn("[SFTP] {}: {} {} is not an entry of the host's team, refused", caller, fault.entry_kind,
                  fault.entry_id);
        return SshError::AuthenticationFailed(describe(fault));
    }
    return AppError::InvalidInput(describe(fault));
}

} // namespace

Result<ssh::Login, AppError> build_auth_method(const hosts::DecryptedSshHost& host,
                                               const vault::VaultManager& vault,
                                               const std::optional<std::string>& override_identity_id) {
    if (!override_identity_id && host.authType == hosts::SshHostAuthType::fido2_key) {
        log::error("[SFTP] {}: FIDO2 authentication is not supported for SFTP", caller);
        return Fail(AppError::InvalidInput(
            "FIDO2 hardware key authentication is not supported for SFTP. "
            "SFTP requires non-interactive authentication. Please use a regular SSH key or password."));
    }
    auto login = ssh::find_login(vault, host, override_identity_id);
    if (!login)
        return Fail(refusal(login.error()));
    if (std::holds_alternative<ssh::SecurityKeyLogin>(login->method)) {
        const auto& id = *login->key_entry_id;
        const auto& type = std::get<vault::SshKey>(vault.find(id)->entry).key_type;
        return Fail(refusal({.kind = Kind::no_private_part, .entry_id = id, .key_type = type}));
    }
    if (const auto* identity = std::get_if<ssh::IdentityLogin>(&login->method))
        log::info("[SFTP] {}: Identity - has_password: {}, has_ssh_key_id: {}", caller,
                  identity->password.has_value(), identity->ssh_key_id.has_value());
    return std::move(*login);
}

Result<ssh::RouteCredentials, AppError> prepare_route_auth(const hosts::DecryptedSshHost& target,
                                                           const ssh::jump::Route& route,
                                                           const vault::VaultManager& vault,
                                                           const SftpOpenSessionInput& input) {
    const auto admit = [&](const hosts::DecryptedSshHost& host, ssh::Login& login) -> Result<void, AppError> {
        if (auto passes = ssh::require_hardware_key(input.hardwareKeyTeamIds.value, host, login.method, true);
            !passes)
            return Fail(SshError::AuthenticationFailed(passes.error()));
        if (has_parsed_key(vault, login))
            log::info("[SFTP] {}: Using pre-parsed key for '{}'", caller, *login.key_entry_id);
        return {};
    };
    if (auto unchanged = ssh::require_unchanged(input, target, route); !unchanged)
        return Fail(SshError::ConnectionFailed(std::move(unchanged).error()));
    ssh::RouteCredentials credentials{TRY(build_auth_method(target, vault, input.overrideIdentityId)), {}};
    TRY(admit(target, credentials.target));

    ssh::HopPosition position{0, static_cast<std::uint32_t>(route.size())};
    for (const auto& [id, host] : route) {
        ++position.index;
        auto login = build_auth_method(host, vault, input.identity_for(id));
        if (!login)
            return Fail(SshError::ConnectionFailed(fmt::format("Jump host {}/{} \"{}\": {}", position.index,
                                                               position.count, host.name,
                                                               login.error().user_message())));
        TRY(admit(host, *login));
        auto context = ssh::HostKeyContext::for_host(id, host, login->method, position);
        credentials.hops.push_back({std::move(*login), std::move(context)});
    }
    return credentials;
}

bool has_parsed_key(const vault::VaultManager& vault, const ssh::Login& login) {
    return login.key_entry_id && vault.get_parsed_key(*login.key_entry_id);
}

} // namespace velith::sftp
