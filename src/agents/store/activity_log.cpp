#include "agents/store/activity_log.h"

#include "utils/text.h"

namespace velith::agents {

namespace {

constexpr std::size_t most_entries = 500;
constexpr std::size_t longest_detail = 10'000;
constexpr std::size_t longest_message = 500;

} // namespace

std::string cut(std::string_view text, std::size_t characters) {
    auto rest = text;
    for (; characters > 0 && !rest.empty(); --characters)
        text::take(rest);
    return std::string(text.substr(0, text.size() - rest.size())) + (rest.empty() ? "" : "…");
}

ActivityLog::ActivityLog(const std::vector<ActivityEntry>& stored) {
    for (const auto& entry : stored)
        add(json::to_text(entry));
}

void ActivityLog::push(ActivityEntry entry) {
    entry.truncated = text::count_code_points(entry.detail) > longest_detail;
    entry.detail = cut(entry.detail, longest_detail);
    if (entry.message)
        entry.message = cut(*entry.message, longest_message);
    add(json::to_text(entry));
}

void ActivityLog::append(const ActivityLog& newer) {
    for (const auto& entry : newer.entries_)
        add(entry);
}

void ActivityLog::add(std::string entry) {
    entries_.push_back(std::move(entry));
    if (entries_.size() > most_entries)
        entries_.pop_front();
}

std::vector<ActivityEntry> ActivityLog::entries() const {
    std::vector<ActivityEntry> entries;
    for (const auto& entry : entries_)
        entries.push_back(json::read<ActivityEntry>(entry).value());
    return entries;
}

JsonText ActivityLog::text() const {
    WipedString text(R"({"entries":[)");
    for (const auto& entry : entries_) {
        if (&entry != &entries_.front())
            text += ',';
        text.append(entry.data(), entry.size());
    }
    text += "]}";
    return {std::move(text)};
}

} // namespace velith::agents
