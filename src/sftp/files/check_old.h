#pragma once

#include "sftp/files/target.h"

namespace velith::sftp {

// Fails if the old file has another text by now than its writer knows. It may have the new `text` already.
// Called right before it goes.
Answer<void> check_old(SftpClient& sftp, const Target::Wish& wish, const Stamp& text);

} // namespace velith::sftp
