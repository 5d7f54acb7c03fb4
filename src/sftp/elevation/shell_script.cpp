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

Result<std::string, AppError> run_shell_script(ssh::SshConnection& connection, const RootAccess* root,
                                               std::string_view script, std::string_view label) {
    const auto tag = random_shell_token("REMOTE_STATUS") + ":";
    const auto output = run_script(connection, root, fmt::format(wrapper, script, tag), limits);
    if (!output)
        return Fail(script_error(label, root != nullptr, output.error()));
    return result_of_script(*output, tag, label);
}

Result<std::string, AppError> result_of_script(std::string_view output, std::string_view tag,
                                               std::string_view label) {
    const auto at = output.rfind(tag);
    if (at == std::string_view::npos)
        return Fail(AppError::Internal(fmt::format("Missing remote exit marker while running {}.", label)));
    const auto status =
        text::read_number_after_plus<std::int32_t>(text::trim(output.substr(at + tag.size())));
    if (!status)
        return Fail(AppError::Internal(fmt::format("Invalid remote exit status for {}.", label)));
    std::string printed(text::trim(output.substr(0, at)));
    if (*status == 0)
        return printed;
    return Fail(IoError::other(printed.empty() ? fmt::format("Remote command failed while running {}.", label)
                                               : printed));
}

} // namespace velith::sftp::elevation
