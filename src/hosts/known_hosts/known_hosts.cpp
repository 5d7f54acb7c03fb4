#include "hosts/known_hosts/known_hosts.h"

#include "hosts/known_hosts/endpoint.h"
#include "utils/json.h"

#include <algorithm>

namespace velith::ssh::known_hosts {

std::string Place::text() const {
    return way.empty() && !team_id ? endpoint : json::to_text(*this);
}

// The texts of the places whose confirmed keys count for this one, itself first.
static std::array<std::string, 4> counting_for(const Place& place) {
    const auto& [endpoint, way, team_id] = place;
    return {place.text(), Place{endpoint, way}.text(), Place{endpoint, {}, team_id}.text(), endpoint};
}

const Pin* KnownHosts::noted(const Place& place) const {
    const auto pin = pins.find(place.text());
    return pin == pins.end() ? nullptr : &pin->second;
}

bool KnownHosts::is_confirmed(const Place& place, std::string_view fingerprint) const {
    return std::ranges::any_of(counting_for(place), [&](const std::string& counting) {
        const auto pin = pins.find(counting);
        return pin != pins.end() && pin->second.confirmed && pin->second.fingerprint == fingerprint;
    });
}

const Pin* KnownHosts::confirmed(const Place& place) const {
    for (const auto& counting : counting_for(place))
        if (const auto pin = pins.find(counting); pin != pins.end() && pin->second.confirmed)
            return &pin->second;
    return nullptr;
}

void KnownHosts::confirm(const Place& place, const std::string& fingerprint,
                         json::Omitted<std::string> type) {
    pins.insert_or_assign(place.text(), Pin{fingerprint, true, std::move(type)});
}

void KnownHosts::note(const Place& place, const std::string& fingerprint, json::Omitted<std::string> type) {
    pins.try_emplace(place.text(), fingerprint, false, std::move(type));
}

bool KnownHosts::note_type(const Place& place, std::string_view fingerprint, const std::string& type) {
    bool has_changed = false;
    for (const auto& counting : counting_for(place))
        if (const auto pin = pins.find(counting);
            pin != pins.end() && pin->second.fingerprint == fingerprint && !pin->second.type) {
            pin->second.type = type;
            has_changed = true;
        }
    return has_changed;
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

bool KnownHosts::forget(const Place& place, const std::optional<std::string>& recorded) {
    const auto* known = noted(place) || recorded ? noted(place) : confirmed(place);
    const auto key = known ? known->fingerprint : recorded;
    std::size_t gone = pins.erase(place.text());
    for (const auto& counting : counting_for(place))
        if (const auto pin = pins.find(counting); pin != pins.end() && pin->second.fingerprint == key) {
            pins.erase(pin);
            ++gone;
        }
    gone += std::erase_if(approvals, [&](const Approval& approval) {
        return approval.endpoint == place.endpoint && approval.fingerprint == key;
    });
    return gone > 0;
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
