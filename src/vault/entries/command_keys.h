#pragma once

#include "crypto/envelope.h"
#include "error/refusal.h"
#include "key_manager/key_manager.h"
#include "team_keys/team_key_manager.h"

#include <map>
#include <span>

// What commands that change a sealed entry have in common. They work on copies of the keys, so that they hold
// no lock meanwhile. `command` is the name with which the log lines begin.
namespace velith::vault {

struct CommandKeys {
    std::string user_id;
    crypto::SecureBytes dek;
    std::map<std::string, crypto::SecureBytes, std::less<>> team_keys;

    KeyContext personal(std::string_view entry_id) const { return {dek.as_array(), entry_id}; }

    Result<KeyContext, Refusal> team(std::string_view team_id) const;
};

Result<CommandKeys, Refusal> command_keys(key_manager::KeyManagerState& account,
                                          teams::TeamKeyManagerState& teams,
                                          const std::string& expected_user_id,
                                          std::span<const std::string> team_ids, std::string_view command);

// The type that a team's entry of this `entry_type` has to name in its associated data.
Result<std::string_view, Refusal> team_aad_kind(const std::optional<std::string>& entry_type);

Refusal undecoded(const FieldError& error, std::string_view command);

template <class Input>
Result<SealedParts, Refusal> decode_encryption_inputs(const Input& input, std::string_view command) {
    auto parts = decode_record(input);
    if (!parts)
        return Fail(undecoded(parts.error(), command));
    return std::move(*parts);
}

struct OpenedPayload {
    ContentKey key;
    crypto::SecureBytes text;
};

Result<OpenedPayload, Refusal> decrypt_with_key_context(SealedParts parts, std::string_view aad,
                                                        const KeyContext& context, std::string_view command);
// Seals the payload under a new content key.
Result<SealedFields, Refusal> encrypt_with_key_context(ByteView payload, std::string aad,
                                                       const KeyContext& context, std::string_view command);

} // namespace velith::vault
