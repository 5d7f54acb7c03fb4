#pragma once

#include "ssh/config_import/resolve.h"

#include <functional>

namespace velith::ssh::config_import {

// Takes a host's name as it is given to ssh.
using ResolveHost = std::function<Result<ResolvedHost, std::string>(std::string_view name)>;

// Tells each host its jump hosts, and adds those that aren't among the entries: only a ProxyJump names them,
// or it reaches them as another user or at another port.
Result<void, std::string> add_jump_hosts(std::vector<ResolvedHost>& hosts, const ResolveHost& resolve);

} // namespace velith::ssh::config_import
