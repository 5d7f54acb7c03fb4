#pragma once

#include <string_view>

namespace velith::ssh {

// Whether a server says that the account's password has to be changed before anything else. There is no code
// for it, so these are the words of sshd and of PAM's modules.
bool wants_new_password(std::string_view words);

} // namespace velith::ssh
