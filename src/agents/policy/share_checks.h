#pragma once

#include "agents/records/access.h"

// Turns what the window's form sends into what is stored. A refusal is shown beside the form.
namespace velith::agents {

inline constexpr std::size_t most_rules = 200;

Result<HostShare, std::string> checked_share(HostShareInput input);
Result<FolderGrant, std::string> checked_folder_grant(FolderGrantInput input);

} // namespace velith::agents
