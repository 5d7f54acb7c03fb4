#pragma once

#include "sftp/client/attributes.h"
#include "sftp/client/remote_file.h"
#include "sftp/client/sftp_error.h"
#include "utils/clock.h"
#include "utils/stream.h"

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace velith::sftp {

// The answer to a request that is under way: calling it waits. Dropping it gives the request up.
template <class T>
using Pending = std::move_only_function<Answer<T>(const std::stop_token&)>;

enum class OpenMode { read, create_new, create_or_truncate };

// Version 3 of the protocol over any stream. Any thread may ask, and the requests of all are under way
// together. Paths are bytes.
class SftpClient {
  public:
    // Puts the listing guard before the stream and agrees on the version.
    static Answer<std::shared_ptr<SftpClient>> start(std::unique_ptr<Stream> stream,
                                                     const std::stop_token& stop = {},
                                                     const Clock& clock = system_time());
    SftpClient(std::shared_ptr<Exchange> exchange, PieceLimits limits);

    // How long a request may go without a sign of life: 10 s at first.
    void set_timeout(std::chrono::milliseconds timeout);
    // Ends the stream and wakes every call that waits. It also ends with the last of the client and its
    // files.
    void close();

    Answer<std::string> real_path(const std::string& path, const std::stop_token& stop = {});
    // Without "." and "..".
    Answer<std::vector<DirEntry>> read_dir(const std::string& path, const std::stop_token& stop = {});
    Answer<Attributes> stat(const std::string& path, const std::stop_token& stop = {});
    Answer<Attributes> lstat(const std::string& path, const std::stop_token& stop = {});
    Answer<void> set_stat(const std::string& path, const Attributes& attributes,
                          const std::stop_token& stop = {});
    Answer<void> rename(const std::string& from, const std::string& to, const std::stop_token& stop = {});
    Answer<void> remove(const std::string& path, const std::stop_token& stop = {});
    Answer<void> remove_dir(const std::string& path, const std::stop_token& stop = {});
    Answer<void> make_dir(const std::string& path, const std::stop_token& stop = {});
    Answer<RemoteFile> open(const std::string& path, OpenMode mode, const Attributes& attributes = {},
                            const std::stop_token& stop = {});

    // For those who keep many requests under way.
    Pending<Attributes> begin_lstat(const std::string& path);
    Pending<void> begin_remove(const std::string& path);

  private:
    std::shared_ptr<Exchange> exchange_;
    PieceLimits limits_;
};

} // namespace velith::sftp
