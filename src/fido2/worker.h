#pragma once

#include "fido2/guard.h"
#include "fido2/hid/hid.h"
#include "fido2/job_thread.h"

namespace velith::fido2 {

// The attached keys. Only jobs of the worker get at them, so two conversations never mix.
class Devices {
  public:
    Devices(std::shared_ptr<HidBus> bus, const Clock& clock) : bus(std::move(bus)), pin_guard(clock) {}

    // Every failure is an empty list.
    std::vector<HidEntry> enumerate_hid_devices();

    std::shared_ptr<HidBus> bus;
    PinGuard pin_guard;

  private:
    std::unique_ptr<JobThread> enumeration_; // started when it is first needed
};

// The one thread that talks to security keys. A job that waits for a touch holds back all later ones.
class HidWorker {
  public:
    explicit HidWorker(std::shared_ptr<HidBus> bus = usb_bus(), const Clock& clock = system_time());

    // The result of job(Devices&). A caller that is asked to stop leaves the job to finish by itself.
    template <class Job, class Value = std::invoke_result_t<Job, Devices&>>
    Result<Value, std::string> execute(Job job, const std::stop_token& stop = {}) {
        auto value = thread_->run(
            [devices = devices_, job = std::move(job)]() mutable { return job(*devices); }, stop);
        if (!value)
            return Fail(describe(value.error()));
        return std::move(*value);
    }

    // Only jobs that are queued from now on use this bus.
    void use_bus(std::shared_ptr<HidBus> bus);

    PinGuard& pin_guard() { return devices_->pin_guard; }

  private:
    static std::string describe(JobThread::Failure failure);

    std::shared_ptr<Devices> devices_;
    std::unique_ptr<JobThread> thread_;
};

} // namespace velith::fido2
