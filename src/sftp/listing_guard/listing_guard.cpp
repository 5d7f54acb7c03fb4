/*
 * Passes an SFTP stream through while bounding how much a single directory listing may bring in.
 * Outgoing bytes are followed packet by packet, so that the id of a readdir request leads to the
 * running totals of its handle. Replies are judged by their first bytes: a length out of bounds
 * makes the read fail, and a reply that takes a listing over a limit is swapped for a failure
 * status with the same id. Both directions share the totals under a lock, but each keeps its own
 * parsing state.
 */
#include "sftp/listing_guard/listing_guard.h"

#include "utils/file_lists.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>
#include <array>

namespace velith::sftp {

namespace {

constexpr std::uint64_t most_listed_bytes = 64 * 1024 * 1024;
constexpr std::uint64_t most_listing_replies = 4096;
// The length of the longest packet that holds a handle and nothing else.
constexpr std::uint32_t longest_with_handle = PacketHead::least_length + 4 + longest_handle;

std::optional<std::string> refusal_of(const PacketHead& head) {
    if (head.length > longest_packet)
        return fmt::format("SFTP server sent a {} byte packet, more than the {} allowed", head.length,
                           longest_packet);
    if (head.length < PacketHead::least_length)
        return fmt::format("SFTP server sent a {} byte packet, too short", head.length);
    // The length also counts type and id (5 bytes) and the handle's own length field (4), so a
    // handle of exactly longest_handle bytes still passes.
    if (head.type == PacketType::handle && head.length > longest_with_handle)
        return fmt::format("SFTP server sent a handle longer than the {} bytes allowed", longest_handle);
    return std::nullopt;
}

// Tracked requests are held until they are whole, so the length limit bounds that memory too. A
// longer one can't name a handle that came through here, since refusal_of() turns those away.
bool is_tracked(const PacketHead& request) {
    return (request.type == PacketType::readdir || request.type == PacketType::close) &&
           request.length <= longest_with_handle;
}

// Moves bytes from the front of `bytes` to `held` until it has `size`. False when there weren't enough.
bool collect(Bytes& held, std::size_t size, ByteView& bytes) {
    // A request cut off after 15 bytes is still held when the next write asks for its 9-byte head
    // again. The inner min then makes this take 0 bytes, where 9 - 15 would wrap around.
    const auto taken = bytes.first(std::min(bytes.size(), size - std::min(size, held.size())));
    held.insert(held.end(), taken.begin(), taken.end());
    bytes = bytes.subspan(taken.size());
    return held.size() >= size;
}

} // namespace

std::string printed_text(std::string_view output) {
    return std::string(text::trim(text::without_controls(text::to_utf8(output), 120)));
}

std::string not_started_cleanly(std::string_view printed) {
    return fmt::format("sftp-server did not start cleanly: the host printed \"{}\" first. Something on the "
                       "host (a shell start-up file or a PAM module) writes to standard output.",
                       printed);
}

Bytes failure_status(std::uint32_t request_id) {
    constexpr std::uint32_t failure = 4;
    auto packet = make_packet(PacketType::status, failure, listing_too_large, std::string_view());
    set_packet_id(packet, request_id);
    return packet;
}

Result<void, std::string> GuardedSftpStream::write_all(ByteView bytes, std::stop_token stop) {
    follow_requests(bytes); // first: the answer can be there before the write returns
    return inner_->write_all(bytes, stop);
}

// A write may end anywhere in a packet, so both the held bytes and the count still to skip outlast
// the call. If 60 bytes of a packet with a 100-byte body come, 9 are the head, 51 are skipped, and
// 49 are left for the next call.
void GuardedSftpStream::follow_requests(ByteView bytes) {
    auto& [held, rest] = outgoing_;
    for (;;) {
        const auto skipped = std::min(rest, bytes.size());
        rest -= skipped;
        bytes = bytes.subspan(skipped);
        if (!collect(held, PacketHead::size, bytes))
            return;
        const auto head = PacketHead::of(held);
        if (!is_tracked(head))
            rest = head.body_size();
        else if (collect(held, PacketHead::size + head.body_size(), bytes))
            note_request(held);
        else
            return;
        held.clear();
    }
}

void GuardedSftpStream::note_request(ByteView packet) {
    const auto head = PacketHead::of(packet);
    wire::Reader body(packet.subspan(PacketHead::size));
    const std::string handle(body.text());
    if (body.failed())
        return;
    auto listings = listings_.lock();
    if (head.type == PacketType::close) {
        // Replies still under way keep their totals through by_request. If the server gives out
        // the same handle again, that listing starts from zero.
        listings->by_handle.erase(handle);
        return;
    }
    auto& listing = listings->by_handle[handle];
    if (!listing)
        listing = std::make_shared<Listing>();
    listings->by_request[head.id] = listing;
}

Result<std::size_t, std::string> GuardedSftpStream::read(std::span<std::uint8_t> buffer,
                                                         std::stop_token stop) {
    auto& rest = incoming_.rest;
    while (ready_.empty()) {
        if (rest == 0) {
            if (!TRY(judge_next_reply(stop)))
                return 0;
            continue;
        }
        // Straight into the caller's buffer: the bytes of files aren't copied here.
        const auto size = TRY(inner_->read(buffer.first(std::min(buffer.size(), rest)), stop));
        rest -= size;
        if (size == 0 || !drops_rest_)
            return size;
    }
    const auto size = std::min(buffer.size(), ready_.size());
    std::copy_n(ready_.begin(), size, buffer.begin());
    ready_.erase(ready_.begin(), ready_.begin() + size);
    return size;
}

Result<bool, std::string> GuardedSftpStream::judge_next_reply(const std::stop_token& stop) {
    auto& [held, rest] = incoming_;
    if (!TRY(hold(PacketHead::size, stop)))
        return false;
    const auto head = PacketHead::of(held);
    refusal_ = refusal_of(head);
    // Text reads as the head of a huge packet.
    if (!std::exchange(has_begun_, true) && head.length > longest_packet)
        refusal_ = refusal_of_text(stop);
    if (refusal_)
        return Fail(*refusal_);

    // The count of names is the first field of the body, so 4 more bytes are enough to judge the
    // reply without holding its names.
    const bool counts_names = head.type == PacketType::name && head.body_size() >= 4;
    if (counts_names && !TRY(hold(PacketHead::size + 4, stop)))
        return false;
    const auto names = wire::Reader(ByteView(held).subspan(PacketHead::size)).number<std::uint32_t>();

    drops_rest_ =
        (head.type == PacketType::name || head.type == PacketType::status) && withholds(head, names);
    // With a length of 1005, the body has 1000 bytes; 13 are held, so 996 are still to come. A
    // withheld reply needs this as well, or the next head would be read from the middle of it.
    rest = PacketHead::size + head.body_size() - held.size();
    if (drops_rest_)
        ready_ = failure_status(head.id);
    else
        ready_ = held;
    held.clear();
    return true;
}

Result<bool, std::string> GuardedSftpStream::hold(std::size_t size, const std::stop_token& stop) {
    auto& held = incoming_.held;
    while (held.size() < size) {
        // Reads no further than asked, as bytes beyond belong to read(). At most 9 may be missing
        // per call: first the head, then the 4 of the count.
        std::array<std::uint8_t, PacketHead::size> bytes;
        const auto count = TRY(inner_->read(std::span(bytes).first(size - held.size()), stop));
        if (count == 0)
            return false;
        held.insert(held.end(), bytes.begin(), bytes.begin() + count);
    }
    return true;
}

std::string GuardedSftpStream::refusal_of_text(const std::stop_token& stop) {
    std::array<std::uint8_t, 512> more;
    auto& output = incoming_.held;
    // A failed read counts as no bytes, so the message still shows what the head held.
    const auto size = inner_->read(more, stop).value_or(0);
    output.insert(output.end(), more.begin(), more.begin() + size);
    // The server's first packet, which begins with a zero, may stand behind the text already.
    const auto text = as_text(output);
    return not_started_cleanly(printed_text(text.substr(0, text.find('\0'))));
}

bool GuardedSftpStream::withholds(const PacketHead& head, std::uint32_t names) {
    auto listings = listings_.lock();
    // Taken out, so that a reply counts once and a reused id starts afresh. Names that answer
    // other requests, such as realpath, aren't found here and pass.
    const auto request = listings->by_request.extract(head.id);
    if (!request)
        return false;
    auto& listing = *request.mapped();
    // Once a listing is stopped, even its end is told as a failure, or the client would take the
    // shortened list for a whole one.
    if (head.type == PacketType::status)
        return listing.stopped;
    listing.entries += names;
    listing.bytes += head.length;
    listing.replies += 1;
    // The reply that crosses a limit is withheld itself: the 4096th may pass, the 4097th doesn't.
    // The totals only grow, so a stopped listing stays stopped.
    listing.stopped = listing.entries > most_listed_entries || listing.bytes > most_listed_bytes ||
                      listing.replies > most_listing_replies;
    if (listing.stopped)
        log::warn("[SFTP] directory listing stopped: over {} entries, {} bytes or {} replies",
                  most_listed_entries, most_listed_bytes, most_listing_replies);
    return listing.stopped;
}

} // namespace velith::sftp
