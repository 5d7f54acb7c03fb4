/*
 * Builds an IoError from an errno value, with the text that GNU `strerror_r` returns.
 */
#include "error/io_error.h"

#include <cstring>

namespace velith {

IoError IoError::from_code(int code) {
    char buffer[128];
    return {code, strerror_r(code, buffer, sizeof buffer)};
}

} // namespace velith
