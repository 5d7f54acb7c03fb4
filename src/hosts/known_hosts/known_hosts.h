#pragma once

#include "utils/json_set.h"
#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace velith::ssh::known_hosts {

// Whose hosts a key was confirmed for, if none was one's own.
struct TeamHost {
    std::set<std::string> teams;
    std::string way; // through which jump hosts they were reached

    bool operator==(const TeamHost&) const = default;
};
BOOST_DESCRIBE_STRUCT(TeamHost, (), (teams, way))

// The host key that an account trusts at one endpoint.
struct Pin {
    std::string fingerprint; // "SHA256:…"
    bool confirmed = false;  // by the user, on this device
    json::Omitted<TeamHost> only_for = {};

    bool operator==(const Pin&) const = default;
};
BOOST_DESCRIBE_STRUCT(Pin, (), (fingerprint, confirmed, only_for))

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

enum class CredentialCheck : std::uint8_t { none, other_endpoint, other_fingerprint, approved };

// What one account trusts on this device.
struct KnownHosts {
    using Pins = std::map<std::string, Pin>; // by endpoint

    Pins pins;
    std::vector<Approval> approvals;

    // The same for each way through jump hosts, by which one address can lead to another machine. A way that
    // has none yet is judged by `pins`, which also get the first key that is confirmed behind a jump host.
    json::OmittedWhenEmpty<std::map<std::string, Pins>> pins_by_way = {};

    // A pin takes precedence over the fingerprint that came with the synced host record. `way` is empty
    // without jump hosts.
    std::optional<std::string> expected_fingerprint(const std::string& endpoint,
                                                    const std::optional<std::string>& synced,
                                                    const std::string& way = "") const;
    bool is_confirmed(const std::string& endpoint, std::string_view fingerprint,
                      const std::string& way = "") const;
    // Whether it was confirmed so that it counts in place of another key in the record of a host. `team` is
    // the team of that host; nothing for one's own.
    bool outweighs_record(const std::string& endpoint, std::string_view fingerprint, const std::string& way,
                          const std::optional<std::string>& team) const;
    // `team` is that of the host about which the user was asked.
    void confirm(const std::string& endpoint, const std::string& fingerprint, const std::string& way,
                 const std::optional<std::string>& team);
    // Leaves what is known already.
    void note(const std::string& endpoint, const std::string& fingerprint, const std::string& way);
    CredentialCheck check_credential(std::string_view host_id, std::string_view identity_id,
                                     std::string_view endpoint, std::string_view fingerprint) const;
    // Replaces an earlier approval for the same host and identity.
    void approve(Approval approval);
    // Removes the endpoint's pin and approvals. False when there were none.
    bool forget(std::string_view hostname, std::uint16_t port);

    bool operator==(const KnownHosts&) const = default;
};
BOOST_DESCRIBE_STRUCT(KnownHosts, (), (pins, approvals, pins_by_way))

} // namespace velith::ssh::known_hosts
