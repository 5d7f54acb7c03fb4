#pragma once

#include "utils/bytes.h"

#include <memory>

struct evp_md_ctx_st;

namespace velith {

// The digest of what comes piece by piece. OpenSSL's, because it uses the processor's own instructions: every
// byte of an upload goes through here twice.
class Sha256 {
  public:
    Sha256();
    Sha256(const Sha256& other);
    Sha256(Sha256&&) noexcept = default;
    Sha256& operator=(Sha256&&) noexcept = default;

    void add(ByteView bytes);
    // In lower-case hexadecimal digits.
    std::string finish();

  private:
    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> state_;
};

} // namespace velith
