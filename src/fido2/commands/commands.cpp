/*
 * Connects the shell's commands to the FIDO2 code. The device commands hand a job to the
 * `HidWorker`, which gives it the `Devices` to work on. The worker and the job can each fail, and
 * `worded` turns the job's failure into what the page gets. An answer to a PIN prompt goes to
 * `PROMPTS` directly, without the worker.
 */
#include "fido2/commands/commands.h"

#include "fido2/credential.h"
#include "fido2/pin.h"
#include "fido2/pin_prompt.h"
#include "utils/log.h"

namespace velith::fido2 {

namespace {

// Logs a job's failure under the name of the action, with its display text, and converts it to a
// `Refusal`, whose user text goes to the page.
template <class T>
Result<T, Refusal> worded(std::string_view what_failed, Result<T, Fido2Error> result) {
    if (result)
        return std::move(*result);
    log::error("[FIDO2] {}: {}", what_failed, result.error().display());
    return Fail(result.error());
}

Result<std::vector<Fido2Device>, std::string> fido2_list_devices(HidWorker& worker) {
    log::info("[FIDO2] Command: fido2_list_devices");
    return worker.execute(list_devices);
}

Result<PinStatus, Refusal> fido2_check_pin_required(HidWorker& worker, std::string device_path) {
    log::info("[FIDO2] Command: fido2_check_pin_required for {}", device_path);
    auto job = [path = std::move(device_path)](Devices& devices) { return get_pin_status(devices, path); };
    // TRY unwraps the worker's own result and returns its failure at once, without a log line from
    // here. What `worded` gets is the job's result inside it.
    return worded("Check PIN failed", TRY(worker.execute(std::move(job))));
}

Result<PinVerifyResult, Refusal> fido2_verify_pin(HidWorker& worker, std::string device_path,
                                                  SecureString pin) {
    log::info("[FIDO2] Command: fido2_verify_pin for {}", device_path);
    // The job takes over the path and the PIN, so it doesn't depend on the parameters of this
    // call.
    auto job = [path = std::move(device_path),
                pin = std::move(pin)](Devices& devices) -> Result<PinVerifyResult, Fido2Error> {
        // Has to come first: when `admit_pin` refuses, `verify_pin` isn't called.
        TRY(admit_pin(devices, path, pin));
        return verify_pin(devices, path, pin);
    };
    return worded("PIN verification failed", TRY(worker.execute(std::move(job))));
}

Result<GeneratedFido2Key, Refusal> fido2_generate_key(HidWorker& worker, Fido2KeyGenOptions options) {
    log::info("[FIDO2] Command: fido2_generate_key type={} device={}", options.keyType, options.devicePath);
    auto job = [options = std::move(options)](Devices& devices) { return generate_key(devices, options); };
    return worded("Key generation failed", TRY(worker.execute(std::move(job))));
}

Result<void, Refusal> fido2_answer_pin_prompt(const std::string& session_id, std::uint64_t prompt_id,
                                              PinAnswer pin) {
    log::info("[FIDO2] Command: fido2_answer_pin_prompt session={} prompt={} answered={}", session_id,
              prompt_id, pin.has_value());
    // An answer without a PIN skips the check and is still passed on. A PIN of the wrong format
    // returns here, before the prompt is answered.
    if (pin)
        TRY(check_pin_format(*pin));
    TRY(PROMPTS.answer(session_id, prompt_id, std::move(pin)));
    return {};
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("fido2_list_devices", fido2_list_devices);
    commands.add("fido2_check_pin_required", fido2_check_pin_required);
    commands.add("fido2_verify_pin", fido2_verify_pin);
    commands.add("fido2_generate_key", fido2_generate_key);
    commands.add("fido2_answer_pin_prompt", fido2_answer_pin_prompt);
    commands.declare_event<PinQuestion>("fido2-pin-required");
    commands.declare_event<TouchRequest>("fido2-touch-required");
    commands.declare_event<TouchRequest>("fido2-touch-required-{}");
}

} // namespace velith::fido2
