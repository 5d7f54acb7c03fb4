#pragma once

#include "agents/records/access.h"
#include "agents/store/activity_log.h"
#include "crypto/sealed_files.h"
#include "utils/clock.h"

namespace velith::agents {

// The three sealed files of one account. A file that is missing, or can't be decrypted or understood, gives
// the defaults; one that can't be read right now is a failure, or the next change would be saved over it.
class AgentStore {
  public:
    AgentStore(std::filesystem::path folder, std::string user_id, ByteView agent_access_root,
               const Clock& clock = system_time());

    Result<AgentAccess, std::string> load_access() const;
    // A file that can't be decrypted or understood is renamed and kept.
    Result<AgentGrants, std::string> load_grants() const;
    Result<ActivityLog, std::string> load_activity() const;

    Result<void, std::string> save_access(const AgentAccess& access) const;
    Result<void, std::string> save_grants(const AgentGrants& grants) const;
    Result<void, std::string> save_activity(const ActivityLog& log) const;

    const std::string& user_id() const { return user_id_; }

  private:
    template <class Record>
    Result<Record, std::string> load(std::string_view kind) const;
    void set_grants_aside(std::string_view reason) const;
    std::filesystem::path path(std::string_view kind) const;
    std::string aad(std::string_view kind) const;

    std::filesystem::path folder_;
    std::string user_id_;
    crypto::SealedFiles files_;
    const Clock& clock_;
};

} // namespace velith::agents
