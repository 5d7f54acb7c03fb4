/*
 * Builds the command lines that run a program through sudo or doas, and makes the random texts
 * that mark places in a host's output. Passwords are only checked here and never become part of a
 * command line.
 */
#include "sftp/elevation/command_line.h"

#include "utils/bytes.h"
#include "utils/fatal.h"
#include "utils/id.h"
#include "utils/random.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::sftp::elevation {

std::string ElevationTool::without_password(std::string_view program) const {
    return fmt::format("{} -n -- {}", posix_quote(path), program);
}

std::string ElevationTool::with_password(std::string_view prompt_marker, std::string_view program) const {
    return fmt::format("{} -S -p {} -- {}", posix_quote(path), posix_quote(prompt_marker), program);
}

std::string posix_quote(std::string_view value) {
    // Ends the program, so text from outside must be checked before it gets here.
    if (value.contains('\0'))
        fatal("posix_quote: value contains a NUL byte");
    std::string word = "'";
    for (const char c : value) {
        // Closes the quotes, adds an escaped quote and opens them again: it's becomes 'it'\''s'.
        if (c == '\'')
            word += R"('\'')";
        else
            word += c;
    }
    return word + "'";
}

Result<void, ElevationError> check_sendable(const SecureString& password) {
    using namespace std::string_view_literals;
    // The sv suffix matters: as a plain C string, the set would end at its leading NUL and be
    // empty.
    if (password.view().find_first_of("\0\n\r"sv) != std::string_view::npos)
        return Fail(ElevationError{ElevationError::Kind::UnsendablePassword});
    return {};
}

std::string nonce(std::string_view name) {
    return fmt::format("VELITH_{}_{}", name, to_hex(random::os_random<12>()));
}

std::string random_shell_token(std::string_view name) {
    auto token = id::generate();
    std::ranges::replace(token, '-', '_');
    return fmt::format("__VELITH_{}_{}__", name, token);
}

} // namespace velith::sftp::elevation
