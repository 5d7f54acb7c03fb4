#include "hosts/known_hosts/known_hosts.h"

#include "hosts/known_hosts/endpoint.h"

#include <algorithm>

namespace velith::ssh::known_hosts {

std::optional<std::string> KnownHosts::expected_fingerprint(const std::string& endpoint,
                                                            const std::optional<std::string>& synced) const {
    const auto pin = pins.find(endpoint);
    return pin == pins.end() ? synced : pin->second.fingerprint;
}

bool KnownHosts::is_confirmed(const std::string& endpoint, std::string_view fingerprint) const {
    const auto pin = pins.find(endpoint);
    return pin != pins.end() && pin->second.confirmed && pin->second.fingerprint == fingerprint;
}

CredentialCheck KnownHosts::check_credential(std::string_view host_id, std::string_view identity_id,
                                             std::string_view endpoint, std::string_view fingerprint) const {
    const auto approval = std::ranges::find_if(approvals, [&](const Approval& approval) {
        return approval.hostId == host_id && approval.identityId == identity_id;
    });
    if (approval == approvals.end())
        return CredentialCheck::none;
    if (approval->endpoint != endpoint)
        return CredentialCheck::other_endpoint;
    return approval->fingerprint == fingerprint ? CredentialCheck::approved
                                                : CredentialCheck::other_fingerprint;
}

void KnownHosts::approve(Approval approval) {
    std::erase_if(approvals, [&](const Approval& earlier) {
        return earlier.hostId == approval.hostId && earlier.identityId == approval.identityId;
    });
    approvals.push_back(std::move(approval));
}

bool KnownHosts::forget(std::string_view hostname, std::uint16_t port) {
    const auto forgotten = endpoint(hostname, port);
    const auto pins_gone = pins.erase(forgotten);
    const auto approvals_gone =
        std::erase_if(approvals, [&](const Approval& approval) { return approval.endpoint == forgotten; });
    return pins_gone + approvals_gone > 0;
}

} // namespace velith::ssh::known_hosts
