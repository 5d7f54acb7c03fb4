#pragma once

#include <cstdint>

namespace velith::sftp {

// Whether a session acts as root: because root signed in, or through sudo or doas.
enum class SftpRootKind : std::uint8_t { Standard, RootLogin, Elevated };

} // namespace velith::sftp
