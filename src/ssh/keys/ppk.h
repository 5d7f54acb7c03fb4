#pragma once

#include "ssh/keys/opening.h"

#include <optional>
#include <string_view>

namespace velith::ssh::keys {

// A PuTTY key of version 2 or 3, in clean text whose cost was checked.
Result<ForeignKey, OpeningFailure> open_ppk(std::string_view text,
                                            std::optional<std::string_view> passphrase);

} // namespace velith::ssh::keys
