#pragma once

#include "ssh/connection/channel_pump.h"
#include "ssh/connection/connection_error.h"
#include "ssh/connection/connection_loss.h"
#include "ssh/connection/heartbeat.h"
#include "ssh/connection/protocol_session.h"
#include "ssh/connection/signer.h"
#include "utils/guarded.h"
#include "utils/result.h"
#include "utils/waker.h"

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

namespace velith::ssh {

// The thread that owns a connection's protocol session and moves its channels' data. It ends by itself: when
// the line is lost, when it is told to, or with the program.
class ConnectionThread {
  public:
    using Deadline = std::optional<std::chrono::steady_clock::time_point>;

    template <class T>
    using Answer = Result<T, ConnectionError>;

    // The connection's thread calls this again and again until it returns an answer.
    template <class T>
    using Work = std::move_only_function<std::optional<Answer<T>>()>;

    static Answer<std::shared_ptr<ConnectionThread>> start(Descriptor socket, const std::string& user);

    // Waits for the answer. If the caller stops waiting, the work still runs to its end.
    template <class T>
    Answer<T> call(const std::stop_token& stop, Deadline deadline, Work<T> work) {
        auto step = std::make_shared<Call<T>>(std::move(work));
        if (!post(step))
            return Fail(ended_error());
        auto answer = step->answer.lock();
        if (step->answer.wait(answer, stop, deadline, [](auto& now) { return now.has_value(); }))
            return std::move(**answer);
        return Fail(ConnectionError::given_up(stop));
    }

    // From here to note_signed_in(): only for the functions given to call(), which run on the connection's
    // thread.
    ProtocolSession& session() { return *session_; }

    ConnectionError error();

    void add(std::unique_ptr<ChannelPump> pump) { pumps_.push_back(std::move(pump)); }

    void note_signed_in() { is_signed_in_ = true; }

    const std::shared_ptr<Waker>& waker() const { return waker_; }

    // Signs the logins of this connection. The library keeps the thread waiting meanwhile, so closing the
    // connection cancels the signer.
    Answer<std::shared_ptr<Signer>> signer();
    void drop_signer();
    void keep_alive(std::chrono::milliseconds interval);
    std::optional<Heartbeat::Time> last_heard() const;

    // Says goodbye, in the background.
    void close(const std::string& text);
    bool is_running() const;
    bool wait_for_end(const std::stop_token& stop) const;
    bool wait_until_released(Deadline deadline) const;
    std::optional<ConnectionLoss> loss() const;

  private:
    struct Step {
        virtual ~Step() = default;
        virtual bool advance() = 0; // true when it is done
        virtual void fail(const ConnectionError& error) = 0;
    };

    template <class T>
    struct Call : Step {
        explicit Call(Work<T> work) : work(std::move(work)) {}

        bool advance() override {
            auto found = work();
            if (found)
                finish(std::move(*found));
            return found.has_value();
        }

        void fail(const ConnectionError& error) override { finish(Fail(error)); }

        void finish(Answer<T> found) {
            work = nullptr; // destroyed here, since what it holds belongs to this thread
            auto held = answer.lock();
            *held = std::move(found);
            answer.notify();
        }

        Work<T> work;
        Watched<std::optional<Answer<T>>> answer{Rank::ssh_connection};
    };

    struct Shared {
        std::vector<std::shared_ptr<Step>> posted;
        std::optional<std::chrono::milliseconds> keep_alive;
        std::shared_ptr<Signer> signer;
        std::optional<std::string> goodbye; // set when this side ends the connection
        bool is_running = true;
        bool is_released = false; // the thread has closed the session and its socket
        std::optional<ConnectionLoss> loss;
        ConnectionError error; // given to calls that come after the end
    };

    ConnectionThread(Waker waker, Descriptor socket, Descriptor library_socket, const std::string& user);

    bool post(std::shared_ptr<Step> step);
    ConnectionError ended_error() const;

    void run();
    bool take_orders();
    bool turn();
    bool write_in_turn();
    void wait();
    bool only_listens();
    void end();
    bool is_alive();

    std::shared_ptr<Waker> waker_;
    mutable Watched<Shared> shared_{Rank::ssh_connection};
    std::atomic<Heartbeat::Time> last_heard_{Heartbeat::Time()}; // this value until keepalives begin

    // Used by the connection's thread only.
    std::optional<ProtocolSession> session_;
    std::vector<std::shared_ptr<Step>> steps_;
    std::vector<std::unique_ptr<ChannelPump>> pumps_;
    std::size_t next_pump_ = 0;
    std::size_t share_;
    bool is_signed_in_ = false;
    std::optional<Heartbeat> heartbeat_;
    std::uint64_t packets_at_wait_[2] = {}; // received and sent
    int waits_only_listening_ = 0;
    std::optional<ConnectionLoss> loss_;
    std::string reason_; // of the loss
};

} // namespace velith::ssh
