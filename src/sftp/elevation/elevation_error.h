#pragma once

#include "error/app_error.h"

#include <chrono>
#include <cstdint>
#include <string>

namespace velith::sftp::elevation {

// How long a tool or a shell has to get a program going.
inline constexpr std::chrono::seconds start_deadline(30);

// Why something didn't run on a host, as root or as the account itself. It never holds a password.
struct ElevationError {
    enum class Kind : std::uint8_t {
        NoTool,
        NoSftpServer,
        PasswordRequired,
        WrongPassword,
        DoasNeedsPassword,
        Refused,
        TimedOut,
        UnexpectedOutput,
        UnsendablePassword,
        ShellFailed,
        Channel,
        ScriptTimedOut,
        OutputTooLarge,
    };

    Kind kind;
    std::string detail = {}; // what the host printed; for Channel the whole message
    std::string tool = {};   // only for Refused and TimedOut
    std::uint64_t limit = 0; // seconds for ScriptTimedOut, bytes for OutputTooLarge

    std::string user_message() const;
    // For the log.
    std::string debug() const;

    bool operator==(const ElevationError&) const = default;
};

inline ElevationError connection_lost() {
    return {ElevationError::Kind::Channel, "The connection to the server was lost"};
}

// Both log the failure.
AppError elevation_error(const ElevationError& error);
AppError script_error(std::string_view label, bool is_elevated, const ElevationError& error);

// The text for the page. An I/O error gives its bare text, since no file system is at fault here.
std::string elevation_message(const AppError& error);

} // namespace velith::sftp::elevation
