#pragma once

#include "ssh/types/destination.h"
#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <map>
#include <vector>

namespace velith::ssh {

enum class SessionLogChoice : std::uint8_t { on, off };

// The session that a terminal had before it was connected anew. Its text stays above that of the new one.
struct ContinuedSession {
    std::string sessionId;
    std::string divider; // what the terminal prints between the two
};
BOOST_DESCRIBE_STRUCT(ContinuedSession, (), (sessionId, divider))

// What a page asks for when it opens a terminal.
struct SshConnectInput {
    std::string hostEntryId;
    std::optional<std::string> connectionId; // names the attempt; sessionId names the terminal that it opens
    std::optional<std::string> sessionId;
    std::optional<std::string> overrideIdentityId;
    json::Defaulted<std::map<std::string, std::string>> jumpOverrideIdentityIds; // by the jump hosts' ids
    json::Defaulted<std::map<std::string, std::string>> loginDigests;            // see ssh::LoginDigests
    json::Defaulted<std::vector<std::string>> hardwareKeyTeamIds;
    ChosenAddresses destination;
    std::optional<SessionLogChoice> sessionLog; // for this host; otherwise the general setting counts
    json::Defaulted<std::vector<std::string>> sessionLogAllowedTeamIds;
    std::optional<ContinuedSession> continues;
};
BOOST_DESCRIBE_STRUCT(SshConnectInput, (),
                      (hostEntryId, connectionId, sessionId, overrideIdentityId, jumpOverrideIdentityIds,
                       loginDigests, hardwareKeyTeamIds, destination, sessionLog, sessionLogAllowedTeamIds,
                       continues))

} // namespace velith::ssh

template <>
inline constexpr auto velith::json::words<velith::ssh::SessionLogChoice> =
    std::to_array<velith::json::Word<velith::ssh::SessionLogChoice>>(
        {{velith::ssh::SessionLogChoice::on, "on"}, {velith::ssh::SessionLogChoice::off, "off"}});
