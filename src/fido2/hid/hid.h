#pragma once

#include "utils/bytes.h"
#include "utils/result.h"

#include <chrono>
#include <filesystem>
#include <memory>

// Where security keys are plugged in, and how their reports travel. Nothing here knows what a report means.
namespace velith::fido2 {

inline constexpr std::size_t report_size = 64;

struct HidEntry {
    std::uint16_t vendor_id = 0;
    std::uint16_t product_id = 0;
    std::string product;
    std::string info; // for the log
    std::optional<std::string> path;

    // The path, or else a name that can be shown but not opened.
    std::string address() const;
};

// Both directions answer false when the key is gone.
class HidConnection {
  public:
    virtual ~HidConnection() = default;

    virtual bool write(std::span<const std::uint8_t, report_size> report) noexcept = 0;
    // Also false when no whole report came in time.
    virtual bool read(std::span<std::uint8_t, report_size> report,
                      std::chrono::milliseconds timeout) noexcept = 0;
};

class HidBus {
  public:
    virtual ~HidBus() = default;

    // Keys that this user may not open are listed too.
    virtual std::vector<HidEntry> list() = 0;
    virtual Result<std::unique_ptr<HidConnection>, std::string> open(const std::string& path) = 0;
};

std::unique_ptr<HidBus> usb_bus();
// For tests: each Unix stream socket in the folder is a key, named as its file.
std::unique_ptr<HidBus> socket_bus(std::filesystem::path folder);

} // namespace velith::fido2
