#pragma once

#include <string>

namespace velith::key_manager {

// The account changed while an operation ran, so its result is discarded. Managers return it when they are
// handed a result with another epoch than their own.
struct StaleOwner {
    operator std::string() const {
        return "The signed-in account changed while this operation was running; its result was discarded";
    }
};

} // namespace velith::key_manager
