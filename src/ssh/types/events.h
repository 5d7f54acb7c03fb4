#pragma once

#include "ssh/connection/connection_loss.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// The events that tell pages of connections. In their names {} stands for an id.
namespace velith::ssh {

// The place of a jump host on its route.
struct HopPosition {
    std::uint32_t index = 1; // the first one is 1
    std::uint32_t count = 1;

    bool operator==(const HopPosition&) const = default;
};
BOOST_DESCRIBE_STRUCT(HopPosition, (), (index, count))

enum class JumpStage : std::uint8_t { connecting, verified, signed_in };

// Event "ssh-jump-progress"
struct JumpProgress {
    std::string connectionId;
    std::optional<HopPosition> hop; // nothing for the target
    std::string hostId;
    std::string hostName; // the record's name
    std::string hostname; // the address
    std::uint16_t port = 0;
    JumpStage stage{};
};
BOOST_DESCRIBE_STRUCT(JumpProgress, (), (connectionId, hop, hostId, hostName, hostname, port, stage))

// Why a key of a login didn't sign in: the host has refused it, or the key couldn't be opened.
enum class KeyFault : std::uint8_t { refused, unreadable };

// Event "ssh-password-served": the host has taken the login's password, and not its key.
struct PasswordServed {
    std::string connectionId;
    std::string hostName;
    std::string username;
    std::string keyId; // of the key's entry in the vault
    KeyFault fault{};
};
BOOST_DESCRIBE_STRUCT(PasswordServed, (), (connectionId, hostName, username, keyId, fault))

enum class HostKeyQuestionKind : std::uint8_t {
    first_use,
    in_vault, // one's own vault has this key for the host, but this device doesn't know it
    credential,
    changed,
};

// Event "ssh-fingerprint-question-{}" or, for a changed key, "ssh-fingerprint-mismatch-{}", by connection id
struct HostKeyQuestion {
    std::string connectionId;
    std::string hostId;
    std::string hostName; // the record's name
    std::string hostname; // the address
    std::uint16_t port = 0;
    std::optional<HopPosition> hop;
    std::string keyType;
    std::string fingerprint;
    std::optional<std::string> expected;
    HostKeyQuestionKind kind{};
    std::optional<std::string> identityId; // that is about to be used
};
BOOST_DESCRIBE_STRUCT(HostKeyQuestion, (),
                      (connectionId, hostId, hostName, hostname, port, hop, keyType, fingerprint, expected,
                       kind, identityId))

// Events "ssh-fingerprint-saved-{}" and "ssh-fingerprint-updated-{}", by host id, and "ssh-fingerprint-seen"
struct HostKeyTrusted {
    std::string hostId;
    std::string hostname;
    std::uint16_t port = 0;
    std::string keyType;
    std::string fingerprint;
};
BOOST_DESCRIBE_STRUCT(HostKeyTrusted, (), (hostId, hostname, port, keyType, fingerprint))

// Events "ssh-key-decrypt-start" and "ssh-key-decrypt-complete"
struct KeyDecryption {
    std::string sessionId;
};
BOOST_DESCRIBE_STRUCT(KeyDecryption, (), (sessionId))

// Event "ssh-disconnected-{}", by session id
struct SessionEnd {
    std::optional<std::uint32_t> exitStatus;
    std::optional<ConnectionLoss> lost;
};
BOOST_DESCRIBE_STRUCT(SessionEnd, (), (exitStatus, lost))

} // namespace velith::ssh

template <>
inline constexpr auto velith::json::words<velith::ssh::JumpStage> =
    std::to_array<velith::json::Word<velith::ssh::JumpStage>>(
        {{velith::ssh::JumpStage::connecting, "connecting"},
         {velith::ssh::JumpStage::verified, "verified"},
         {velith::ssh::JumpStage::signed_in, "signedIn"}});

template <>
inline constexpr auto velith::json::words<velith::ssh::KeyFault> =
    std::to_array<velith::json::Word<velith::ssh::KeyFault>>(
        {{velith::ssh::KeyFault::refused, "refused"}, {velith::ssh::KeyFault::unreadable, "unreadable"}});

template <>
inline constexpr auto velith::json::words<velith::ssh::HostKeyQuestionKind> =
    std::to_array<velith::json::Word<velith::ssh::HostKeyQuestionKind>>(
        {{velith::ssh::HostKeyQuestionKind::first_use, "firstUse"},
         {velith::ssh::HostKeyQuestionKind::in_vault, "inVault"},
         {velith::ssh::HostKeyQuestionKind::credential, "credential"},
         {velith::ssh::HostKeyQuestionKind::changed, "changed"}});
