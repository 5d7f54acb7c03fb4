#pragma once

#include "agents/connection/connection.h"

// A link on the way to a file lets a write land elsewhere than where the user has agreed to it, and whoever
// can change a folder on the way can put one there.
namespace velith::agents::tools {

// Fails when the path leads through a link.
Result<void, std::string> refuse_links(sftp::SftpClient& sftp, const std::string& path,
                                       const std::stop_token& stop);

// The same for a write as root. It also fails where the account that signed in could put a link in the way
// after this check: agents act as that account, and would choose which file root overwrites.
Result<void, std::string> refuse_links_as_root(AgentConnection& connection, sftp::SftpClient& root_sftp,
                                               const std::string& path, const std::stop_token& stop);

} // namespace velith::agents::tools
