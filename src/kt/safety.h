#pragma once

#include "kt/served_key.h"
#include "kt/transparency.h"

// Two people who compute the same safety number have each other's real signing keys, whatever the server and
// its log do. Failures are texts for the page.
namespace velith::kt::safety {

struct Party {
    std::string_view user_id;
    crypto::PublicKey signing_key;
};

// 60 digits, the same whichever account comes first.
Result<std::string, std::string> safety_number(const Party& a, const Party& b);

struct SafetyNumberRequest {
    std::string userId;
    std::optional<crypto::SignedKeyList> signedKeyList;
    std::optional<KeyTransparencyLookup> keyTransparency;
};
BOOST_DESCRIBE_STRUCT(SafetyNumberRequest, (), (userId, signedKeyList, keyTransparency))

enum class SafetyStatus : std::uint8_t {
    verified,
    changed, // the user has verified another key of this person
    unverified,
};

struct SafetyNumberReady {
    std::string userId;
    std::string safetyNumber;
    std::string signingKey; // Base64
    SafetyStatus status{};
};
BOOST_DESCRIBE_STRUCT(SafetyNumberReady, (), (userId, safetyNumber, signingKey, status))

struct SafetyNumberNoList {
    std::string userId;
};
BOOST_DESCRIBE_STRUCT(SafetyNumberNoList, (), (userId))

struct SafetyNumberRefused {
    std::string userId;
    std::string reason;
};
BOOST_DESCRIBE_STRUCT(SafetyNumberRefused, (), (userId, reason))

using SafetyNumberAnswer = std::variant<SafetyNumberReady, SafetyNumberNoList, SafetyNumberRefused>;

// Checks the person's key against the log but not against the one that the user has verified: when the key
// has changed, the user needs the new number to compare it.
Result<SafetyNumberAnswer, std::string> answer_for(const Transparency& transparency, const Party& own,
                                                   const SafetyNumberRequest& request);

} // namespace velith::kt::safety

template <>
inline constexpr auto velith::json::words<velith::kt::safety::SafetyStatus> =
    std::to_array<velith::json::Word<velith::kt::safety::SafetyStatus>>({
        {velith::kt::safety::SafetyStatus::verified, "verified"},
        {velith::kt::safety::SafetyStatus::changed, "changed"},
        {velith::kt::safety::SafetyStatus::unverified, "unverified"},
    });

template <>
inline constexpr velith::json::Tags<3> velith::json::tags<velith::kt::safety::SafetyNumberAnswer> = {
    "SafetyNumberAnswer", "state", {"ready", "noList", "refused"}};
