#pragma once

#include "sftp/client/packets.h"
#include "sftp/listing_guard/listing_guard.h"
#include "utils/clock.h"
#include "utils/guarded.h"
#include "utils/tasks.h"

#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace velith::sftp {

// Sends requests to the server and matches each answer to its request. One thread writes and one reads, so
// callers never block on the stream, and cancelling never leaves half a packet on it.
class Exchange : public std::enable_shared_from_this<Exchange> {
    struct Slot;

  public:
    using Time = std::chrono::steady_clock::time_point;
    using Duration = std::chrono::steady_clock::duration;

    // Room for any answer but those that carry a file's bytes or a folder's names.
    static constexpr std::size_t short_answer = 32 * 1024;

    // A request that is under way, for one thread at a time. Dropping it gives the request up: if it isn't
    // sent yet, it never will be (except for a CLOSE). If the server answers with a handle that take() hasn't
    // given to a caller, the handle is closed.
    class Request {
      public:
        Request(Request&&) noexcept = default;
        ~Request();

        bool is_answered() const;
        // After a time-out or a stop it can be waited for again. The reply lives as long as the request.
        Answer<const Reply*> wait(const std::stop_token& stop);
        Answer<Reply> take(const std::stop_token& stop) &&;
        // From asking to the answer, once it is there.
        Duration took() const;

      private:
        friend Exchange;
        Request(std::shared_ptr<Exchange> exchange, std::shared_ptr<Slot> slot);

        std::shared_ptr<Exchange> exchange_;
        std::shared_ptr<Slot> slot_;
    };

    Exchange(std::unique_ptr<Stream> stream, const Clock& clock);
    ~Exchange();

    // Requests leave in the order in which they were asked. An answer longer than `longest_answer` is not
    // kept.
    Request ask(Bytes packet, std::size_t longest_answer = short_answer);
    // No other request leaves between these.
    std::vector<Request> ask_together(std::vector<Bytes> packets);
    Answer<Reply> call(Bytes packet, const std::stop_token& stop);
    // Without waiting.
    void close_handle(std::string_view handle);

    void set_timeout(Duration timeout);
    // How to learn when anything last came over the connection below the stream, if that is known. Set before
    // other threads use the exchange.
    std::function<std::optional<Time>()> last_heard;
    std::string server; // the server's address, set before other threads use the exchange too
    // The server has refused both to rename and to remove a file.
    std::atomic<bool> keeps_names = false;
    // The shortest time that any answer took, as an estimate of the idle round-trip time.
    Duration quickest();
    void close();

  private:
    struct State {
        std::map<std::uint32_t, std::shared_ptr<Slot>> unanswered;
        std::deque<std::shared_ptr<Slot>> unsent;
        std::uint32_t next_id = 0;
        Duration timeout = Duration::max();
        Duration quickest = Duration::max();
        bool ended = false;

        void note_life(std::uint32_t from_id, Time now);
        bool is_closing_before(std::uint32_t id, Time now) const;
    };

    std::shared_ptr<Slot> new_slot(Bytes packet, std::size_t longest_answer) const;
    void queue(std::span<const std::shared_ptr<Slot>> slots);
    void give_up(Slot& slot);
    void close_unclaimed(const Answer<Reply>& answer);
    bool is_overdue(const Slot& slot);
    bool is_in_gap(const Slot& slot);
    void write_requests(const std::stop_token& stop);
    void read_answers(const std::stop_token& stop);
    bool read_answer(const std::stop_token& stop);
    void deliver(Slot& slot, Answer<Reply> answer);
    void end(const SftpError& reason);

    const Clock& clock_;
    GuardedSftpStream stream_;
    Watched<State> state_{Rank::sftp_client};
    tasks::Task writer_;
    tasks::Task reader_;
};

} // namespace velith::sftp
