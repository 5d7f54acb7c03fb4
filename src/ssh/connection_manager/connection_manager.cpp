/*
 * Keeps the attempts in one locked table, through which other threads cancel them or answer their
 * questions. An attempt enters itself when constructed, may open a question and wait for its
 * answer, and leaves through complete(). Tickets and question numbers come from one counter, so an
 * attempt or a waiter whose entry was replaced no longer finds it. Stops are requested only after
 * the table's lock is released.
 */
#include "ssh/connection_manager/connection_manager.h"

#include "utils/log.h"

namespace velith::ssh {

ConnectionManager::Pending* ConnectionManager::Table::find(const std::string& id, std::uint64_t ticket) {
    const auto found = attempts.find(id);
    return found == attempts.end() || found->second.ticket != ticket ? nullptr : &found->second;
}

ConnectionManager::Attempt::Attempt(ConnectionManager& manager, std::string id)
    : manager_(manager), id_(std::move(id)),
      follow_program_(tasks::program_end(), [this] { stop_.request_stop(); }) {
    std::optional<Pending> replaced;
    {
        const auto table = manager_.table_.lock();
        ticket_ = ++table->last_number;
        auto& pending = table->attempts[id_];
        // Numbers start at 1, so ticket 0 marks an entry that the lookup has just created. If
        // ticket 1 is found here, its attempt has the same id and is moved out to be stopped.
        if (pending.ticket)
            replaced = std::move(pending);
        // The copied stop source shares its state with stop_, so a request through the table
        // reaches the attempt's own token. An older question goes too, and the notification lets
        // its waiter notice.
        pending = {ticket_, stop_, {}};
        manager_.table_.notify();
    }
    // request_stop() runs the registered callbacks on this thread, so it mustn't happen under the
    // lock.
    if (replaced)
        replaced->stop.request_stop();
}

bool ConnectionManager::Attempt::complete() {
    const auto table = manager_.table_.lock();
    // The destructor comes here too, after an explicit call or a replacement. The ticket then no
    // longer matches, and a newer attempt under this id stays listed.
    if (!table->find(id_, ticket_))
        return false;
    log::debug("[ConnectionManager] complete_connection: Completing connection: {}", id_);
    table->attempts.erase(id_);
    log::debug("[ConnectionManager] complete_connection: Connection completed: {}", id_);
    return !stop_.stop_requested();
}

Result<std::uint64_t, std::string>
ConnectionManager::Attempt::arm_fingerprint_prompt(std::string host_id) const {
    const auto table = manager_.table_.lock();
    auto* pending = table->find(id_, ticket_);
    if (!pending)
        return Fail("Connection not found: " + id_);
    log::debug("[ConnectionManager] arm_fingerprint_prompt: Connection {} asks about host {}", id_, host_id);
    // The new number closes an earlier question for whoever waits on it. The question counts as
    // waited for from the start, so an answer may come before wait_for_answer() is called.
    pending->question = {++table->last_number, std::move(host_id), true, {}};
    manager_.table_.notify();
    return pending->question->number;
}

Answer ConnectionManager::Attempt::wait_for_answer(std::uint64_t number,
                                                   std::chrono::steady_clock::duration timeout) const {
    // Looked up afresh each time, because the entry can vanish or get another question during the
    // wait.
    const auto find = [&](Table& table) -> Question* {
        auto* pending = table.find(id_, ticket_);
        const bool is_open = pending && pending->question && pending->question->number == number;
        return is_open ? &*pending->question : nullptr;
    };
    auto table = manager_.table_.lock();
    manager_.table_.wait(table, stop_.get_token(), std::chrono::steady_clock::now() + timeout,
                         [&](Table& now) {
                             const auto* question = find(now);
                             return !question || question->answer;
                         });
    auto* question = find(*table);
    // A stop outweighs an answer: a yes that is already stored still gives closed once the attempt
    // is cancelled.
    if (!question || stop_.stop_requested())
        return Answer::closed;
    if (question->answer)
        return *question->answer ? Answer::yes : Answer::no;
    // The question stays in place but marked, so that a late answer gets an error instead of
    // seeming to count.
    question->is_waited_for = false;
    return Answer::none_in_time;
}

Result<void, std::string> ConnectionManager::cancel_connection(const std::string& id) {
    constexpr std::string_view me = "[ConnectionManager] cancel_connection";
    log::info("{}: Cancelling connection: {}", me, id);
    auto attempt = [&] {
        const auto table = table_.lock();
        // Once the entry is out, a second cancel finds nothing and the attempt's complete()
        // returns false.
        return table->attempts.extract(id);
    }();
    if (!attempt) {
        log::warn("{}: Connection not found: {}", me, id);
        return Fail("Connection not found: " + id);
    }
    attempt.mapped().stop.request_stop();
    log::info("{}: Connection cancelled: {}", me, id);
    return {};
}

Result<void, std::string> ConnectionManager::confirm_fingerprint(const std::string& id,
                                                                 const std::optional<std::string>& host_id,
                                                                 bool accept) {
    constexpr std::string_view me = "[ConnectionManager] confirm_fingerprint";
    log::info("{}: Connection: {}, Host: {}, Accept: {}", me, id, log::shown(host_id), accept);
    const auto table = table_.lock();
    const auto found = table->attempts.find(id);
    if (found == table->attempts.end()) {
        log::error("{}: Connection not found: {}", me, id);
        return Fail("Connection not found: " + id);
    }
    auto& question = found->second.question;
    if (!question || question->answer) {
        log::error("{}: Fingerprint confirmation already sent or not available: {}", me, id);
        return Fail("Fingerprint confirmation already sent or not available");
    }
    // One attempt can ask about several hosts in turn, and this keeps an answer for one from
    // settling the next. Without a host id the check is skipped.
    if (host_id && *host_id != question->host_id) {
        log::warn("{}: Answer for host {} while host {} is asked about: {}", me, *host_id, question->host_id,
                  id);
        return Fail("The fingerprint question for this host is no longer open");
    }
    if (!question->is_waited_for) {
        question.reset();
        log::error("{}: Failed to send confirmation - receiver dropped: {}", me, id);
        return Fail("Failed to send fingerprint confirmation: receiver dropped");
    }
    question->answer = accept;
    table_.notify();
    log::info("{}: Confirmation sent successfully: {}", me, id);
    return {};
}

void ConnectionManager::cancel_all() {
    // The lock lasts for this statement only; the loop works on the map that was moved out.
    const auto attempts = std::exchange(table_.lock()->attempts, {});
    for (const auto& [id, attempt] : attempts) {
        log::info("[ConnectionManager] cancel_all: Cancelling connection: {}", id);
        attempt.stop.request_stop();
    }
}

} // namespace velith::ssh
