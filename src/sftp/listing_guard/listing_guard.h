#pragma once

#include "sftp/listing_guard/framing.h"
#include "utils/guarded.h"
#include "utils/stream.h"

#include <map>
#include <memory>

namespace velith::sftp {

inline constexpr std::uint32_t longest_packet = 4 * 1024 * 1024;
inline constexpr std::uint32_t longest_handle = 256;
inline constexpr std::string_view listing_too_large = "velith: directory listing too large";

// What a host has printed where a file server's first answer should be, fit for display.
std::string printed_text(std::string_view output);
// Why the file server can't be used then.
std::string not_started_cleanly(std::string_view printed);

// What the client gets in place of the answers of a listing that was stopped.
Bytes failure_status(std::uint32_t request_id);

// Stands between the client and a server that may be hostile, so that memory stays small whatever it sends.
// Packets that are too long or too short and handles that are too long fail the stream for good; a listing
// that doesn't end fails alone, and the stream goes on.
class GuardedSftpStream : public Stream {
  public:
    explicit GuardedSftpStream(std::unique_ptr<Stream> inner) : inner_(std::move(inner)) {}

    Result<std::size_t, std::string> read(std::span<std::uint8_t> buffer, std::stop_token stop = {}) override;
    Result<void, std::string> write_all(std::span<const std::uint8_t> bytes,
                                        std::stop_token stop = {}) override;

    Result<void, std::string> end_writing() override { return inner_->end_writing(); }

    void close() override { inner_->close(); }

    // For the thread that reads: why the guard failed the stream, when it did.
    const std::optional<std::string>& refusal() const { return refusal_; }

  private:
    struct Listing {
        std::uint64_t entries = 0;
        std::uint64_t bytes = 0;
        std::uint64_t replies = 0;
        bool stopped = false;
    };

    // An answer counts for the folder that its request was about, even if it comes after the CLOSE: the next
    // folder can get the same handle.
    struct Listings {
        std::map<std::string, std::shared_ptr<Listing>> by_handle;
        std::map<std::uint32_t, std::shared_ptr<Listing>> by_request;
    };

    // How far the current packet of one direction has been read.
    struct Tracker {
        Bytes held;
        std::size_t rest = 0; // how many more bytes the packet has, once its beginning was judged
    };

    void follow_requests(ByteView bytes);
    void note_request(ByteView packet);
    // False at the end of the stream.
    Result<bool, std::string> judge_next_reply(const std::stop_token& stop);
    Result<bool, std::string> hold(std::size_t size, const std::stop_token& stop);
    std::string refusal_of_text(const std::stop_token& stop);
    bool withholds(const PacketHead& head, std::uint32_t names);

    std::unique_ptr<Stream> inner_;
    Guarded<Listings> listings_{Rank::sftp_client};
    Tracker outgoing_; // used by the writing thread only
    // Used by the reading thread only.
    Tracker incoming_;
    Bytes ready_;
    bool has_begun_ = false;
    bool drops_rest_ = false;
    std::optional<std::string> refusal_;
};

} // namespace velith::sftp
