/*
 * Keeps the open terminals by id and reads each one in a background task until its output ends.
 * add_session_for_owner() puts a session into the live map and spawns read(), which reports the
 * end and moves the record to the ended list, where record() still finds it. Removal, replacement
 * and a change of account instead take the session out of the map and release it, which stops its
 * reader. One lock guards the map, the list and the epoch. Record locks are taken while it is
 * held, so it must not be taken by code that already holds a record.
 */
#include "ssh/session/manager.h"

#include "utils/log.h"
#include "utils/tasks.h"

namespace velith::ssh {

namespace {

using State = SessionRecord::State;

// How much text of the user's ended sessions is kept, and as much of agents': theirs come and go, and must
// not push out what the user may still want to read.
constexpr std::size_t most_ended_text = 64 * 1024 * 1024;

// Closes a session in the background. The session's reader would close it too, but may be waiting for a disk.
void drop(const std::shared_ptr<SshSession>& session, State why) {
    // Released at once, so that nothing more is shown, while the slower close() runs in a task
    // that holds its own pointer to the session.
    session->release(why);
    tasks::spawn([session] { session->close(); });
}

} // namespace

bool SshSessionManager::Table::forget_ended(std::string_view session_id) {
    return std::erase_if(ended, [&](const Ended& one) { return one.session_id == session_id; }) > 0;
}

void SshSessionManager::Table::keep_ended(Ended newest) {
    const bool is_an_agents = newest.is_an_agents;
    ended.insert(ended.begin(), std::move(newest));
    std::size_t size = 0;
    // Adds up the texts of the same kind from the newest to the oldest. With three of 30 MiB the
    // sum is 30, 60 and then 90, so the third goes. Whatever is older goes too, however small,
    // since the sum never shrinks.
    std::erase_if(ended, [&](const Ended& one) {
        if (one.is_an_agents != is_an_agents)
            return false;
        size += one.record->lock()->history.size();
        return size > most_ended_text;
    });
}

Result<void, key_manager::StaleOwner> SshSessionManager::add_session_for_owner(std::uint64_t epoch,
                                                                               const std::string& session_id,
                                                                               OpenedShell shell,
                                                                               SessionLog log) {
    // Taken out before the shell moves into the session, because it is shown only after the table
    // is unlocked.
    const auto divider = std::exchange(shell.divider, {});
    const auto session = std::make_shared<SshSession>(app_, hooks, session_id, std::move(shell));
    auto table = table_.lock();
    const bool is_stale = table->owner_epoch != epoch;
    // A stale session never enters the table, but its reader is still spawned below: it finds the
    // stop requested, reads nothing and closes the shell.
    if (is_stale) {
        log::warn("[SSH] Session {} was connected for a previous account; closing it", session_id);
        session->release(State::removed);
    } else {
        auto& place = table->live[session_id];
        if (place)
            drop(place, State::replaced);
        place = session;
        log::info("[SessionManager] add_session_for_owner: Added SSH session {} (total: {})", session_id,
                  table->live.size());
    }
    table.unlock();
    // Shown before the reader starts, so it stands ahead of the host's first output. For a stale
    // session show() does nothing, as its state is no longer live.
    if (!divider.empty())
        session->show(Bytes(divider.begin(), divider.end()));
    tasks::spawn([this, session, log = std::move(log)] mutable { read(session, std::move(log)); });
    if (is_stale)
        return Fail(key_manager::StaleOwner());
    return {};
}

// The task's own pointer keeps the session alive after the table has let go of it.
void SshSessionManager::read(const std::shared_ptr<SshSession>& session, SessionLog log) {
    const auto end = read_output(*session, std::move(log));
    // If a newer session has the id by now, the pages must not take this one's end for that session's.
    if (const auto present = find(session->id()); present && present != session)
        session->release(State::replaced);
    // Asked before finish() reports the end: an agent that hears of it soon forgets its terminal.
    const bool is_an_agents = hooks.is_an_agents && hooks.is_an_agents(session->id());
    // Until end_session() moves the record, find() still returns this session although its state
    // is no longer live.
    const bool has_its_id = session->finish(end);
    end_session(*session, end, is_an_agents);
    if (has_its_id && hooks.gone)
        hooks.gone(session->id());
    // Last, since the goodbye may take time. If drop() has begun to close the session, this only
    // waits for that.
    session->close();
}

void SshSessionManager::end_session(const SshSession& session, const SessionEnd& end, bool is_an_agents) {
    auto table = table_.lock();
    const auto found = table->live.find(session.id());
    if (found == table->live.end() || found->second.get() != &session)
        return; // it was removed or replaced already
    table->live.erase(found);
    // Adding a session leaves an older ended entry of its id in the list, so that goes here and
    // each id has one entry at most.
    table->forget_ended(session.id());
    table->keep_ended({session.id(), session.record(), is_an_agents});
    log::info("[SessionManager] end_session: Host ended SSH session {} (exit status {}, connection lost: {}, "
              "remaining: {})",
              session.id(), log::shown(end.exitStatus),
              end.lost ? fmt::format("Some({})", json::word_of(end.lost->kind)) : "None", table->live.size());
}

// The epoch changes under the same lock that empties the table. A session that is being added
// either came before and is taken here, or comes after and is found stale. As the taken ones are
// no longer in the live map, end_session() doesn't put the last account's text into the ended
// list.
void SshSessionManager::reset_for_owner(std::uint64_t epoch) {
    decltype(Table::live) taken;
    {
        auto table = table_.lock();
        table->owner_epoch = epoch;
        table->ended.clear();
        taken.swap(table->live);
    }
    if (!taken.empty())
        log::info("[SessionManager] close_all_for_owner: Closing {} SSH session(s) of the previous account",
                  taken.size());
    for (const auto& [id, session] : taken)
        drop(session, State::removed);
}

std::shared_ptr<SshSession> SshSessionManager::find(std::string_view session_id) {
    const auto table = table_.lock();
    const auto found = table->live.find(session_id);
    return found == table->live.end() ? nullptr : found->second;
}

SharedRecord SshSessionManager::record(std::string_view session_id) {
    const auto table = table_.lock();
    // The live map goes first, since an ended entry with the same id is always the older one.
    if (const auto live = table->live.find(session_id); live != table->live.end())
        return live->second->record();
    const auto ended = std::ranges::find(table->ended, session_id, &Ended::session_id);
    return ended == table->ended.end() ? nullptr : ended->record;
}

Result<std::shared_ptr<SshSession>, SshError> SshSessionManager::remove_session(std::string_view session_id) {
    std::shared_ptr<SshSession> session;
    {
        auto table = table_.lock();
        // Done even if a live session is found, because the id may be in both places. If only an
        // ended one was known, the call succeeds with a null pointer.
        const bool was_known = table->forget_ended(session_id);
        const auto found = table->live.find(session_id);
        if (found != table->live.end()) {
            session = std::move(found->second);
            table->live.erase(found);
            log::info("[SessionManager] remove_session: Removed SSH session {} (remaining: {})", session_id,
                      table->live.size());
        } else if (!was_known) {
            return Fail(SshError::SessionNotFound(std::string(session_id)));
        }
    }
    // Only released: its reader closes it after seeing the stop, and the caller can do so earlier
    // with the returned pointer.
    if (session)
        session->release(State::removed);
    return session;
}

bool SshSessionManager::history_then(std::string_view session_id,
                                     const std::function<void(std::vector<Bytes>, TerminalSize)>& then) {
    const auto session = find(session_id);
    if (!session)
        return false;
    // Held while then() runs. show() and resize() wait for this lock, so then() should be short.
    const auto record = session->record()->lock();
    if (record->state != State::live)
        return false;
    then(record->history.chunks(), record->size);
    return true;
}

} // namespace velith::ssh
