#include "agents/tools/dispatch.h"

#include "agents/tools/command_tool.h"
#include "agents/tools/file_tools.h"
#include "agents/tools/terminal_tools.h"

#include <fmt/format.h>

namespace velith::agents::tools {

namespace {

using Answer = Result<Outcome, std::string>;
using Tool = std::function<Answer(AgentsRuntime&, const AgentIdentity&, const json::Value&)>;

struct NoArgs {};
BOOST_DESCRIBE_STRUCT(NoArgs, (), ())

struct AwaitArgs {
    std::string request_id;
};
BOOST_DESCRIBE_STRUCT(AwaitArgs, (), (request_id))

Answer list_shared_servers(AgentsRuntime& runtime, const AgentIdentity& agent, NoArgs) {
    return Outcome::ok(TRY(list_servers(TRY(runtime.still_valid(agent)))));
}

Answer await_request(AgentsRuntime& runtime, const AgentIdentity& agent, AwaitArgs args) {
    TRY(runtime.still_valid(agent));
    return answer(runtime, agent, args.request_id);
}

// Makes a tool of a function that gives either its answer, or a call on a server for `governed` to run.
template <class Given, class Args>
Tool tool(Result<Given, std::string> (*entry)(AgentsRuntime&, const AgentIdentity&, Args)) {
    return
        [entry](AgentsRuntime& runtime, const AgentIdentity& agent, const json::Value& arguments) -> Answer {
            auto args = json::read<Args>(arguments);
            if (!args)
                return Fail("Invalid arguments: " + args.error());
            if constexpr (std::is_same_v<Given, Call>)
                return governed(runtime, agent, TRY(entry(runtime, agent, std::move(*args))));
            else
                return entry(runtime, agent, std::move(*args));
        };
}

} // namespace

Outcome dispatch(AgentsRuntime& runtime, const AgentIdentity& agent, const std::string& name,
                 const json::Value& arguments) {
    // Agents get the tools' descriptions from config/agent_tools.json.
    const std::map<std::string_view, Tool> tools{
        {"list_servers", tool(list_shared_servers)},
        {"run_command", tool(run_command)},
        {"await_request", tool(await_request)},
        {"list_directory", tool(list_directory)},
        {"read_file", tool(read_file)},
        {"write_file", tool(write_file)},
        {"open_terminal", tool(open_terminal)},
        {"terminal_send", tool(terminal_send)},
        {"terminal_read", tool(terminal_read)},
        {"close_terminal", tool(close_terminal)},
    };
    const auto found = tools.find(name);
    if (found == tools.end())
        return Outcome::error(fmt::format("velith has no tool \"{}\".", name));
    auto outcome = found->second(runtime, agent, arguments);
    return outcome ? std::move(*outcome) : Outcome::error(std::move(outcome).error());
}

} // namespace velith::agents::tools
