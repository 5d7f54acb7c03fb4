#pragma once

#include "sftp/client/attributes.h"
#include "sftp/client/path_watch.h"
#include "sftp/client/remote_file.h"
#include "sftp/client/sftp_error.h"
#include "utils/clock.h"
#include "utils/stream.h"

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace velith::sftp {

inline constexpr std::chrono::seconds request_timeout(10);
// The SSH window for a client's channel. It covers all reads that can be in flight: a smaller one would stall
// a connection with high latency.
inline constexpr std::size_t receive_window = 16 * 1024 * 1024;

class PathGuard;

enum class OpenMode {
    read,
    write, // over what an existing file holds
    create_new,
    create_or_truncate,
    create_or_append,
};

// A client of SFTP version 3 (draft-ietf-secsh-filexfer-02), with the extensions limits and posix-rename of
// OpenSSH's PROTOCOL, over any stream. Any thread may call it, and the requests of all are in flight
// together. Paths are bytes.
class SftpClient {
  public:
    // Wraps the stream in a GuardedSftpStream and agrees with the server on the version. `timeout` is for
    // this start alone.
    static Answer<std::shared_ptr<SftpClient>> start(std::unique_ptr<Stream> stream,
                                                     const std::stop_token& stop = {},
                                                     const Clock& clock = system_time(),
                                                     std::chrono::milliseconds timeout = request_timeout);
    SftpClient(std::shared_ptr<Exchange> exchange, PieceLimits limits, bool can_replace);

    // Keeps other accounts' links from leading requests elsewhere: see PathGuard. Call it for a server that
    // runs as root, before other threads use the client. `person` is the account that signed in. LSTAT is
    // guarded only in for_one_work().
    void guard_paths(std::uint32_t person);

    // The same connection, for several requests about one thing, such as an upload. If the server runs as
    // root, the folder of the last request stays open as long as this client lives.
    std::shared_ptr<SftpClient> for_one_work() const;

    // The same connection, to delete a folder with. A request fails if a link is on its path.
    std::shared_ptr<SftpClient> for_deletion() const;

    // How Patience learns when the server was last heard. Call it before other threads use the client.
    void set_last_heard(std::function<std::optional<std::chrono::steady_clock::time_point>()> last_heard);

    // The server's address, the same for each connection to it. Call it before other threads use the client.
    void set_server(std::string address);
    const std::string& server() const;

    // How long a request may go without a sign of life: 10 s at first.
    void set_timeout(std::chrono::milliseconds timeout);
    // Ends the stream and wakes every call that waits. The stream also ends once the client and all its files
    // are gone.
    void close();

    Answer<std::string> real_path(const std::string& path, const std::stop_token& stop = {});
    // As real_path(), but as root not where another account's link leads elsewhere.
    Answer<std::string> follow(const std::string& path, const std::stop_token& stop = {});
    // Without "." and "..". Fails for a folder that is too large to list, unless the caller wants its first
    // entries: then `is_cut` is set.
    Answer<std::vector<DirEntry>> read_dir(const std::string& path, const std::stop_token& stop = {},
                                           bool* is_cut = nullptr);
    Answer<Attributes> stat(const std::string& path, const std::stop_token& stop = {});
    Answer<Attributes> lstat(const std::string& path, const std::stop_token& stop = {});
    // Of a link, it changes what that leads to. As root, the permissions must name the kind of file.
    Answer<void> set_stat(const std::string& path, const Attributes& attributes,
                          const std::stop_token& stop = {});
    Answer<void> rename(const std::string& from, const std::string& to, const std::stop_token& stop = {});
    // Renames in one step, also onto a name that is taken. Only for a server that has announced it.
    Answer<void> replace(const std::string& from, const std::string& to, const std::stop_token& stop = {});

    bool can_replace() const { return can_replace_; }

    // Whether the account may neither rename nor remove files there, as somebody has found out.
    bool keeps_names() const;
    void note_keeps_names();

    Answer<void> remove(const std::string& path, const std::stop_token& stop = {});
    Answer<void> remove_dir(const std::string& path, const std::stop_token& stop = {});
    Answer<void> make_dir(const std::string& path, const Attributes& attributes = {},
                          const std::stop_token& stop = {});
    Answer<RemoteFile> open(const std::string& path, OpenMode mode, const Attributes& attributes = {},
                            const std::stop_token& stop = {});

    // These don't wait, so that a caller can keep many requests in flight.
    Pending<Attributes> begin_lstat(const std::string& path);
    Pending<void> begin_remove(const std::string& path);
    Pending<void> begin_make_dir(const std::string& path, const Attributes& attributes = {});
    // Not for the modes that may make or change a file.
    Pending<RemoteFile> begin_open(const std::string& path, OpenMode mode, const Attributes& attributes = {});

  private:
    std::shared_ptr<SftpClient> guarded_by(std::shared_ptr<PathGuard> guard) const;

    std::shared_ptr<Exchange> exchange_;
    PieceLimits limits_;
    bool can_replace_;
    std::shared_ptr<PathGuard> guard_; // null if paths are sent as they are
    std::shared_ptr<PathGuard> guard_of_lstat_;
};

} // namespace velith::sftp
