#pragma once

#include "agents/records/access.h"

namespace velith::agents {

// The text of a new access key: "velith_" and 32 random bytes.
SecureString new_token();
// The only form in which a key is stored.
std::string token_hash(const SecureString& token);
// Takes the same time whichever key matches.
const AgentKey* key_for_token(const AgentAccess& access, const SecureString& token);

} // namespace velith::agents
