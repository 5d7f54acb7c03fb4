#include "agents/runtime/notices.h"

#include "shell/notifications.h"
#include "utils/log.h"
#include "utils/tasks.h"
#include "utils/text.h"

#include <fmt/ranges.h>
#include <ranges>

namespace velith::agents {

namespace {

constexpr std::size_t longest_name = 60;

struct Notice {
    std::string title;
    std::string body;
};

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
    return {
        agent + " needs sudo's password",
        fmt::format("It wants to work on files as root on {}. Open velith to enter the password or deny it.",
                    server)};
}

bool has_focus(const std::optional<shell::Window>& window) {
    return window && window->report().value_or(shell::WindowReport()).isFocused;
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
    return fmt::format("{}…", text::trim_end(text::without_controls(line, longest_name - 1)));
}

void Notices::call_attention(const shell::App& app, std::uint64_t epoch, const ApprovalRequest& request) {
    auto main = app.window("main");
    if (main && !has_focus(main))
        (void)main->request_attention();
    // Only the main window shows questions. While it is closed, a user who looks at another window of velith
    // needs the notification too.
    const bool is_noticed = main && std::ranges::any_of(app.labels(), [&](const auto& label) {
                                return has_focus(app.window(label));
                            });
    auto* desktop = app.state<shell::Notifications>();
    const auto table = table_.lock();
    if (table->owner != epoch)
        return;
    table->waiting.emplace(request.id, request.agentId);
    if (!desktop || !desktop->is_available() || is_noticed || table->shown.contains(request.agentId))
        return;
    const auto id = table->last_id = table->last_id % INT32_MAX + 1;
    table->shown.emplace(request.agentId, id);
    tasks::spawn([this, desktop, id, notice = notice_for(request)] {
        if (const auto shown = desktop->show(id, notice.title, notice.body); !shown) {
            log::warn("[Agents] Could not show the notification: {}", shown.error());
            forget(id);
        } else if (!is_shown(id)) { // the questions ended before the desktop showed the notice
            desktop->take_back({&id, 1});
        }
    });
}

void Notices::take_back(const shell::App& app, const std::string& request_id) {
    auto table = table_.lock();
    const auto question = table->waiting.extract(request_id);
    if (!question || std::ranges::count(table->waiting | std::views::values, question.mapped()) > 0)
        return;
    const auto notice = table->shown.extract(question.mapped());
    table.unlock();
    if (notice)
        app.notifications().take_back({&notice.mapped(), 1});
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
    const auto shown = std::exchange(table->shown, {});
    table.unlock();
    for (const auto& [agent, id] : shown)
        app.notifications().take_back({&id, 1});
}

} // namespace velith::agents
