#pragma once

#include "sftp/client/packets.h"
#include "support/sftp_server.h"

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace velith::support {

struct SftpRequest {
    sftp::PacketType type;
    std::uint32_t id;
    Bytes packet;

    sftp::wire::Reader fields() const {
        return sftp::wire::Reader(ByteView(packet).subspan(sftp::PacketHead::size));
    }

    // Its path or its handle.
    std::string subject() const { return std::string(fields().text()); }

    // An answer to it.
    template <class... Fields>
    Bytes answer(sftp::PacketType answer_type, const Fields&... answer_fields) const {
        auto bytes = sftp::make_packet(answer_type, answer_fields...);
        sftp::set_packet_id(bytes, id);
        return bytes;
    }

    Bytes status(sftp::StatusCode code, std::string_view message = "") const {
        return answer(sftp::PacketType::status, static_cast<std::uint32_t>(code), message,
                      std::string_view("en"));
    }

    Bytes names(const std::vector<sftp::DirEntry>& entries) const {
        auto bytes = answer(sftp::PacketType::name, static_cast<std::uint32_t>(entries.size()));
        for (const auto& entry : entries) {
            sftp::put_field(bytes, entry.name);
            sftp::put_field(bytes, std::string_view());
            sftp::put_field(bytes, entry.attributes);
        }
        sftp::overwrite_number(bytes, 0, static_cast<std::uint32_t>(bytes.size() - 4));
        return bytes;
    }
};

// A server that does what the real one never does. Its script sees every request, on a thread of the server,
// and gives the bytes to answer with (none at all: silence), or nothing: then the real server gets the
// request, whose packet the script may have changed.
class ScriptedSftpServer {
  public:
    using Script = std::function<std::optional<Bytes>(SftpRequest&)>;

    static inline const Bytes silence;

    explicit ScriptedSftpServer(
        Script script = [](SftpRequest&) { return std::nullopt; },
        const std::string& launcher = SftpServerProcess::plain)
        : ScriptedSftpServer(std::move(script), launcher, socket_pair()) {}

    ~ScriptedSftpServer() { hang_up(); }

    // Either of these, once.
    std::unique_ptr<Stream> stream() { return std::make_unique<SocketStream>(std::move(clients_end_)); }

    std::shared_ptr<sftp::SftpClient> client(const Clock& clock = system_time()) {
        return start_sftp_client(stream(), clock);
    }

    // For what the script has met with silence: a late answer, its own or the real server's.
    void send(ByteView bytes) {
        std::lock_guard lock(sending_);
        (void)to_client_.write_all(bytes);
    }

    void pass_on(const SftpRequest& request) {
        std::lock_guard lock(passing_);
        (void)real.write_all(request.packet);
    }

    void hang_up() {
        to_client_.close();
        real.close();
    }

    // All that came so far. Of a WRITE only the beginning is kept.
    std::vector<SftpRequest> requests(std::optional<sftp::PacketType> type = {}) const {
        std::lock_guard lock(noting_);
        auto found = requests_;
        std::erase_if(found, [&](const auto& request) { return type && request.type != *type; });
        return found;
    }

    // Waits until that many of the type have come, and gives the last of them.
    SftpRequest await(sftp::PacketType type, std::size_t count = 1) const {
        std::unique_lock lock(noting_);
        const auto has_come = [&] {
            return std::cmp_greater_equal(std::ranges::count(requests_, type, &SftpRequest::type), count);
        };
        if (!noted_.wait_for(lock, std::chrono::minutes(1), has_come))
            throw std::runtime_error("the request did not come");
        lock.unlock();
        return requests(type)[count - 1];
    }

    SftpServerProcess real;

    // A script. Some servers empty a file as soon as it is opened to be written.
    static std::optional<Bytes> empty_what_is_opened(SftpRequest& request) {
        constexpr std::uint32_t write = 2, truncate = 16;
        if (request.type != sftp::PacketType::open)
            return std::nullopt;
        auto fields = request.fields();
        fields.string();
        const auto at = request.packet.size() - fields.rest().size();
        if (const auto flags = fields.number<std::uint32_t>(); flags & write)
            sftp::overwrite_number(request.packet, at, flags | truncate);
        return std::nullopt;
    }

  private:
    ScriptedSftpServer(Script script, const std::string& launcher, std::pair<Descriptor, Descriptor> ends)
        : real(launcher), script_(std::move(script)), clients_end_(std::move(ends.first)),
          to_client_(std::move(ends.second)), serving_([this] { serve(); }), relaying_([this] { relay(); }) {}

    static std::optional<Bytes> next_packet(Stream& stream) {
        Bytes packet(sftp::PacketHead::size);
        for (std::size_t filled = 0; filled < packet.size();) {
            const auto size = stream.read(std::span(packet).subspan(filled)).value_or(0);
            if (size == 0)
                return std::nullopt;
            filled += size;
            if (filled == sftp::PacketHead::size)
                packet.resize(filled + sftp::PacketHead::of(packet).body_size());
        }
        return packet;
    }

    void serve() {
        while (auto packet = next_packet(to_client_)) {
            const auto head = sftp::PacketHead::of(*packet);
            SftpRequest request{head.type, head.id, std::move(*packet)};
            note(request);
            if (const auto answer = script_(request))
                send(*answer);
            else
                pass_on(request);
        }
    }

    void note(const SftpRequest& request) {
        const auto kept = request.type == sftp::PacketType::write ? std::min(request.packet.size(), 300uz)
                                                                  : request.packet.size();
        std::lock_guard lock(noting_);
        requests_.push_back(
            {request.type, request.id, Bytes(request.packet.begin(), request.packet.begin() + kept)});
        noted_.notify_all();
    }

    void relay() {
        while (const auto packet = next_packet(real))
            send(*packet);
        to_client_.close();
    }

    Script script_;
    Descriptor clients_end_;
    SocketStream to_client_;
    std::mutex sending_;
    std::mutex passing_;
    mutable std::mutex noting_;
    mutable std::condition_variable noted_;
    std::vector<SftpRequest> requests_;
    std::jthread serving_;
    std::jthread relaying_;
};

} // namespace velith::support
