/*
 * Decides which host keys count at a place, and records what the user confirmed, approved or met.
 * Pins lie in a map under the text of their place, so an exact lookup is one search, while
 * questions about an address go through the pins and turn each text back into a place. Nothing
 * here reads or writes the disk: the changes are made to the object in memory.
 */
#include "hosts/known_hosts/known_hosts.h"

#include "hosts/known_hosts/endpoint.h"
#include "utils/json.h"

#include <algorithm>

namespace velith::ssh::known_hosts {

std::string Place::text() const {
    return way.empty() && !team_id ? endpoint : json::to_text(*this);
}

// Reverses Place::text(). A bare endpoint such as "db.example:22" isn't the JSON of a place, so
// reading it fails and the whole text becomes the endpoint.
static Place place_of(const std::string& text) {
    return json::read<Place>(text).value_or(Place{text});
}

// The texts of the places whose confirmed keys count for this one, itself first.
static std::array<std::string, 4> counting_for(const Place& place) {
    const auto& [endpoint, way, team_id] = place;
    // From narrow to wide: the place itself, the same way without the team, the same team without
    // jump hosts, the endpoint alone. For a plain place all four are the same text, which only
    // repeats a lookup.
    return {place.text(), Place{endpoint, way}.text(), Place{endpoint, {}, team_id}.text(), endpoint};
}

const Pin* KnownHosts::noted(const Place& place) const {
    const auto pin = pins.find(place.text());
    return pin == pins.end() ? nullptr : &pin->second;
}

const Pin* KnownHosts::confirmed(const Place& place, std::optional<std::string_view> fingerprint) const {
    // Without a fingerprint each pin is compared with its own, so the first confirmed one is
    // returned. With one, a confirmed pin for another key doesn't end the search: a wider place
    // may still match.
    for (const auto& counting : counting_for(place))
        if (const auto pin = pins.find(counting);
            pin != pins.end() && pin->second.confirmed &&
            pin->second.fingerprint == fingerprint.value_or(pin->second.fingerprint))
            return &pin->second;
    return nullptr;
}

bool KnownHosts::is_confirmed_by_any_way(std::string_view endpoint, std::string_view fingerprint) const {
    return std::ranges::any_of(pins, [&](const auto& pin) {
        if (!pin.second.confirmed || pin.second.fingerprint != fingerprint)
            return false;
        const auto place = place_of(pin.first);
        return place.endpoint == endpoint && !place.team_id;
    });
}

void KnownHosts::confirm(const Place& place, const std::string& fingerprint,
                         json::Omitted<std::string> type) {
    pins.insert_or_assign(place.text(), Pin{fingerprint, true, std::move(type)});
}

void KnownHosts::note(const Place& place, const std::string& fingerprint, json::Omitted<std::string> type) {
    // An existing pin stays as it is, with its confirmation. A new one starts unconfirmed, so
    // noting a key never makes it count as confirmed.
    auto& pin = pins.try_emplace(place.text(), fingerprint).first->second;
    if (pin.fingerprint == fingerprint)
        pin.type = std::move(type);
}

bool KnownHosts::is_approved(std::string_view host_id, std::string_view identity_id,
                             std::string_view fingerprint) const {
    return std::ranges::any_of(approvals, [&](const Approval& approval) {
        return approval.hostId == host_id && approval.identityId == identity_id &&
               approval.fingerprint == fingerprint;
    });
}

std::optional<std::string> KnownHosts::last_seen(const std::string& host_id,
                                                 std::string_view endpoint) const {
    const auto last = lastKeys.find(host_id);
    return last != lastKeys.end() && last->second.endpoint == endpoint
               ? std::optional(last->second.fingerprint)
               : std::nullopt;
}

void KnownHosts::approve(Approval approval) {
    // The fingerprint is left out of this comparison: an approval for a server's new key must
    // replace the old one instead of standing beside it.
    const auto earlier = std::ranges::find_if(approvals, [&](const Approval& earlier) {
        return earlier.hostId == approval.hostId && earlier.identityId == approval.identityId;
    });
    if (earlier == approvals.end())
        approvals.push_back(std::move(approval));
    else
        *earlier = std::move(approval);
}

void KnownHosts::forget(std::string_view hostname, std::uint16_t port,
                        const std::optional<std::string>& fingerprint) {
    const auto address = endpoint(hostname, port);
    const auto is_meant = [&](const std::string& met_at, const std::string& key) {
        // Without a fingerprint the key is compared with itself, so the address alone decides.
        return met_at == address && key == fingerprint.value_or(key);
    };
    std::erase_if(pins, [&](const auto& pin) {
        // The place is read back from the text, so pins behind jump hosts or of teams go too, not
        // only the one under the bare address.
        return is_meant(place_of(pin.first).endpoint, pin.second.fingerprint);
    });
    std::erase_if(approvals, [&](const Approval& approval) {
        return is_meant(approval.endpoint, approval.fingerprint);
    });
    std::erase_if(lastKeys,
                  [&](const auto& last) { return is_meant(last.second.endpoint, last.second.fingerprint); });
}

} // namespace velith::ssh::known_hosts
