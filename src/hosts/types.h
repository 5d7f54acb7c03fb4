#pragma once

#include "hosts/detected_os.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace velith::hosts {

// How one signs in to a host.
enum class SshHostAuthType : std::uint8_t { password, public_key, identity, fido2_key, none };

// What pages list and show of a host: no secret, and the password only by its length.
struct SshHostMetadata {
    std::string id;
    std::string name;
    std::string host;
    std::uint16_t port = 0;
    std::string username;
    SshHostAuthType authType{};
    json::Omitted<std::string> sshKeyId;
    json::Omitted<std::string> identityId;
    json::Omitted<std::string> fido2KeyId;
    json::Omitted<std::vector<std::string>> tags;
    json::OmittedWhenEmpty<std::vector<std::string>> jumpHostIds;
    json::OmittedWhenEmpty<json::Array> portForwards;
    json::Omitted<std::string> icon;
    json::Omitted<DetectedOs> os;
    std::int64_t createdAt = 0;
    json::Omitted<std::size_t> passwordLength; // in characters
    std::string loginDigest;
};
BOOST_DESCRIBE_STRUCT(SshHostMetadata, (),
                      (id, name, host, port, username, authType, sshKeyId, identityId, fido2KeyId, tags,
                       jumpHostIds, portForwards, icon, os, createdAt, passwordLength, loginDigest))

struct SshHostData {
    SshHostMetadata metadata;
    json::Omitted<SecureString> password;
    json::Omitted<std::string> notes;
};
BOOST_DESCRIBE_STRUCT(SshHostData, (), (metadata, password, notes))

// The decrypted content of a host's record. The host has the record's id, which isn't in here.
struct DecryptedSshHost {
    std::string name;
    std::string host;
    std::uint16_t port = 0;
    std::string username;
    SshHostAuthType authType{};
    std::optional<SecureString> password;
    std::optional<std::string> sshKeyId;
    std::optional<std::string> identityId;
    std::optional<std::string> fido2KeyId;
    std::optional<std::vector<std::string>> tags;
    std::optional<std::string> notes;
    std::vector<std::string> jumpHostIds; // in the order in which a connection goes through them
    json::Array portForwards;             // objects, as the page made them
    std::optional<std::string> icon;
    std::optional<DetectedOs> os;
    std::optional<std::string> serverFingerprint; // synced with the record
    std::int64_t createdAt = 0;                   // in milliseconds since 1970
    std::int32_t schemaVersion = 1;
    std::optional<std::string> teamId; // the team that the record belongs to; it isn't in the sealed payload
    // Members that a newer version has written and this one doesn't know. They are sealed again as they were.
    json::Object extra;

    SshHostMetadata to_metadata(std::string id) const;

    // A text that changes whenever the host's address or login does. It reveals neither of them, and differs
    // in the next run of the program.
    std::string login_digest() const;
};

} // namespace velith::hosts

template <>
inline constexpr auto velith::json::words<velith::hosts::SshHostAuthType> =
    std::to_array<velith::json::Word<velith::hosts::SshHostAuthType>>({
        {velith::hosts::SshHostAuthType::password, "password"},
        {velith::hosts::SshHostAuthType::public_key, "publicKey"},
        {velith::hosts::SshHostAuthType::identity, "identity"},
        {velith::hosts::SshHostAuthType::fido2_key, "fido2Key"},
        {velith::hosts::SshHostAuthType::none, "none"},
    });
