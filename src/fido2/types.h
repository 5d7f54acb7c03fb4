#pragma once

#include "fido2/error.h"
#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <string>

// What pages send and hear about security keys.
namespace velith::fido2 {

struct Fido2Device {
    std::string path;
    std::string name;
    std::uint16_t vendorId = 0;
    std::uint16_t productId = 0;
    std::optional<std::string> serial;
    bool supportsResidentKeys = false;
    bool supportsUserVerification = false;
    bool pinSet = false;
    std::optional<std::string> firmwareVersion; // the version of CTAP
    std::optional<std::string> aaguid;
};
BOOST_DESCRIBE_STRUCT(Fido2Device, (),
                      (path, name, vendorId, productId, serial, supportsResidentKeys,
                       supportsUserVerification, pinSet, firmwareVersion, aaguid))

struct PinStatus {
    bool pinSet = false;
    bool pinRequired = false;
    PinRetries retriesRemaining;
    bool pinLocked = false;
};
BOOST_DESCRIBE_STRUCT(PinStatus, (), (pinSet, pinRequired, retriesRemaining, pinLocked))

struct PinVerifyResult {
    bool valid = false;
    PinRetries retriesRemaining; // after a wrong PIN
};
BOOST_DESCRIBE_STRUCT(PinVerifyResult, (), (valid, retriesRemaining))

inline std::string default_application_id() {
    return "ssh:";
}

struct Fido2KeyGenOptions {
    std::string devicePath;
    std::string keyType; // "sk-ecdsa" or "sk-ed25519"
    json::Defaulted<std::string> applicationId{default_application_id()};
    json::Defaulted<bool> resident;
    json::Defaulted<bool> verifyRequired;
    std::optional<std::string> comment;
    std::optional<SecureString> pin;
};
BOOST_DESCRIBE_STRUCT(Fido2KeyGenOptions, (),
                      (devicePath, keyType, applicationId, resident, verifyRequired, comment, pin))

struct Fido2DeviceInfoCompact {
    std::string name;
    std::optional<std::string> aaguid;
};
BOOST_DESCRIBE_STRUCT(Fido2DeviceInfoCompact, (), (name, aaguid))

struct GeneratedFido2Key {
    std::string publicKey;
    std::string keyHandle; // the credential id in Base64
    std::string fingerprint;
    std::string keyType;
    std::string applicationId;
    bool isResident = false;
    bool verifyRequired = false;
    bool pinEnforcedByKey = false; // the key itself refuses the credential without its PIN
    Fido2DeviceInfoCompact deviceInfo;
};
BOOST_DESCRIBE_STRUCT(GeneratedFido2Key, (),
                      (publicKey, keyHandle, fingerprint, keyType, applicationId, isResident, verifyRequired,
                       pinEnforcedByKey, deviceInfo))

// The event "fido2-pin-required".
struct PinQuestion {
    std::string sessionId;
    std::uint64_t promptId = 0;
    std::string deviceName;
    PinRetries retries;
};
BOOST_DESCRIBE_STRUCT(PinQuestion, (), (sessionId, promptId, deviceName, retries))

// The events "fido2-touch-required-SESSION" and "fido2-touch-required".
struct TouchRequest {
    std::string deviceName;
    std::string message;
    std::string sessionId;
};
BOOST_DESCRIBE_STRUCT(TouchRequest, (), (deviceName, message, sessionId))

} // namespace velith::fido2
