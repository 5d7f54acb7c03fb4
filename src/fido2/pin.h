#pragma once

#include "fido2/discovery.h"

// A key's PIN: whether it has one, how many tries are left, and whether one is right.
namespace velith::fido2 {

Result<PinStatus, Fido2Error> get_pin_status(Devices& devices, const std::string& path);

PinRetries pin_retries(Devices& devices, const std::string& path);
PinRetries pin_retries_of(Device& device);

// Must precede every use of a PIN. The retries are read anew: another program may have used some.
Result<void, Fido2Error> admit_pin(Devices& devices, const std::string& path, const SecureString& pin);

// Fails unless the PIN is right, and else tells whether the key holds the credential. Needs no touch. A right
// PIN gives the key all its tries back.
Result<bool, ClientError> prove_pin(Device& device, const SecureString& pin,
                                    const std::string& application_id, ByteView credential_id);

// A wrong PIN is an answer, not an error.
Result<PinVerifyResult, Fido2Error> verify_pin(Devices& devices, const std::string& path,
                                               const SecureString& pin);

} // namespace velith::fido2
