#pragma once

#include "agents/records/approval.h"
#include "shell/app.h"
#include "utils/guarded.h"

namespace velith::agents {

// A name as one short line. `fallback` replaces a name of nothing but blanks and control characters.
std::string shown_name(std::string_view name, std::string_view fallback);

// The desktop notifications that tell of agents' questions when the user looks at another program.
class Notices {
  public:
    // Makes the main window ask for attention, and shows a notice when that window is closed or no window of
    // velith has the focus. It doesn't wait for the desktop.
    void call_attention(const shell::App& app, std::uint64_t epoch, const ApprovalRequest& request);
    void take_back(const shell::App& app, const std::string& request_id);
    void reset_for_owner(const shell::App& app, std::uint64_t epoch);

    bool is_shown(std::int32_t notice_id) { return table_.lock()->shown.contains(notice_id); }

  private:
    struct Table {
        std::uint64_t owner = 0;
        std::int32_t last_id = 0;
        std::map<std::int32_t, std::string> shown; // request ids, by the ids of their notices
    };

    void take_back_if(const shell::App& app,
                      const std::function<bool(const std::string& request_id)>& is_chosen);

    Guarded<Table> table_{Rank::agent_notices};
};

} // namespace velith::agents
