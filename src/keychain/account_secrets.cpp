/*
 * Reads and changes an account's secrets in the keyring vault: session token, SEK and offline
 * permit key. They lie together in slots, one for each pair of owner and user, where the owner is
 * a server or the local vault. Reads go through read_vault, and changes run as a function inside
 * change_vault, whose failure is passed on. Some functions name the server outright; others take a
 * scope, which can give no slot, one or several. Deleting works on all of these, while the SEK and
 * the permit key are read only when there is exactly one.
 */
#include "keychain/account_secrets.h"

#include "keychain/keychain.h"
#include "utils/base64.h"
#include "utils/log.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::keychain {

namespace {

// The account's slot; null when it has none yet, or several.
const UserVault* only_slot(const Vault& vault, const std::string& user_id, const SlotScope& scope) {
    // With two slots in scope, the readers of the SEK and of the permit key answer as if nothing
    // were stored; store_sek fails in the same case.
    const auto owners = account_slots(vault, user_id, scope);
    return owners.size() == 1 ? vault.slot(owners.front(), user_id) : nullptr;
}

} // namespace

Result<void, std::string> store_session_token(const std::string& user_id, const SecureString& token,
                                              const std::string& origin) {
    log::debug("[Keychain] Storing session token for user {} (origin {})", user_id, origin);
    TRY(change_vault([&](Vault& vault) -> Result<void, std::string> {
        // Only the token is replaced; a SEK or permit key in the same slot stays.
        vault.slot_mut(SlotOwner::Server(origin), user_id).token = token;
        return {};
    }));
    log::info("[Keychain] Session token stored for user {} (origin {})", user_id, origin);
    return {};
}

Result<std::optional<SecureString>, std::string> load_session_token(const std::string& user_id,
                                                                    const std::string& origin) {
    const auto vault = TRY(read_vault());
    const auto* slot = vault.slot(SlotOwner::Server(origin), user_id);
    // Empty both when there is no slot and when the slot has no token.
    return slot ? slot->token : std::nullopt;
}

Result<bool, std::string> has_session_token(const std::string& user_id, const SlotScope& scope) {
    const auto vault = TRY(read_vault());
    // One token in any of the slots is enough, so this can be true where load_sek finds no single
    // slot to read.
    return std::ranges::any_of(account_slots(vault, user_id, scope), [&](const SlotOwner& owner) {
        const auto* slot = vault.slot(owner, user_id);
        return slot && slot->token;
    });
}

Result<void, std::string> delete_token(const std::string& user_id, const SlotScope& scope) {
    log::debug("[Keychain] Deleting token for user: {}", user_id);
    int deleted = 0;
    TRY(change_vault([&](Vault& vault) -> Result<void, std::string> {
        for (const auto& owner : account_slots(vault, user_id, scope)) {
            auto& token = vault.slot_mut(owner, user_id).token;
            // Counted before the reset, so that the log tells how many tokens there were: three
            // slots of which two hold a token give 2.
            deleted += token.has_value();
            token.reset();
        }
        return {};
    }));
    log::info("[Keychain] Token deleted for user {} ({} slot(s))", user_id, deleted);
    return {};
}

Result<void, std::string> end_sessions_elsewhere(const std::string& user_id,
                                                 const std::function<bool(const std::string& origin)>& ends) {
    // A look beforehand, so that the vault isn't changed when no session has to end.
    if (std::ranges::none_of(TRY(read_vault()).session_issuers(user_id), ends))
        return {};
    int ended = 0;
    TRY(change_vault([&](Vault& vault) -> Result<void, std::string> {
        // The list is read again from the vault being changed, since it may differ from the one
        // looked at above.
        for (const auto& origin : vault.session_issuers(user_id))
            if (ends(origin)) {
                auto& slot = vault.slot_mut(SlotOwner::Server(origin), user_id);
                slot.token.reset();
                // Without its SEK the slot can't serve auto-unlock either. The permit key stays.
                slot.sek.reset();
                ++ended;
            }
        return {};
    }));
    log::info("[Keychain] Ended {} other session(s) of user {}", ended, user_id);
    return {};
}

Result<std::optional<crypto::SecureBytes>, std::string> load_sek(const std::string& user_id,
                                                                 const SlotScope& scope) {
    log::debug("[Keychain] Loading SEK for user: {}", user_id);
    const auto vault = TRY(read_vault());
    const auto* slot = only_slot(vault, user_id, scope);
    // Having no SEK is a normal answer, not an error; only a text that can't be decoded fails
    // below. The length is left for the caller to check.
    if (!slot || !slot->sek)
        return std::nullopt;
    auto sek = base64::decode<crypto::SecureBytes>(slot->sek->view());
    if (!sek)
        return Fail("Invalid SEK base64: " + sek.error().display());
    return std::move(*sek);
}

