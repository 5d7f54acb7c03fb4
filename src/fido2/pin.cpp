/*
 * Reads a key's PIN state and tests PINs against it. A caller first passes admit_pin, which checks
 * the format and the tries left, and then uses the PIN through prove_pin or verify_pin. Counts of
 * tries go through in_range, so that a failed read and an impossible number both end as nothing,
 * which is different from 0.
 */
#include "fido2/pin.h"

#include "utils/log.h"
#include "utils/random.h"

#include <fmt/ranges.h>

namespace velith::fido2 {

// A plain conversion to eight bits would turn 300 into 44 and show tries that the key never
// reported.
static PinRetries in_range(const Result<int, ClientError>& count) {
    return count && std::in_range<std::uint8_t>(*count) ? PinRetries(*count) : std::nullopt;
}

Result<PinStatus, Fido2Error> get_pin_status(Devices& devices, const std::string& path) {
    log::debug("[FIDO2] Checking PIN status for device: {}", path);
    auto device = TRY(open_device(devices, path));
    const auto info = device.get_info();
    if (!info) {
        log::warn("[FIDO2] Failed to get device info: {}", info.error().text);
        return Fail(Fido2Error::CommunicationError("get_info failed: " + info.error().text));
    }
    const bool is_set = info->has_option_on("clientPin");
    const auto retries = is_set ? pin_retries_of(device) : std::nullopt;
    std::vector<std::string> options;
    for (const auto& [name, is_on] : info->options)
        options.push_back(fmt::format("{}={}", name, is_on));
    log::debug("[FIDO2] Device info fields - versions: {}, aaguid: {}, options: \"{}\"", info->versions,
               !info->aaguid.empty(), fmt::format("{}", fmt::join(options, ", ")));
    log::info("[FIDO2] PIN status for {}: set={}, required={}, retries={}", path, is_set, is_set,
              log::shown(retries));
    // The last field is true only for a count of 0 that was really read; an unknown count leaves
    // it false.
    return PinStatus{is_set, is_set, retries, retries == 0};
}

PinRetries pin_retries(Devices& devices, const std::string& path) {
    auto device = open_device(devices, path);
    if (!device)
        return std::nullopt;
    const auto count = device->get_pin_retries();
    if (!count)
        log::warn("[FIDO2] get_pin_retries failed for {}: {}", path, count.error().text);
    return in_range(count);
}

PinRetries pin_retries_of(Device& device) {
    return in_range(device.get_pin_retries());
}

Result<void, Fido2Error> admit_pin(Devices& devices, const std::string& path, const SecureString& pin) {
    // The format comes first, so a malformed PIN opens no key and doesn't reach the guard's
    // spacing of attempts.
    TRY(check_pin_format(pin));
    return devices.pin_guard.admit_pin_attempt(pin_retries(devices, path));
}

// The library has no call that only checks a PIN. But a key checks it before it looks for a credential, so
// this asks for one.
Result<bool, ClientError> prove_pin(Device& device, const SecureString& pin,
                                    const std::string& application_id, ByteView credential_id) {
    const auto challenge = random::os_random<32>();
    const auto answer = device.get_assertion({application_id, challenge, credential_id, &pin});
    // "No credentials" comes only after the PIN was accepted, so it becomes false and not an
    // error.
    if (!answer && ctap_status(answer.error().text) != status_no_credentials)
        return Fail(answer.error());
    return answer.has_value();
}

Result<PinVerifyResult, Fido2Error> verify_pin(Devices& devices, const std::string& path,
                                               const SecureString& pin) {
    log::info("[FIDO2] Verifying PIN for device: {}", path);
    auto device = TRY(open_device(devices, path));
    // A random id matches no real credential, so a right PIN normally gives a false inside a
    // successful result. The test below therefore asks whether there is a result, not what it
    // holds.
    const auto proven = prove_pin(device, pin, default_application_id(), random::os_random<32>());
    if (proven) {
        log::info("[FIDO2] PIN verified successfully for {}", path);
        return PinVerifyResult{true, {}};
    }
    const auto& failure = proven.error().text;
    log::warn("[FIDO2] PIN verification failed for {}: {}", path, failure);
    // The tries are read after the failure, so the count already includes the one just used.
    if (ctap_status(failure) == status_pin_invalid)
        return PinVerifyResult{false, pin_retries_of(device)};
    return Fail(from_ctap_error(failure, [] { return std::nullopt; }));
}

} // namespace velith::fido2
