#pragma once

#include "agents/records/activity.h"

#include <deque>

namespace velith::agents {

// At most so many characters, and "…" behind them when there were more.
std::string cut(std::string_view text, std::size_t characters);

// The newest 500 actions about which the user has answered a question, the newest 500 whose questions nobody
// answered, and the newest 500 others: what an agent can do without the user pushes out nothing that it
// needed them for. Refusals that differ only in their details are one entry. All three are bounded in bytes
// too, since each action rewrites the file: of the oldest long ones only the start stays. The oldest comes
// first.
class ActivityLog {
  public:
    ActivityLog() = default;
    explicit ActivityLog(const std::vector<ActivityEntry>& stored);

    // Cuts its detail and its message.
    void push(ActivityEntry entry);
    void append(const ActivityLog& newer);

    std::vector<ActivityEntry> entries() const;
    // As it is stored.
    JsonText text() const;

  private:
    enum class Part : std::uint8_t { answered, unanswered, others };

    // Each new action rewrites the whole file, so they are kept as finished JSON.
    struct Kept {
        std::string text;
        Part part;
        std::string refusal; // what it shares with those that are alike; empty for all other outcomes
        std::int64_t count;
        bool is_start; // it had to make room
    };

    void add(ActivityEntry entry);
    static Part part_of(const ActivityEntry& entry);
    void make_room(Part part);

    std::deque<Kept> entries_;
};

} // namespace velith::agents
