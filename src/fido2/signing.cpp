/*
 * Finds the security key that holds an SSH credential and has it sign a challenge.
 * resolve_signing_device asks the candidates in turn without a PIN, and settles for a possible one
 * when none says yes. sign_challenge calls it when no path is given, proves the PIN if there is
 * one, announces the touch, and has check_assertion compare the answer with the request. Both talk
 * to the key directly and block meanwhile; the functions at the end run them as jobs of the HID
 * worker.
 */
#include "fido2/signing.h"

#include "crypto/primitives.h"
#include "fido2/pin.h"
#include "ssh_keys/wire.h"
#include "utils/base64.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::fido2 {

namespace {

constexpr std::uint8_t user_present = 0x01;
constexpr std::uint8_t user_verified = 0x04;

// What a probe without a PIN can tell. With perhaps, the key stays in the running as a fallback.
enum class Holds : std::uint8_t { yes, no, perhaps };

Result<Bytes, Fido2Error> decode_key_handle(std::string_view key_handle) {
    auto id = base64::decode(key_handle);
    if (id)
        return std::move(*id);
    log::error("[FIDO2] Invalid key handle (base64): {}", id.error().detail());
    return Fail(Fido2Error::KeyFormatError("Invalid key handle: " + id.error().detail()));
}

// For the log: at most 16 bytes, and no half of a character.
std::string_view beginning_of(std::string_view key_handle) {
    auto size = std::min<std::size_t>(16, key_handle.size());
    // If byte 15 starts a three-byte character, 16 and 15 both cut it and the result is 14 bytes.
    // The loop ends at the latest at 0, since empty text is valid.
    while (!text::is_utf8(key_handle.substr(0, size)))
        --size;
    return key_handle.substr(0, size);
}

// A given path is the only candidate and isn't checked here; if it can't be opened, the caller
// finds out. Otherwise all listed keys are candidates, even those whose address is only a name for
// display.
Result<std::vector<SigningDevice>, Fido2Error> candidates(Devices& devices, const CredentialSearch& search) {
    std::vector<SigningDevice> keys;
    if (search.device_path)
        keys.push_back({*search.device_path, get_device_name(devices, *search.device_path)});
    else
        for (const auto& entry : devices.enumerate_hid_devices())
            keys.push_back({entry.address(), entry.product});
    if (keys.empty()) {
        log::error("[FIDO2] No FIDO2 devices found for signing");
        return Fail(Fido2Error::NoDeviceFound());
    }
    return keys;
}

// Two security keys of the same model have the same name. The user must see that there are two of them, as a
// PIN typed for the wrong key costs that key a try.
std::string telling_name(const std::vector<SigningDevice>& keys, const SigningDevice& key) {
    const auto count = std::ranges::count(keys, key.name, &SigningDevice::name);
    if (count < 2)
        return key.name;
    // The number is one more than the keys of that name before this one. With A, B, A plugged in,
    // the last becomes "A (2 of 2 plugged in)". The key's path must be in the list.
    const auto place = std::ranges::find(keys, key.path, &SigningDevice::path);
    return fmt::format("{} ({} of {} plugged in)", key.name,
                       std::ranges::count(keys.begin(), place, key.name, &SigningDevice::name) + 1, count);
}

Holds probe(Device& device, const CredentialSearch& search, ByteView credential_id) {
    // The signature is thrown away, so the challenge needs no randomness.
    const std::uint8_t challenge[32] = {};
    const auto answer = device.get_assertion({search.app_id, challenge, credential_id});
    if (answer)
        return Holds::yes;
    // A key may hide a credential that needs verification until it gets the PIN, and then answers
    // as if it had none. So this answer rules the key out only when no verification is required or
    // no PIN is set.
    if (ctap_status(answer.error().text) == status_no_credentials)
        return search.verify_required && device.has_pin() ? Holds::perhaps : Holds::no;
    log::debug("[FIDO2] Credential probe inconclusive: {}", answer.error().text);
    return Holds::perhaps;
}

// The retries are read over the connection that then sends the PIN, so both concern the same key.
Result<Device, Fido2Error> open_with_pin(Devices& devices, const std::string& path, const SecureString& pin,
                                         const std::string& app_id, ByteView credential_id) {
    TRY(check_pin_format(pin));
    auto opened = open_device(devices, path);
    // A key that didn't open goes to the guard as an unknown count, and its own error is raised
    // only on the next line, if the guard admits the attempt.
    TRY(devices.pin_guard.admit_pin_attempt(opened ? pin_retries_of(*opened) : std::nullopt));
    auto device = TRY(std::move(opened));
    // Proving the PIN first means that a wrong PIN or a missing credential ends the login before
    // the user is asked for a touch.
    const auto holds = prove_pin(device, pin, app_id, credential_id);
    if (!holds) {
        log::warn("[FIDO2] The key did not take the PIN: {}", holds.error().text);
        // An unreadable answer has no status to translate. For the others, the tries are read from
        // this same connection, after the PIN was used.
        return Fail(holds.error().is_unreadable
                        ? Fido2Error::SigningFailed(holds.error().text)
                        : from_ctap_error(holds.error().text, [&] { return pin_retries_of(device); }));
    }
    if (!*holds)
        return Fail(Fido2Error::CredentialNotFound());
    return device;
}

void announce_touch(TouchNotice& notice) {
    if (!notice.app)
        return;
    const TouchRequest request{notice.device_name, "Please touch your security key to authenticate",
                               notice.session_id};
    // Sent twice: under a name for this session alone, and under a general name whose listeners
    // find the session in the request.
    notice.app->emit("fido2-touch-required-" + notice.session_id, request);
    notice.app->emit("fido2-touch-required", request);
}

// Joins two layers of failure: the outer one means that the worker delivered no result, the inner
// one is the job's own error, passed on unchanged.
template <class T>
Result<T, Fido2Error> of_job(Result<Result<T, Fido2Error>, std::string> outcome) {
    if (!outcome)
        return Fail(Fido2Error::CommunicationError(std::move(outcome).error()));
    return std::move(*outcome);
}

} // namespace

