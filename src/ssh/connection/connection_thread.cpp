#include "ssh/connection/connection_thread.h"

#include "error/io_error.h"
#include "utils/log.h"
#include "utils/tasks.h"
#include "utils/text.h"

#include <algorithm>
#include <charconv>
#include <csignal>
#include <fcntl.h>
#include <fmt/format.h>
#include <thread>

namespace velith::ssh {

namespace {

using Clock = std::chrono::steady_clock;

// How much one channel may write before it's the next one's turn. On a fast line small shares cost more than
// they help.
constexpr std::size_t least_share = 64 * 1024;
constexpr std::size_t most_share = 1024 * 1024;

// "Channel opening failure: channel 43 error (1) open failed" holds the code and the server's words.
void read_refusal(std::string_view text, ConnectionError& error) {
    constexpr std::string_view mark = " error (";
    const auto start = text.find(mark);
    const auto end = text.find(')', start);
    if (start == text.npos || end == text.npos)
        return;
    std::from_chars(text.data() + start + mark.size(), text.data() + end, error.code);
    error.text = text::without_controls(text.substr(std::min(end + 2, text.size())), 200);
}

// Blocks SIGPIPE for the thread: the library writes to signers that are gone, which would end the program.
class NoPipeSignal {
  public:
    NoPipeSignal() {
        sigemptyset(&pipe_);
        sigaddset(&pipe_, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &pipe_, &before_);
    }

    ~NoPipeSignal() {
        const timespec now{};
        sigtimedwait(&pipe_, nullptr, &now);
        pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    }

