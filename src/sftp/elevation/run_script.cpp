#include "sftp/elevation/run_script.h"

#include "sftp/elevation/pump.h"
#include "sftp/elevation/script_turn.h"
#include "utils/tasks.h"
#include "utils/text.h"

#include <fmt/format.h>

namespace velith::sftp::elevation {

namespace {

using Kind = ElevationError::Kind;

struct Command {
    std::string line;
    std::optional<PasswordPrompt> prompt = {};
};

Result<Command, ElevationError> command_for(const RootAccess* root, const std::string& program) {
    if (!root)
        return Command{program};
    if (root->tool.method != SftpElevationMethod::Sudo || !root->password)
        return Command{root->tool.without_password(program)};
    TRY(check_sendable(*root->password));
    const auto marker = nonce("PROMPT");
    return Command{root->tool.with_password(marker, program), PasswordPrompt{marker, *root->password}};
}

// Sends the script on a thread of its own, while the pump reads the output: a host may take no more input
// until its output has been read.
class Sending {
  public:
    Sending(ssh::Channel& channel, std::string_view script)
        : task_([this, &channel, script](const std::stop_token& stop) {
              sent_ = channel.write_all(as_bytes(script), stop);
              if (sent_)
                  sent_ = channel.end_writing();
          }) {}

    // Waits until the script is sent. Call it once the channel is closed, which ends the sending in any case.
    const Result<void, std::string>& outcome() {
        task_.wait();
        return sent_;
    }

  private:
    Result<void, std::string> sent_;
    tasks::Task task_;
};

ElevationError why_not_started(const Pump& pump, const RootAccess* root) {
    const auto& observed = pump.observed();
    if (!root)
        return observed.is_lost ? connection_lost()
                                : ElevationError{Kind::ShellFailed, observed.stderr_log.summary()};
    if (pump.has_ended()) {
        auto error = failure(observed, root->tool);
        // As when root was taken: without a password, sudo refuses because it wants one.
        if (error.kind == Kind::Refused && root->tool.method == SftpElevationMethod::Sudo && !root->password)
            error.kind = Kind::PasswordRequired;
        return error;
    }
    return {Kind::TimedOut, observed.stderr_log.summary(), root->tool.name()};
}

} // namespace

std::string script_program(std::string_view ready_marker) {
    return "sh -c " + posix_quote(fmt::format(R"(printf %s {}; exec 2>&1; script=$(cat); eval "$script")",
                                              ready_marker));
}

Result<std::string, ElevationError> run_script(ssh::SshConnection& connection, const RootAccess* root,
                                               std::string_view script, const ScriptLimits& limits) {
    const auto ready_marker = nonce("READY");
    auto [line, prompt] = TRY(command_for(root, script_program(ready_marker)));
    ScriptTurn turn(connection);
    const auto channel = TRY(open_exec(connection, line, [&] { return turn.wait_for_another(); }));
    const tasks::TimeLimit starting(tasks::program_end(), limits.start);
    Collect output(ready_marker, limits.output);
    Pump pump(*channel, output, std::move(prompt));
    const auto give_up = [&](ElevationError error) {
        abandon(*channel, pump.observed());
        return Fail(std::move(error));
    };

    // sudo could take the script for a password, so as root it is sent only after the shell has printed its
    // marker. Without root it is sent at once: an account that may only run a file server never prints the
    // marker, and its command ends only when its input does.
    std::optional<Sending> sending;
    if (!root)
        sending.emplace(*channel, script);
    while (!output.is_ready() && pump.step(starting.token())) {
    }
    if (!output.is_ready())
        return give_up(why_not_started(pump, root));
    if (root)
        sending.emplace(*channel, script);

    pump.run(tasks::TimeLimit(tasks::program_end(), limits.time).token());
    if (!pump.has_ended())
        return give_up({.kind = Kind::ScriptTimedOut,
                        .limit = static_cast<std::uint64_t>(limits.time / std::chrono::seconds(1))});
    if (pump.observed().overflowed)
        return give_up({.kind = Kind::OutputTooLarge, .limit = limits.output});
    if (pump.observed().is_lost && !pump.observed().exited)
        return Fail(connection_lost());
    channel->close();
    if (const auto& sent = sending->outcome(); !sent)
        return Fail(ElevationError{Kind::Channel, "Failed to send the script: " + sent.error()});
    return text::to_utf8(pump.observed().kept_output);
}

} // namespace velith::sftp::elevation
