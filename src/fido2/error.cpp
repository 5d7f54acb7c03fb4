/*
 * Builds the errors whose texts depend on a count, and translates the text of a failed request
 * into an error. The key's status travels inside that text: ctap_status finds it, and
 * from_ctap_error picks the error for it.
 */
#include "fido2/error.h"

#include "utils/log.h"

#include <charconv>
#include <fmt/format.h>

namespace velith::fido2 {

static const char* plural(std::uint8_t count) {
    return count == 1 ? "" : "s";
}

// The second value is a whole sentence with a leading space, put right after "Incorrect PIN." in
// the user's text. A count of 1 gives " 1 attempt left"; an unknown count adds nothing.
Fido2Error Fido2Error::InvalidPin(PinRetries attempts_remaining) {
    if (!attempts_remaining)
        return Fido2Error(Kind::InvalidPin, {log::shown(attempts_remaining), ""});
    const auto count = *attempts_remaining;
    return Fido2Error(
        Kind::InvalidPin,
        {log::shown(attempts_remaining),
         fmt::format(" {} attempt{} left before your security key blocks its PIN.", count, plural(count))});
}

Fido2Error Fido2Error::PinRetriesKept(std::uint8_t retries_remaining) {
    return Fido2Error(Kind::PinRetriesKept, {std::to_string(retries_remaining), plural(retries_remaining)});
}

std::optional<std::uint8_t> ctap_status(std::string_view text) {
    constexpr std::string_view marker = "err = 0x";
    const auto at = text.find(marker);
    if (at == text.npos)
        return std::nullopt;
    const auto digits = text.substr(at + marker.size(), 2);
    std::uint8_t status = 0;
    // Both characters must be hex digits. "err = 0x31" gives 49, while "err = 0x3" is too short
    // and "err = 0x3g" stops from_chars early, so these two give nothing.
    if (digits.size() < 2 || std::from_chars(digits.begin(), digits.end(), status, 16).ptr != digits.end())
        return std::nullopt;
    return status;
}

// A text without a status becomes a communication error that keeps the text. A status not listed
// here keeps its number, as in "status 0x01".
Fido2Error from_ctap_error(std::string_view text, const std::function<PinRetries()>& pin_retries) {
    const auto status = ctap_status(text);
    if (!status)
        return Fido2Error::CommunicationError(std::string(text));
    switch (*status) {
    case 0x26: return Fido2Error::UnsupportedAlgorithm("requested by velith");
    case 0x27: return Fido2Error::OperationDenied();
    case 0x28: return Fido2Error::GenerationFailed("the key's storage is full");
    case 0x2d: return Fido2Error::UserCancelled();
    case status_no_credentials: return Fido2Error::CredentialNotFound();
    case 0x2f:
    case 0x3a: return Fido2Error::TouchTimeout();
    case status_pin_invalid: return Fido2Error::InvalidPin(pin_retries());
    case 0x32: return Fido2Error::PinLocked();
    case 0x34: return Fido2Error::PinAuthBlocked();
    case 0x35: return Fido2Error::PinNotSet();
    case 0x36: return Fido2Error::PinRequired();
    default: return Fido2Error::Ctap2Error(fmt::format("status 0x{:02x}", *status));
    }
}

} // namespace velith::fido2
