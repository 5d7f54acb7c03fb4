/*
 * Carries key reports over Unix sockets instead of USB. The bus lists the sockets of its folder
 * and connects to one by its path, and the connection then moves 64-byte reports over a byte
 * stream. It keeps the path beside the socket, because reading also watches whether that name
 * still exists.
 */
#include "error/io_error.h"
#include "fido2/hid/hid.h"
#include "utils/descriptor.h"

#include <algorithm>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace velith::fido2 {

namespace {

namespace fs = std::filesystem;

class SocketConnection : public HidConnection {
  public:
    SocketConnection(Descriptor socket, std::string path)
        : socket_(std::move(socket)), path_(std::move(path)) {}

    bool write(std::span<const std::uint8_t, report_size> report) noexcept override {
        // Without MSG_NOSIGNAL, a peer that has closed its end would raise SIGPIPE and end the
        // program. A partly sent report counts as a failure.
        return ::send(socket_.get(), report.data(), report.size(), MSG_NOSIGNAL) == report_size;
    }

    bool read(std::span<std::uint8_t, report_size> report,
              std::chrono::milliseconds timeout) noexcept override {
        const auto deadline = std::chrono::steady_clock::now() + timeout;
        // A stream keeps no report boundaries: 64 bytes may come as 40 and then 24, so this reads
        // on until nothing is left to fill.
        for (std::span<std::uint8_t> rest = report; !rest.empty();) {
            pollfd waiting{socket_.get(), POLLIN, 0};
            // Waiting in steps of 100 ms lets a removed name be noticed long before a long timeout
            // ends.
            const bool has_come = ::poll(&waiting, 1, 100) > 0;
            // A socket whose name is removed is a key that was pulled out, even if its end stays open.
            if (::access(path_.c_str(), F_OK) != 0 ||
                (!has_come && std::chrono::steady_clock::now() > deadline))
                return false;
            if (!has_come)
                continue;
            const auto size = ::recv(socket_.get(), rest.data(), rest.size(), 0);
            if (size <= 0)
                return false;
            rest = rest.subspan(static_cast<std::size_t>(size));
        }
        return true;
    }

  private:
    Descriptor socket_;
    std::string path_;
};

class SocketBus : public HidBus {
  public:
    explicit SocketBus(fs::path folder) : folder_(std::move(folder)) {}

    std::vector<HidEntry> list() override {
        std::vector<HidEntry> keys;
        std::error_code ignored;
        for (const auto& entry : fs::directory_iterator(folder_, ignored))
            if (entry.is_socket(ignored))
                keys.push_back({.product = entry.path().filename(), .info = "socket", .path = entry.path()});
        // A folder is read in no particular order; sorting keeps the list steady between calls.
        std::ranges::sort(keys, {}, &HidEntry::product);
        return keys;
    }

    Result<std::unique_ptr<HidConnection>, std::string> open(const std::string& path) override {
        sockaddr_un address{.sun_family = AF_UNIX};
        // The path must leave room for the closing NUL, which the zeroed address supplies. It must
        // also be the folder plus a bare file name: folder/../x is refused, because it differs
        // from folder/x.
        if (path.size() >= sizeof address.sun_path || folder_ / fs::path(path).filename() != path)
            return Fail("not a socket of the folder");
        path.copy(address.sun_path, path.size());
        Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
            return Fail(IoError::last().text);
        return std::make_unique<SocketConnection>(std::move(socket), path);
    }

  private:
    fs::path folder_;
};

} // namespace

std::unique_ptr<HidBus> socket_bus(fs::path folder) {
    return std::make_unique<SocketBus>(std::move(folder));
}

} // namespace velith::fido2
