#pragma once

#include "agents/connection/connection.h"

// If a file's path leads through a link, a write changes another file than the one that the user agreed to.
// Whoever can change a folder of the path can put such a link there.
namespace velith::agents::tools {

// Fails when the path leads through a link, as far as this session can see. It spares the user a question
// about a write that would be refused after their yes.
Result<void, std::string> refuse_visible_links(const SharedSftp& sftp, const std::string& path,
                                               const std::stop_token& stop);

// Fails when the path leads through a link.
Result<void, std::string> refuse_links(AgentConnection& connection, const SharedSftp& sftp,
                                       const std::string& path, const std::stop_token& stop);

// The same for a write as root. It also fails where the account that signed in could put a link in the way
// after this check: agents act as that account, and would choose which file root overwrites.
Result<void, std::string> refuse_links_as_root(AgentConnection& connection, const SharedSftp& root_sftp,
                                               const std::string& path, const std::stop_token& stop);

} // namespace velith::agents::tools
