#pragma once

#include "agents/records/approval.h"
#include "shell/app.h"
#include "utils/guarded.h"

#include <map>
#include <set>

namespace velith::agents {

// A name as one short line. `fallback` replaces a name of nothing but blanks and control characters.
std::string shown_name(std::string_view name, std::string_view fallback);

struct Notice {
    std::string title;
    std::string body;

    bool operator==(const Notice&) const = default;
};

// The desktop notifications that tell of agents' questions when the user looks at another program. Each agent
// has one at a time, since it can ask hundreds. It tells of the oldest question that still waits.
class Notices {
  public:
    // Makes the main window ask for attention, and shows a notice when that window is closed or no window of
    // velith has the focus. It doesn't wait for the desktop.
    void call_attention(const shell::App& app, std::uint64_t epoch, const ApprovalRequest& request);
    // For a question that has ended.
    void take_back(const shell::App& app, const std::string& request_id);
    // For a notice that the user or the desktop has closed. The agent's next question gets another one.
    void forget(std::int32_t notice_id);
    void reset_for_owner(const shell::App& app, std::uint64_t epoch);

    bool is_shown(std::int32_t notice_id);

  private:
    struct Question {
        std::string id;
        std::string agent_id;
        Notice notice;
    };

    struct Table {
        std::uint64_t owner = 0;
        std::int32_t last_id = 0;
        std::vector<Question> waiting;             // the oldest first
        std::map<std::string, std::int32_t> shown; // notice ids, by the ids of their agents
        std::set<std::int32_t> updating;           // the ids of notices about which the desktop is being told

        std::optional<Notice> oldest_of(const std::string& agent_id) const;
        // What a notice is to tell now. Nothing when it isn't to be shown any more.
        std::optional<Notice> text_of(std::int32_t notice_id) const;
    };

    // Shows the notice, has it tell something else, or takes it back, without waiting for the desktop. Only
    // one task at a time does so for a notice: what the desktop has yet to answer for can't be replaced or
    // taken back.
    void update(shell::Notifications& desktop, std::int32_t notice_id);

    Guarded<Table> table_{Rank::agent_notices};
};

} // namespace velith::agents
