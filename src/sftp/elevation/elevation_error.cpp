/*
 * Turns the reasons why something didn't run on a host into texts for the user and for the log. An
 * ElevationError is made elsewhere, logged once when it becomes an AppError, and carries its user
 * text along inside an IoError. The last function takes that text out again for the page.
 */
#include "sftp/elevation/elevation_error.h"

#include "sftp/listing_guard/listing_guard.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::sftp::elevation {

namespace {

using Kind = ElevationError::Kind;

// Begins with a space so that it can follow a finished sentence, and is empty when the host
// printed nothing.
std::string quoting(std::string_view who, const std::string& detail) {
    return detail.empty() ? "" : fmt::format(" {}: \"{}\"", who, detail);
}

} // namespace

// The switch has no default, so a compiler can warn when a new kind lacks a text. Channel leaves
// the switch because its detail is already the whole message.
std::string ElevationError::user_message() const {
    switch (kind) {
    case Kind::NoTool: return "Neither sudo nor doas is installed on this host.";
    case Kind::NoSftpServer:
        return "This host has no sftp-server program to run as root. "
               "A server that only offers internal-sftp cannot be elevated.";
    case Kind::PasswordRequired: return "sudo needs your password.";
    case Kind::WrongPassword: return "sudo did not accept the password.";
    case Kind::DoasNeedsPassword:
        return "doas did not run sftp-server without a password. velith can use doas only through a "
               "`permit nopass` rule, since doas reads passwords from a terminal." +
               quoting("doas said", detail);
    case Kind::Refused:
        return tool + (detail.empty() ? " exited without running the command." : " refused: " + detail);
    case Kind::TimedOut:
        return fmt::format("{} did not answer within {} seconds.{}", tool, start_deadline.count(),
                           quoting("It printed", detail));
    case Kind::UnexpectedOutput: return not_started_cleanly(detail);
    case Kind::UnsendablePassword: return "The password contains a line break, which sudo cannot read.";
    case Kind::ShellFailed:
        return "The remote shell did not run the command" + (detail.empty() ? "." : ": " + detail);
    case Kind::Channel: break;
    case Kind::ScriptTimedOut:
        return fmt::format("The remote command did not finish within {} seconds and was stopped.", limit);
    case Kind::OutputTooLarge:
        // Whole KiB, rounded down: a limit of 1,048,576 bytes is shown as 1024.
        return fmt::format("The remote command printed more than {} KiB and was stopped.", limit / 1024);
    }
    return detail;
}

std::string ElevationError::debug() const {
    // Indexed by the value of the kind, so the order must be that of the enum. A kind added there
    // needs its name at the same place here, or the log shows a wrong name or reads past the end.
    static constexpr std::string_view names[] = {
        "NoTool",  "NoSftpServer",   "PasswordRequired", "WrongPassword",      "DoasNeedsPassword",
        "Refused", "TimedOut",       "UnexpectedOutput", "UnsendablePassword", "ShellFailed",
        "Channel", "ScriptTimedOut", "OutputTooLarge",
    };
    std::string text(names[std::to_underlying(kind)]);
    if (!tool.empty())
        text += " tool=" + tool;
    if (!detail.empty())
        text += fmt::format(" detail=\"{}\"", detail);
    // Zero means that no limit was set, so it is left out like an empty tool or detail.
    if (limit)
        text += fmt::format(" limit={}", limit);
    return text;
}

// Every kind gets the same error code, so callers can tell the kinds apart only by the text.
AppError elevation_error(const ElevationError& error) {
    log::warn("[SFTP] elevation failed: {}", error.debug());
    return IoError{EACCES, error.user_message()};
}

AppError script_error(std::string_view label, bool is_elevated, const ElevationError& error) {
    log::error("[SFTP] {}: the remote script did not run: {}", label, error.debug());
    // The password was accepted when the session was elevated, so the usual text about a wrong
    // password would mislead here.
    if (error.kind == Kind::WrongPassword)
        return IoError{EACCES, "sudo no longer accepts the password this session was elevated with. "
                               "Drop root and elevate again."};
    if (error.kind == Kind::PasswordRequired) // it was not asked for one when root was taken
        return IoError{EACCES, error.user_message() + " Drop root and elevate again."};
    return IoError{EACCES, (is_elevated ? "Could not run the command as root: " : "") + error.user_message()};
}

// An error of another type than IoError falls back to its own user message.
std::string elevation_message(const AppError& error) {
    const auto* io = error.as<IoError>();
    return io ? io->text : error.user_message();
}

} // namespace velith::sftp::elevation
