#pragma once

#include "utils/guarded.h"

#include <map>
#include <string>

namespace velith::sftp {

// The remote files that are open in other programs. Nothing opens one yet, so the table stays empty.
class FileWatcherManager {
  public:
    void stop_all_for_session(const std::string& session_id) {
        std::erase_if(*watchers_.lock(),
                      [&](const auto& row) { return row.second.session_id == session_id; });
    }

    void stop_all() { watchers_.lock()->clear(); }

  private:
    struct WatcherEntry {
        std::string session_id;
    };

    Guarded<std::map<std::string, WatcherEntry>> watchers_{Rank::sftp_sessions}; // by watch id
};

} // namespace velith::sftp
