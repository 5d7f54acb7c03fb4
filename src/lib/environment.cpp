#include "lib/environment.h"

#include "utils/json.h"

namespace velith::lib::environment {

std::string init_script(const shell::EnvironmentRecord* record) {
    return R"(Object.defineProperty(window, "__VELITH_ENVIRONMENT__", { value: Object.freeze()" +
           (record ? json::to_text(*record) : "null") + "), writable: false, configurable: false });";
}

} // namespace velith::lib::environment
