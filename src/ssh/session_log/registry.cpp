/*
 * Keeps one entry per logged session and applies the teams' rules to them. Each change to an
 * entry's state is made and told to the pages under the table's lock; calls to the writers through
 * Control come after that lock is released, as their queues' locks have the same rank. An entry
 * stays after its log failed or was stopped, until session_ended removes it.
 */
#include "ssh/session_log/registry.h"

#include "utils/log.h"

namespace velith::ssh::session_log {

bool Registry::has(const std::string& session_id) {
    return table_.lock()->entries.contains(session_id);
}

bool Registry::forbids(const std::optional<std::string>& team_id) {
    return table_.lock()->forbids(team_id);
}

Result<void, std::string_view> Registry::insert(const SessionLogStatus& status, const std::string& host_id,
                                                const std::optional<std::string>& team_id, Control control) {
    const auto table = table_.lock();
    // Looked at again under the lock that also covers the insertion: the rules may have changed
    // while the log was being opened.
    if (table->forbids(team_id))
        return Fail(std::string_view("Forbidden"));
    if (!table->entries.try_emplace(status.sessionId, status, host_id, team_id, std::move(control)).second)
        return Fail(std::string_view("Taken"));
    tell(status);
    return {};
}

void Registry::update(const std::string& session_id, const WriterEvent& event) {
    const auto table = table_.lock();
    const auto found = table->entries.find(session_id);
    // A log leaves the state on just once. After change has set stopped, the writer's own stopped
    // event ends here.
    if (found == table->entries.end() || found->second.status.state != LogState::on)
        return; // the log has ended already, and the pages know
    auto& status = found->second.status;
    switch (event.kind) {
    case WriterEvent::Kind::new_part: status.path = event.text; break;
    case WriterEvent::Kind::failed:
        status.state = LogState::failed;
        status.error = event.text;
        break;
    case WriterEvent::Kind::stopped: status.state = LogState::stopped; break;
    }
    tell(status);
}

void Registry::session_ended(const std::string& session_id) {
    const auto table = table_.lock();
    auto ended = table->entries.extract(session_id);
    if (!ended)
        return;
    // Told also for a log that failed or was stopped before, so closed is the last event for each
    // entry.
    ended.mapped().status.state = LogState::closed;
    tell(ended.mapped().status);
}

void Registry::forbid(const std::vector<std::string>& team_ids) {
    change([&](Table& table) { table.forbidden = {team_ids.begin(), team_ids.end()}; });
}

void Registry::host_belongs_to(const std::string& host_id, const std::optional<std::string>& team_id) {
    change([&](Table& table) {
        for (auto& [id, entry] : table.entries)
            if (entry.host_id == host_id)
                entry.team_id = team_id;
    });
}

void Registry::change(const std::function<void(Table&)>& rules) {
    std::vector<Control> hit;
    {
        const auto table = table_.lock();
        rules(*table);
        // Rules and entries are handled under one lock, so a log inserted at the same time either
        // is found here or meets the new rules in insert.
        for (auto& [id, entry] : table->entries)
            if (entry.status.state == LogState::on && table->forbids(entry.team_id)) {
                entry.status.state = LogState::stopped;
                tell(entry.status);
                hit.push_back(entry.control);
            }
    }
    for (const auto& control : hit)
        control.stop();
}

std::vector<SessionLogStatus> Registry::list() {
    std::vector<SessionLogStatus> all;
    for (const auto& [id, entry] : table_.lock()->entries)
        all.push_back(entry.status);
    return all;
}

void Registry::close_all(std::chrono::steady_clock::duration limit) {
    std::vector<Control> controls;
    for (const auto& [id, entry] : table_.lock()->entries)
        controls.push_back(entry.control);
    for (const auto& control : controls)
        control.close();
    // One deadline for all: with a limit of 2 s, three stuck logs cost 2 s together, not 6. All
    // were asked to close before the first wait, so they finish side by side.
    const auto deadline = std::chrono::steady_clock::now() + limit;
    const auto late =
        std::ranges::count_if(controls, [&](const auto& control) { return !control.wait_closed(deadline); });
    if (late > 0)
        log::warn("[SessionLog] {} log(s) not closed in time on quit", late);
}

void Registry::tell(const SessionLogStatus& status) {
    app_.emit("ssh-session-log", status);
}

} // namespace velith::ssh::session_log
