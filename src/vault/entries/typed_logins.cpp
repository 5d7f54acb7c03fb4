#include "vault/entries/typed_logins.h"

#include "vault/entries/manager.h"

namespace velith::vault {

bool is_typed(std::string_view identity_id) {
    return identity_id.contains(':');
}

std::optional<std::string> VaultManager::user_typed_for_agents(std::string_view host_id) const {
    for (const auto& login : typed_logins_)
        if (login.hostId == host_id && login.isForAgents)
            return login.username;
    return std::nullopt;
}

void VaultManager::keep_login(TypedLogin login, std::optional<Identity> typed) {
    forget_logins([&](const TypedLogin& one) {
        return one.hostId == login.hostId && one.isForAgents == login.isForAgents;
    });
    if (typed)
        entries_.insert_or_assign(login.identityId, CachedEntry{{}, std::move(*typed)});
    typed_logins_.push_back(std::move(login));
}

void VaultManager::note_stored_login(std::string_view host_id, bool is_for_agents) {
    for (auto& login : typed_logins_)
        if (login.hostId == host_id && login.isForAgents == is_for_agents)
            login.isStored = true;
}

void VaultManager::forget_logins(const std::function<bool(const TypedLogin&)>& is_over) {
    std::erase_if(typed_logins_, [&](const TypedLogin& login) {
        if (!is_over(login))
            return false;
        if (is_typed(login.identityId))
            entries_.erase(login.identityId);
        return true;
    });
}

} // namespace velith::vault
