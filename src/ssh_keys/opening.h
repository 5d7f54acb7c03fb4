#pragma once

#include "ssh_keys/key.h"

#include <string>

namespace velith::ssh::keys {

// Why a key doesn't open.
struct OpeningFailure {
    std::string message; // for people
    std::string reason;

    static OpeningFailure damaged(std::string reason) {
        return {"The private key is damaged", std::move(reason)};
    }

    static OpeningFailure unsupported_kind() {
        return {"This kind of key is not supported", "This kind of key is not supported"};
    }

    static OpeningFailure without_passphrase() {
        return {"Passphrase required for encrypted key", "Passphrase required for encrypted key"};
    }

    static OpeningFailure wrong_passphrase(std::string reason = "Incorrect passphrase") {
        return {"Incorrect passphrase", std::move(reason)};
    }
};

// A key from a file of another kind than OpenSSH's.
struct ForeignKey {
    ParsedKey key;
    bool was_encrypted = false;
};

} // namespace velith::ssh::keys
