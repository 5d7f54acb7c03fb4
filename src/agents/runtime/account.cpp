/*
 * Loads an account's settings for agents at the start, but its activity log only when that is
 * first needed. Settings are written to the store before the record in memory is replaced, so an
 * error returns early and leaves the old record in place. New log entries go the other way: they
 * enter memory first.
 */
#include "agents/runtime/account.h"

namespace velith::agents {

Result<Account, std::string> Account::open(AgentStore store) {
    Account account(std::move(store));
    account.access_ = std::make_shared<AgentAccess>(TRY(account.store_.load_access()));
    account.grants_ = std::make_shared<AgentGrants>(TRY(account.store_.load_grants()));
    return account;
}

Result<void, std::string> Account::save(AgentAccess access) {
    TRY(store_.save_access(access));
    access_ = std::make_shared<AgentAccess>(std::move(access));
    return {};
}

Result<void, std::string> Account::save(AgentGrants grants) {
    TRY(store_.save_grants(grants));
    grants_ = std::make_shared<AgentGrants>(std::move(grants));
    return {};
}

Result<std::vector<ActivityEntry>, std::string> Account::activity() {
    TRY(load_activity());
    return activity_.entries();
}

Result<void, std::string> Account::log(ActivityEntry entry) {
    activity_.push(std::move(entry));
    TRY(load_activity());
    return store_.save_activity(activity_);
}

Result<void, std::string> Account::clear_activity() {
    TRY(store_.save_activity({}));
    activity_ = {};
    has_stored_activity_ = true;
    return {};
}

Result<void, std::string> Account::load_activity() {
    if (has_stored_activity_)
        return {};
    auto stored = TRY(store_.load_activity());
    // The file's entries form the base and those gathered in memory are added to them; the flag
    // keeps this from happening twice.
    stored.append(activity_);
    activity_ = std::move(stored);
    has_stored_activity_ = true;
    return {};
}

} // namespace velith::agents
