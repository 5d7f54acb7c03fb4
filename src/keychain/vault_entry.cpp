/*
 * Turns the keyring document into a Vault and back, and finds, makes and clears the slots in it. A
 * slot is reached by owner first, either a server's origin or the local vaults, and then by user
 * id. Lookups through `slot` change nothing, whereas slot_mut may leave empty entries that
 * cleanup_empty_users has to remove before is_empty can be relied on.
 */
#include "keychain/vault_entry.h"

#include "utils/json.h"
#include "utils/log.h"
#include "utils/text.h"

namespace velith::keychain {

// An error of the JSON reader quotes the text that it found in the wrong place, and here that may be a
// secret.
static std::string without_found_text(std::string error) {
    // Cuts from after "string" up to the last ", expected ", as the quoted text may itself contain
    // those words. If they are missing, everything after the beginning is erased.
    constexpr std::string_view beginning = "invalid type: string";
    if (error.starts_with(beginning))
        error.erase(beginning.size(), error.rfind(", expected ") - beginning.size());
    return error;
}

Result<Vault, std::string> Vault::parse(ByteView document) {
    const auto text = as_text(document);
    if (const auto checked = text::check_utf8(text); !checked)
        return Fail("Invalid UTF-8 in vault: " + checked.error());
    auto vault = json::read<Vault>(text);
    if (!vault)
        return Fail("Invalid JSON in vault: " + without_found_text(std::move(vault.error())));
    // Version 2 loses its slots here, while 3 or higher passes unchanged. The device state
    // revision is kept too. Only the vault in memory is altered; the stored document stays until
    // the next write.
    if (vault->version < current_version) {
        vault->servers.clear();
        vault->local.clear();
        vault->version = current_version;
        log::info("[Keychain] Vault of an earlier format: its sessions were dropped, the device seed kept");
    }
    return vault;
}

WipedString Vault::text() const {
    return json::to_secret_text(*this);
}

const UserVault* Vault::slot(const SlotOwner& owner, const std::string& user_id) const {
    const UserVaults* users = &local;
    if (owner.origin) {
        const auto server = servers.find(*owner.origin);
        if (server == servers.end())
            return nullptr;
        users = &server->second;
    }
    const auto found = users->find(user_id);
    return found == users->end() ? nullptr : &found->second;
}

UserVault& Vault::slot_mut(const SlotOwner& owner, const std::string& user_id) {
    // Indexing creates both levels, so a new origin also gets an entry in `servers`.
    return (owner.origin ? servers[*owner.origin] : local)[user_id];
}

std::vector<std::string> Vault::session_issuers(const std::string& user_id) const {
    std::vector<std::string> issuers;
    for (const auto& [origin, users] : servers)
        if (const auto user = users.find(user_id); user != users.end() && user->second.holds_session())
            issuers.push_back(origin);
    return issuers;
}

void Vault::cleanup_empty_users() {
    const auto drop_empty = [](UserVaults& users) {
        std::erase_if(users, [](const auto& user) { return user.second.is_empty(); });
    };
    // Users go first, since a server's map may become empty only through that step.
    drop_empty(local);
    for (auto& [origin, users] : servers)
        drop_empty(users);
    std::erase_if(servers, [](const auto& server) { return server.second.empty(); });
}

bool Vault::is_empty() const {
    // A seed or a state revision alone is enough to keep the document. The version doesn't count,
    // as it is always set.
    return !device_seed && !device_state_revision && servers.empty() && local.empty();
}

} // namespace velith::keychain
