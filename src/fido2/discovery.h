#pragma once

#include "fido2/device.h"
#include "fido2/types.h"
#include "fido2/worker.h"

// Which keys are attached, and what they can do.
namespace velith::fido2 {

// A key that can't be opened or read stays in the list, with no more than its name.
std::vector<Fido2Device> list_devices(Devices& devices);

Result<Device, Fido2Error> open_device(Devices& devices, const std::string& path);

struct DeviceInfo {
    std::optional<std::string> aaguid;
    bool client_pin = false; // a PIN is set
    bool cred_protect = false;
};

Result<DeviceInfo, Fido2Error> device_info(Device& device);

std::string get_device_name(Devices& devices, const std::string& path);

// "2.0" for "FIDO_2_0".
std::optional<std::string> version_text(std::span<const std::string> versions);

} // namespace velith::fido2
