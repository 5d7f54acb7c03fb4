#pragma once

#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <string>
#include <vector>

namespace velith::sftp {

enum class SftpPrivilegeMode : std::uint8_t { Standard, Elevated };
enum class SftpElevationMethod : std::uint8_t { Sudo, Doas };

struct SftpSessionInfo {
    std::string sessionId;
    std::string remoteHome;
    std::string hostname;
    std::string username;
    std::uint16_t port = 0;
    SftpPrivilegeMode privilegeMode{};
    json::Omitted<SftpElevationMethod> elevatedVia;
    json::Omitted<bool> isOtherMachine = {}; // than that of the session that this one was opened to continue
};
BOOST_DESCRIBE_STRUCT(SftpSessionInfo, (),
                      (sessionId, remoteHome, hostname, username, port, privilegeMode, elevatedVia,
                       isOtherMachine))

struct SftpFileEntry {
    std::string name;
    std::string path;
    bool isDir = false;
    json::Omitted<std::uint64_t> size;
    json::Omitted<std::int64_t> modified; // in seconds
    json::Omitted<std::string> permissions;
    bool isHidden = false;
    json::Omitted<std::uint32_t> uid;
    json::Omitted<bool> isLink; // left out unless the entry is a link
};
BOOST_DESCRIBE_STRUCT(SftpFileEntry, (),
                      (name, path, isDir, size, modified, permissions, isHidden, uid, isLink))

struct SftpDirListing {
    std::string path;
    std::vector<SftpFileEntry> entries;
};
BOOST_DESCRIBE_STRUCT(SftpDirListing, (), (path, entries))

} // namespace velith::sftp

template <>
inline constexpr auto velith::json::words<velith::sftp::SftpPrivilegeMode> =
    std::to_array<velith::json::Word<velith::sftp::SftpPrivilegeMode>>(
        {{velith::sftp::SftpPrivilegeMode::Standard, "standard"},
         {velith::sftp::SftpPrivilegeMode::Elevated, "elevated"}});

template <>
inline constexpr auto velith::json::words<velith::sftp::SftpElevationMethod> =
    std::to_array<velith::json::Word<velith::sftp::SftpElevationMethod>>(
        {{velith::sftp::SftpElevationMethod::Sudo, "sudo"},
         {velith::sftp::SftpElevationMethod::Doas, "doas"}});
