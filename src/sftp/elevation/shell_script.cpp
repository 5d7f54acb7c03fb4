#include "sftp/elevation/shell_script.h"

#include "utils/number.h"
#include "utils/text.h"

#include <fmt/format.h>

namespace velith::sftp::elevation {

namespace {

constexpr ScriptLimits limits{16 * 1024 * 1024, std::chrono::hours(1)};

// The script runs in a subshell: otherwise an exit in it would skip the status line.
constexpr char wrapper[] = R"sh(PATH=${{PATH:-/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin}}
export PATH
(
{}
)
status=$?
printf '\n{}%s' "$status")sh";

} // namespace

Result<ScriptEnd, AppError> run_shell_script_raw(ssh::SshConnection& connection, const RootAccess* root,
                                                 std::string_view script, std::string_view label) {
    const auto tag = random_shell_token("REMOTE_STATUS") + ":";
    const auto output = run_script(connection, root, fmt::format(wrapper, script, tag), limits);
    if (!output)
        return Fail(script_error(label, root != nullptr, output.error()));
    return split_status(*output, tag, label);
}

Result<std::string, AppError> shell_output(const ScriptEnd& end, std::string_view label) {
    if (end.status == 0)
        return end.output;
    return Fail(IoError::other(
        end.output.empty() ? fmt::format("Remote command failed while running {}.", label) : end.output));
}

Result<ScriptEnd, AppError> split_status(std::string_view output, std::string_view tag,
                                         std::string_view label) {
    const auto at = output.rfind(tag);
    if (at == std::string_view::npos)
        return Fail(AppError::Internal(fmt::format("Missing remote exit marker while running {}.", label)));
    const auto status =
        text::read_number_after_plus<std::int32_t>(text::trim(output.substr(at + tag.size())));
    if (!status)
        return Fail(AppError::Internal(fmt::format("Invalid remote exit status for {}.", label)));
    return ScriptEnd{std::string(text::trim(output.substr(0, at))), *status};
}

} // namespace velith::sftp::elevation
