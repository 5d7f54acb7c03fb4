/*
 * Gathers what has to be known about a host when its key is checked, out of the stored host and
 * the chosen credentials, and derives from it the place that stands for the host among the known
 * ones.
 */
#include "ssh/types/login.h"

#include "hosts/known_hosts/endpoint.h"

namespace velith::ssh {

// `way` and `former_place` keep their empty defaults here, so place() sees no jump hosts until the
// caller fills `way`.
HostKeyContext HostKeyContext::for_host(const std::string& host_id, const hosts::DecryptedSshHost& host,
                                        const AuthMethodParams& method, std::optional<HopPosition> hop) {
    const auto* identity = std::get_if<IdentityLogin>(&method);
    const auto* security_key = std::get_if<SecurityKeyLogin>(&method);
    return {
        .host_id = host_id,
        .host_name = host.name,
        .hostname = host.host,
        .port = host.port,
        .synced_fingerprint = host.serverFingerprint,
        .sends_password = std::holds_alternative<PasswordLogin>(method) ||
                          (identity && identity->password.has_value()) ||
                          (security_key && security_key->password.has_value()),
        .hop = hop,
        .team_id = host.teamId,
    };
}

known_hosts::Place HostKeyContext::place() const {
    return {known_hosts::endpoint(hostname, port), way, team_id};
}

} // namespace velith::ssh
