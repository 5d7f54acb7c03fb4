#pragma once

#include "agents/tools/governed.h"

namespace velith::agents::tools {

struct RunCommandArgs {
    std::string server;
    std::string command;
    std::optional<std::uint64_t> timeout_seconds;
};
BOOST_DESCRIBE_STRUCT(RunCommandArgs, (), (server, command, timeout_seconds))

Result<Call, std::string> run_command(AgentsRuntime& runtime, const AgentIdentity& agent,
                                      RunCommandArgs args);

} // namespace velith::agents::tools
