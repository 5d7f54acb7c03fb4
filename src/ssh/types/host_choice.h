#pragma once

#include "ssh/types/destination.h"
#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <map>

namespace velith::ssh {

// The identities that sign in to a host and its jump hosts in place of what their records say.
struct ChosenLogins {
    std::optional<std::string> overrideIdentityId;
    json::Defaulted<std::map<std::string, std::string>> jumpOverrideIdentityIds; // by the jump hosts' ids
    // By host id, the hosts::DecryptedSshHost::login_digest that the host had when somebody typed or chose a
    // login for it. Connecting fails if it has another by now.
    json::Defaulted<std::map<std::string, std::string>> loginDigests;
    json::Defaulted<std::vector<std::string>> hardwareKeyTeamIds; // whose hosts take security keys only
};
BOOST_DESCRIBE_STRUCT(ChosenLogins, (),
                      (overrideIdentityId, jumpOverrideIdentityIds, loginDigests, hardwareKeyTeamIds))

// The host to connect to, and the logins to use on its route.
struct HostChoice : ChosenLogins {
    std::string hostEntryId;
    std::optional<std::string> connectionId; // by which progress, questions and a cancel name the attempt
    ChosenAddresses destination;

    std::optional<std::string> identity_for(const std::string& host_id) const {
        if (host_id == hostEntryId)
            return overrideIdentityId;
        const auto named = jumpOverrideIdentityIds.value.find(host_id);
        return named == jumpOverrideIdentityIds.value.end() ? std::nullopt : std::optional(named->second);
    }
};
BOOST_DESCRIBE_STRUCT(HostChoice, (ChosenLogins), (hostEntryId, connectionId, destination))

} // namespace velith::ssh