// The first key that surely has the credential wins at once. Keys in search.tried are passed over,
// so a caller can ask again after one has failed, and a key that can't be opened doesn't end the
// search.
Result<SigningDevice, Fido2Error> resolve_signing_device(Devices& devices, const CredentialSearch& search) {
    TRY(require_ssh_application(search.app_id));
    const auto credential_id = TRY(decode_key_handle(search.key_handle));
    std::optional<SigningDevice> fallback;
    auto keys = TRY(candidates(devices, search));
    // Works on a copy, because telling_name counts the plain names in keys.
    const auto chosen = [&](SigningDevice key) {
        key.name = telling_name(keys, key);
        return key;
    };
    for (auto& key : keys) {
        if (std::ranges::find(search.tried, key.path) != search.tried.end())
            continue;
        auto device = open_device(devices, key.path);
        if (!device) {
            log::debug("[FIDO2] Could not open device {}: {}", key.path, device.error().display());
            continue;
        }
        // Set before the probe, so that both a sure match and a fallback carry it.
        key.pin_set = device->has_pin();
        switch (probe(*device, search, credential_id)) {
        case Holds::yes: log::info("[FIDO2] The credential is on '{}'", key.name); return chosen(key);
        case Holds::no: log::info("[FIDO2] The credential is not on '{}'", key.name); break;
        case Holds::perhaps:
            // The first possible key is kept, and gives way only once, to one with the wanted
            // name. If A, B and another B are possible and B is wanted, the first B is chosen.
            if (!fallback || (key.name == search.device_name && fallback->name != search.device_name))
                fallback = key;
        }
    }
    if (!fallback)
        return Fail(Fido2Error::CredentialNotFound());
    return chosen(*fallback);
}

