#include "fido2/worker.h"

#include "utils/fatal.h"
#include "utils/log.h"

namespace velith::fido2 {

std::vector<HidEntry> Devices::enumerate_hid_devices() {
    if (!enumeration_)
        enumeration_ = JobThread::start("fido2-hid-enum", {});
    if (!enumeration_) {
        log::error("[FIDO2] failed to spawn fido2-hid-enum thread");
        return {};
    }
    auto entries = enumeration_->run([bus = bus] { return bus->list(); });
    if (!entries)
        log::error("[FIDO2] HID enumeration worker dropped the reply; returning no devices");
    return std::move(entries).value_or(std::vector<HidEntry>());
}

HidWorker::HidWorker(std::shared_ptr<HidBus> bus, const Clock& clock)
    : devices_(std::make_shared<Devices>(std::move(bus), clock)),
      thread_(JobThread::start("fido2-hid-worker",
                               {"[FIDO2] HID worker thread started", "[FIDO2] HID worker thread stopped",
                                "[FIDO2] HID task panicked; worker keeps running"})) {
    if (!thread_)
        fatal("Failed to spawn FIDO2 HID worker thread");
}

void HidWorker::use_bus(std::shared_ptr<HidBus> bus) {
    (void)execute([bus = std::move(bus)](Devices& devices) { return std::exchange(devices.bus, bus); });
}

std::string HidWorker::describe(JobThread::Failure failure) {
    switch (failure) {
    case JobThread::Failure::not_running: return "FIDO2 HID worker thread is no longer running";
    case JobThread::Failure::died: return "FIDO2 HID worker thread died during operation";
    case JobThread::Failure::given_up: break;
    }
    return "Cancelled";
}

} // namespace velith::fido2
