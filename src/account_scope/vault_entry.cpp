/*
 * Seals one vault entry in two layers: a fresh random key encrypts the payload, and the session's
 * data key wraps that fresh key. The payload is parsed only to find its type, which goes into the
 * associated data together with the user and entry ids. Everything needed to open the entry again
 * is returned, and nothing is stored here.
 */
#include "account_scope/vault_entry.h"

#include "crypto/key_hierarchy.h"
#include "crypto/primitives.h"
#include "crypto/workspace_binding.h"
#include "utils/base64.h"
#include "utils/json_value.h"
#include "utils/log.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>

namespace velith::account_scope {

namespace {

// Other words could carry a binding of their own into the text that the payload is bound to.
std::string_view entry_type(const json::Value& payload) {
    constexpr std::array<std::string_view, 4> types{"ssh-key", "identity", "settings", "unknown"};
    const auto* type = payload.find("type");
    // A type that is missing or isn't text counts as unknown, as does a word outside the list. The
    // view returned points to a literal and not into the payload, so it may outlive the payload.
    const auto found = std::ranges::find(types, type && type->text() ? type->text()->view() : "unknown");
    return found == types.end() ? "unknown" : *found;
}

// Logs only the shape of the key, never its text. A last line without a line feed counts too:
// "a\nb" and "a\nb\n" both give 2, and an empty text gives 0.
void log_key_form(const json::Value& payload) {
    const auto* key = payload.find("privateKey");
    if (!key || !key->text())
        return;
    const auto text = key->text()->view();
    const auto line_feeds = std::ranges::count(text, '\n');
    log::debug("[KeyManager] km_create_vault_entry: SSH key detected - privateKey length: {}, has_newlines: "
               "{}, line_count: {}",
               text.size(), line_feeds > 0, line_feeds + (!text.empty() && !text.ends_with('\n')));
}

} // namespace

Result<CreateVaultEntryResult, Refusal>
create_vault_entry_with(const KeyManager& keys, const SecureString& payload_json, const std::string& entry_id,
                        const std::optional<std::string>& personal_workspace_id) {
    const auto& session = keys.session();
    if (!session) {
        log::error("[KeyManager] km_create_vault_entry: Not logged in");
        return Fail("Not logged in");
    }
    const auto cek = crypto::random_key();
    const auto wrap = crypto::wrap_personal_cek(cek.as_array(), session->dek.as_array(), entry_id);
    if (!wrap) {
        log::error("[KeyManager] km_create_vault_entry: Failed to wrap CEK: {}", wrap.error().display());
        return Fail(wrap.error().user_message());
    }

    // What isn't JSON is sealed all the same.
    const auto payload = json::parse(payload_json.view()).value_or(json::Value());
    const auto type = entry_type(payload);
    if (type == "ssh-key")
        log_key_form(payload);

    // For user u1 and an ssh-key entry e1 the text starts out as
    // "user_id:u1|entry_id:e1|type:ssh-key|version:1". Changing its form would make existing
    // entries impossible to open, since decryption needs the same bytes.
    auto aad = TRY(crypto::seal_personal_workspace(
        fmt::format("user_id:{}|entry_id:{}|type:{}|version:1", session->user_id, entry_id, type),
        personal_workspace_id));
    log::debug("[KeyManager] km_create_vault_entry: AAD: {}", aad);
    const auto nonce = crypto::random_nonce();
    // The original bytes are encrypted, not the parsed value, so spacing and key order survive.
    const auto sealed =
        crypto::chacha20poly1305_encrypt(as_bytes(payload_json.view()), cek.as_array(), nonce, aad);
    if (!sealed) {
        log::error("[KeyManager] km_create_vault_entry: Failed to encrypt payload: {}",
                   sealed.error().display());
        return Fail(sealed.error().user_message());
    }
    log::info("[KeyManager] km_create_vault_entry: Successfully created vault entry: {}", entry_id);
    // The associated data is returned as plain text next to the Base64 fields, because whoever
    // opens the entry has to supply it again exactly.
    return CreateVaultEntryResult{base64::encode(wrap->sealed), base64::encode(wrap->nonce),
                                  base64::encode(*sealed), base64::encode(nonce), std::move(aad)};
}

} // namespace velith::account_scope
