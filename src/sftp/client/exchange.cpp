#include "sftp/client/exchange.h"

#include "sftp/client/patience.h"
#include "utils/log.h"

#include <array>

namespace velith::sftp {

namespace {

using namespace std::chrono_literals;

constexpr auto connection_lost = "The connection to the server was lost";
// A thread that waits for an answer looks at the clock this often: the time-out can change meanwhile, and
// tests have a clock of their own.
constexpr auto between_looks = 100ms;
// Short requests that wait together leave in one write, up to this size.
constexpr std::size_t longest_batch = 512 * 1024;
// How long a CLOSE that nobody waits for excuses later requests: some server may never answer it.
constexpr auto longest_unawaited_close = 1min;
// INIT is the first request, and neither it nor its answer carries an id.
constexpr std::uint32_t init_id = 0;

SftpError stopped() {
    return {SftpError::Kind::stopped, "Cancelled"};
}

bool read_exactly(Stream& stream, std::span<std::uint8_t> buffer, const std::stop_token& stop) {
    while (!buffer.empty()) {
        const auto size = stream.read(buffer, stop).value_or(0);
        if (size == 0)
            return false;
        buffer = buffer.subspan(size);
    }
    return true;
}

bool skip(Stream& stream, std::size_t size, const std::stop_token& stop) {
    std::array<std::uint8_t, 16 * 1024> waste;
    while (size > 0) {
        const auto part = std::min(size, waste.size());
        if (!read_exactly(stream, std::span(waste).first(part), stop))
            return false;
        size -= part;
    }
    return true;
}

} // namespace

// A request and its answer. The exchange's lock guards it until `answered` is set. Then only its Request uses
// it.
struct Exchange::Slot {
    std::uint32_t id = 0;
    Bytes packet; // empty once it is sent
    bool is_close = false;
    std::size_t longest_answer = 0;
    Time asked_at;
    Time alive_at;
    std::atomic<bool> is_awaited = false; // some thread has waited for the answer itself
    bool given_up = false;
    Duration took{};
    std::optional<Answer<Reply>> answer;
    tasks::Event answered;
};

Exchange::Request::Request(std::shared_ptr<Exchange> exchange, std::shared_ptr<Slot> slot)
    : exchange_(std::move(exchange)), slot_(std::move(slot)) {}

Exchange::Request::~Request() {
    if (slot_)
        exchange_->give_up(*slot_);
}

bool Exchange::Request::is_answered() const {
    return slot_->answered.is_set();
}

Answer<const Reply*> Exchange::Request::wait(const std::stop_token& stop) {
    slot_->is_awaited = true;
    while (!slot_->answered.wait(stop, std::chrono::steady_clock::now() + between_looks)) {
        if (stop.stop_requested())
            return Fail(stopped());
        if (exchange_->is_overdue(*slot_) &&
            !(exchange_->is_in_gap(*slot_) && Patience::lasts_on_this_thread()))
            return Fail(SftpError{SftpError::Kind::timeout, "The host stopped responding"});
    }
    const auto& answer = *slot_->answer;
    if (!answer)
        return Fail(answer.error());
    return &*answer;
}

Answer<Reply> Exchange::Request::take(const std::stop_token& stop) && {
    TRY(wait(stop));
    return *std::move(std::exchange(slot_, nullptr)->answer);
}

Exchange::Duration Exchange::Request::took() const {
    return slot_->took;
}

Exchange::Exchange(std::unique_ptr<Stream> stream, const Clock& clock)
    : clock_(clock), stream_(std::move(stream)),
      writer_([this](const std::stop_token& stop) { write_requests(stop); }),
      reader_([this](const std::stop_token& stop) { read_answers(stop); }) {}

Exchange::~Exchange() {
    close();
}

Exchange::Request Exchange::ask(Bytes packet, std::size_t longest_answer) {
    const auto slot = new_slot(std::move(packet), longest_answer);
    queue({&slot, 1});
    return {shared_from_this(), slot};
}

std::vector<Exchange::Request> Exchange::ask_together(std::vector<Bytes> packets) {
    std::vector<std::shared_ptr<Slot>> slots;
    for (auto& packet : packets)
        slots.push_back(new_slot(std::move(packet), short_answer));
    queue(slots);
    std::vector<Request> requests;
    for (auto& slot : slots)
        requests.push_back(Request(shared_from_this(), std::move(slot)));
    return requests;
}

Answer<Reply> Exchange::call(Bytes packet, const std::stop_token& stop) {
    if (stop.stop_requested())
        return Fail(stopped());
    return ask(std::move(packet)).take(stop);
}

void Exchange::close_handle(std::string_view handle) {
    const auto slot = new_slot(make_packet(PacketType::close, handle), 0);
    queue({&slot, 1});
}

void Exchange::set_timeout(Duration timeout) {
    state_.lock()->timeout = timeout;
}

Exchange::Duration Exchange::quickest() {
    return state_.lock()->quickest;
}

void Exchange::close() {
    end({SftpError::Kind::lost, connection_lost});
}

std::shared_ptr<Exchange::Slot> Exchange::new_slot(Bytes packet, std::size_t longest_answer) const {
    auto slot = std::make_shared<Slot>();
    slot->packet = std::move(packet);
    slot->is_close = PacketHead::of(slot->packet).type == PacketType::close;
    slot->longest_answer = longest_answer;
    slot->asked_at = slot->alive_at = clock_.monotonic();
    return slot;
}

void Exchange::queue(std::span<const std::shared_ptr<Slot>> slots) {
    auto state = state_.lock();
    for (const auto& slot : slots) {
        if (state->ended) {
            slot->answer = Fail(SftpError{SftpError::Kind::lost, connection_lost});
            slot->answered.set();
            continue;
        }
        slot->id = state->next_id++;
        set_packet_id(slot->packet,
                      PacketHead::of(slot->packet).type == PacketType::init ? protocol_version : slot->id);
        state->unanswered[slot->id] = slot;
        state->unsent.push_back(slot);
    }
    state.unlock();
    state_.notify();
}

void Exchange::give_up(Slot& slot) {
    auto state = state_.lock();
    if (slot.answer) {
        state.unlock();
        close_unclaimed(*slot.answer);
        return;
    }
    slot.given_up = true;
    if (!slot.packet.empty() && !slot.is_close) {
        state->unanswered.erase(slot.id);
        std::erase_if(state->unsent, [&](const auto& unsent) { return unsent.get() == &slot; });
    }
}

void Exchange::close_unclaimed(const Answer<Reply>& answer) {
    if (answer && answer->type() == PacketType::handle)
        if (const auto handle = answer->handle())
            close_handle(*handle);
}

bool Exchange::is_overdue(const Slot& slot) {
    auto state = state_.lock();
    return !slot.answer && clock_.monotonic() - slot.alive_at >= state->timeout;
}

// Whether the answer may be missing only because nothing comes over the connection, or because the server
// still closes a file. After the first sign of life the answer gets its time once more.
bool Exchange::is_in_gap(const Slot& slot) {
    const auto heard = last_heard ? last_heard() : std::nullopt;
    const auto state = state_.lock();
    const auto now = clock_.monotonic();
    return heard && (*heard < slot.alive_at + state->timeout || now < *heard + state->timeout ||
                     state->is_closing_before(slot.id, now));
}

// While OpenSSH's server closes a file, it answers nothing else. On a slow network drive that takes minutes.
bool Exchange::State::is_closing_before(std::uint32_t id, Time now) const {
    return std::ranges::any_of(unanswered, [&](const auto& entry) {
        const auto& slot = *entry.second;
        const bool is_awaited = slot.is_awaited && !slot.given_up;
        return slot.is_close && slot.id < id && (is_awaited || now - slot.asked_at < longest_unawaited_close);
    });
}

// A request that stands behind others on a slow line is not late as long as those make progress.
void Exchange::State::note_life(std::uint32_t from_id, Time now) {
    for (auto later = unanswered.lower_bound(from_id); later != unanswered.end(); ++later)
        later->second->alive_at = now;
}

void Exchange::write_requests(const std::stop_token& stop) {
    auto state = state_.lock();
    const auto has_work = [](const State& now) { return now.ended || !now.unsent.empty(); };
    while (state_.wait(state, stop, {}, has_work) && !state->ended) {
        auto& unsent = state->unsent;
        const auto first_id = unsent.front()->id;
        auto batch = std::exchange(unsent.front()->packet, {});
        unsent.pop_front();
        for (; !unsent.empty() && batch.size() + unsent.front()->packet.size() <= longest_batch;
             unsent.pop_front())
            wire::put(batch, std::exchange(unsent.front()->packet, {}));

        state.unlock();
        if (!stream_.write_all(batch, stop))
            return close();
        state = state_.lock();
        state->note_life(first_id, clock_.monotonic());
    }
}

void Exchange::read_answers(const std::stop_token& stop) {
    {
        // What a host prints before it is asked anything, such as a greeting, is told to whoever asks first.
        auto state = state_.lock();
        state_.wait(state, stop, {}, [](const State& now) { return now.ended || now.next_id > 0; });
    }
    while (read_answer(stop)) {
    }
    const auto& refusal = stream_.refusal();
    if (!refusal)
        return end({SftpError::Kind::lost, connection_lost});
    log::warn("[SFTP] {}", *refusal);
    end({SftpError::Kind::protocol, *refusal});
}

bool Exchange::read_answer(const std::stop_token& stop) {
    std::array<std::uint8_t, PacketHead::size> start;
    if (!read_exactly(stream_, start, stop))
        return false;
    const auto head = PacketHead::of(start);
    const bool tells_version = head.type == PacketType::version;

    std::shared_ptr<Slot> slot;
    {
        auto state = state_.lock();
        const auto found = state->unanswered.find(tells_version ? init_id : head.id);
        // A hostile server may answer a request before it is sent. Such an answer is skipped, since
        // GuardedSftpStream doesn't count it towards the limits of a listing.
        if (found != state->unanswered.end() && found->second->packet.empty())
            slot = found->second;
    }
    if (!slot || head.body_size() > slot->longest_answer || (tells_version && head.id != protocol_version)) {
        if (slot)
            deliver(*slot, Fail(senseless_answer()));
        return skip(stream_, head.body_size(), stop);
    }
    Reply reply(head.type, head.body_size());
    if (!read_exactly(stream_, reply.body(), stop))
        return false;
    deliver(*slot, std::move(reply));
    return true;
}

void Exchange::deliver(Slot& slot, Answer<Reply> answer) {
    auto state = state_.lock();
    if (state->unanswered.erase(slot.id) == 0)
        return; // the exchange has ended meanwhile
    const auto now = clock_.monotonic();
    state->note_life(slot.id, now);
    slot.took = now - slot.asked_at;
    state->quickest = std::min(state->quickest, slot.took);
    if (slot.given_up) {
        state.unlock();
        close_unclaimed(answer);
        return;
    }
    slot.answer = std::move(answer);
    state.unlock();
    slot.answered.set();
}

void Exchange::end(const SftpError& reason) {
    {
        auto state = state_.lock();
        state->ended = true;
        state->unsent.clear();
        for (const auto& [id, slot] : std::exchange(state->unanswered, {})) {
            slot->answer = Fail(reason);
            slot->answered.set();
        }
        state_.notify();
    }
    stream_.close();
}

} // namespace velith::sftp
