#include "ssh/os_detect/detect.h"

#include "utils/log.h"
#include "utils/tasks.h"
#include "utils/text.h"

namespace velith::ssh {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t most_output = 16 * 1024;

// Nothing when the command still runs and has printed nothing.
std::optional<std::string> read_probe(Channel& channel) {
    const auto deadline = std::chrono::steady_clock::now() + 5s;
    std::string output;
    while (output.size() < most_output) {
        const auto event = channel.next(tasks::program_end(), deadline);
        if (!event) {
            log::debug("[OsDetect] The probe did not finish in time; reading what came");
            if (output.empty())
                return std::nullopt;
            break;
        }
        using Kind = ChannelEvent::Kind;
        if (event->kind == Kind::data)
            output += as_text(event->bytes).substr(0, most_output - output.size());
        else if (event->kind == Kind::end_of_file || event->kind == Kind::closed || event->kind == Kind::lost)
            break;
    }
    return text::to_utf8(output);
}

Result<std::optional<std::string>, std::string> run_probe(SshConnection& connection, const char* command) {
    const auto channel =
        connection.exec(command, tasks::program_end(), std::chrono::steady_clock::now() + 5s);
    if (channel)
        return read_probe(**channel);
    const auto& error = channel.error();
    if (error.kind == ConnectionError::Kind::timed_out)
        return Fail(std::string("The host did not open a channel in time"));
    // Without a code the host has refused the command, not the channel. That counts as an empty answer.
    if (error.kind == ConnectionError::Kind::refused && error.code == 0)
        return std::string();
    return Fail("Could not open a channel: " + error.text);
}

} // namespace

Result<std::optional<hosts::DetectedOs>, std::string> detect_os(SshConnection& connection,
                                                                std::string_view session_id) {
    const auto output = TRY(run_probe(connection, unix_probe));
    if (const auto os = parse_unix_probe(output.value_or(""))) {
        log::info("[OsDetect] Session {} runs {} ({})", session_id, os->id, os->prettyName.value_or("-"));
        return os;
    }
    // Every host with a Unix shell prints something, so the Windows probe is for an empty answer only. What
    // still runs is a command that the host has put in the probe's place. It must not begin once more.
    const auto os = output && text::trim(*output).empty()
                        ? parse_windows_probe(TRY(run_probe(connection, windows_probe)).value_or(""))
                        : std::nullopt;
    log::info("[OsDetect] Session {}: {}", session_id, os ? os->id : "no system found");
    return os;
}

} // namespace velith::ssh
