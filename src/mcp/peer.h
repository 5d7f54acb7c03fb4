#pragma once

namespace velith::mcp {

// Whether a program of this user or of root is at the other end of a connection on the loopback address.
// Every user of the computer can connect there. Root could read velith's memory anyway, and agents in
// containers often run as root.
bool is_from_own_user(int socket);

} // namespace velith::mcp
