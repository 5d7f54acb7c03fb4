/*
 * A key without a path gets a name such as vid:00ab:pid:0012.
 */
#include "fido2/hid/hid.h"

#include <fmt/format.h>

namespace velith::fido2 {

std::string HidEntry::address() const {
    return path ? *path : fmt::format("vid:{:04x}:pid:{:04x}", vendor_id, product_id);
}

} // namespace velith::fido2
