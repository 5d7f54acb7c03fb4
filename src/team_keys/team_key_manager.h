#pragma once

#include "crypto/envelope.h"
#include "utils/guarded.h"
#include "utils/json_text.h"

#include <map>
#include <span>
#include <vector>

namespace velith::teams {

enum class TeamRole : std::uint8_t { owner, admin, maintainer, viewer };

// Ignores the name's case. The error is a text for people.
Result<TeamRole, std::string> team_role(std::string_view name);

struct RetiredKey {
    std::int32_t version;
    crypto::SecureBytes tek;
};

struct LoadedTeamKey {
    crypto::SecureBytes tek;
    std::int32_t version = 0;
    std::string key_link_hash;        // of the link that brought this version into the team's key chain
    TeamRole role = TeamRole::viewer; // of the signed-in account
    bool first_use = false;           // taken on trust, as the team's first key that this account saw
    bool proven = false; // known to be the team's own: it opened something of theirs, or was made here
    std::vector<RetiredKey> retired = {}; // newest first
};

// The version of the team's key under which a record is written.
struct BoundWrite {
    std::int32_t version;
    std::optional<crypto::CekWrapResult> rewrapped; // the record's key, if an older version had wrapped it
};

// The keys of the signed-in account's teams, and the operations that need them. A key is never replaced by an
// older one.
class TeamKeyManager {
  public:
    // The account for which the keys were opened: see key_manager::StaleOwner.
    std::uint64_t owner_epoch() const { return owner_epoch_; }

    const LoadedTeamKey* find(std::string_view team_id) const;
    const crypto::SecureBytes* get_tek(std::string_view team_id) const;
    std::vector<std::string> get_loaded_teams() const;

    // True when the key came too late: it was opened for an account that has left.
    bool load_team_key_for_owner(std::uint64_t epoch, const std::string& team_id, crypto::SecureBytes tek,
                                 std::int32_t version, std::string key_link_hash, TeamRole role);
    bool load_proven_team_key_for_owner(std::uint64_t epoch, const std::string& team_id,
                                        crypto::SecureBytes tek, std::int32_t version,
                                        std::string key_link_hash, TeamRole role);
    // Fails with a text for people when the offered key is older than the loaded one, was retired, or is
    // another key under the same version.
    Result<void, std::string> refuse_stale_key(std::string_view team_id, std::int32_t version,
                                               const crypto::SecureBytes& tek) const;
    // Gives the new version; nothing when the team isn't loaded.
    std::optional<std::int32_t> install_rotated_tek(std::string_view team_id, crypto::SecureBytes tek,
                                                    std::string key_link_hash);
    // Adds an older version of the team's key, which another device has replaced.
    bool add_retired_key(std::string_view team_id, std::int32_t version, crypto::SecureBytes tek);

    bool set_first_use(std::string_view team_id, bool first_use);
    bool set_role(std::string_view team_id, TeamRole role);

    void unload_team_key(std::string_view team_id);
    void unload_all();
    void reset_for_owner(std::uint64_t epoch);

    Result<vault::SealedFields, CryptoError> encrypt_for_team(std::string_view team_id, ByteView payload,
                                                              std::string aad) const;
    // Whether the record is this team's is for the caller to check.
    Result<crypto::SecureBytes, CryptoError>
    decrypt_for_team(std::string_view team_id, vault::SealedParts parts, std::string_view aad) const;
    // A record that came from the server may be wrapped only with the current key or with that of
    // `from_version`, which was the current one when the record came. Whoever has left the team still has its
    // older keys, and could have written the record since.
    Result<BoundWrite, CryptoError> bind_team_write(std::string_view team_id,
                                                    const crypto::CekWrapResult& cek,
                                                    std::optional<std::int32_t> from_version = {}) const;
    // Rewraps all entry keys of the team under its next key, in their order. Gives nothing for one that the
    // current key doesn't open.
    Result<std::vector<std::optional<crypto::CekWrapResult>>, CryptoError>
    rewrap_ceks(std::string_view team_id, std::span<const crypto::CekWrapResult> ceks,
                crypto::KeyView new_tek) const;

  private:
    LoadedTeamKey* find_own(std::string_view team_id);
    void insert_team_key(const std::string& team_id, LoadedTeamKey key);
    Result<const LoadedTeamKey*, CryptoError> loaded(std::string_view team_id) const;

    std::map<std::string, LoadedTeamKey, std::less<>> keys_;
    std::uint64_t owner_epoch_ = 0;
};

class TeamKeyManagerState : public Guarded<TeamKeyManager> {
  public:
    TeamKeyManagerState() : Guarded(Rank::team_keys) {}
};

Result<crypto::CekWrapResult, CryptoError> rewrap_cek(const crypto::CekWrapResult& cek,
                                                      crypto::KeyView old_key, crypto::KeyView new_key);

// What the payload of a team's record is authenticated with: see crypto/binding.h.
Result<std::string, CryptoError> team_entry_aad(std::string_view team_id, std::string_view entry_id,
                                                std::optional<std::string_view> type);
bool aad_binds_team(std::string_view aad, std::string_view team_id);

} // namespace velith::teams

template <>
inline constexpr auto velith::json::words<velith::teams::TeamRole> =
    std::to_array<velith::json::Word<velith::teams::TeamRole>>(
        {{velith::teams::TeamRole::owner, "owner"},
         {velith::teams::TeamRole::admin, "admin"},
         {velith::teams::TeamRole::maintainer, "maintainer"},
         {velith::teams::TeamRole::viewer, "viewer"}});
