#pragma once

namespace velith::mcp {

// Whether a program of this user is at the other end of a connection on the loopback address. Every user of the
// computer can connect there.
bool is_from_own_user(int socket);

} // namespace velith::mcp
