#pragma once

#include "hosts/known_hosts/known_hosts.h"
#include "hosts/types.h"
#include "ssh/types/events.h"
#include "ssh_keys/key.h"
#include "utils/secret.h"

#include <variant>

namespace velith::ssh {

struct ConnectionParams {
    std::string host;
    std::uint16_t port = 22;
    std::string username;
};

struct PasswordLogin {
    SecureString password;
};

struct KeyLogin {
    SecureString private_key;
    std::optional<SecureString> passphrase;
    std::optional<SecureString> certificate;
};

struct IdentityLogin {
    std::string username;
    std::optional<SecureString> password;
    std::optional<std::string> ssh_key_id;
    std::optional<SecureString> private_key;
    std::optional<SecureString> passphrase;
    std::optional<SecureString> certificate;
};

struct SecurityKeyLogin {
    std::string key_handle;
    std::string public_key_line;
    std::string key_type; // OpenSSH's name for it
    std::string application_id;
    bool verify_required = false;
    std::string device_name;
    std::optional<SecureString> password = {}; // for a host that wants one after the key
    bool password_needs_key = false;           // whether the password isn't to sign in without the key
};

// The credentials for one sign-in. They never leave the process.
using AuthMethodParams = std::variant<PasswordLogin, KeyLogin, IdentityLogin, SecurityKeyLogin>;

// What is known of a host before its key is trusted.
struct HostKeyContext {
    std::string host_id;
    std::string host_name;
    std::string hostname;
    std::uint16_t port = 22;
    std::optional<std::string> synced_fingerprint; // that came with the host's record
    bool sends_password = false;
    std::optional<HopPosition> hop;          // nothing for the target
    std::vector<std::string> way = {};       // the endpoints of the jump hosts through which it is reached
    std::optional<std::string> team_id = {}; // nothing for one's own host
    // Where the last session of the tab has met the host. A key that counts there counts here too.
    std::optional<known_hosts::Place> former_place = {};

    static HostKeyContext for_host(const std::string& host_id, const hosts::DecryptedSshHost& host,
                                   const AuthMethodParams& method, std::optional<HopPosition> hop = {});
    known_hosts::Place place() const;
};

} // namespace velith::ssh
