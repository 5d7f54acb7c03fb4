/*
 * Sorts a lost connection into a LossKind, from an errno value or from the protocol library's
 * reason text. Only a goodbye from the host carries a message. A reason that holds a system error
 * is traced back to its errno, so both ways agree on the kind.
 */
#include "ssh/connection/connection_loss.h"

#include "error/io_error.h"
#include "utils/text.h"

#include <cerrno>

namespace velith::ssh {

ConnectionLoss ConnectionLoss::from_errno(int error) {
    switch (error) {
    case ECONNRESET:
    case ECONNABORTED:
    case ENOTCONN:
    case EPIPE: return {LossKind::Reset, {}};
    case EHOSTUNREACH:
    case ENETUNREACH:
    case ENETDOWN: return {LossKind::Unreachable, {}};
    case ETIMEDOUT: return {LossKind::TimedOut, {}};
    default: return {LossKind::Other, {}};
    }
}

ConnectionLoss ConnectionLoss::from_reason(std::string_view reason) {
    constexpr std::string_view goodbye = "Received SSH_MSG_DISCONNECT: ";
    if (reason.starts_with(goodbye)) {
        auto said = reason.substr(goodbye.size());
        auto colon = said.find(':'); // between the reason's code and the host's words
        // "11: Bye" becomes "Bye": readable() trims the space after the colon. Without a colon all
        // of it is kept.
        return {LossKind::ClosedByHost, readable(colon == said.npos ? said : said.substr(colon + 1))};
    }
    constexpr std::string_view socket = "Socket error: ";
    if (!reason.starts_with(socket))
        return {LossKind::Other, {}};
    auto cause = reason.substr(socket.size());
    if (cause == "disconnected")
        return {LossKind::Ended, {}};
    // The cause is a text of the system in the user's language, so it is compared with the system's texts.
    for (int error :
         {ECONNRESET, ECONNABORTED, ENOTCONN, EPIPE, EHOSTUNREACH, ENETUNREACH, ENETDOWN, ETIMEDOUT})
        if (cause == IoError::from_code(error).text)
            return from_errno(error);
    // A code added to from_errno() ends up here too until the list above has it.
    return {LossKind::Other, {}};
}

std::string readable(std::string_view text) {
    const auto visible = text::without_controls(text);
    // Trimmed before the cut, so that leading blanks don't use up the 200. The cut can leave a
    // blank at the end.
    const auto start = text::without_controls(text::trim(visible), 200);
    return std::string(text::trim_end(start));
}

} // namespace velith::ssh
