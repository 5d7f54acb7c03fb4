#include "ssh/connection/signer.h"

#include "utils/fatal.h"

#include <sys/socket.h>

namespace velith::ssh {

namespace {

// The messages of the agent protocol.
enum Message : std::uint8_t { failure = 5, ask_keys = 11, keys = 12, ask_signature = 13, signature = 14 };

constexpr std::size_t longest_request = 256 * 1024;

void put_number(Bytes& message, std::size_t number) {
    for (const int shift : {24, 16, 8, 0})
        message.push_back(static_cast<std::uint8_t>(number >> shift));
}

void put_text(Bytes& message, ByteView text) {
    put_number(message, text.size());
    message.insert(message.end(), text.begin(), text.end());
}

// Both take what they read off the message. What is missing reads as zeros.
std::uint32_t take_number(ByteView& message) {
    std::uint32_t number = 0;
    for (int i = 0; i < 4; ++i) {
        number = number << 8 | (message.empty() ? 0 : message.front());
        message = message.subspan(message.empty() ? 0 : 1);
    }
    return number;
}

ByteView take_text(ByteView& message) {
    const auto size = std::min<std::size_t>(take_number(message), message.size());
    const auto text = message.first(size);
    message = message.subspan(size);
    return text;
}

bool receive(int socket, std::span<std::uint8_t> buffer) {
    return recv(socket, buffer.data(), buffer.size(), MSG_WAITALL) == static_cast<ssize_t>(buffer.size());
}

} // namespace

Signer::Signer() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        fatal("no socket pair for the SSH signer");
    library_end_ = Descriptor(ends[0]);
    own_end_ = Descriptor(ends[1]);
    task_ = tasks::Task([this](const std::stop_token& stop) { serve(stop); });
}

Signer::~Signer() {
    cancel();
}

int Signer::take_library_end() {
    return library_end_.release();
}

void Signer::set_key(std::shared_ptr<const SigningKey> key) {
    auto state = state_.lock();
    state->key = std::move(key);
    state->failure.reset();
}

std::optional<std::string> Signer::take_failure() {
    return std::exchange(state_.lock()->failure, std::nullopt);
}

void Signer::cancel() {
    task_.request_stop();
}

void Signer::serve(const std::stop_token& stop) {
    std::stop_callback on_stop(stop, [&] { shutdown(own_end_.get(), SHUT_RDWR); });
    std::uint8_t head[4];
    while (receive(own_end_.get(), head)) {
        ByteView size(head);
        Bytes request(take_number(size));
        if (request.size() > longest_request || !receive(own_end_.get(), request))
            return;
        Bytes message;
        put_text(message, answer(request, stop));
        if (send(own_end_.get(), message.data(), message.size(), MSG_NOSIGNAL) < 0)
            return;
    }
}

Bytes Signer::answer(ByteView request, const std::stop_token& stop) {
    const auto key = state_.lock()->key;
    const auto kind = request.empty() ? 0 : request.front();
    request = request.subspan(request.empty() ? 0 : 1);
    Bytes message;
    if (kind == ask_keys) {
        message.push_back(keys);
        put_number(message, key ? 1 : 0);
        if (key) {
            put_text(message, key->public_blob);
            put_text(message, {});
        }
        return message;
    }
    if (kind == ask_signature && key) {
        const auto blob = take_text(request);
        const auto data = take_text(request);
        const auto flags = take_number(request);
        auto signed_data = std::ranges::equal(blob, key->public_blob)
                               ? key->sign(data, flags, stop)
                               : Fail(std::string("The signature was asked of another key"));
        if (signed_data) {
            message.push_back(signature);
            put_text(message, *signed_data);
            return message;
        }
        state_.lock()->failure = std::move(signed_data).error();
    }
    return {failure};
}

} // namespace velith::ssh
