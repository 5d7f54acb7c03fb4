#pragma once

#include "utils/descriptor.h"
#include "utils/result.h"

#include <filesystem>
#include <sys/types.h>

namespace velith::lib {

// Two programs on one data folder would undo each other's changes without a word: each has settings and the
// rights of agents in memory, and saves them whole. The name on the session bus stops only a second start on
// the same desktop, and a user can have several desktops at once, such as a remote one.
//
// Nobody else gets the folder until the descriptor closes. Fails with the id of the process that has it, if
// that process doesn't end within `patience`. Where files can't be locked, it always succeeds.
Result<Descriptor, pid_t> claim_folder(const std::filesystem::path& folder,
                                       std::chrono::milliseconds patience);

} // namespace velith::lib
