/*
 * Picks the vault slots for one request: a recorded slot is taken without looking into the vault,
 * otherwise the servers where the account has a session are filtered through the current servers.
 */
#include "keychain/account_slot.h"

#include "keychain/origins.h"

namespace velith::keychain {

CurrentServers::CurrentServers(std::string application_identifier,
                               const std::optional<std::string>& selfhosted_url)
    : app_identifier(std::move(application_identifier)) {
    // A URL that yields no origin leaves this unset. An unset optional equals no string, so
    // `contains` then rests on the cloud check alone.
    if (selfhosted_url)
        if (auto origin = session_origin(*selfhosted_url))
            selfhosted_origin = std::move(*origin);
}

bool CurrentServers::contains(const std::string& origin) const {
    return origin == selfhosted_origin || is_allowed_cloud_target(origin, app_identifier);
}

std::vector<SlotOwner> account_slots(const Vault& vault, const std::string& user_id, const SlotScope& scope) {
    if (scope.account)
        return {*scope.account};
    std::vector<SlotOwner> owners;
    for (auto& origin : vault.session_issuers(user_id))
        if (scope.current.contains(origin))
            owners.push_back(SlotOwner::Server(std::move(origin)));
    return owners;
}

} // namespace velith::keychain
