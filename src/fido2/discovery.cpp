/*
 * Lists the attached keys and reads what they can do. list_devices opens the enumerated entries
 * one after another, and each is closed again before the next. open_device instead hands the open
 * key to its caller, who can pass it to device_info. Names and USB ids come from the enumeration,
 * the abilities from the key's own answer. When opening fails, the library's text goes to the log
 * and the caller's error carries only the path.
 */
#include "fido2/discovery.h"

#include "utils/log.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace velith::fido2 {

namespace {

std::optional<std::string> aaguid_of(const KeyInfo& info) {
    return info.aaguid.empty() ? std::nullopt : std::optional(to_hex(info.aaguid));
}

Result<KeyInfo, Fido2Error> query_info(Devices& devices, const std::string& path) {
    log::debug("[FIDO2] Querying device info for path: {}", path);
    auto device = Device::open(*devices.bus, path);
    if (!device) {
        log::warn("[FIDO2] Failed to open device {}: {}", path, device.error().text);
        return Fail(Fido2Error::DeviceNotConnected(path));
    }
    auto info = device->get_info();
    if (!info) {
        log::warn("[FIDO2] Failed to get info from {}: {}", path, info.error().text);
        return Fail(Fido2Error::CommunicationError("get_info failed: " + info.error().text));
    }
    log::debug("[FIDO2] Device info: versions={}, options={}", info->versions, info->options);
    return std::move(*info);
}

// What the HID entry tells is filled in first and stands even if the key can't be asked. The other
// fields then keep their defaults, and the scan goes on to the next key.
Fido2Device describe(Devices& devices, const HidEntry& entry) {
    Fido2Device device{entry.address(), entry.product, entry.vendor_id, entry.product_id};
    log::debug("[FIDO2] Processing device: path={}, product={}", device.path, device.name);
    const auto info = query_info(devices, device.path);
    if (!info) {
        log::warn("[FIDO2] Could not get info for device at {}: {}", device.path, info.error().display());
        return device;
    }
    device.supportsResidentKeys = info->has_option_on("rk");
    device.pinSet = info->has_option_on("clientPin");
    // Needs pinSet, so it must come after that assignment. A key can verify its user by PIN or by
    // its own means, such as a fingerprint: clientPin on without uv gives true.
    device.supportsUserVerification = device.pinSet || info->has_option_on("uv");
    device.firmwareVersion = version_text(info->versions);
    device.aaguid = aaguid_of(*info);
    log::info("[FIDO2] Discovered device: {} (path: {})", device.name, device.path);
    return device;
}

} // namespace

std::vector<Fido2Device> list_devices(Devices& devices) {
    log::info("[FIDO2] Scanning for connected FIDO2 devices...");
    const auto entries = devices.enumerate_hid_devices();
    log::info("[FIDO2] HID enumeration returned {} entries", entries.size());
    for (std::size_t i = 0; const auto& entry : entries)
        log::info("[FIDO2] Device {}: VID={:04X}, PID={:04X}, product='{}', info='{}', path='{}'", i++,
                  entry.vendor_id, entry.product_id, entry.product, entry.info, entry.address());
    log::debug("[FIDO2] Found {} HID device(s)", entries.size());
    std::vector<Fido2Device> listed;
    for (const auto& entry : entries)
        listed.push_back(describe(devices, entry));
    log::info("[FIDO2] Device scan complete. Found {} device(s)", listed.size());
    return listed;
}

Result<Device, Fido2Error> open_device(Devices& devices, const std::string& path) {
    log::info("[FIDO2] Opening device at path: {}", path);
    auto device = Device::open(*devices.bus, path);
    if (!device) {
        log::error("[FIDO2] Failed to open device {}: {}", path, device.error().text);
        return Fail(Fido2Error::DeviceNotConnected(path));
    }
    log::debug("[FIDO2] Device opened successfully: {}", path);
    return std::move(*device);
}

// A key lists clientPin as false when it supports a PIN but none is set, and leaves it out when it
// supports none. Both give client_pin = false.
Result<DeviceInfo, Fido2Error> device_info(Device& device) {
    const auto info = device.get_info();
    if (!info)
        return Fail(Fido2Error::CommunicationError("get_info failed: " + info.error().text));
    return DeviceInfo{aaguid_of(*info), info->has_option_on("clientPin"),
                      std::ranges::find(info->extensions, "credProtect") != info->extensions.end()};
}

// Looks in a fresh enumeration and does not ask the key itself. A path that is not listed gets the
// fixed name instead of an error, so generate_key can go on.
std::string get_device_name(Devices& devices, const std::string& path) {
    for (auto& entry : devices.enumerate_hid_devices())
        if (entry.path == path)
            return std::move(entry.product);
    return "FIDO2 Security Key";
}

// The first version with the prefix wins, not the newest: "U2F_V2", "FIDO_2_0", "FIDO_2_1" gives
// "2.0". "FIDO_2_1_PRE" alone gives "2.1_PRE".
std::optional<std::string> version_text(std::span<const std::string> versions) {
    constexpr std::string_view prefix = "FIDO_2_";
    for (auto version : versions)
        if (version.starts_with(prefix)) {
            for (std::size_t at = 0; (at = version.find(prefix, at)) != version.npos;)
                version.replace(at, prefix.size(), "2.");
            return version;
        }
    // Reached only if no version has the prefix; a name with FIDO in it is then returned
    // unchanged. "U2F_V2" alone gives nothing.
    for (const auto& version : versions)
        if (version.contains("FIDO"))
            return version;
    return std::nullopt;
}

} // namespace velith::fido2
