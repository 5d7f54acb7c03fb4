/*
 * Gives a secure buffer as a 32-byte key view, which points into the buffer and mustn't outlive
 * it.
 */
#include "crypto/types.h"

#include <stdexcept>

namespace velith::crypto {

KeyView SecureBytes::as_array() const {
    if (size() != KeyView::extent)
        throw std::logic_error("Invalid key length - must be 32 bytes");
    return KeyView(data(), KeyView::extent);
}

} // namespace velith::crypto
