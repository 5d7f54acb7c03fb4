#pragma once

#include "utils/bytes.h"

#include <memory>
#include <openssl/x509.h>

// Smart pointers and small helpers for OpenSSL's objects, which the files of this folder share.
namespace velith::kt::epoch {

template <class T, void (*release)(T*)>
struct Release {
    void operator()(T* object) const { release(object); }
};

template <class T, void (*release)(T*)>
using Owned = std::unique_ptr<T, Release<T, release>>;

using Certificate = Owned<X509, X509_free>;

// Null unless the bytes are one certificate and nothing more.
inline Certificate parse_certificate(ByteView der) {
    const auto* end = der.data();
    Certificate certificate(d2i_X509(nullptr, &end, static_cast<long>(der.size())));
    return end == der.data() + der.size() ? std::move(certificate) : nullptr;
}

// The certificate's SubjectPublicKeyInfo in DER.
inline Bytes public_key_info(const X509& certificate) {
    const auto* key = X509_get_X509_PUBKEY(&certificate);
    Bytes der(std::max(0, i2d_X509_PUBKEY(key, nullptr)));
    auto* out = der.data();
    if (!der.empty())
        i2d_X509_PUBKEY(key, &out);
    return der;
}

} // namespace velith::kt::epoch
