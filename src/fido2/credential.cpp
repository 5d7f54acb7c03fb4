/*
 * Makes a new SSH credential on a security key and turns the answer into what the caller keeps.
 * The application, the PIN and the key type are checked before the key is opened, and whether it
 * can meet a demand for verification before the user has to touch it. One request then goes out,
 * and its authenticator data yields the public key line and the fingerprint. A failed check or
 * call ends the work at once with its error.
 */
#include "fido2/credential.h"

#include "crypto/primitives.h"
#include "fido2/pin.h"
#include "fido2/ssh_public_key.h"
#include "utils/base64.h"
#include "utils/log.h"

#include <algorithm>

namespace velith::fido2 {

namespace {

struct KeyType {
    std::string_view short_name;
    int cose_algorithm;
    std::string_view algorithm_name;
};

// -7 and -8 are the COSE numbers of ES256 and EdDSA. The requested type is matched against
// short_name alone; algorithm_name serves the log.
constexpr KeyType key_types[] = {{"sk-ecdsa", -7, "Ecdsa256"}, {"sk-ed25519", -8, "Ed25519"}};

// The request borrows the PIN by pointer instead of copying it, so `options` must outlive it. The
// user name is the comment only for a resident credential that has one, and "ssh-key" otherwise.
CredentialRequest credential_args(const Fido2KeyGenOptions& options, const KeyType& type, bool cred_protect) {
    return {
        .application_id = options.applicationId,
        .challenge = crypto::generate_random_bytes(32),
        .algorithm = type.cose_algorithm,
        .pin = options.pin ? &*options.pin : nullptr,
        .needs_verification = cred_protect,
        // A resident credential silently replaces the one with the same user id, so each gets a random id.
        .user = {crypto::generate_random_bytes(32),
                 options.resident && options.comment ? *options.comment : "ssh-key"},
        .is_resident = options.resident,
    };
}

// Does nothing unless verification is required. A key without a PIN is reported before a PIN
// missing from the options, so that nobody is asked for a PIN that does not exist.
Result<void, Fido2Error> check_verification(const Fido2KeyGenOptions& options, const DeviceInfo& info) {
    if (!options.verifyRequired)
        return {};
    if (!info.client_pin)
        return Fail(Fido2Error::PinNotSet());
    if (!options.pin)
        return Fail(Fido2Error::PinRequired());
    if (!info.cred_protect)
        log::warn("[FIDO2] The key does not support credProtect: velith asks for the PIN, the key does not "
                  "enforce it");
    return {};
}

} // namespace

Result<GeneratedFido2Key, Fido2Error> generate_key(Devices& devices, const Fido2KeyGenOptions& options) {
    const std::string& application_id = options.applicationId;
    TRY(require_ssh_application(application_id));
    if (options.pin)
        TRY(admit_pin(devices, options.devicePath, *options.pin));
    log::info("[FIDO2] Generating {} key on device {}", options.keyType, options.devicePath);
    const auto* type = std::ranges::find(key_types, options.keyType, &KeyType::short_name);
    if (type == std::end(key_types)) {
        log::error("[FIDO2] Invalid key type: {}", options.keyType);
        return Fail(Fido2Error::UnsupportedAlgorithm(options.keyType));
    }
    auto device = TRY(open_device(devices, options.devicePath));
    const auto info = TRY(device_info(device));
    TRY(check_verification(options, info));
    auto name = get_device_name(devices, options.devicePath);
    // With verifyRequired on a key without credProtect this passes false, so the result has
    // verifyRequired true but pinEnforcedByKey false.
    const auto request = credential_args(options, *type, options.verifyRequired && info.cred_protect);

    log::info("[FIDO2] Executing MakeCredential with {}, resident={}, verify_required={}, pin={} (touch the "
              "device)...",
              type->algorithm_name, request.is_resident, options.verifyRequired.value,
              options.pin.has_value());
    const auto made = device.make_credential(request);
    if (!made) {
        // An answer that could not be parsed holds no status to translate, so it becomes a format
        // error. For a wrong PIN the retries are read through the same open device.
        const auto& [failure, is_unreadable] = made.error();
        log::error("[FIDO2] MakeCredential failed: {}", failure);
        return Fail(is_unreadable ? Fido2Error::KeyFormatError(failure)
                                  : from_ctap_error(failure, [&] { return pin_retries_of(device); }));
    }
    log::debug("[FIDO2] Credential ID (key handle): {} bytes", made->credential_id.size());
    auto key = TRY(
        openssh_public_key_of(made->authenticator_data, options.keyType, application_id, options.comment));
    // Authenticator data begins with the SHA-256 of the application id, 32 bytes long. The
    // comparison ties the credential to the requested application before its handle is given out.
    if (!std::ranges::equal(std::span(made->authenticator_data).first(32),
                            crypto::sha256(as_bytes(application_id))))
        return Fail(Fido2Error::KeyFormatError("the key made a credential for another application"));
    log::info("[FIDO2] Key generated successfully. Fingerprint: {}", key.fingerprint);
    return GeneratedFido2Key{
        .publicKey = std::move(key.line),
        .keyHandle = base64::encode(made->credential_id),
        .fingerprint = std::move(key.fingerprint),
        .keyType = options.keyType,
        .applicationId = application_id,
        .isResident = options.resident,
        .verifyRequired = options.verifyRequired,
        .pinEnforcedByKey = request.needs_verification,
        .deviceInfo = {std::move(name), info.aaguid},
    };
}

} // namespace velith::fido2
