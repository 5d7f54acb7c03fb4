#pragma once

#include "agents/records/activity.h"

#include <deque>

namespace velith::agents {

// The first characters of a text, and "…" behind them when it has more.
std::string cut(std::string_view text, std::size_t characters);

// What agents did, the oldest action first. It has three parts of at most 500 entries: actions about which
// the user has answered a question, those whose question nobody answered, and all others. So the many actions
// without a question don't push out those that the user has decided on. Refusals that differ only in their
// details are one entry. Each part is bounded in bytes too, since each action rewrites the file: of the
// oldest long entries only the start stays.
class ActivityLog {
  public:
    ActivityLog() = default;
    explicit ActivityLog(const std::vector<ActivityEntry>& stored);

    // Adds an entry, with its detail and its message cut to their longest lengths.
    void push(ActivityEntry entry);
    void append(const ActivityLog& newer);

    std::vector<ActivityEntry> entries() const;
    // The content of the log's file.
    JsonText text() const;

  private:
    enum class Part : std::uint8_t { answered, unanswered, others };

    // An entry, kept as finished JSON since each new action rewrites the whole file.
    struct Kept {
        std::string text;
        Part part;
        // Of a refusal: who was refused what on which server, and why. Refusals that agree in this become one
        // entry. Empty for all other outcomes.
        std::string refusal;
        std::int64_t count;
        bool is_start; // its texts were shortened to make room
    };

    void add(ActivityEntry entry);
    static Part part_of(const ActivityEntry& entry);
    void make_room(Part part);

    std::deque<Kept> entries_;
};

} // namespace velith::agents
