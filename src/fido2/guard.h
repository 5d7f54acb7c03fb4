#pragma once

#include "fido2/error.h"
#include "utils/clock.h"
#include "utils/guarded.h"
#include "utils/result.h"
#include "utils/secret.h"

// What is checked before a key is asked anything. A key that has had too many wrong PINs blocks for good, and
// only a reset, which erases all its credentials, makes it usable again.
namespace velith::fido2 {

// 4 characters to 63 bytes, without a NUL: the library would end the PIN there.
Result<void, Fido2Error> check_pin_format(const SecureString& pin);

// Refuses when the key has only its last tries left, or doesn't tell how many it has.
Result<void, Fido2Error> check_pin_retries(PinRetries retries);

// Refuses an application id that isn't SSH's: a security key also has credentials for web sites, and this
// program must not use those.
Result<void, Fido2Error> require_ssh_application(std::string_view application_id);

// Every PIN passes here on its way to any key.
class PinGuard {
  public:
    explicit PinGuard(const Clock& clock) : clock_(clock) {}

    // `retries` is the number that was just read from the key. Admitted attempts are two seconds apart.
    Result<void, Fido2Error> admit_pin_attempt(PinRetries retries);
    // How long to wait until the next attempt isn't too soon.
    std::chrono::steady_clock::duration time_to_wait();

  private:
    const Clock& clock_;
    Guarded<std::optional<std::chrono::steady_clock::time_point>> last_pin_attempt_{Rank::last_pin_attempt};
};

} // namespace velith::fido2
