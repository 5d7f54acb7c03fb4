#include "mcp/peer.h"

#include "utils/number.h"
#include "utils/text.h"

#include <fmt/format.h>
#include <fstream>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace velith::mcp {

namespace {

// As the system's lists write it: "0100007F:BB93" is port 48019 of 127.0.0.1.
std::string written(const sockaddr_in& end) {
    return fmt::format("{:08X}:{:04X}", end.sin_addr.s_addr, ntohs(end.sin_port));
}

// The list has a line for each socket: a number, its own end and the other one, four more columns, its user,
// another column and its inode. It is read line by line: another user can make it very long and connect many
// times, and velith would run out of memory with a copy for each connection.
std::optional<uid_t> user_in(const char* list, const std::string& own_end, const std::string& other_end) {
    constexpr std::size_t user = 6, inode = 8;
    const auto ends = fmt::format(" {} {} ", own_end, other_end);
    std::ifstream lines(list);
    for (std::string line; std::getline(lines, line);) {
        const auto at = line.find(ends);
        if (at == line.npos)
            continue;
        const auto columns = text::split_words(std::string_view(line).substr(at));
        // A socket that its program has closed has no inode, and counts as root's whoever had it.
        if (columns.size() <= inode || columns[inode] == "0")
            return std::nullopt;
        return text::read_number<uid_t>(columns[user]);
    }
    return std::nullopt;
}

} // namespace

bool is_from_own_user(int socket) {
    sockaddr_in here{}, there{};
    socklen_t size = sizeof here;
    if (::getsockname(socket, reinterpret_cast<sockaddr*>(&here), &size) < 0 ||
        ::getpeername(socket, reinterpret_cast<sockaddr*>(&there), &size) < 0)
        return false;
    // Many programs reach IPv4 addresses through IPv6 sockets.
    constexpr std::string_view mapped = "0000000000000000FFFF0000{}";
    // The lists come in pieces, and can lack a line when other connections end meanwhile.
    for (int looks = 0; looks < 5; ++looks) {
        auto user = user_in("/proc/net/tcp", written(there), written(here));
        if (!user)
            user = user_in("/proc/net/tcp6", fmt::format(mapped, written(there)),
                           fmt::format(mapped, written(here)));
        if (user)
            return user == ::geteuid() || user == 0;
    }
    return false;
}

} // namespace velith::mcp
