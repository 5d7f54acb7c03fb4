#pragma once

#include "key_manager/stale_owner.h"
#include "ssh_keys/key.h"
#include "utils/guarded.h"
#include "utils/tasks.h"
#include "vault/entries/entry.h"
#include "vault/entries/typed_logins.h"

#include <functional>
#include <map>
#include <memory>
#include <span>
#include <unordered_map>

namespace velith::vault {

// The team an entry belongs to; nothing for one's own.
using EntryScope = std::optional<std::string>;

struct CachedEntry {
    EntryScope scope;
    DecryptedVaultEntry entry;
};

enum class CredentialMiss : std::uint8_t {
    not_cached,
    other_vault, // a team's host names an entry outside that team
};

// The decrypted entries of the signed-in account, the private keys parsed from them, and the parses under
// way. Whoever stores a result also passes the owner_epoch() from when the account's keys were read: results
// of an earlier account are refused.
class VaultManager {
  public:
    ~VaultManager();

    const CachedEntry* find(std::string_view entry_id) const;
    // The key or identity that a host signs in with. `team_id` is the team that the host belongs to, if any.
    Result<const DecryptedVaultEntry*, CredentialMiss>
    host_credential(std::string_view entry_id, const std::optional<std::string>& team_id) const;
    std::optional<ssh::keys::ParsedKey> get_parsed_key(std::string_view entry_id) const;

    // How often the entry was unloaded or invalidated. Whoever stores an opened record only later compares
    // the number: if it has changed, the record is an old one or was deleted.
    std::uint64_t drops_of(std::string_view entry_id) const;

    std::uint64_t owner_epoch() const { return owner_; }

    // Adds or replaces an entry. Its parsed key stays only if the private key is still the same.
    Result<void, key_manager::StaleOwner> load_entry_for_owner(std::uint64_t epoch, EntryScope scope,
                                                               const std::string& entry_id,
                                                               DecryptedVaultEntry entry);
    // Ignores a key that is still encrypted, and one that the entry no longer holds.
    Result<void, key_manager::StaleOwner>
    store_parsed_key_for_owner(std::uint64_t epoch, const std::string& entry_id, ssh::keys::ParsedKey key);

    // See typed_logins.h. `typed` is missing for an identity of the vault.
    void keep_login(TypedLogin login, std::optional<Identity> typed);
    std::optional<std::string> user_typed_for_agents(std::string_view host_id) const;

    const std::vector<TypedLogin>& typed_logins() const { return typed_logins_; }

    void forget_logins(const std::function<bool(const TypedLogin&)>& is_over);
    void note_stored_login(std::string_view host_id, bool is_for_agents);

    // True when there was such an entry.
    bool unload_entry(std::string_view entry_id);
    void invalidate_entry(std::string_view entry_id);
    void clear_all();
    void reset_for_owner(std::uint64_t epoch);

    // Announces which keys are being parsed, so that whoever needs one waits for it in place of parsing it
    // again. A parse that has ended may have failed: look for the key, and parse it yourself when it isn't
    // there. Gives the ids that weren't being parsed yet.
    std::vector<std::string> register_parsing(std::span<const std::string> entry_ids);
    std::shared_ptr<const tasks::Event> subscribe_parsing(std::string_view entry_id) const;
    void complete_parsing(std::string_view entry_id);
    void end_all_parsing();

    // The work of parsing the user's own keys ahead of their use since the vault was opened, in rounds of
    // bcrypt. Whoever loads keys updates it.
    std::uint64_t spent_on_own_keys = 0;

  private:
    // Wakes the waiting threads when it is dropped, whether or not the parse succeeded.
    struct Parse {
        std::shared_ptr<tasks::Event> done = std::make_shared<tasks::Event>();

        Parse() = default;
        Parse(Parse&&) = default;
        ~Parse();
    };

    std::map<std::string, CachedEntry, std::less<>> entries_;
    std::map<std::string, ssh::keys::ParsedKey, std::less<>> parsed_keys_;
    std::map<std::string, Parse, std::less<>> parsing_;
    std::map<std::string, std::uint64_t, std::less<>> drops_;
    std::vector<TypedLogin> typed_logins_;
    std::uint64_t owner_ = 0;
};

class VaultManagerState : public Guarded<VaultManager> {
  public:
    VaultManagerState() : Guarded(Rank::vault) {}
};

// The entry's parsed private key. If it is being parsed, this waits for it. Nothing when the caller has to
// parse it.
std::optional<ssh::keys::ParsedKey> wait_for_parsed_key(VaultManagerState& vault, std::string_view entry_id,
                                                        const std::stop_token& stop);

} // namespace velith::vault
