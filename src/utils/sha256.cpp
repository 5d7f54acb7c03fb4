#include "utils/sha256.h"

#include "utils/fatal.h"

#include <array>
#include <openssl/evp.h>

namespace velith {

// Ends the program if a digest can't be computed: two failed digests would be equal and prove nothing.
static void require(bool done) {
    if (!done)
        fatal("SHA-256 is not available");
}

Sha256::Sha256() : state_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    require(state_ && EVP_DigestInit_ex(state_.get(), EVP_sha256(), nullptr));
}

Sha256::Sha256(const Sha256& other) : state_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    require(state_ && EVP_MD_CTX_copy_ex(state_.get(), other.state_.get()));
}

void Sha256::add(ByteView bytes) {
    require(EVP_DigestUpdate(state_.get(), bytes.data(), bytes.size()));
}

std::string Sha256::finish() {
    std::array<std::uint8_t, 32> digest{};
    require(EVP_DigestFinal_ex(state_.get(), digest.data(), nullptr));
    return to_hex(digest);
}

} // namespace velith
