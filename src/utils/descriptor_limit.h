#pragma once

#include "utils/result.h"

#include <string>

// How many files and connections this process may have open at once. Each takes a descriptor, and GLib and
// WebKit end the whole program when they get none.
namespace velith {

// Raises the limit to the most that the system allows. Programs that this one starts for the user get the old
// limit back: some close every number up to the limit, which takes long when it is high.
void raise_descriptor_limit();
// Only makes calls to the system, so it can run between a fork and the start of the other program.
void give_old_descriptor_limit();

// Fails unless enough descriptors are left for a new window or connection, and for the files that the program
// opens only briefly.
Result<void, std::string> require_spare_descriptors();
// The same, quickly, after one was opened: the system always gives the lowest free number.
Result<void, std::string> require_spare_descriptors(int newest);

} // namespace velith
