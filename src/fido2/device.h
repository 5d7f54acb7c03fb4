#pragma once

#include "fido2/error.h"
#include "fido2/hid/hid.h"
#include "utils/secret.h"

struct fido_dev;

// One open key, spoken to in CTAP 2 (FIDO Client to Authenticator Protocol) through libfido2.
namespace velith::fido2 {

struct ClientError {
    std::string text;           // with "err = 0x.." when the key itself refused
    bool is_unreadable = false; // the key sent something that isn't a valid answer
};

// The answer to authenticatorGetInfo.
struct KeyInfo {
    std::vector<std::string> versions;
    std::vector<std::string> extensions;
    std::vector<std::pair<std::string, bool>> options;
    Bytes aaguid;

    bool has_option_on(std::string_view name) const;
};

struct UserRecord {
    Bytes id;
    std::string name;
};

struct CredentialRequest {
    std::string application_id;
    Bytes challenge;
    int algorithm = 0; // as COSE numbers them
    const SecureString* pin = nullptr;
    bool needs_verification = false; // credProtect: the key hides the credential from those without the PIN
    UserRecord user;
    bool is_resident = false;
};

struct Attestation {
    Bytes credential_id;
    Bytes authenticator_data;
};

struct AssertionRequest {
    std::string application_id;
    ByteView challenge; // the library hashes it
    ByteView credential_id;
    const SecureString* pin = nullptr;
    bool needs_touch = false;
};

struct Assertion {
    Bytes authenticator_data;
    Bytes signature;
    Bytes credential_id; // keys may leave it out
};

class Device {
  public:
    static Result<Device, ClientError> open(HidBus& bus, const std::string& path);

    // Whether a PIN was set when the key was opened.
    bool has_pin() const;

    Result<KeyInfo, ClientError> get_info();
    Result<int, ClientError> get_pin_retries();
    // Waits for a touch.
    Result<Attestation, ClientError> make_credential(const CredentialRequest& request);
    // Without a touch, a key from before CTAP 2 only tells that it has the credential: it gives no assertion.
    Result<std::vector<Assertion>, ClientError> get_assertion(const AssertionRequest& request);

  private:
    struct Close {
        void operator()(fido_dev* device) const;
    };

    Device() = default;

    std::unique_ptr<HidConnection> connection_;
    std::unique_ptr<fido_dev, Close> device_;
};

} // namespace velith::fido2
