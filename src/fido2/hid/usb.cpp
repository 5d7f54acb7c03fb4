#include "fido2/hid/hid.h"
#include "utils/text.h"

#include <algorithm>
#include <clocale>
#include <fmt/format.h>
#include <hidapi.h>

namespace velith::fido2 {

namespace {

constexpr unsigned short fido_usage_page = 0xf1d0;

std::string from_wide(const wchar_t* wide) {
    std::string narrow;
    for (; wide && *wide; ++wide)
        text::append(narrow, static_cast<char32_t>(*wide));
    return narrow;
}

// hidapi decodes product names by the thread's locale, and drops a name that the locale can't hold.
class Utf8Locale {
  public:
    Utf8Locale() : own_(newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr)), before_(uselocale(own_)) {}

    ~Utf8Locale() {
        uselocale(before_);
        if (own_)
            freelocale(own_);
    }

  private:
    locale_t own_;
    locale_t before_;
};

class UsbConnection : public HidConnection {
  public:
    explicit UsbConnection(hid_device* device) : device_(device) {}

    ~UsbConnection() override { hid_close(device_); }

    bool write(std::span<const std::uint8_t, report_size> report) noexcept override {
        std::uint8_t numbered[1 + report_size] = {}; // these reports have no id, which is sent as 0
        std::ranges::copy(report, numbered + 1);
        return hid_write(device_, numbered, sizeof numbered) == sizeof numbered;
    }

    bool read(std::span<std::uint8_t, report_size> report,
              std::chrono::milliseconds timeout) noexcept override {
        return hid_read_timeout(device_, report.data(), report.size(), static_cast<int>(timeout.count())) ==
               report_size;
    }

  private:
    hid_device* device_;
};

class UsbBus : public HidBus {
  public:
    std::vector<HidEntry> list() override {
        const Utf8Locale locale;
        const std::unique_ptr<hid_device_info, decltype(&hid_free_enumeration)> all(hid_enumerate(0, 0),
                                                                                    hid_free_enumeration);
        std::vector<HidEntry> keys;
        // hidapi lists a device once for each of its usages.
        for (const auto* device = all.get(); device; device = device->next) {
            const auto path = device->path ? std::optional<std::string>(device->path) : std::nullopt;
            if (device->usage_page != fido_usage_page ||
                (path && std::ranges::find(keys, path, &HidEntry::path) != keys.end()))
                continue;
            keys.push_back({device->vendor_id, device->product_id, from_wide(device->product_string),
                            fmt::format("{}, interface {}", from_wide(device->manufacturer_string),
                                        device->interface_number),
                            path});
        }
        return keys;
    }

    Result<std::unique_ptr<HidConnection>, std::string> open(const std::string& path) override {
        // The path comes from a page, and hidapi opens any file for writing before it looks at what it is.
        if (!path.starts_with("/dev/hidraw"))
            return Fail("not a hidraw device");
        if (auto* device = hid_open_path(path.c_str()))
            return std::make_unique<UsbConnection>(device);
        return Fail(from_wide(hid_error(nullptr)));
    }
};

} // namespace

std::unique_ptr<HidBus> usb_bus() {
    return std::make_unique<UsbBus>();
}

} // namespace velith::fido2
