/*
 * Flushes the log before aborting, since abort runs no destructors or exit handlers.
 */
#include "utils/fatal.h"

#include "utils/log.h"

#include <cstdlib>

namespace velith {

void fatal(std::string_view message) {
    log::write(log::Level::error, message);
    log::flush();
    std::abort();
}

} // namespace velith
