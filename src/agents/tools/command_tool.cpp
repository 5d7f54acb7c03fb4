#include "agents/tools/command_tool.h"

#include "utils/text.h"

namespace velith::agents::tools {

Result<Call, std::string> run_command(AgentsRuntime& runtime, const AgentIdentity& agent,
                                      RunCommandArgs args) {
    const std::string command(text::trim(args.command));
    if (command.empty())
        return Fail("The command is empty.");
    if (command.size() > 65'536)
        return Fail("The command is too long.");
    // The server would run only what stands before the NUL, and that isn't the command that the user has
    // read.
    if (command.contains('\0'))
        return Fail("The command contains a NUL character.");
    const std::chrono::seconds timeout(std::clamp<std::uint64_t>(args.timeout_seconds.value_or(60), 1, 600));
    return Call{
        .target = TRY(find_target(runtime, agent, args.server)),
        .action = {AgentAction::Kind::command, command},
        .kind = ActivityKind::command,
        .body = [timeout](const Mandate& mandate) -> Result<ActionReport, std::string> {
            const auto connection = TRY(mandate.connection());
            const auto permit = TRY(mandate.begin_on(*connection));
            const auto output = TRY(connection->exec(permit, mandate.action.text, timeout, mandate.stop));
            if (mandate.stop.stop_requested())
                return Fail("The agent lost its access while this ran. velith asked the server to end it.");
            ActionReport report{output.render(timeout), output.exit_code};
            if (output.timed_out)
                report.message = "Timed out";
            if (output.was_lost)
                report.message = "Connection lost";
            return report;
        },
    };
}

} // namespace velith::agents::tools
