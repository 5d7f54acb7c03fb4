#pragma once

#include "ssh_keys/key_file.h"
#include "ssh_keys/opening.h"

#include <optional>
#include <string_view>

namespace velith::ssh::keys {

// A PuTTY key of version 2 or 3 (PuTTY's manual, appendix "PPK file format"). The text must have gone
// through clean() and check_ppk_argon2_cost().
Result<ForeignKey, OpeningFailure> open_ppk(std::string_view text,
                                            std::optional<std::string_view> passphrase);

// What a PuTTY key's file tells without its passphrase.
Result<KeyFileHeader, OpeningFailure> read_ppk_header(std::string_view text);

} // namespace velith::ssh::keys
