/*
 * Gives OpenSSL's objects to unique_ptr with the matching free function, so that an early return
 * can't leak them.
 */
#pragma once

#include <memory>
#include <openssl/bn.h>
#include <openssl/ec.h>
#include <openssl/evp.h>

// OpenSSL's objects, freed and wiped by themselves.
namespace velith::ssh::keys {

// The function is part of the type, so a pointer needs no deleter passed in and can't be paired
// with another one at run time.
template <auto free>
struct Freed {
    void operator()(auto* object) const { free(object); }
};

using Pkey = std::unique_ptr<EVP_PKEY, Freed<EVP_PKEY_free>>;
using PkeyContext = std::unique_ptr<EVP_PKEY_CTX, Freed<EVP_PKEY_CTX_free>>;
using DigestContext = std::unique_ptr<EVP_MD_CTX, Freed<EVP_MD_CTX_free>>;
using Number = std::unique_ptr<BIGNUM, Freed<BN_clear_free>>;
using NumberContext = std::unique_ptr<BN_CTX, Freed<BN_CTX_free>>;
using EcdsaSignature = std::unique_ptr<ECDSA_SIG, Freed<ECDSA_SIG_free>>;

} // namespace velith::ssh::keys