Result<Fido2SignResult, Fido2Error> sign_challenge(Devices& devices, const Fido2SignInput& input,
                                                   TouchNotice notice) {
    // The application id, key handle and challenge are all checked before any key is opened, so
    // bad input costs neither a try nor a touch.
    TRY(require_ssh_application(input.app_id));
    log::info("[FIDO2] Signing challenge with key handle: {}...", beginning_of(input.key_handle));
    const auto credential_id = TRY(decode_key_handle(input.key_handle));
    const auto challenge = base64::decode(input.challenge);
    if (!challenge) {
        log::error("[FIDO2] Invalid challenge (base64): {}", challenge.error().detail());
        return Fail(
            Fido2Error::CommunicationError("Invalid challenge format: " + challenge.error().detail()));
    }
    // Only the path is taken from the search; its connection is closed by then, and the key is
    // opened anew below.
    auto path = input.device_path;
    if (!path)
        path =
            TRY(resolve_signing_device(devices, {{}, input.key_handle, input.app_id, input.verify_required}))
                .path;
    const auto* pin = input.pin ? &*input.pin : nullptr;
    auto device = TRY(pin ? open_with_pin(devices, *path, *pin, input.app_id, credential_id)
                          : open_device(devices, *path));

    // Announced only once the key is open and any PIN is proven, right before the call that waits
    // for the touch.
    announce_touch(notice);
    log::info("[FIDO2] Executing GetAssertion, pin={} (touch the device)...", pin != nullptr);
    const auto assertions = device.get_assertion({input.app_id, *challenge, credential_id, pin, true});
    if (!assertions) {
        const auto& [failure, is_unreadable] = assertions.error();
        log::error("[FIDO2] GetAssertion failed: {}", failure);
        return Fail(is_unreadable ? Fido2Error::SigningFailed(failure)
                                  : from_ctap_error(failure, [&] { return pin_retries_of(device); }));
    }
    // Taking the front of an empty list would be undefined behaviour.
    if (assertions->empty())
        return Fail(Fido2Error::SigningFailed("the key returned no assertion"));
    const auto& assertion = assertions->front();
    // Verification is demanded only if a PIN was sent; a touch is demanded in either case.
    const auto [flags, counter] = TRY(check_assertion(assertion.authenticator_data, assertion.credential_id,
                                                      credential_id, input.app_id, pin != nullptr));
    log::debug("[FIDO2] Assertion: flags=0x{:02x}, counter={}", flags, counter);
    // The key signs over the flags and the counter too, so an SSH server can't check the signature
    // without them.
    return Fido2SignResult{base64::encode(assertion.signature), counter, (flags & user_present) != 0,
                           (flags & user_verified) != 0, flags};
}

// Checks what the key says it signed, not the signature itself. The data begins with the
// application's hash (32 bytes), the flags (1) and the counter (4), 37 in all; whatever follows is
// ignored.
Result<AssertionState, Fido2Error> check_assertion(ByteView authenticator_data, ByteView returned_id,
                                                   ByteView expected_id, std::string_view app_id,
                                                   bool needs_verification) {
    const auto refuse = [](std::string why) { return Fail(Fido2Error::SigningFailed(std::move(why))); };
    ssh::wire::Reader reader(authenticator_data);
    const auto application_hash = reader.bytes(32);
    // Braces evaluate from left to right, so the flags are read before the counter. With
    // parentheses that order wouldn't be guaranteed.
    const AssertionState state{reader.number<std::uint8_t>(), reader.number<std::uint32_t>()};
    // One check covers all three reads, and must come before their values are trusted.
    if (reader.failed())
        return refuse(fmt::format("authenticator data is {} bytes, shorter than its 37-byte header",
                                  authenticator_data.size()));
    if (!std::ranges::equal(application_hash, crypto::sha256(as_bytes(app_id))))
        return refuse("the key signed for another application");
    // A key may leave out the id when it was offered just one credential, so an empty one is
    // accepted.
    if (!returned_id.empty() && !std::ranges::equal(returned_id, expected_id))
        return refuse("the key signed with another credential");
    if (!(state.flags & user_present))
        return refuse("the key signed without a touch");
    // Flags of 0x05 (0x01 + 0x04) pass both tests; 0x01 alone passes only when no PIN was sent.
    if (needs_verification && !(state.flags & user_verified))
        return refuse("the key signed without verifying the PIN");
    return state;
}

Result<SigningDevice, Fido2Error> resolve_signing_device_on_hid_worker(HidWorker& worker,
                                                                       CredentialSearch search,
                                                                       const std::stop_token& stop) {
    return of_job(worker.execute(
        [search = std::move(search)](Devices& devices) { return resolve_signing_device(devices, search); },
        stop));
}

// An error means that the worker gave no result; a success that holds nothing means that the key
// couldn't be opened or didn't tell its count.
Result<PinRetries, std::string> pin_retries_on_hid_worker(HidWorker& worker, std::string path,
                                                          const std::stop_token& stop) {
    return worker.execute([path = std::move(path)](Devices& devices) { return pin_retries(devices, path); },
                          stop);
}

Result<Fido2SignResult, Fido2Error> sign_on_hid_worker(HidWorker& worker, Fido2SignInput input,
                                                       TouchNotice notice, const std::stop_token& stop) {
    log::info("[FIDO2] sign_on_hid_worker app={}", input.app_id);
    // The input, with its PIN, is moved into the job, so it stays valid there if this caller stops
    // waiting.
    return of_job(worker.execute([input = std::move(input), notice = std::move(notice)](
                                     Devices& devices) { return sign_challenge(devices, input, notice); },
                                 stop));
}

} // namespace velith::fido2
