/*
 * Writes a workspace id as one more `|` segment of an aad and reads it back. Sealing first runs
 * the reader over the given text, so that it adds no second id; verifying runs the same reader and
 * sets its result against the id from the record. Both sides share `binding_key`: with another
 * key, ids that are already sealed would no longer be found.
 */
#include "crypto/workspace_binding.h"

#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/core.h>

namespace velith::crypto {

namespace {

constexpr std::string_view binding_key = "personal_workspace_id";

// A `|` in the id would start a new segment when the text is split again. An empty id doesn't get
// here, since sealing returns before.
bool is_workspace_id(std::string_view id) {
    return id.size() <= 128 && text::is_url_safe(id);
}

} // namespace

Result<std::string, std::string> seal_personal_workspace(std::string aad,
                                                         const std::optional<std::string>& workspace_id) {
    if (!workspace_id || workspace_id->empty())
        return aad;
    if (!is_workspace_id(*workspace_id))
        return Fail(std::string("Invalid personal workspace id"));
    const auto sealed = sealed_personal_workspace_id(aad);
    if (!sealed)
        return Fail(sealed.error().display());
    if (*sealed)
        return Fail(std::string("Entry is already bound to a personal workspace"));
    // The aad `v1|e42` and the id `ws1` give `v1|e42|personal_workspace_id:ws1`.
    return fmt::format("{}|{}:{}", aad, binding_key, *workspace_id);
}

Result<std::optional<std::string>, VaultError> sealed_personal_workspace_id(std::string_view aad) {
    std::optional<std::string> found;
    for (const auto segment : text::split(aad, '|')) {
        const auto colon = segment.find(':');
        if (colon == segment.npos || segment.substr(0, colon) != binding_key)
            continue;
        const auto value = segment.substr(colon + 1);
        // A second id or an empty one is an error and doesn't count as a missing id, for which
        // verification would take the caller's workspace.
        if (found || value.empty())
            return Fail(VaultError::Crypto("Entry names its personal workspace ambiguously"));
        found = value;
    }
    return found;
}

Result<void, VaultError>
verify_personal_workspace_binding(std::string_view aad, std::string_view entry_id,
                                  const std::optional<std::string>& envelope_workspace,
                                  std::string_view personal_workspace) {
    const auto sealed = TRY(sealed_personal_workspace_id(aad));
    if (!envelope_workspace || envelope_workspace->empty()) {
        log::warn("[VaultBinding] Personal entry {} names no personal workspace - refusing", entry_id);
        return Fail(VaultError::Crypto("Entry names no personal workspace"));
    }
    // An id in the aad takes precedence over the caller's. The view points into `sealed`, which
    // lives until the return.
    const std::string_view expected = sealed ? std::string_view(*sealed) : personal_workspace;
    if (expected != *envelope_workspace) {
        log::warn("[VaultBinding] Entry {} is sealed for another personal workspace than its record names - "
                  "refusing",
                  entry_id);
        return Fail(VaultError::Crypto("Entry is not bound to this personal workspace"));
    }
    return {};
}

} // namespace velith::crypto
