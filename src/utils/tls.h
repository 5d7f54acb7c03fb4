#pragma once

#include <optional>
#include <string>

// What all TLS clients of the program have in common.
namespace velith::tls {

// Starts OpenSSL. Any thread may call it any number of times; only the first call does anything.
void install_crypto_provider();

// The certificate authorities to trust: the system's, or those that SSL_CERT_FILE and SSL_CERT_DIR name.
struct TrustStore {
    std::optional<std::string> file; // nothing when it can't be read
    std::string folder;
};

TrustStore trust_store();

} // namespace velith::tls
