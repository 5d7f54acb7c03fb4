#pragma once

#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace velith::ssh::known_hosts {

// A host key that the person has confirmed counts for that address, that way through jump hosts and that
// vault. Until there is one, velith sends no password.
//
// - That goes for all passwords: those to sign in, for sudo and for agents.
// - One's own key also counts for teams' hosts that are reached the same way.
// - One that was confirmed without jump hosts counts behind any, for the same hosts.
// - One's own host, which nobody else can change, keeps its key whichever way leads there.
// - A tab that is connected again keeps the key of its host.
// - Where the person trusts a server's new key, the old one ends by all ways.

// Where a key is met: a teammate's host can have any address, and a jump host can lead from there to any
// machine.
struct Place {
    std::string endpoint;
    std::vector<std::string> way = {};       // the endpoints of the jump hosts
    std::optional<std::string> team_id = {}; // nothing for one's own host

    // For one's own host without jump hosts only the endpoint: files from before 2027 know no other places,
    // and their keys serve on for all hosts.
    std::string text() const;

    bool operator==(const Place&) const = default;
};
BOOST_DESCRIBE_STRUCT(Place, (), (endpoint, way, team_id))

// The host key that an account trusts at one place.
struct Pin {
    std::string fingerprint; // "SHA256:…"
    bool confirmed = false;  // by the user, on this device
    // "ssh-ed25519"; missing in files from before 2027. A server can get another key beside the one that is
    // known, so it is asked for that type first.
    json::Omitted<std::string> type = {};

    bool operator==(const Pin&) const = default;
};
BOOST_DESCRIBE_STRUCT(Pin, (), (fingerprint, confirmed, type))

// The user's approval to sign in to a host with an identity that isn't the host's own. It is valid as long as
// the server stays the same. There is at most one for a host and an identity.
struct Approval {
    std::string hostId;
    std::string identityId;
    std::string endpoint;
    std::string fingerprint;

    bool operator==(const Approval&) const = default;
};
BOOST_DESCRIBE_STRUCT(Approval, (), (hostId, identityId, endpoint, fingerprint))

// The key that a host had when it was last reached, by whichever way.
struct LastKey {
    std::string endpoint;
    std::string fingerprint;

    bool operator==(const LastKey&) const = default;
};
BOOST_DESCRIBE_STRUCT(LastKey, (), (endpoint, fingerprint))

// What one account trusts on this device.
struct KnownHosts {
    std::map<std::string, Pin> pins; // by the texts of their places
    std::vector<Approval> approvals;
    // Of teams' hosts, by their ids: teammates can take the key out of a host's record and change its way.
    json::OmittedWhenEmpty<std::map<std::string, LastKey>> lastKeys = {};

    // The key that the server had here until now, confirmed or not.
    const Pin* noted(const Place& place) const;
    // The confirmed key that counts here: that one, or any.
    const Pin* confirmed(const Place& place, std::optional<std::string_view> fingerprint = {}) const;
    // Whether this key was confirmed for one's own host at that address, by whichever way.
    bool is_confirmed_by_any_way(std::string_view endpoint, std::string_view fingerprint) const;
    void confirm(const Place& place, const std::string& fingerprint, json::Omitted<std::string> type = {});
    // Leaves another key that is known here, and adds the type to the same one.
    void note(const Place& place, const std::string& fingerprint, json::Omitted<std::string> type = {});
    bool is_approved(std::string_view host_id, std::string_view identity_id,
                     std::string_view fingerprint) const;
    // The key that a team's host had when it was last reached, if that was at this address.
    std::optional<std::string> last_seen(const std::string& host_id, std::string_view endpoint) const;
    // Replaces an earlier approval for the same host and identity.
    void approve(Approval approval);
    // Forgets the servers with this address, or only the one with that key, wherever their keys count, and
    // what was approved for them.
    void forget(std::string_view hostname, std::uint16_t port,
                const std::optional<std::string>& fingerprint = {});

    bool operator==(const KnownHosts&) const = default;
};
BOOST_DESCRIBE_STRUCT(KnownHosts, (), (pins, approvals, lastKeys))

} // namespace velith::ssh::known_hosts
