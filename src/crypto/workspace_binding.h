#pragma once

#include "error/vault_error.h"
#include "utils/result.h"

#include <optional>
#include <string>
#include <string_view>

// A personal record names its workspace outside everything that is authenticated. So the id also goes into
// the text that the payload is bound to, and the two are compared when the record is opened.
namespace velith::crypto {

// The text to seal the payload with.
Result<std::string, std::string> seal_personal_workspace(std::string aad,
                                                         const std::optional<std::string>& workspace_id);
Result<std::optional<std::string>, VaultError> sealed_personal_workspace_id(std::string_view aad);
// An `aad` that names no workspace counts as bound to `personal_workspace`.
Result<void, VaultError>
verify_personal_workspace_binding(std::string_view aad, std::string_view entry_id,
                                  const std::optional<std::string>& envelope_workspace,
                                  std::string_view personal_workspace);

} // namespace velith::crypto
