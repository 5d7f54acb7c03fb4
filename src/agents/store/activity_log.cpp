#include "agents/store/activity_log.h"

#include "utils/text.h"

#include <fmt/format.h>

namespace velith::agents {

namespace {

constexpr std::ptrdiff_t most_entries = 500; // of those with a question, and of those without
constexpr std::size_t longest_detail = 10'000;
constexpr std::size_t longest_message = 500;

std::string refusal_of(const ActivityEntry& entry) {
    if (entry.outcome != ActivityOutcome::refused || entry.asked)
        return "";
    return fmt::format("{}\n{}\n{}\n{}", entry.agentId, entry.hostId, json::word_of(entry.kind),
                       entry.message.value_or(""));
}

} // namespace

std::string cut(std::string_view text, std::size_t characters) {
    auto rest = text;
    for (; characters > 0 && !rest.empty(); --characters)
        text::take(rest);
    return std::string(text.substr(0, text.size() - rest.size())) + (rest.empty() ? "" : "…");
}

ActivityLog::ActivityLog(const std::vector<ActivityEntry>& stored) {
    for (const auto& entry : stored)
        add(entry);
}

void ActivityLog::push(ActivityEntry entry) {
    entry.truncated = text::count_code_points(entry.detail) > longest_detail;
    entry.detail = cut(entry.detail, longest_detail);
    if (entry.message)
        entry.message = cut(*entry.message, longest_message);
    add(std::move(entry));
}

void ActivityLog::append(const ActivityLog& newer) {
    for (auto& entry : newer.entries())
        add(std::move(entry));
}

void ActivityLog::add(ActivityEntry entry) {
    const auto refusal = refusal_of(entry);
    if (const auto alike = std::ranges::find(entries_, refusal, &Kept::refusal);
        !refusal.empty() && alike != entries_.end()) {
        entry.count = entry.count.value_or(1) + alike->count;
        entries_.erase(alike);
    }
    const bool was_asked = entry.asked.value_or(false);
    entries_.push_back({json::to_text(entry), was_asked, refusal, entry.count.value_or(1)});
    if (std::ranges::count(entries_, was_asked, &Kept::was_asked) > most_entries)
        entries_.erase(std::ranges::find(entries_, was_asked, &Kept::was_asked));
}

std::vector<ActivityEntry> ActivityLog::entries() const {
    std::vector<ActivityEntry> entries;
    for (const auto& entry : entries_)
        entries.push_back(json::read<ActivityEntry>(entry.text).value());
    return entries;
}

JsonText ActivityLog::text() const {
    WipedString text(R"({"entries":[)");
    for (const auto& entry : entries_) {
        if (&entry != &entries_.front())
            text += ',';
        text.append(entry.text.data(), entry.text.size());
    }
    text += "]}";
    return {std::move(text)};
}

} // namespace velith::agents
