#pragma once

#include "sftp/elevation/elevation_error.h"
#include "sftp/types/session.h"
#include "utils/result.h"
#include "utils/secret.h"

namespace velith::sftp::elevation {

// Sudo or doas. `program` must already be quoted for the shell.
struct ElevationTool {
    std::string path;
    SftpElevationMethod method;

    std::string name() const { return std::string(json::word_of(method)); }

    // The command line that fails instead of asking for a password.
    std::string without_password(std::string_view program) const;
    // For sudo alone: it prints the marker on its error output, and then reads the password as one line.
    std::string with_password(std::string_view prompt_marker, std::string_view program) const;

    bool operator==(const ElevationTool&) const = default;
};

// What sudo will show when it wants the password, and the answer.
struct PasswordPrompt {
    std::string marker;
    SecureString password;
};

// One word for a POSIX shell. No word can hold a NUL: callers refuse that before.
std::string posix_quote(std::string_view value);

// Refuses a password that can't be sent as one line.
Result<void, ElevationError> check_sendable(const SecureString& password);

// Texts that no host prints by chance or can know beforehand. They need no quotes.
std::string nonce(std::string_view name);
std::string random_shell_token(std::string_view name);

} // namespace velith::sftp::elevation
