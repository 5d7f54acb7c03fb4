/*
 * Holds two sets of secrets by flow id: export keys, which can be taken once, and recovered data
 * keys, which can also be read without being removed. Storing again under the same id replaces the
 * earlier secret. Nothing here expires by itself, so an entry stays until it is taken, cleared or
 * dropped by retain_only.
 */
#include "key_manager/pending_export_keys.h"

#include <fmt/format.h>

namespace velith::key_manager {

void PendingExportKeyStore::store(const std::string& flow_id, SecureString export_key) {
    export_keys_.insert_or_assign(flow_id, std::move(export_key));
}

Result<SecureString, Refusal> PendingExportKeyStore::take_pending_export_key(const std::string& flow_id) {
    // This takes the entry out of the map, so a second call for the same flow fails.
    auto found = export_keys_.extract(flow_id);
    if (!found)
        return Fail(fmt::format("Pending exportKey not found for flow {}", flow_id));
    return std::move(found.mapped());
}

void PendingExportKeyStore::store_recovered_dek(const std::string& flow_id, crypto::SecureBytes dek) {
    recovered_deks_.insert_or_assign(flow_id, std::move(dek));
}

Result<crypto::SecureBytes, Refusal> PendingExportKeyStore::recovered_dek(const std::string& flow_id) const {
    const auto found = recovered_deks_.find(flow_id);
    if (found == recovered_deks_.end())
        return Fail(fmt::format("No recovered vault key for flow {}", flow_id));
    // Hands out a copy; the entry stays for another try.
    return found->second;
}

Result<crypto::SecureBytes, Refusal> PendingExportKeyStore::take_recovered_dek(const std::string& flow_id) {
    // The copy is made before the entry goes. For an unknown flow the erase does nothing, and the
    // failure is returned.
    auto dek = recovered_dek(flow_id);
    recovered_deks_.erase(flow_id);
    return dek;
}

void PendingExportKeyStore::clear(const std::string& flow_id) {
    export_keys_.erase(flow_id);
    recovered_deks_.erase(flow_id);
}

void PendingExportKeyStore::retain_only(const std::optional<std::string>& flow_id) {
    // An empty `flow_id` differs from every key, so both maps are emptied.
    const auto goes = [&](const auto& entry) { return entry.first != flow_id; };
    std::erase_if(export_keys_, goes);
    std::erase_if(recovered_deks_, goes);
}

} // namespace velith::key_manager
