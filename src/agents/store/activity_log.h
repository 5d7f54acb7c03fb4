#pragma once

#include "agents/records/activity.h"

#include <deque>

namespace velith::agents {

// At most so many characters, and "…" behind them when there were more.
std::string cut(std::string_view text, std::size_t characters);

// The newest 500 actions, the oldest first. Each new one rewrites the whole file, so they are kept as
// finished JSON.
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
    void add(std::string entry);

    std::deque<std::string> entries_;
};

} // namespace velith::agents
