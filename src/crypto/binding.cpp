/*
 * Checks that the `aad` of a vault entry names the record, and where required the team, with which
 * it arrived, and builds that text for personal entries. The text consists of name:value segments
 * separated by '|'. verify_aad_binding is the shared check and accepts a text that names no entry
 * at all. The record and team variants add stricter demands to it.
 */
#include "crypto/binding.h"

#include "crypto/peer_key.h"
#include "crypto/workspace_binding.h"
#include "utils/log.h"
#include "utils/text.h"

#include <fmt/core.h>

namespace velith::vault {

namespace {

struct Field {
    std::string_view name;
    std::string_view value;
};

// Splits at the first colon, so a value may itself contain colons: "a:b:c" gives "a" and "b:c".
// Both parts are views into the segment.
std::optional<Field> read_field(std::string_view segment) {
    const auto colon = segment.find(':');
    if (colon == segment.npos)
        return std::nullopt;
    return Field{segment.substr(0, colon), segment.substr(colon + 1)};
}

VaultError other_entry() {
    return VaultError::Crypto("Entry metadata is not bound to this entry");
}

VaultError other_team() {
    return VaultError::Crypto("Entry metadata is not bound to this team");
}

// The `aad` of a host begins with the record's id and type: "h1:ssh-host".
std::optional<std::string_view> host_id(std::string_view aad) {
    // The id stands in the name's place here and the type in the value's. Without a '|', the whole
    // text is the first segment.
    const auto first = read_field(aad.substr(0, aad.find('|')));
    if (!first || first->value != "ssh-host")
        return std::nullopt;
    return first->name;
}

} // namespace

// Gives the first match if the name is repeated, as a view that is valid only as long as the text
// behind `aad`.
std::optional<std::string_view> aad_field(std::string_view aad, std::string_view name) {
    for (const auto segment : text::split(aad, '|'))
        if (const auto field = read_field(segment); field && field->name == name)
            return field->value;
    return std::nullopt;
}

// Other types, such as "ssh-host", become "unknown", so an arbitrary type can't add separators to
// the `aad`. The result refers to a literal and not to the argument.
std::string_view type_word(std::string_view type) {
    for (const std::string_view word : {"ssh-key", "identity", "settings"})
        if (type == word)
            return word;
    return "unknown";
}

Result<std::string, std::string> personal_entry_aad(std::string_view user_id, std::string_view entry_id,
                                                    std::string_view type,
                                                    const std::optional<std::string>& workspace_id) {
    return crypto::seal_personal_workspace(
        fmt::format("user_id:{}|entry_id:{}|type:{}|version:1", user_id, entry_id, type_word(type)),
        workspace_id);
}

// Looks for the entry's id in three places: an entry_id field, the host form, and a text that is
// nothing but the id.
Result<void, VaultError> verify_aad_binding(std::string_view aad, std::string_view record_id,
                                            std::optional<std::string_view> team_id) {
    std::optional<std::string_view> entry;
    std::optional<std::string_view> team;
    for (const auto segment : text::split(aad, '|')) {
        const auto field = read_field(segment);
        if (!field || (field->name != "entry_id" && field->name != "team_id"))
            continue;
        auto& found = field->name == "entry_id" ? entry : team;
        // Even a repeat with the same value is refused, so that the fields have one reading and
        // aad_field's first match is the only one.
        if (found) {
            log::warn(
                "[VaultManager] verify_aad_binding: AAD for entry {} repeats a binding field - refusing",
                record_id);
            return Fail(other_entry());
        }
        found = field->value;
    }

    if (!entry)
        entry = host_id(aad);
    if (!entry && aad == record_id)
        entry = aad;
    if (!entry) {
        log::debug(
            "[VaultManager] verify_aad_binding: AAD for entry {} names no entry - binding not checkable",
            record_id);
    } else if (*entry != record_id) {
        log::warn(
            "[VaultManager] verify_aad_binding: AAD names a different entry than the record it arrived in "
            "(record id {}) - refusing",
            record_id);
        return Fail(other_entry());
    }

    // Compared only when the caller asks for a team and the text names one. A text without a team
    // passes here.
    if (team_id && team && *team != *team_id) {
        log::warn("[VaultManager] verify_aad_binding: AAD for entry {} names a different team than the one "
                  "requested - refusing",
                  record_id);
        return Fail(other_team());
    }
    return {};
}

// A text without separators that isn't the record's id would pass verify_aad_binding as naming no
// entry, so it is refused here.
Result<void, VaultError> verify_record_aad_binding(std::string_view aad, std::string_view record_id) {
    if (aad.find_first_of(":|") != aad.npos || aad == record_id)
        return verify_aad_binding(aad, record_id);
    log::warn("[VaultManager] verify_record_aad_binding: bare AAD is not the id of record {} - refusing",
              record_id);
    return Fail(other_entry());
}

Result<void, VaultError> verify_team_entry_aad_binding(std::string_view aad, std::string_view entry_id,
                                                       std::string_view team_id,
                                                       std::optional<std::string_view> type) {
    TRY(verify_aad_binding(aad, entry_id, team_id));
    // An absent field compares unequal to the expected value, so both ids must be spelled out. A
    // host's "h1:ssh-host" passes the call above for record h1, but fails here because it has no
    // entry_id field. The type counts only if the caller gives one.
    if (crypto::is_plain_id(entry_id) && aad_field(aad, "entry_id") == entry_id &&
        aad_field(aad, "team_id") == team_id && (!type || aad_field(aad, "type") == type))
        return {};
    log::warn(
        "[VaultManager] verify_team_entry_aad_binding: AAD of team record {} does not name its team and "
        "record - refusing",
        entry_id);
    return Fail(other_entry());
}

} // namespace velith::vault
