#pragma once

#include "sftp/client/exchange.h"
#include "sftp/client/pace.h"
#include "sftp/client/path_watch.h"

#include <list>

namespace velith::sftp {

// The answer to a request that is under way: calling it waits. Dropping it gives the request up.
template <class T>
using Pending = std::move_only_function<Answer<T>(const std::stop_token&)>;

// How many bytes one READ may ask for and one WRITE may carry. Every server takes 32 KiB.
struct PieceLimits {
    std::size_t read = 32 * 1024;
    std::size_t write = 32 * 1024;
};

// An open file of the server, for one thread at a time, and either read or written. Dropping it closes it
// without waiting, and discards writes that weren't sent yet.
class RemoteFile {
  public:
    // `change` is given for a file that is opened to be written.
    RemoteFile(std::shared_ptr<Exchange> exchange, std::string handle, PieceLimits limits, std::string path,
               std::optional<PathChange> change = {});
    RemoteFile(RemoteFile&&) noexcept = default;
    ~RemoteFile();

    // Call it before the first read when the size is known: a small file then takes one round trip, and
    // nothing is requested beyond the end. A wrong size only makes reading slower.
    void expect_size(std::uint64_t size);

    // Reading fails where the file ends before the expected size, though the server still says that it is
    // longer.
    void require_whole() { is_required_whole_ = true; }

    // With no read or write under way.
    void start_at(std::uint64_t offset);
    // Asks for the first bytes and waits until they have come, so that a later read() needn't wait.
    Answer<void> fetch_start(const std::stop_token& stop = {});
    // Goes on where the last call ended, and reads ahead. At least one byte, or 0 at the file's end.
    Answer<std::size_t> read(std::span<std::uint8_t> buffer, const std::stop_token& stop = {});
    // Returns before the server has answered: a refusal comes with a later call, and with all after it.
    Answer<void> write_all(std::span<const std::uint8_t> bytes, const std::stop_token& stop = {});

    // Up to where the server has confirmed all that was written.
    std::uint64_t confirmed() const { return pieces_.empty() ? offset_ : pieces_.front().offset; }

    // Waits for the answers to all writes.
    Answer<void> flush(const std::stop_token& stop = {});
    Answer<Attributes> stat(const std::stop_token& stop = {});
    Answer<void> set_stat(const Attributes& attributes, const std::stop_token& stop = {});
    // Flushes first. The file is closed whatever the outcome, and takes no further call.
    Answer<void> close(const std::stop_token& stop = {});
    // The same without waiting, for a file that is flushed.
    Pending<Attributes> begin_stat();
    Pending<void> begin_set_stat(const Attributes& attributes);
    Pending<void> begin_close();

  private:
    struct Piece {
        Exchange::Request request;
        std::uint64_t offset;
        std::size_t length;
        std::size_t under_way; // the bytes in flight when it was asked for, its own included
        bool is_rest = false;  // of a piece whose answer was short
    };

    static constexpr std::uint64_t unknown_size = -1;

    bool has_room_for(std::size_t length) const;
    void add_piece(Exchange::Request request, std::size_t length);
    Piece take_answered_piece();
    void give_up_pieces();
    Answer<void> confirm_write(const std::stop_token& stop);
    Exchange::Request ask_for(std::uint64_t offset, std::size_t length);
    void read_ahead();
    Answer<void> receive_piece(const std::stop_token& stop);
    Answer<void> accept_end(std::uint64_t end, const std::stop_token& stop);
    Answer<bool> is_made_up_by_the_system(const std::stop_token& stop);

    std::shared_ptr<Exchange> exchange_; // null once the file is closed
    std::string handle_;
    PieceLimits limits_;
    std::string path_;
    std::optional<PathChange> change_;
    bool has_written_ = false;

    Pace pace_;
    std::list<Piece> pieces_; // in the order of their offsets
    std::size_t under_way_ = 0;
    std::uint64_t start_ = 0;
    std::uint64_t offset_ = 0; // of the next piece

    bool is_required_whole_ = false;
    std::uint64_t named_size_ = unknown_size;
    std::uint64_t expected_size_ = unknown_size; // unknown again once the file goes on beyond it
    std::size_t longest_given_ = 0;
    std::optional<Piece> received_;
    ByteView unread_; // of the received piece
    bool at_end_ = false;
};

} // namespace velith::sftp
