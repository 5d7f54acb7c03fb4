#include "hosts/known_hosts/known_hosts.h"

#include "hosts/known_hosts/endpoint.h"
#include "utils/json.h"

#include <algorithm>

namespace velith::ssh::known_hosts {

std::string Place::text() const {
    return way.empty() && !team_id ? endpoint : json::to_text(*this);
}

std::optional<std::string> KnownHosts::noted(const Place& place) const {
    const auto pin = pins.find(place.text());
    return pin == pins.end() ? std::nullopt : std::optional(pin->second.fingerprint);
}

bool KnownHosts::is_confirmed(const Place& place, std::string_view fingerprint) const {
    const auto& [endpoint, way, team_id] = place;
    const Place places[] = {place, {endpoint, way}, {endpoint, {}, team_id}, {endpoint}};
    return std::ranges::any_of(places, [&](const Place& counting) {
        const auto pin = pins.find(counting.text());
        return pin != pins.end() && pin->second == Pin{std::string(fingerprint), true};
    });
}

void KnownHosts::confirm(const Place& place, const std::string& fingerprint) {
    pins.insert_or_assign(place.text(), Pin{fingerprint, true});
}

void KnownHosts::note(const Place& place, const std::string& fingerprint) {
    pins.try_emplace(place.text(), fingerprint, false);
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
    const auto pins_gone = std::erase_if(pins, [&](const auto& pin) {
        const auto place = json::read<Place>(pin.first);
        return (place ? place->endpoint : pin.first) == forgotten;
    });
    const auto approvals_gone =
        std::erase_if(approvals, [&](const Approval& approval) { return approval.endpoint == forgotten; });
    return pins_gone + approvals_gone > 0;
}

} // namespace velith::ssh::known_hosts
