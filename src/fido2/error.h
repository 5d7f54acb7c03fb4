/*
 * Defines the failures of security key work as one error type, with a technical text and a text
 * for the user. The list is a macro that Fido2Error expands, so a plain new failure is added in
 * one place. A key's refusal arrives as text: from_ctap_error takes the status out of it through
 * ctap_status and picks the matching error. A caller interested in a single status can compare the
 * result of ctap_status with the constants instead.
 */
#pragma once

#include "error/described.h"

#include <functional>
#include <optional>

namespace velith::fido2 {

// How many wrong PINs a key still takes before it blocks; nothing when the key doesn't tell.
using PinRetries = std::optional<std::uint8_t>;

// An entry gives a name, the technical text and the text for the user. The three parameters are
// macros that the expansion supplies: BARE entries take no value, TEXT entries take one string for
// their {}, and OWN entries name their values and have a factory written by hand.
// UnsupportedAlgorithm("x") thus reads "Unsupported algorithm: x". A user text without {} leaves
// the value out, so the detail of a CommunicationError shows only in the technical text. Each line
// but the last must end in a backslash.
#define VELITH_FIDO2_ERRORS(TEXT, BARE, OWN)                                                                 \
    BARE(NoDeviceFound, "No FIDO2 device found",                                                             \
         "No FIDO2 security key detected. Please connect your device and try again.")                        \
    TEXT(DeviceNotConnected, "Device not connected: {}",                                                     \
         "Security key '{}' is not connected. Please reconnect it.")                                         \
    TEXT(DeviceOpenFailed, "Failed to open device: {}",                                                      \
         "Could not access the security key. Please try reconnecting it.")                                   \
    TEXT(CommunicationError, "Device communication failed: {}",                                              \
         "Communication with security key failed. Please try again.")                                        \
    BARE(TouchTimeout, "Touch timeout - user did not confirm",                                               \
         "You did not touch your security key in time. Try again.")                                          \
    BARE(UserCancelled, "Operation cancelled", "Operation was cancelled.")                                   \
    BARE(PinRequired, "PIN required", "Your security key needs its PIN for this.")                           \
    OWN(InvalidPin, "Invalid PIN ({0} attempts remaining)", "Incorrect PIN.{1}", "attempts_remaining",       \
        "warning")                                                                                           \
    BARE(PinLocked, "PIN locked - device needs reset",                                                       \
         "Your security key's PIN is blocked. Only a reset of the key, which erases its credentials, "       \
         "unblocks it.")                                                                                     \
    BARE(PinAuthBlocked, "PIN blocked until the key is plugged in again",                                    \
         "Too many incorrect PINs in a row. Unplug your security key, plug it back in and try again.")       \
    BARE(PinNotSet, "No PIN is set on the key",                                                              \
         "This needs your security key's PIN, but the key has none. Set a PIN with the key's own tool "      \
         "first.")                                                                                           \
    BARE(InvalidPinFormat, "PIN has an invalid length", "A security key PIN is 4 to 63 characters long.")    \
    BARE(PinPromptTimedOut, "PIN prompt timed out", "No PIN was entered in time.")                           \
    BARE(OperationDenied, "Operation denied by the key", "Your security key refused the request.")           \
    BARE(CredentialNotFound, "Credential not found on this device",                                          \
         "This credential was not found on the connected security key.")                                     \
    TEXT(GenerationFailed, "Key generation failed: {}", "Failed to generate key on security key.")           \
    TEXT(SigningFailed, "Signing failed: {}", "Failed to sign with security key.")                           \
    TEXT(UnsupportedAlgorithm, "Unsupported algorithm: {}",                                                  \
         "Algorithm '{}' is not supported by this security key.")                                            \
    TEXT(UnsupportedFeature, "Unsupported feature: {}",                                                      \
         "Feature '{}' is not supported by this security key.")                                              \
    TEXT(KeyFormatError, "Key format error: {}", "Invalid key format received from device.")                 \
    TEXT(ApplicationNotAllowed, "Not an SSH application: {}", "velith uses security keys for SSH only.")     \
    BARE(PinAttemptTooSoon, "PIN attempt too soon after the previous one",                                   \
         "Wait a moment before you enter the PIN again.")                                                    \
    BARE(PinRetriesUnknown, "PIN attempt refused: the key's retries could not be read",                      \
         "Could not read how many PIN attempts your security key has left. Reconnect it and try again.")     \
    OWN(PinRetriesKept, "PIN attempt refused: {} retries left",                                              \
        "Your security key has only {} PIN attempt{} left. velith does not use them, so the PIN cannot get " \
        "blocked; check the PIN with the key's own tool first.",                                             \
        "retries_remaining", "plural")                                                                       \
    TEXT(Ctap2Error, "CTAP2 error: {}", "Security key error: {}")                                            \
    TEXT(HidApiError, "HID API error: {}",                                                                   \
         "Security key communication failed. Please try reconnecting the device.")                           \
    TEXT(Internal, "Internal error: {}", "")

// Errors are made through named factories, such as PinNotSet() or DeviceNotConnected(path), and
// carry a Kind with the values for their texts. A failure that needs no value or a single string
// belongs in the table above and needs no code here.
class Fido2Error : public error::Described {
  public:
    // Expands the table for this class, which yields the Kind names and the BARE and TEXT
    // factories. The two OWN entries are declared separately below, because they take a count and
    // work out two values from it.
    VELITH_ERROR_VARIANTS(Fido2Error, VELITH_FIDO2_ERRORS)

    static Fido2Error InvalidPin(PinRetries attempts_remaining);
    // Passes two values in the order in which the table uses them, the count and the plural
    // ending: 3 reads "only 3 PIN attempts left", 1 reads "only 1 PIN attempt left". It takes a
    // plain number, unlike InvalidPin, since check_pin_retries has already turned an unknown count
    // into PinRetriesUnknown.
    static Fido2Error PinRetriesKept(std::uint8_t retries_remaining);
};

// The statuses of CTAP 2.1, section 8.2, that callers tell apart.
inline constexpr std::uint8_t status_no_credentials = 0x2e;
// The key's answer to a wrong PIN. It is the one status for which from_ctap_error calls
// `pin_retries`. That happens after the failed request, so whatever the function uses, such as the
// open device, must still be there.
inline constexpr std::uint8_t status_pin_invalid = 0x31;

// The status that a failure's text carries as "err = 0x2e".
std::optional<std::uint8_t> ctap_status(std::string_view text);

// `pin_retries` is asked only after a wrong PIN.
Fido2Error from_ctap_error(std::string_view text, const std::function<PinRetries()>& pin_retries);

} // namespace velith::fido2
