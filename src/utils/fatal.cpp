#include "utils/fatal.h"

#include <cstdio>
#include <cstdlib>

namespace velith {

void fatal(std::string_view message) {
    std::fprintf(stderr, "%.*s\n", static_cast<int>(message.size()), message.data());
    std::abort();
}

} // namespace velith
