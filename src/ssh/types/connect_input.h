#pragma once

#include "ssh/types/host_choice.h"

#include <boost/describe/class.hpp>
#include <cstdint>

namespace velith::ssh {

enum class SessionLogChoice : std::uint8_t { on, off };

// The session that a terminal had before it was connected anew. Its text stays above that of the new one.
struct ContinuedSession {
    std::string sessionId;
    std::string divider; // what the terminal prints between the two
};
BOOST_DESCRIBE_STRUCT(ContinuedSession, (), (sessionId, divider))

// What a page asks for when it opens a terminal.
struct SshConnectInput : HostChoice {
    std::optional<std::string> sessionId;
    std::optional<SessionLogChoice> sessionLog; // for this host; otherwise the general setting counts
    json::Defaulted<std::vector<std::string>> sessionLogAllowedTeamIds;
    std::optional<ContinuedSession> continues;
};
BOOST_DESCRIBE_STRUCT(SshConnectInput, (HostChoice),
                      (sessionId, sessionLog, sessionLogAllowedTeamIds, continues))

} // namespace velith::ssh

template <>
inline constexpr auto velith::json::words<velith::ssh::SessionLogChoice> =
    std::to_array<velith::json::Word<velith::ssh::SessionLogChoice>>(
        {{velith::ssh::SessionLogChoice::on, "on"}, {velith::ssh::SessionLogChoice::off, "off"}});