  private:
    sigset_t pipe_;
    sigset_t before_;
};

} // namespace

ConnectionThread::Answer<std::shared_ptr<ConnectionThread>> ConnectionThread::start(Descriptor socket,
                                                                                    const std::string& user) {
    Waker waker;
    Descriptor library_socket(fcntl(socket.get(), F_DUPFD_CLOEXEC, 0));
    if (!waker.is_ready() || !library_socket)
        return Fail(ConnectionError{ConnectionError::Kind::other, IoError::last().text});
    std::shared_ptr<ConnectionThread> thread(
        new ConnectionThread(std::move(waker), std::move(socket), std::move(library_socket), user));
    tasks::Task([thread](const std::stop_token& stop) {
        std::stop_callback on_stop(stop, [&] { thread->close(""); });
        thread->run();
    }).detach();
    return thread;
}

ConnectionThread::ConnectionThread(Waker waker, Descriptor socket, Descriptor library_socket,
                                   const std::string& user)
    : waker_(std::make_shared<Waker>(std::move(waker))), share_(least_share) {
    session_.emplace(std::move(socket), std::move(library_socket), user);
}

ConnectionError ConnectionThread::error() {
    if (!is_alive())
        return {ConnectionError::Kind::lost, reason_};
    const auto text = session_->error();
    if (ssh_get_error_code(session_->get()) != SSH_REQUEST_DENIED)
        return {ConnectionError::Kind::other, readable(text)};
    ConnectionError error{ConnectionError::Kind::refused, readable(text)};
    read_refusal(text, error);
    return error;
}

ConnectionThread::Answer<std::shared_ptr<Signer>> ConnectionThread::signer() {
    auto shared = shared_.lock();
    if (!shared->signer) {
        auto started = Signer::start();
        if (!started)
            return Fail(ConnectionError{ConnectionError::Kind::other, started.error().text});
        shared->signer = std::move(*started);
    }
    if (shared->goodbye)
        shared->signer->cancel();
    return shared->signer;
}

void ConnectionThread::drop_signer() {
    std::shared_ptr<Signer> dropped; // its destructor waits for a thread, so it runs without the lock
    std::swap(shared_.lock()->signer, dropped);
}

void ConnectionThread::keep_alive(std::chrono::milliseconds interval) {
    shared_.lock()->keep_alive = interval;
    waker_->wake();
}

std::optional<Heartbeat::Time> ConnectionThread::last_heard() const {
    const auto time = last_heard_.load();
    return time == Heartbeat::Time() ? std::nullopt : std::optional(time);
}

void ConnectionThread::close(const std::string& text) {
    auto shared = shared_.lock();
    if (!shared->goodbye)
        shared->goodbye = text;
    const auto signer = shared->signer;
    shared.unlock();
    if (signer)
        signer->cancel();
    waker_->wake();
}

bool ConnectionThread::is_running() const {
    return shared_.lock()->is_running;
}

bool ConnectionThread::wait_for_end(const std::stop_token& stop) const {
    auto shared = shared_.lock();
    return shared_.wait(shared, stop, {}, [](auto& now) { return !now.is_running; });
}

bool ConnectionThread::wait_until_released(Deadline deadline) const {
    auto shared = shared_.lock();
    return shared_.wait(shared, {}, deadline, [](auto& now) { return now.is_released; });
}

std::optional<ConnectionLoss> ConnectionThread::loss() const {
    return shared_.lock()->loss;
}

bool ConnectionThread::post(std::shared_ptr<Step> step) {
    {
        auto shared = shared_.lock();
        if (!shared->is_running)
            return false;
        shared->posted.push_back(std::move(step));
    }
    waker_->wake();
    return true;
}

ConnectionError ConnectionThread::ended_error() const {
    return shared_.lock()->error;
}

void ConnectionThread::run() {
    const NoPipeSignal no_pipe_signal;
    while (take_orders() && is_alive())
        if (!turn())
            wait();
    end();
}

bool ConnectionThread::take_orders() {
    auto shared = shared_.lock();
    std::ranges::move(shared->posted, std::back_inserter(steps_));
    shared->posted.clear();
    if (is_signed_in_ && shared->keep_alive)
        heartbeat_.emplace(*std::exchange(shared->keep_alive, std::nullopt), Clock::now());
    return !shared->goodbye;
}

// Does all that can be done without waiting. True when there may be more to do at once, since a received
// packet may be for any step or channel.
bool ConnectionThread::turn() {
    const auto received = session_->received_packets();
    std::erase_if(steps_, [&](auto& step) { return is_alive() && step->advance(); });
    bool is_busy = write_in_turn();
    const bool was_full = session_->has_pending_output();
    is_busy |= !session_->pump();
    is_busy |= was_full && !session_->has_pending_output();
    std::erase_if(pumps_, [](auto& pump) { return pump->sink().is_released(); });
    // Reading comes last. A sink that is still full then wakes the thread when it has room, so the thread may
    // wait.
    for (auto& pump : pumps_)
        is_busy |= pump->read();
    if (is_alive() && session_->flood_guard().is_flooded()) {
        loss_ = ConnectionLoss();
        reason_ = "The server sent more than it was asked for";
        return true;
    }
    return is_busy || session_->received_packets() != received;
}

// Lets the channels write in turn, beginning after the one that wrote last. It stops when the socket is full:
// what the library has to keep would go ahead of the other channels' data.
bool ConnectionThread::write_in_turn() {
    bool wrote = false;
    for (std::size_t i = 0; i < pumps_.size() && is_alive() && !session_->has_pending_output(); ++i) {
        const auto sent = pumps_[next_pump_++ % pumps_.size()]->write(share_);
        if (!sent)
            continue;
        wrote = true;
        session_->pump();
        if (session_->has_pending_output())
            share_ = least_share;
        else if (sent == share_)
            share_ = std::min(share_ * 2, most_share);
    }
    return wrote;
}

// Whether the server has sent packet after packet while nothing went out.
bool ConnectionThread::only_listens() {
    const auto [received, sent] = packets_at_wait_;
    packets_at_wait_[0] = session_->received_packets();
    packets_at_wait_[1] = session_->sent_packets();
    const bool now = packets_at_wait_[0] != received && packets_at_wait_[1] == sent;
    waits_only_listening_ = now ? waits_only_listening_ + 1 : 0;
    return waits_only_listening_ > 8;
}

void ConnectionThread::wait() {
    // To wake this thread and its readers for every packet of a long output takes longer than the output.
    if (only_listens()) {
        std::this_thread::sleep_for(std::chrono::microseconds(250));
        return;
    }
    int timeout = -1;
    if (heartbeat_) {
        const auto now = Clock::now();
        const auto due = heartbeat_->check(now, session_->received_packets());
        last_heard_ = heartbeat_->last_heard();
        switch (due) {
        case Heartbeat::Due::nothing: break;
        case Heartbeat::Due::request:
            session_->send_keepalive();
            return; // the library may have read packets too, which the next turn handles
        case Heartbeat::Due::end:
            loss_ = {LossKind::TimedOut, {}};
            reason_ = "The server stopped responding";
            return;
        }
        timeout =
            static_cast<int>(std::chrono::ceil<std::chrono::milliseconds>(heartbeat_->next() - now).count());
    }
    if (!steps_.empty()) // a step can have a time limit of its own
        timeout = timeout < 0 ? 1000 : std::min(timeout, 1000);
    std::vector<pollfd> polls{session_->wish(), {waker_->descriptor(), POLLIN, 0}};
    for (auto& pump : pumps_)
        pump->sink().add_polls(polls);
    poll(polls.data(), polls.size(), timeout);
    if (polls[1].revents)
        waker_->clear();
}

void ConnectionThread::end() {
    auto shared = shared_.lock();
    const auto goodbye = shared->goodbye;
    shared->is_running = false;
    shared->error = {ConnectionError::Kind::lost, "The connection was closed"};
    if (!goodbye) {
        shared->loss = loss_;
        shared->error.text = reason_;
    }
    const auto error = shared->error;
    std::ranges::move(shared->posted, std::back_inserter(steps_));
    shared->posted.clear();
    shared_.notify();
    shared.unlock();
    if (!goodbye)
        log::debug("[SSH] disconnected: {}", reason_);

    for (auto& step : steps_)
        step->fail(error);
    for (auto& pump : pumps_)
        pump->end(goodbye ? ChannelEvent::Kind::closed : ChannelEvent::Kind::lost);
    steps_.clear();
    pumps_.clear();
    if (goodbye)
        session_->say_goodbye(*goodbye);
    session_.reset();

    shared_.lock()->is_released = true;
    shared_.notify();
}

// Keeps the reason of a loss as soon as it is seen, since the library's next error replaces the text.
bool ConnectionThread::is_alive() {
    if (!loss_ && !session_->is_alive()) {
        const auto reason = session_->error();
        loss_ = ConnectionLoss::from_reason(reason);
        reason_ = readable(reason);
        // Such as that the account has expired, or that the server is still starting.
        if (const auto notice = readable(session_->take_notice());
            !is_signed_in_ && !notice.empty() && loss_->kind == LossKind::Ended)
            reason_ = fmt::format("The host hung up: \"{}\"", notice);
    }
    return !loss_;
}

} // namespace velith::ssh
