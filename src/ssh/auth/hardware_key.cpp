/*
 * Lets a login pass when the host has no team or one not in the list, and for the rest passes just
 * terminal logins with a security key, marking them on the way.
 */
#include "ssh/auth/hardware_key.h"

#include "utils/log.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::ssh {

Result<void, std::string> require_hardware_key(std::span<const std::string> team_ids,
                                               const hosts::DecryptedSshHost& host, AuthMethodParams& method,
                                               bool for_files) {
    if (!host.teamId || std::ranges::find(team_ids, *host.teamId) == team_ids.end())
        return {};
    if (auto* security_key = std::get_if<SecurityKeyLogin>(&method); security_key && !for_files) {
        // authenticate_session hands this mark to sign_in, which then holds the password back once
        // the key is refused.
        security_key->password_needs_key = true;
        return {};
    }
    log::warn("[SSH] Host of team {} needs a hardware key - refusing", *host.teamId);
    // `for_files` is tested first, so a security key login gets the SFTP text too.
    const auto* advice =
        for_files
            ? "SFTP cannot sign in with a FIDO2 security key yet, so its hosts are open in the terminal "
              "only."
        : std::holds_alternative<IdentityLogin>(method)
            ? "An identity cannot sign in with a FIDO2 security key yet: set the host itself to sign in with "
              "its FIDO2 key."
            : "Sign in with a FIDO2 security key.";
    return Fail(fmt::format("\"{}\" belongs to a team whose organization takes hardware keys only. {}",
                            host.name, advice));
}

} // namespace velith::ssh
