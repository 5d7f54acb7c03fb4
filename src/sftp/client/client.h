#pragma once

#include "sftp/client/attributes.h"
#include "sftp/client/sftp_error.h"
#include "utils/stream.h"

#include <chrono>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace velith::sftp {

// The answer to a request that is under way: calling it waits. Dropping it gives the request up.
template <class T>
using Pending = std::move_only_function<Answer<T>(const std::stop_token&)>;

enum class OpenMode { read, create_new, create_or_truncate };

// An open file of the server, for one thread at a time. Dropping it closes it without waiting.
class RemoteFile {
  public:
    struct State;
    explicit RemoteFile(std::unique_ptr<State> state);
    RemoteFile(RemoteFile&&) noexcept;
    ~RemoteFile();

    // Goes on where the last call ended, and reads ahead. At least one byte, or 0 at the file's end.
    Answer<std::size_t> read(std::span<std::uint8_t> buffer, const std::stop_token& stop = {});
    // Returns before the server has answered: a refusal comes with a later call.
    Answer<void> write_all(std::span<const std::uint8_t> bytes, const std::stop_token& stop = {});
    // Waits for the answers to all writes.
    Answer<void> flush(const std::stop_token& stop = {});
    Answer<Attributes> stat(const std::stop_token& stop = {});
    Answer<void> set_stat(const Attributes& attributes, const std::stop_token& stop = {});
    Answer<void> close(const std::stop_token& stop = {});

  private:
    std::unique_ptr<State> state_;
};

// Version 3 of the protocol over any stream. Any thread may ask, and the requests of all are under way
// together. Paths are bytes.
class SftpClient {
  public:
    // Puts the listing guard before the stream and agrees on the version.
    static Answer<std::shared_ptr<SftpClient>> start(std::unique_ptr<Stream> stream,
                                                     const std::stop_token& stop = {});
    ~SftpClient();

    // How long a request may go without a sign of life: 10 s at first.
    void set_timeout(std::chrono::milliseconds timeout);
    // Ends the stream and wakes every call that waits.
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
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace velith::sftp
