#pragma once

#include "fido2/types.h"
#include "fido2/worker.h"

namespace velith::fido2 {

// Has the key make a credential, and waits for the touch. The answer is the only copy of the key handle.
Result<GeneratedFido2Key, Fido2Error> generate_key(Devices& devices, const Fido2KeyGenOptions& options);

} // namespace velith::fido2
