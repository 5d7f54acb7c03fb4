#pragma once

#include "utils/json_text.h"

#include <array>
#include <boost/describe/class.hpp>
#include <string>
#include <string_view>

namespace velith::ssh {

enum class LossKind { TimedOut, Unreachable, Reset, Ended, ClosedByHost, Other };

// Why a connection was lost.
struct ConnectionLoss {
    LossKind kind = LossKind::Other;
    json::Omitted<std::string> message; // what the host said, only when it closed the connection itself

    static ConnectionLoss from_errno(int error);
    // From the reason that the protocol library gives.
    static ConnectionLoss from_reason(std::string_view reason);

    friend bool operator==(const ConnectionLoss&, const ConnectionLoss&) = default;
};
BOOST_DESCRIBE_STRUCT(ConnectionLoss, (), (kind, message))

// What a server says, fit for display: without control characters, at most 200 characters.
std::string readable(std::string_view text);

} // namespace velith::ssh

template <>
inline constexpr auto velith::json::words<velith::ssh::LossKind> =
    std::to_array<velith::json::Word<velith::ssh::LossKind>>(
        {{velith::ssh::LossKind::TimedOut, "timedOut"},
         {velith::ssh::LossKind::Unreachable, "unreachable"},
         {velith::ssh::LossKind::Reset, "reset"},
         {velith::ssh::LossKind::Ended, "ended"},
         {velith::ssh::LossKind::ClosedByHost, "closedByHost"},
         {velith::ssh::LossKind::Other, "other"}});
