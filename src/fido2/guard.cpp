/*
 * Decides whether a PIN or an application may go to the key at all. Nothing here talks to the key:
 * the caller brings the retries, and PinGuard adds the time since the last admitted attempt.
 */
#include "fido2/guard.h"

#include "utils/json_writer.h"
#include "utils/log.h"
#include "utils/text.h"

namespace velith::fido2 {

namespace {

constexpr std::uint8_t fewest_retries = 4;
constexpr std::chrono::seconds pause_between_attempts(2);

} // namespace

Result<void, Fido2Error> check_pin_format(const SecureString& pin) {
    // The minimum counts code points and the maximum bytes: "éééé" can be 4 code points in 8
    // bytes. A NUL would cut the PIN short once it is passed as a C string.
    if (text::count_code_points(pin.view()) < 4 || pin.size() > 63 || pin.view().contains('\0'))
        return Fail(Fido2Error::InvalidPinFormat());
    return {};
}

Result<void, Fido2Error> check_pin_retries(PinRetries retries) {
    if (!retries)
        return Fail(Fido2Error::PinRetriesUnknown());
    // With the limit at 4, a count of 4 is admitted and 3 is refused.
    if (*retries < fewest_retries)
        return Fail(Fido2Error::PinRetriesKept(*retries));
    return {};
}

Result<void, Fido2Error> require_ssh_application(std::string_view application_id) {
    if (application_id.starts_with("ssh:") && text::without_controls(application_id) == application_id)
        return {};
    log::warn("[FIDO2] refusing a credential for application {}: not an SSH application",
              json::to_text(application_id));
    return Fail(Fido2Error::ApplicationNotAllowed(std::string(application_id)));
}

Result<void, Fido2Error> PinGuard::admit_pin_attempt(PinRetries retries) {
    const auto admitted = [&]() -> Result<void, Fido2Error> {
        TRY(check_pin_retries(retries));
        // The lock is held over both the test and the update, so two threads can't both pass. A
        // refusal leaves the time as it was and so does not lengthen the pause.
        const auto last = last_pin_attempt_.lock();
        const auto now = clock_.monotonic();
        if (*last && now - **last < pause_between_attempts)
            return Fail(Fido2Error::PinAttemptTooSoon());
        *last = now;
        return {};
    }();
    if (!admitted)
        log::warn("[FIDO2] refusing a PIN attempt: {}", admitted.error().display());
    return admitted;
}

std::chrono::steady_clock::duration PinGuard::time_to_wait() {
    const auto last = last_pin_attempt_.lock();
    if (!*last)
        return {};
    const auto now = clock_.monotonic();
    // The max keeps the result from going below zero: 1 s after an attempt gives 1 s, 5 s after it
    // gives 0.
    return std::max(**last + pause_between_attempts, now) - now;
}

} // namespace velith::fido2
