/*
 * Makes the errors of a transfer and recognises them later by error number: EINTR stands for a
 * cancelled run and ETIMEDOUT for a timeout.
 */
#include "sftp/transfer/failures.h"

#include "sftp/files/failure.h"
#include "utils/text.h"

namespace velith::sftp {

IoError cancellation(std::string text) {
    return {EINTR, std::move(text)};
}

bool is_cancelled_error(const AppError& error) {
    if (const auto* io = error.as<IoError>())
        return io->code == EINTR;
    // An SSH error is told by its displayed text, whatever the case of its letters.
    const auto* ssh = error.as<SshError>();
    return ssh && text::lower(ssh->display()).contains("cancelled");
}

bool is_timed_out(const AppError& error) {
    const auto* io = error.as<IoError>();
    return io && io->code == ETIMEDOUT;
}

AppError through_link(std::string_view transfer, std::string_view link) {
    return AppError::InvalidInput(fmt::format("Refusing to {} through a symbolic link: {}", transfer, link));
}

// A refusal passes as success here, since the server has answered then.
Result<void, AppError> require_answer(const Found& found) {
    if (found || !found.error().unanswered)
        return {};
    return Fail(
        failed_step("conflict_preflight", "Failed to open remote file", found.error().unanswered->text));
}

// A timeout goes before a denial, and anything else gets the code 0 and keeps its text.
IoError as_io_error(const SftpError& error) {
    const bool is_denied = error.is(StatusCode::permission_denied);
    return {error.kind == SftpError::Kind::timeout ? ETIMEDOUT : is_denied ? EACCES : 0, error.text};
}

} // namespace velith::sftp
