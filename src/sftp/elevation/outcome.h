#pragma once

#include "sftp/types/session.h"

#include <variant>

namespace velith::sftp::elevation {

struct Elevated {
    SftpSessionInfo session;
};
BOOST_DESCRIBE_STRUCT(Elevated, (), (session))

struct PasswordRequired {};
BOOST_DESCRIBE_STRUCT(PasswordRequired, (), ())

struct WrongPassword {};
BOOST_DESCRIBE_STRUCT(WrongPassword, (), ())

// The results of a switch to root that aren't errors: the page has a next step for each.
using SftpElevationOutcome = std::variant<Elevated, PasswordRequired, WrongPassword>;

} // namespace velith::sftp::elevation

template <>
inline constexpr velith::json::Tags<3> velith::json::tags<velith::sftp::elevation::SftpElevationOutcome> = {
    "SftpElevationOutcome", "status", {"elevated", "passwordRequired", "wrongPassword"}};
