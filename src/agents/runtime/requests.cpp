/*
 * Keeps slow actions by id, so that an agent can ask for an outcome again after its first wait has
 * timed out. `start` files an entry and hands out the Reporter that feeds it; `wait` blocks on the
 * entry's one-shot outcome. Map, reporter and waiters share ownership of the entry, so forgetting
 * an id never cuts off those who already hold it.
 */
#include "agents/runtime/requests.h"

#include "utils/id.h"
#include "utils/tasks.h"

namespace velith::agents {

static constexpr std::chrono::seconds kept_after_end(2100);

Requests::Reporter::Reporter(std::shared_ptr<Entry> entry, const Clock& clock)
    : entry_(std::move(entry)), sender_(entry_->outcome.sender()), clock_(clock) {}

// The end is marked here, not in `done`, so a request counts as under way until its task drops the
// reporter. A reporter that was moved from has no entry and marks nothing.
Requests::Reporter::~Reporter() {
    if (entry_)
        entry_->ended_at = clock_.since_boot();
}

void Requests::Reporter::running() {
    entry_->progress = Progress::running;
}

std::optional<std::pair<std::string, Requests::Reporter>>
Requests::start(Progress progress, std::string owner, std::size_t text_size, std::size_t content_size) {
    auto id = id::generate();
    auto entry = std::make_shared<Entry>(std::move(owner), text_size, content_size, progress);
    const auto entries = entries_.lock();
    std::erase_if(*entries, [limit = clock_.since_boot() - kept_after_end](const auto& one) {
        return one.second->ended_at.load() <= limit;
    });
    forget_oldest(*entries, entry->owner);
    std::size_t under_way = 0;
    for (const auto& [other_id, other] : *entries)
        if (other->owner == entry->owner && !other->has_ended()) {
            ++under_way;
            text_size += other->text_size;
            content_size += other->content_size;
        }
    // The counts leave out the new request but the sizes include it: with 199 under way one more
    // may start, with 200 none.
    if (under_way >= most_under_way || text_size > most_text || content_size > most_content)
        return std::nullopt;
    entries->emplace(id, entry);
    return std::pair(std::move(id), Reporter(std::move(entry), clock_));
}

void Requests::forget_oldest(Entries& entries, const std::string& owner) {
    std::vector<Entries::iterator> ended;
    for (auto one = entries.begin(); one != entries.end(); ++one)
        if (one->second->owner == owner && one->second->has_ended())
            ended.push_back(one);
    std::ranges::sort(ended, std::greater(), [](const auto& one) { return one->second->ended_at.load(); });
    std::size_t size = 0;
    // Goes from newest to oldest. With outcomes of 10, 5 and 4 MiB the sums are 10, 15 and 19, so
    // the third is dropped, and so is everything older. A single outcome above the limit is
    // dropped too.
    for (const auto& one : ended)
        if ((size += one->second->outcome_size) > most_uncollected)
            entries.erase(one);
}

Requests::Waited Requests::wait(const std::string& id, const std::string& owner,
                                std::chrono::milliseconds timeout) {
    auto entries = entries_.lock();
    const auto found = entries->find(id);
    if (found == entries->end() || found->second->owner != owner)
        return Unknown();
    const auto ticket = found->second;
    // Waiting under the lock would hold up every other request.
    entries.unlock();
    return wait(id, ticket, timeout);
}

Requests::Waited Requests::wait(const std::string& id, const Ticket& ticket,
                                std::chrono::milliseconds timeout) {
    const auto outcome =
        ticket->outcome.wait(tasks::program_end(), std::chrono::steady_clock::now() + timeout);
    if (!outcome && outcome.error() == NoValue::not_yet)
        return ticket->progress.load();
    entries_.lock()->erase(id);
    return outcome.value_or(Outcome::error("The request ended without a result; nothing more will come."));
}

void Requests::clear() {
    entries_.lock()->clear();
}

std::size_t Requests::count_running() {
    return std::ranges::count_if(*entries_.lock(), [](const auto& entry) {
        return !entry.second->has_ended() && entry.second->progress == Progress::running;
    });
}

} // namespace velith::agents
