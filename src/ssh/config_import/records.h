#pragma once

#include "ssh_keys/algorithm.h"
#include "ssh_keys/format.h"

#include <boost/describe/class.hpp>
#include <string>
#include <vector>

// What a page learns of an OpenSSH configuration before anything is imported. It holds no private key.
namespace velith::ssh::config_import {

// Where a setting of a host stands: in a block that names it, in one for a pattern, or before any block.
enum class OptionOrigin : std::uint8_t { host, pattern, global };

enum class UserSource : std::uint8_t { config, local, none };

struct ScannedOption {
    std::string key;     // in lower case
    std::string keyword; // as written
    std::string value;   // the arguments, joined by a blank
    OptionOrigin origin{};
};
BOOST_DESCRIBE_STRUCT(ScannedOption, (), (key, keyword, value, origin))

struct ScannedHost {
    std::string alias;
    std::string hostname;
    bool hostnameExplicit = false;
    std::optional<std::string> user;
    UserSource userSource = UserSource::none;
    std::uint16_t port = 22;
    std::optional<std::string> keyPath;
    bool keyIsDefault = false;
    std::vector<std::string> unusedIdentityFiles;
    std::vector<ScannedOption> options; // all but HostName, User, Port and IdentityFile
    std::vector<std::string> jumps;     // the aliases of its jump hosts, in order
    std::string file;
    std::uint32_t line = 0;
    std::vector<std::string> warnings;
};
BOOST_DESCRIBE_STRUCT(ScannedHost, (),
                      (alias, hostname, hostnameExplicit, user, userSource, port, keyPath, keyIsDefault,
                       unusedIdentityFiles, options, jumps, file, line, warnings))

struct ScannedKey {
    std::string path;
    std::string fileName;
    bool encrypted = false;
    keys::Format format{};
    std::optional<keys::Kind> keyType;
    std::optional<std::string> fingerprint;
    std::optional<std::string> comment;
};
BOOST_DESCRIBE_STRUCT(ScannedKey, (), (path, fileName, encrypted, format, keyType, fingerprint, comment))

struct PatternBlock {
    std::vector<std::string> patterns;
    std::vector<std::string> keywords;
    std::string file;
    std::uint32_t line = 0;
};
BOOST_DESCRIBE_STRUCT(PatternBlock, (), (patterns, keywords, file, line))

struct MatchBlock {
    std::string criteria;
    std::vector<std::string> keywords;
    std::string file;
    std::uint32_t line = 0;
};
BOOST_DESCRIBE_STRUCT(MatchBlock, (), (criteria, keywords, file, line))

// A host in an included file that isn't imported, since the block around the Include doesn't match its name.
struct SkippedHost {
    std::string name;
    std::string under; // that block's line
    std::string file;
    std::uint32_t line = 0;
};
BOOST_DESCRIBE_STRUCT(SkippedHost, (), (name, under, file, line))

struct ConfigWarning {
    std::string file;
    std::uint32_t line = 0;
    std::string message;

    auto operator<=>(const ConfigWarning&) const = default;
};
BOOST_DESCRIBE_STRUCT(ConfigWarning, (), (file, line, message))

struct SshConfigScan {
    std::string configPath;
    std::string defaultPath;
    bool exists = false;
    std::vector<std::string> files;
    std::optional<std::string> localUser;
    std::vector<ScannedHost> hosts;
    // The hosts that only a ProxyJump names, or that it reaches as another user or at another port. Their
    // alias is what the ProxyJump says.
    std::vector<ScannedHost> jumpHosts;
    std::vector<ScannedKey> keys;
    std::vector<PatternBlock> patternBlocks;
    std::vector<MatchBlock> matchBlocks;
    std::vector<SkippedHost> skippedHosts;
    std::vector<ConfigWarning> warnings;
};
BOOST_DESCRIBE_STRUCT(SshConfigScan, (),
                      (configPath, defaultPath, exists, files, localUser, hosts, jumpHosts, keys,
                       patternBlocks, matchBlocks, skippedHosts, warnings))

} // namespace velith::ssh::config_import

template <>
inline constexpr auto velith::json::words<velith::ssh::config_import::OptionOrigin> =
    std::to_array<velith::json::Word<velith::ssh::config_import::OptionOrigin>>(
        {{velith::ssh::config_import::OptionOrigin::host, "host"},
         {velith::ssh::config_import::OptionOrigin::pattern, "pattern"},
         {velith::ssh::config_import::OptionOrigin::global, "global"}});

template <>
inline constexpr auto velith::json::words<velith::ssh::config_import::UserSource> =
    std::to_array<velith::json::Word<velith::ssh::config_import::UserSource>>(
        {{velith::ssh::config_import::UserSource::config, "config"},
         {velith::ssh::config_import::UserSource::local, "local"},
         {velith::ssh::config_import::UserSource::none, "none"}});
