#pragma once

#include "crypto/types.h"
#include "utils/result.h"

#include <string>

// The key that identifies this device to a server: one for each server and account, derived from the device
// seed whenever it is needed.
namespace velith::crypto {

struct DeviceAttestation {
    std::string public_key;
    std::string signature;
};

// `server` is the server's origin, `challenge` what it asked this device to sign.
Result<DeviceAttestation, std::string> attest(KeyView device_seed, std::string_view server,
                                              std::string_view account, std::string_view challenge);

} // namespace velith::crypto
