/*
 * Keeps the log as finished JSON pieces in the order of their arrival. Whether an entry is pushed,
 * appended or loaded, it goes through the same steps: it absorbs an earlier refusal of the same
 * kind, goes to the back, and its part is then brought within its limits. Only a push cuts the
 * texts beforehand. Reading parses the pieces again, while saving just joins them.
 */
#include "agents/store/activity_log.h"

#include "utils/text.h"

#include <fmt/format.h>
#include <ranges>

namespace velith::agents {

namespace {

constexpr std::ptrdiff_t most_entries = 500; // in each of the log's three parts
constexpr std::size_t longest_detail = 10'000;
constexpr std::size_t longest_message = 500;
constexpr std::size_t longest_name = 60;
constexpr std::size_t most_bytes = 2 * 1024 * 1024; // in each part as well
constexpr std::size_t longest_start = 1000;         // of a detail or message that was shortened to make room

std::string refusal_of(const ActivityEntry& entry) {
    if (entry.outcome != ActivityOutcome::refused || entry.asked)
        return "";
    return fmt::format("{}\n{}\n{}\n{}", entry.agentId, entry.hostId, json::word_of(entry.kind),
                       entry.message.value_or(""));
}

void shorten(ActivityEntry& entry, std::size_t detail, std::size_t message) {
    // Only a cut detail sets the mark, and once set it stays through later cuts.
    entry.truncated = entry.truncated.value_or(false) || text::count_code_points(entry.detail) > detail;
    entry.detail = cut(entry.detail, detail);
    entry.agentName = cut(entry.agentName, longest_name);
    entry.hostName = cut(entry.hostName, longest_name);
    if (entry.message)
        entry.message = cut(*entry.message, message);
}

} // namespace

// The "…" comes on top of the limit: cutting "abcdef" to 4 gives "abcd…", five characters. Cutting
// that to 4 again gives the same text, so repeated cuts do no harm.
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
    shorten(entry, longest_detail, longest_message);
    add(std::move(entry));
}

void ActivityLog::append(const ActivityLog& newer) {
    for (auto& entry : newer.entries())
        add(std::move(entry));
}

void ActivityLog::add(ActivityEntry entry) {
    const auto refusal = refusal_of(entry);
    // Other actions have an empty refusal too, so without the check for that they would be merged
    // with each other.
    if (const auto alike = std::ranges::find(entries_, refusal, &Kept::refusal);
        !refusal.empty() && alike != entries_.end()) {
        // The new entry takes over the count and stands at the back, as the newest. A refusal kept
        // with count 4 becomes 5 with a single new one, or 7 with an appended one that already
        // counts 3.
        entry.count = entry.count.value_or(1) + alike->count;
        entries_.erase(alike);
    }
    const auto part = part_of(entry);
    entries_.push_back({json::to_text(entry), part, refusal, entry.count.value_or(1), false});
    make_room(part);
}

ActivityLog::Part ActivityLog::part_of(const ActivityEntry& entry) {
    if (!entry.asked.value_or(false))
        return Part::others;
    return entry.unanswered.value_or(false) ? Part::unanswered : Part::answered;
}

void ActivityLog::make_room(Part part) {
    const auto is_alike = [&](const Kept& kept) { return kept.part == part; };
    // Entries come one at a time, so a part is at most one over its limit and removing its oldest
    // is enough.
    if (std::ranges::count_if(entries_, is_alike) > most_entries)
        entries_.erase(std::ranges::find_if(entries_, is_alike));
    std::size_t size = 0;
    for (const auto& kept : entries_ | std::views::filter(is_alike))
        size += kept.text.size();
    // Each round either shortens an entry that wasn't yet or removes one, so the loop ends.
    // Removal starts only when the whole part is shortened, which can still be too much: 500
    // entries with 2,000 characters of four bytes take 4 MB.
    while (size > most_bytes) {
        const auto is_long = [&](const Kept& kept) { return is_alike(kept) && !kept.is_start; };
        auto oldest = std::ranges::find_if(entries_, is_long);
        if (oldest == entries_.end()) {
            oldest = std::ranges::find_if(entries_, is_alike);
            size -= oldest->text.size();
            entries_.erase(oldest);
            continue;
        }
        auto entry = json::read<ActivityEntry>(oldest->text).value();
        shorten(entry, longest_start, longest_start);
        size -= oldest->text.size();
        oldest->text = json::to_text(entry);
        oldest->is_start = true;
        size += oldest->text.size();
    }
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
