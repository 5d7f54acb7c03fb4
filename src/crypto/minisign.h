#pragma once

#include "utils/bytes.h"
#include "utils/result.h"

#include <string>
#include <string_view>

// Signatures of files in the format of minisign (https://jedisct1.github.io/minisign/).
namespace velith::crypto::minisign {

// Takes the texts of a public key file and of a signature file. Gives the trusted comment, which the
// signature covers as well.
Result<std::string, std::string> verify(std::string_view key_file, std::string_view signature_file,
                                        ByteView content);

} // namespace velith::crypto::minisign
