#pragma once

#include "crypto/types.h"
#include "utils/result.h"

#include <functional>
#include <optional>
#include <string>

// Secrets in freedesktop.org's Secret Service.
namespace velith::keychain {

// Keeps secrets outside the program, each found again by its service and account. Failures are texts.
struct SecretStore {
    std::function<Result<std::optional<crypto::SecureBytes>, std::string>(const std::string& service,
                                                                          const std::string& account)>
        load;
    std::function<Result<void, std::string>(const std::string& service, const std::string& account,
                                            ByteView secret)>
        store;
    std::function<Result<void, std::string>(const std::string& service, const std::string& account)> remove;
};

// The desktop's keyring. When it is locked, every call asks the user and waits for the answer.
SecretStore secret_service();

} // namespace velith::keychain
