/*
 * Answers the SSH agent protocol on one end of a socket pair, so that whoever holds the other end
 * can list and use a single key. serve() reads a request, lets answer() build the reply and sends
 * it, until the socket ends. The key and the last failure are shared under the lock of state_.
 */
#include "ssh/connection/signer.h"

#include "ssh_keys/wire.h"

#include <sys/socket.h>

namespace velith::ssh {

namespace {

// The messages of the agent protocol.
enum Message : std::uint8_t { failure = 5, ask_keys = 11, keys = 12, ask_signature = 13, signature = 14 };

constexpr std::size_t longest_request = 256 * 1024;

// With MSG_WAITALL a short count means that the stream ended or the wait was broken off, so a
// partial message counts as none.
bool receive(int socket, std::span<std::uint8_t> buffer) {
    return recv(socket, buffer.data(), buffer.size(), MSG_WAITALL) == static_cast<ssize_t>(buffer.size());
}

} // namespace

Result<std::shared_ptr<Signer>, IoError> Signer::start() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return Fail(IoError::last());
    return std::shared_ptr<Signer>(new Signer(Descriptor(ends[0]), Descriptor(ends[1])));
}

Signer::Signer(Descriptor library_end, Descriptor own_end)
    : library_end_(std::move(library_end)), own_end_(std::move(own_end)),
      task_([this](const std::stop_token& stop) { serve(stop); }) {}

Signer::~Signer() {
    cancel();
}

// From here on whoever takes the descriptor has to close it.
int Signer::take_library_end() {
    return library_end_.release();
}

void Signer::set_key(std::shared_ptr<const SigningKey> key) {
    auto state = state_.lock();
    state->key = std::move(key);
    // A failure of the key before must not be reported for this one.
    state->failure.reset();
}

std::optional<std::string> Signer::take_failure() {
    return std::exchange(state_.lock()->failure, std::nullopt);
}

void Signer::cancel() {
    task_.request_stop();
}

void Signer::serve(const std::stop_token& stop) {
    // A blocked recv() doesn't notice the token, but shutting the socket down ends its wait.
    std::stop_callback on_stop(stop, [&] { shutdown(own_end_.get(), SHUT_RDWR); });
    // The length in front of each message doesn't count itself: ask_keys comes as the number 1,
    // then the byte 11.
    std::uint8_t size[4];
    while (receive(own_end_.get(), size)) {
        Bytes request(wire::Reader(size).number<std::uint32_t>());
        if (request.size() > longest_request || !receive(own_end_.get(), request))
            return;
        Bytes message;
        wire::put_string(message, answer(request, stop));
        if (send(own_end_.get(), message.data(), message.size(), MSG_NOSIGNAL) < 0)
            return;
    }
}

Bytes Signer::answer(ByteView request, const std::stop_token& stop) {
    // Holds the key without the lock, so set_key() can replace it while a slow signature is still
    // being made.
    const auto key = state_.lock()->key;
    wire::Reader reader(request);
    const auto kind = reader.number<std::uint8_t>();
    Bytes message;
    if (kind == ask_keys) {
        message.push_back(keys);
        wire::put_number<std::uint32_t>(message, key ? 1 : 0);
        if (key) {
            wire::put_string(message, key->public_blob);
            wire::put_string(message, "");
        }
        return message;
    }
    if (kind == ask_signature && key) {
        const auto blob = reader.string();
        const auto data = reader.string();
        const auto flags = reader.number<std::uint32_t>();
        auto signed_data = std::ranges::equal(blob, key->public_blob)
                               ? key->sign(data, flags, stop)
                               : Fail(std::string("The signature was asked of another key"));
        if (signed_data) {
            message.push_back(signature);
            wire::put_string(message, *signed_data);
            return message;
        }
        // An error after cancel() may only come from the stop, so it isn't kept for
        // take_failure().
        if (!stop.stop_requested())
            state_.lock()->failure = std::move(signed_data).error();
    }
    return {failure};
}

} // namespace velith::ssh
