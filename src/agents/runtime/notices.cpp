/*
 * Turns agents' questions into desktop notifications and keeps each in step with the questions
 * that still wait. One locked table holds the waiting questions, the notices' ids and the ids
 * being updated. The calls that add, end or reset questions change the table, release its lock and
 * hand an id to `update`. Its task reads from the table what the notice should say now, so the
 * caller never passes a text along.
 */
#include "agents/runtime/notices.h"

#include "shell/notifications.h"
#include "ui/attention.h"
#include "utils/log.h"
#include "utils/tasks.h"
#include "utils/text.h"

#include <fmt/ranges.h>
#include <ranges>

namespace velith::agents {

namespace {

constexpr std::size_t longest_name = 60;

Notice notice_for(const ApprovalRequest& request) {
    const auto agent = shown_name(request.agentName, "An AI agent");
    const auto server = shown_name(request.hostName, "a server");
    const auto approval = [&](std::string_view wish) {
        return Notice{agent + " needs your approval",
                      fmt::format("It wants to {} on {}. Open velith to allow or deny it.", wish, server)};
    };
    switch (request.kind) {
    case ApprovalKind::command: return approval("run a command");
    case ApprovalKind::terminal_input: return approval("type into a terminal");
    case ApprovalKind::write_file: return approval("write a file");
    case ApprovalKind::sudo_password: break;
    }
    // Only `sudo_password` comes here now, but a new kind without its own case would get this text
    // too.
    return {
        agent + " needs sudo's password",
        fmt::format("It wants to work on files as root on {}. Open velith to enter the password or deny it.",
                    server)};
}

} // namespace

std::string shown_name(std::string_view name, std::string_view fallback) {
    std::string spaced;
    while (!name.empty()) {
        const auto character = text::take(name);
        text::append(spaced, text::is_control(character) ? U' ' : character);
    }
    auto line = fmt::format("{}", fmt::join(text::split_words(spaced), " "));
    if (line.empty())
        return std::string(fallback);
    if (text::count_code_points(line) <= longest_name)
        return line;
    // Leaves room for the ellipsis: a name of 75 letters keeps its first 59, which makes 60 code
    // points in all.
    return fmt::format("{}…", text::trim_end(text::without_controls(line, longest_name - 1)));
}

void Notices::call_attention(const shell::App& app, std::uint64_t epoch, const ApprovalRequest& request) {
    const bool is_missed = ui::mark_in_task_bar(app, "main"); // only the main window shows questions
    auto* desktop = app.state<shell::Notifications>();
    auto table = table_.lock();
    // The account has changed since the question was asked, so it mustn't enter the new account's
    // table.
    if (table->owner != epoch)
        return;
    // Recorded even when no notice follows, since a later notice for this agent tells of its
    // oldest waiting question.
    table->waiting.push_back({request.id, request.agentId, notice_for(request)});
    if (!desktop || !desktop->is_available() || !is_missed || table->shown.contains(request.agentId))
        return;
    // Runs from 1 to INT32_MAX and then starts at 1 again, so it neither overflows nor gives 0.
    const auto id = table->last_id = table->last_id % INT32_MAX + 1;
    table->shown.emplace(request.agentId, id);
    table.unlock();
    update(*desktop, id);
}

std::optional<Notice> Notices::Table::oldest_of(const std::string& agent_id) const {
    const auto question = std::ranges::find(waiting, agent_id, &Question::agent_id);
    return question == waiting.end() ? std::nullopt : std::optional(question->notice);
}

std::optional<Notice> Notices::Table::text_of(std::int32_t notice_id) const {
    for (const auto& [agent_id, id] : shown)
        if (id == notice_id)
            return oldest_of(agent_id);
    return std::nullopt;
}

void Notices::update(shell::Notifications& desktop, std::int32_t notice_id) {
    // A task already runs for this notice and will pick up the change before it ends.
    if (!table_.lock()->updating.insert(notice_id).second)
        return;
    tasks::spawn([this, &desktop, notice_id] {
        for (;;) {
            const auto notice = table_.lock()->text_of(notice_id);
            if (!notice) {
                desktop.take_back({&notice_id, 1});
            } else if (const auto shown = desktop.show(notice_id, notice->title, notice->body); !shown) {
                log::warn("[Agents] Could not show the notification: {}", shown.error());
                forget(notice_id);
            }
            // Questions can end while the desktop shows the notice.
            const auto table = table_.lock();
            // Compares and erases under one lock; otherwise a change in between would find the id
            // still claimed, start no task and never reach the desktop. If another question became
            // the oldest during `show`, the texts differ and the next round shows it under the
            // same id. After a failed `show`, `forget` has removed the entry, so the next round
            // takes the notice back.
            if (table->text_of(notice_id) == notice) {
                table->updating.erase(notice_id);
                return;
            }
        }
    });
}

void Notices::take_back(const shell::App& app, const std::string& request_id) {
    auto table = table_.lock();
    const auto question = std::ranges::find(table->waiting, request_id, &Question::id);
    if (question == table->waiting.end())
        return;
    const auto agent_id = question->agent_id;
    const auto told = table->oldest_of(agent_id);
    table->waiting.erase(question);
    const auto shown = table->shown.find(agent_id);
    const auto next = table->oldest_of(agent_id);
    // With A and B waiting, the end of B changes nothing on the desktop, while the end of A makes
    // the notice tell of B.
    if (shown == table->shown.end() || next == told)
        return;
    const auto id = shown->second;
    if (!next)
        table->shown.erase(shown);
    table.unlock();
    update(app.notifications(), id);
}

void Notices::forget(std::int32_t notice_id) {
    std::erase_if(table_.lock()->shown, [&](const auto& entry) { return entry.second == notice_id; });
}

bool Notices::is_shown(std::int32_t notice_id) {
    return std::ranges::count(table_.lock()->shown | std::views::values, notice_id) > 0;
}

void Notices::reset_for_owner(const shell::App& app, std::uint64_t epoch) {
    auto table = table_.lock();
    table->owner = epoch;
    table->waiting.clear();
    // `last_id` isn't reset, so that new notices don't reuse the ids being taken back here.
    const auto shown = std::exchange(table->shown, {});
    table.unlock();
    for (const auto& [agent, id] : shown)
        update(app.notifications(), id);
}

} // namespace velith::agents
