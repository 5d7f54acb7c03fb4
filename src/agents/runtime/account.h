#pragma once

#include "agents/store/store.h"

namespace velith::agents {

// One account's settings for agents, and the log of what agents did. A change of the settings that can't be
// saved isn't made in memory either.
class Account {
  public:
    static Result<Account, std::string> open(AgentStore store);

    // Readers may keep these records without a lock: a change replaces them whole.
    const std::shared_ptr<const AgentAccess>& access() const { return access_; }

    const std::shared_ptr<const AgentGrants>& grants() const { return grants_; }

    Result<void, std::string> save(AgentAccess access);
    Result<void, std::string> save(AgentGrants grants);

    Result<std::vector<ActivityEntry>, std::string> activity();
    // After a failure the entry stays in memory, and is saved with the next one.
    Result<void, std::string> log(ActivityEntry entry);

    bool belongs_to(std::string_view user_id) const { return store_.user_id() == user_id; }

    Result<void, std::string> clear_activity();

  private:
    explicit Account(AgentStore store) : store_(std::move(store)) {}

    Result<void, std::string> load_activity();

    AgentStore store_;
    std::shared_ptr<const AgentAccess> access_;
    std::shared_ptr<const AgentGrants> grants_;
    ActivityLog activity_;
    bool has_stored_activity_ = false; // whether activity_ includes the file's entries
};

} // namespace velith::agents
