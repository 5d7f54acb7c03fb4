#pragma once

#include "fido2/worker.h"
#include "shell/app.h"

// Finds the key that holds a credential, and has it sign.
namespace velith::fido2 {

struct CredentialSearch {
    std::optional<std::string> device_path; // if set, only this security key is asked
    std::string key_handle;                 // in Base64
    std::string app_id;
    bool verify_required = false;
    std::string device_name;        // of the security key that made the credential
    std::vector<std::string> tried; // the paths of security keys that don't hold the credential
};

struct SigningDevice {
    std::string path;
    std::string name;
    bool pin_set = false;
};

// Asks each security key, without a touch, whether it holds the credential. A key denies it for a credential
// that its PIN protects, so the result may be a key that only might hold it.
Result<SigningDevice, Fido2Error> resolve_signing_device(Devices& devices, const CredentialSearch& search);

struct Fido2SignInput {
    std::string key_handle; // in Base64, as is the challenge
    std::string challenge;
    std::string app_id;
    std::optional<std::string> device_path; // without one, the key is searched for
    std::optional<SecureString> pin;
    bool verify_required = false;
};

// What the page is told when the security key waits for a touch. Without `app`, nobody is told.
struct TouchNotice {
    std::optional<shell::App> app;
    std::string session_id;
    std::string device_name;
};

struct Fido2SignResult {
    std::string signature; // in Base64
    std::uint32_t counter = 0;
    bool user_present = false;
    bool user_verified = false;
    std::uint8_t flags = 0;
};

// A PIN is proven before anybody is asked to touch the key.
Result<Fido2SignResult, Fido2Error> sign_challenge(Devices& devices, const Fido2SignInput& input,
                                                   TouchNotice notice);

struct AssertionState {
    std::uint8_t flags;
    std::uint32_t counter;
};

// Refuses an assertion for another application or credential, or without the touch or PIN that it needed.
Result<AssertionState, Fido2Error> check_assertion(ByteView authenticator_data, ByteView returned_id,
                                                   ByteView expected_id, std::string_view app_id,
                                                   bool needs_verification);

// For logins: these do their work as jobs of the HID worker. When a login stops waiting, its job runs on
// until the key gives up by itself.
Result<SigningDevice, Fido2Error>
resolve_signing_device_on_hid_worker(HidWorker& worker, CredentialSearch search, const std::stop_token& stop);
Result<PinRetries, std::string> pin_retries_on_hid_worker(HidWorker& worker, std::string path,
                                                          const std::stop_token& stop);
Result<Fido2SignResult, Fido2Error> sign_on_hid_worker(HidWorker& worker, Fido2SignInput input,
                                                       TouchNotice notice, const std::stop_token& stop);

} // namespace velith::fido2