Result<void, std::string> store_sek(const std::string& user_id, const SlotScope& scope, ByteView sek) {
    log::debug("[Keychain] Storing SEK for user: {}", user_id);
    TRY(change_vault([&](Vault& vault) -> Result<void, std::string> {
        const auto owners = account_slots(vault, user_id, scope);
        // None or several are refused, as there would be no telling where the SEK belongs. The
        // failure leaves through TRY, so the success below isn't logged.
        if (owners.size() != 1)
            return Fail(fmt::format("No keychain slot of user {}'s account to keep its SEK in", user_id));
        vault.slot_mut(owners.front(), user_id).sek = base64::encode<SecureString>(sek);
        return {};
    }));
    log::info("[Keychain] SEK stored successfully for user: {}", user_id);
    return {};
}

Result<void, std::string> delete_sek(const std::string& user_id, const SlotScope& scope) {
    log::debug("[Keychain] Deleting SEK for user: {}", user_id);
    TRY(change_vault([&](Vault& vault) -> Result<void, std::string> {
        // Unlike storing, this accepts any number of slots, and having none counts as success.
        for (const auto& owner : account_slots(vault, user_id, scope))
            vault.slot_mut(owner, user_id).sek.reset();
        return {};
    }));
    log::info("[Keychain] SEK deleted successfully for user: {}", user_id);
    return {};
}

Result<void, std::string> move_local_sek_to_server(const std::string& user_id, const std::string& origin) {
    // Asked twice: on a plain read, to spare a needless change, and again inside the change,
    // because the SEK may be gone by then.
    const auto holds_local_sek = [&](const Vault& vault) {
        const auto* slot = vault.slot(SlotOwner::Local(), user_id);
        return slot && slot->sek;
    };
    if (!holds_local_sek(TRY(read_vault())))
        return {};
    return change_vault([&](Vault& vault) -> Result<void, std::string> {
        if (holds_local_sek(vault)) {
            auto& local = vault.slot_mut(SlotOwner::Local(), user_id).sek;
            // The SEK itself stays the same, so a data key sealed under it still opens, now by way
            // of the server's slot. A SEK already in that slot is replaced.
            vault.slot_mut(SlotOwner::Server(origin), user_id).sek = std::move(local);
            // An optional that was moved from still counts as holding a value. Without the reset
            // the local slot would seem to have a SEK, and the next call would move the leftover
            // over the real one.
            local.reset();
            log::info("[Keychain] SEK of user {} moved to its server {}", user_id, origin);
        }
        return {};
    });
}

Result<void, std::string> pin_offline_permit_key(const std::string& user_id, const std::string& origin,
                                                 const std::string& key) {
    const auto owner = SlotOwner::Server(origin);
    // A missing slot, or one without a permit key, counts as not pinned.
    const auto is_pinned = [&](const UserVault* slot) { return slot && slot->permit_key == key; };
    if (is_pinned(TRY(read_vault()).slot(owner, user_id)))
        return {};
    bool is_new = false;
    TRY(change_vault([&](Vault& vault) -> Result<void, std::string> {
        const auto* slot = vault.slot(owner, user_id);
        if (!slot)
            return Fail(fmt::format("No keychain slot for user {} at {}", user_id, origin));
        // The key is recorded only next to a session; it doesn't make a slot of its own.
        if (!slot->holds_session())
            return Fail(fmt::format("Keychain slot for user {} at {} holds no session", user_id, origin));
        // Worked out before the key is written, as afterwards it would be false each time. A
        // different key recorded earlier is replaced and logged as new.
        is_new = !is_pinned(slot);
        vault.slot_mut(owner, user_id).permit_key = key;
        return {};
    }));
    if (is_new)
        log::info("[Keychain] Offline permit key of user {} recorded for {}", user_id, origin);
    return {};
}

Result<std::optional<std::string>, std::string> load_offline_permit_key(const std::string& user_id,
                                                                        const SlotScope& scope) {
    const auto vault = TRY(read_vault());
    const auto* slot = only_slot(vault, user_id, scope);
    // No single slot and a slot without a key give the same empty answer.
    return slot ? slot->permit_key : std::nullopt;
}

Result<void, std::string> delete_user_secrets(const std::string& user_id) {
    std::size_t removed = 0;
    TRY(change_vault([&](Vault& vault) -> Result<void, std::string> {
        // Whole slots go here, with token, SEK and permit key, and no scope limits it: the local
        // vault and all servers are searched. Each erase gives 0 or 1, so a user with a local slot
        // and slots at two servers gives 3.
        removed = vault.local.erase(user_id);
        for (auto& [origin, users] : vault.servers)
            removed += users.erase(user_id);
        return {};
    }));
    log::info("[Keychain] Removed {} slot(s) for user {}", removed, user_id);
    return {};
}

} // namespace velith::keychain
