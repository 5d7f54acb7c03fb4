#pragma once

#include <cstddef>
#include <functional>

namespace velith::update {

// How many actions of AI agents are under way. They use connections of their own, which no terminal shows.
struct AgentWork {
    std::function<std::size_t()> count;
};

} // namespace velith::update
