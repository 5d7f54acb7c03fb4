#pragma once

#include "utils/result.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace velith::sftp {

enum class StatusCode : std::uint32_t {
    ok,
    end_of_file,
    no_such_file,
    permission_denied,
    failure,
    bad_message,
    no_connection,
    connection_lost,
    unsupported,
};

struct SftpError {
    enum class Kind {
        status,   // the server refused the request
        diverted, // another account's link leads the path elsewhere, so nothing was requested there
        outdated, // somebody else has changed the file that was to be replaced, so nothing was requested
        timeout,  // it didn't answer in time
        lost,     // the stream has ended
        stopped,  // the caller's token was asked to stop
        protocol, // the answer makes no sense
    };

    Kind kind;
    std::string text;
    StatusCode status = StatusCode::ok; // of a refusal

    // Only after a refusal is it certain that the server hasn't carried out the request.
    bool is_refusal() const {
        return kind == Kind::status || kind == Kind::diverted || kind == Kind::outdated;
    }

    bool is(StatusCode code) const { return is_refusal() && status == code; }

    const std::string& display() const { return text; }
};

template <class T>
using Answer = Result<T, SftpError>;

} // namespace velith::sftp
