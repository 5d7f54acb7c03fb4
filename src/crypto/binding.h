#pragma once

#include "error/vault_error.h"
#include "utils/result.h"

#include <optional>
#include <string>
#include <string_view>

// The text that a record's payload is authenticated with says where the record belongs, in named fields:
// "user_id:u1|entry_id:e1|type:identity|version:1". Whoever opens a record compares it with the place where
// the record was found, so that no server can pass one record off as another.
namespace velith::vault {

// The value of the first field of that name. It may hold further colons.
std::optional<std::string_view> aad_field(std::string_view aad, std::string_view name);

// The word for a record's type in these texts. Everything but keys, identities and settings is "unknown".
std::string_view type_word(std::string_view type);

// The text for a record of the user's own vault. The error is a message for the user.
Result<std::string, std::string> personal_entry_aad(std::string_view user_id, std::string_view entry_id,
                                                    std::string_view type,
                                                    const std::optional<std::string>& workspace_id);

// Refuses a text that names another record, or another team than the one asked for. A text that names none
// passes.
Result<void, VaultError> verify_aad_binding(std::string_view aad, std::string_view record_id,
                                            std::optional<std::string_view> team_id = {});
// Refuses a text without any field as well, unless it is the record's id.
Result<void, VaultError> verify_record_aad_binding(std::string_view aad, std::string_view record_id);
// A team's record must name its team and itself, and its type where one is given. Its id can't have a colon:
// by that, what only this device has loaded is told from what a teammate wrote.
Result<void, VaultError> verify_team_entry_aad_binding(std::string_view aad, std::string_view entry_id,
                                                       std::string_view team_id,
                                                       std::optional<std::string_view> type);

} // namespace velith::vault
