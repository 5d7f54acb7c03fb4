#include "hosts/known_hosts/known_hosts.h"

#include "hosts/known_hosts/endpoint.h"

#include <algorithm>

namespace velith::ssh::known_hosts {

static const Pin* find_pin(const KnownHosts& known, const std::string& endpoint, const std::string& way) {
    if (const auto own = known.pins_by_way.find(way); own != known.pins_by_way.end())
        if (const auto pin = own->second.find(endpoint); pin != own->second.end())
            return &pin->second;
    const auto pin = known.pins.find(endpoint);
    return pin == known.pins.end() ? nullptr : &pin->second;
}

std::optional<std::string> KnownHosts::expected_fingerprint(const std::string& endpoint,
                                                            const std::optional<std::string>& synced,
                                                            const std::string& way) const {
    const auto* pin = find_pin(*this, endpoint, way);
    return pin ? pin->fingerprint : synced;
}

bool KnownHosts::is_confirmed(const std::string& endpoint, std::string_view fingerprint,
                              const std::string& way) const {
    const auto* pin = find_pin(*this, endpoint, way);
    return pin && pin->confirmed && pin->fingerprint == fingerprint;
}

// A teammate's host can have any address, and their jump host can lead from there to any machine. So a key
// that was confirmed for a team's host tells nothing of hosts outside that team, unless both are reached
// without jump hosts.
bool KnownHosts::outweighs_record(const std::string& endpoint, std::string_view fingerprint,
                                  const std::string& way, const std::optional<std::string>& team) const {
    if (!is_confirmed(endpoint, fingerprint, way))
        return false;
    const auto& only_for = find_pin(*this, endpoint, way)->only_for;
    return !only_for || (team && only_for->teams.contains(*team)) || (way.empty() && only_for->way.empty());
}

void KnownHosts::confirm(const std::string& endpoint, const std::string& fingerprint, const std::string& way,
                         const std::optional<std::string>& team) {
    Pin confirmed{fingerprint, true};
    if (team)
        confirmed.only_for = TeamHost{{*team}, way};
    const auto replace = [&](Pin& pin) {
        const bool is_known = pin.confirmed && pin.fingerprint == fingerprint && team;
        if (is_known && (!pin.only_for || pin.only_for->way.empty()))
            return; // that counts for more hosts
        // Otherwise the hosts of two teams would ask by turns, as long as nobody corrects their records.
        if (is_known && pin.only_for->way == way)
            pin.only_for->teams.insert(*team);
        else
            pin = confirmed;
    };
    // Whoever owns a jump host decides what is behind it, but not which key another way leads to.
    if (const auto [pin, is_new] = pins.try_emplace(endpoint, confirmed);
        !is_new && (way.empty() || pin->second.fingerprint == fingerprint))
        replace(pin->second);
    if (!way.empty())
        replace(pins_by_way[way][endpoint]);
}

void KnownHosts::note(const std::string& endpoint, const std::string& fingerprint, const std::string& way) {
    pins.try_emplace(endpoint, fingerprint, false);
    if (!way.empty())
        pins_by_way[way].try_emplace(endpoint, fingerprint, false);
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
    auto pins_gone = pins.erase(forgotten);
    for (auto& [way, own] : pins_by_way)
        pins_gone += own.erase(forgotten);
    std::erase_if(pins_by_way, [](const auto& way) { return way.second.empty(); });
    const auto approvals_gone =
        std::erase_if(approvals, [&](const Approval& approval) { return approval.endpoint == forgotten; });
    return pins_gone + approvals_gone > 0;
}

} // namespace velith::ssh::known_hosts
