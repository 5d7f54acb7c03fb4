#include "sftp/client/remote_file.h"

#include <fmt/format.h>

namespace velith::sftp {

namespace {

// The most requests in flight for one file. It matters only for a server that takes very short pieces: with
// others, Pace's limit on the bytes in flight is reached first.
constexpr std::size_t most_pieces = 512;
constexpr std::size_t shortest_read = 4096;

Pending<void> success_of(Exchange::Request request) {
    return [request = std::move(request)](const std::stop_token& stop) mutable -> Answer<void> {
        return TRY(request.wait(stop))->success();
    };
}

} // namespace

RemoteFile::RemoteFile(std::shared_ptr<Exchange> exchange, std::string handle, PieceLimits limits,
                       std::string path, std::optional<PathChange> change)
    : exchange_(std::move(exchange)), handle_(std::move(handle)), limits_(limits), path_(std::move(path)),
      change_(std::move(change)) {}

RemoteFile::~RemoteFile() {
    give_up_pieces();
    if (exchange_)
        exchange_->close_handle(handle_);
}

void RemoteFile::expect_size(std::uint64_t size) {
    named_size_ = expected_size_ = std::max(size, offset_);
}

void RemoteFile::start_at(std::uint64_t offset) {
    offset_ = start_ = offset;
    expect_size(expected_size_); // raises it to the offset, or read_ahead() would request nothing
}

Answer<void> RemoteFile::fetch_start(const std::stop_token& stop) {
    read_ahead();
    for (auto& piece : pieces_)
        TRY(piece.request.wait(stop));
    return {};
}

Answer<std::size_t> RemoteFile::read(std::span<std::uint8_t> buffer, const std::stop_token& stop) {
    std::size_t filled = 0;
    while (filled < buffer.size() && !at_end_) {
        if (unread_.empty()) {
            // A failed piece stays first in line, so the next call meets it again.
            if (const auto received = receive_piece(stop); !received)
                return filled > 0 ? Answer<std::size_t>(filled) : Fail(received.error());
        }
        const auto size = std::min(unread_.size(), buffer.size() - filled);
        std::copy_n(unread_.begin(), size, buffer.begin() + filled);
        unread_ = unread_.subspan(size);
        filled += size;
    }
    return filled;
}

Answer<void> RemoteFile::write_all(ByteView bytes, const std::stop_token& stop) {
    has_written_ = true;
    while (!bytes.empty()) {
        const auto length = std::min(bytes.size(), pace_.piece(limits_.write));
        if (!pieces_.empty() && (pieces_.front().request.is_answered() || !has_room_for(length))) {
            TRY(confirm_write(stop));
            continue;
        }
        add_piece(exchange_->ask(make_packet(PacketType::write, handle_, offset_, bytes.first(length))),
                  length);
        bytes = bytes.subspan(length);
    }
    return {};
}

Answer<void> RemoteFile::flush(const std::stop_token& stop) {
    while (has_written_ && !pieces_.empty())
        TRY(confirm_write(stop));
    return {};
}

// Waits until all writes are confirmed, since a server may work on several requests at once.
Answer<Attributes> RemoteFile::stat(const std::stop_token& stop) {
    TRY(flush(stop));
    return TRY(exchange_->call(make_packet(PacketType::fstat, handle_), stop)).attributes();
}

Answer<void> RemoteFile::set_stat(const Attributes& attributes, const std::stop_token& stop) {
    TRY(flush(stop));
    return TRY(exchange_->call(make_packet(PacketType::fsetstat, handle_, attributes), stop)).success();
}

Answer<void> RemoteFile::close(const std::stop_token& stop) {
    const auto flushed = flush(stop);
    auto closing = begin_close();
    return flushed ? closing(stop) : flushed;
}

Pending<Attributes> RemoteFile::begin_stat() {
    return [request = exchange_->ask(make_packet(PacketType::fstat, handle_))](
               const std::stop_token& stop) mutable -> Answer<Attributes> {
        return TRY(request.wait(stop))->attributes();
    };
}

Pending<void> RemoteFile::begin_set_stat(const Attributes& attributes) {
    return success_of(exchange_->ask(make_packet(PacketType::fsetstat, handle_, attributes)));
}

Pending<void> RemoteFile::begin_close() {
    give_up_pieces();
    return success_of(std::exchange(exchange_, nullptr)->ask(make_packet(PacketType::close, handle_)));
}

bool RemoteFile::has_room_for(std::size_t length) const {
    return under_way_ + length <= pace_.amount() && pieces_.size() < most_pieces;
}

void RemoteFile::add_piece(Exchange::Request request, std::size_t length) {
    under_way_ += length;
    pieces_.push_back({std::move(request), offset_, length, under_way_});
    offset_ += length;
}

RemoteFile::Piece RemoteFile::take_answered_piece() {
    Piece piece = std::move(pieces_.front());
    pieces_.pop_front();
    under_way_ -= piece.length;
    if (!piece.is_rest)
        pace_.note(piece.under_way, piece.request.took(), exchange_->quickest());
    return piece;
}

// Gives up the last piece first: otherwise a piece could still be sent after an earlier one was given up.
void RemoteFile::give_up_pieces() {
    while (!pieces_.empty())
        pieces_.pop_back();
}

Answer<void> RemoteFile::confirm_write(const std::stop_token& stop) {
    TRY(TRY(pieces_.front().request.wait(stop))->success());
    take_answered_piece();
    return {};
}

Exchange::Request RemoteFile::ask_for(std::uint64_t offset, std::size_t length) {
    return exchange_->ask(make_packet(PacketType::read, handle_, offset, static_cast<std::uint32_t>(length)),
                          length + Exchange::short_answer);
}

// Requests the pieces up to the expected end, and one more, by which the server tells whether the file
// ends there.
void RemoteFile::read_ahead() {
    while (offset_ <= expected_size_) {
        const auto left = expected_size_ - offset_;
        const auto length =
            std::min<std::uint64_t>(pace_.piece(limits_.read), left > 0 ? left : shortest_read);
        if (left > 0 && !has_room_for(length))
            return;
        add_piece(ask_for(offset_, length), length);
    }
}

Answer<void> RemoteFile::receive_piece(const std::stop_token& stop) {
    if (pieces_.empty() || !pieces_.front().is_rest)
        read_ahead();
    const auto data = TRY(pieces_.front().request.wait(stop))->data();
    if (!data && data.error().is(StatusCode::end_of_file)) {
        TRY(accept_end(pieces_.front().offset, stop));
        at_end_ = true;
        give_up_pieces();
        return {};
    }
    if (!data)
        return Fail(data.error());
    if (data->empty() || data->size() > pieces_.front().length)
        return Fail(senseless_answer());

    const auto& piece = received_.emplace(take_answered_piece());
    unread_ = *data;
    if (piece.offset >= expected_size_)
        expected_size_ = unknown_size;
    // The short answer before this wasn't the file's end, so the server gives no more than that at a
    // time.
    if (piece.is_rest)
        limits_.read = std::min(limits_.read, std::max(longest_given_, shortest_read));
    longest_given_ = std::max(longest_given_, data->size());
    if (const auto missing = piece.length - data->size()) {
        const auto from = piece.offset + data->size();
        pieces_.push_front({ask_for(from, missing), from, missing, 0, true});
        under_way_ += missing;
    }
    return {};
}

// A file may have become shorter since the server named its size. If it hasn't, the rest is missing.
Answer<void> RemoteFile::accept_end(std::uint64_t end, const std::stop_token& stop) {
    if (!is_required_whole_ || end >= named_size_ || named_size_ == unknown_size)
        return {};
    // An earlier try has got all up to here, and nothing came behind it this time either: some network
    // drives name a wrong size.
    if (start_ > 0 && end == start_)
        return {};
    const auto now = stat(stop);
    const auto size = now && now->size ? *now->size : named_size_;
    if (end >= size || TRY(is_made_up_by_the_system(stop)))
        return {};
    return Fail(SftpError{SftpError::Kind::protocol,
                          fmt::format("Only {} of the file's {} bytes came from the server", end, size)});
}

// What Linux shows in /sys has the size of a page, however little there is to read.
Answer<bool> RemoteFile::is_made_up_by_the_system(const std::stop_token& stop) {
    const auto names = TRY(exchange_->call(make_packet(PacketType::realpath, path_), stop)).names();
    return names && !names->empty() && names->front().name.starts_with("/sys/");
}

} // namespace velith::sftp
