/*
 * Gives each lock its place in one fixed order. VELITH_LOCKS is written once and expanded with
 * whatever LOCK means at that point; here that yields the enumerators of Rank, whose values rise
 * from the outermost lock to the innermost. The log's queue shows the use: add() passes its rank
 * to note_locked, takes and releases its mutex, then passes the rank to note_unlocked. A guarded
 * value can instead get its rank when it is made, as a OneShot does with Rank::tasks. With NDEBUG
 * the two calls are empty, so the order costs nothing there and isn't checked.
 */
#pragma once

#include <cstdint>
#include <string_view>

namespace velith {

// Every lock of the program, outermost first: a thread that holds one may only take locks further down. The
// long ones may be held while waiting for a server, the disk or a person; the others never are.
#define VELITH_LOCKS(LOCK)                                                                                   \
    LOCK(update_work, long_lock)                                                                             \
    LOCK(agent_connection, long_lock)                                                                        \
    LOCK(agent_root_files, long_lock)                                                                        \
    LOCK(agent_files, long_lock)                                                                             \
    LOCK(watched_file, long_lock)                                                                            \
    LOCK(host_forward_connection, long_lock)                                                                 \
    LOCK(host_key_question, long_lock)                                                                       \
    LOCK(known_hosts_write, long_lock)                                                                       \
    LOCK(security_key_turn, long_lock)                                                                       \
    LOCK(key_manager, long_lock)                                                                             \
    LOCK(team_keys, short_lock)                                                                              \
    LOCK(hosts, short_lock)                                                                                  \
    LOCK(vault, short_lock)                                                                                  \
    LOCK(team_preparse, short_lock)                                                                          \
    LOCK(stale_pins, short_lock)                                                                             \
    LOCK(fingerprints, short_lock)                                                                           \
    LOCK(pending_export_keys, long_lock)                                                                     \
    LOCK(backup_config, long_lock)                                                                           \
    LOCK(agent_server, long_lock)                                                                            \
    LOCK(agent_approvals, short_lock)                                                                        \
    LOCK(agent_requests, short_lock)                                                                         \
    LOCK(agent_records, long_lock)                                                                           \
    LOCK(agent_terminals, short_lock)                                                                        \
    LOCK(forward_start, long_lock)                                                                           \
    LOCK(connection_attempts, short_lock)                                                                    \
    LOCK(session_table, short_lock)                                                                          \
    LOCK(session, short_lock)                                                                                \
    LOCK(terminal_taps, short_lock)                                                                          \
    LOCK(terminal_tap, short_lock)                                                                           \
    LOCK(forward_list, short_lock)                                                                           \
    LOCK(host_forwards, short_lock)                                                                          \
    LOCK(output_credit, short_lock)                                                                          \
    LOCK(session_logs, short_lock)                                                                           \
    LOCK(elevation, long_lock)                                                                               \
    LOCK(sftp_sessions, short_lock)                                                                          \
    LOCK(sftp_session, short_lock)                                                                           \
    LOCK(transfer_queue, short_lock)                                                                         \
    LOCK(file_watchers, short_lock)                                                                          \
    LOCK(file_watcher, short_lock)                                                                           \
    LOCK(cache_opening, long_lock)                                                                           \
    LOCK(device_keys_derivation, long_lock)                                                                  \
    LOCK(device_keys, short_lock)                                                                            \
    LOCK(cache_slot, short_lock)                                                                             \
    LOCK(connection, short_lock)                                                                             \
    LOCK(keychain_document, short_lock)                                                                      \
    LOCK(agent_tree, short_lock)                                                                             \
    LOCK(agent_window_questions, short_lock)                                                                 \
    LOCK(agent_notices, short_lock)                                                                          \
    LOCK(agent_connections, short_lock)                                                                      \
    LOCK(drag_turn, long_lock)                                                                               \
    LOCK(session_model, short_lock)                                                                          \
    LOCK(spare_window, short_lock)                                                                           \
    LOCK(drag_coordinator, short_lock)                                                                       \
    LOCK(sftp_client, short_lock)                                                                            \
    LOCK(ssh_connection, short_lock)                                                                         \
    LOCK(mcp_calls, short_lock)                                                                              \
    LOCK(mcp_connections, short_lock)                                                                        \
    LOCK(session_handles, short_lock)                                                                        \
    LOCK(web_sockets, short_lock)                                                                            \
    LOCK(hid_worker, short_lock)                                                                             \
    LOCK(pin_prompts, short_lock)                                                                            \
    LOCK(last_pin_attempt, short_lock)                                                                       \
    LOCK(store_order, short_lock)                                                                            \
    LOCK(store_writing, long_lock)                                                                           \
    LOCK(stores, short_lock)                                                                                 \
    LOCK(notifications, short_lock)                                                                          \
    LOCK(deep_links, short_lock)                                                                             \
    LOCK(windows, short_lock)                                                                                \
    LOCK(window_report, short_lock)                                                                          \
    LOCK(subscriptions, short_lock)                                                                          \
    LOCK(outbox, short_lock)                                                                                 \
    LOCK(page_requests, short_lock)                                                                          \
    LOCK(http_connections, short_lock)                                                                       \
    LOCK(tasks, short_lock)                                                                                  \
    LOCK(log, short_lock)                                                                                    \
    LOCK(secrets, short_lock)

// The list sets the values, from update_work = 0 to secrets = 75, so a smaller value is further
// out. A thread that holds vault (12) may take log (74), but not hosts (11). Two locks of one
// rank, such as those of two OneShots, can't be nested under the rule either, as neither is
// further down. The enum has to stay scoped: an unscoped log would clash with the namespace
// velith::log. One byte has room for 256 locks.
enum class Rank : std::uint8_t {
// Keeps the name and ignores the length, so Rank doesn't tell long locks from short ones:
// elevation is long and stands between the short session_logs and sftp_sessions. LOCK is undefined
// again right after its use, so that other code can give it another body, for instance one that
// makes strings or keeps the lengths.
#define LOCK(name, length) name,
    // The preprocessor looks up LOCK here, where the list is expanded, not where the list is
    // defined, so the definition above has to come first. The result is update_work,
    // agent_connection and so on, with a comma after the last one, which an enum allows. A line
    // inserted into the list shifts the value of each lock after it, so a number from one build
    // may mean another lock in the next.
    VELITH_LOCKS(LOCK)
#undef LOCK
};

// An enumerator has no text at run time, so a message that names a lock needs this. The list can
// supply the text too, through a LOCK that turns its name into a string; names made that way can't
// drift apart from Rank.
std::string_view lock_name(Rank rank);

// Debug builds stop the program at the first lock taken out of order, and name both locks.
#ifdef NDEBUG
inline void note_locked(Rank) {}

// Takes the same argument as the debug form, so that callers such as the log's queue need no
// #ifdef of their own. All sources of one program have to agree on NDEBUG: a function that is
// inline in one and external in another breaks the one-definition rule.
inline void note_unlocked(Rank) {}
#else
// Belongs before the lock is taken, as in the log queue's add(). Called afterwards, it would come
// too late in the very case it is for: two threads that take two locks in opposite orders could
// already be waiting for each other, and neither would get as far as the check.
void note_locked(Rank rank);
// Pairs with note_locked, with the same rank, once the lock is released. If the call were left
// out, say on an early return, the thread would still count as holding the lock, and a later lock
// further out would look out of order.
void note_unlocked(Rank rank);
#endif

} // namespace velith
