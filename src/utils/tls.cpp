#include "utils/tls.h"

#include "utils/log.h"

#include <cstdlib>
#include <mutex>
#include <openssl/ssl.h>
#include <unistd.h>

namespace velith::tls {

namespace {

std::string variable_or(const char* name, const char* otherwise) {
    const char* value = std::getenv(name);
    return value && *value ? value : otherwise;
}

} // namespace

void install_crypto_provider() {
    static std::once_flag once;
    std::call_once(once, [] {
        if (!OPENSSL_init_ssl(0, nullptr))
            log::warn("[TLS] OpenSSL could not be started");
    });
}

TrustStore trust_store() {
    TrustStore store{variable_or(X509_get_default_cert_file_env(), X509_get_default_cert_file()),
                     variable_or(X509_get_default_cert_dir_env(), X509_get_default_cert_dir())};
    if (::access(store.file->c_str(), R_OK) != 0)
        store.file.reset();
    return store;
}

} // namespace velith::tls
