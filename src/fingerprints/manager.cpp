#include "fingerprints/manager.h"

#include "hosts/known_hosts/endpoint.h"
#include "utils/log.h"

#include <algorithm>
#include <tuple>

namespace velith::fingerprints {

FingerprintManager::FingerprintManager() {
    log::info("[FingerprintManager] Initializing new fingerprint manager");
}

const FingerprintInfo* FingerprintManager::find(const EncryptedFingerprintRecord& record) const {
    const auto found = opened_.find(record.id);
    return found != opened_.end() && found->second.record == record ? &found->second.info : nullptr;
}

const FingerprintInfo* FingerprintManager::find(const std::string& id) const {
    const auto found = opened_.find(id);
    return found != opened_.end() ? &found->second.info : nullptr;
}

const FingerprintInfo* FingerprintManager::find(std::string_view hostname, std::uint16_t port,
                                                const std::optional<std::string>& team_id) const {
    using ssh::known_hosts::endpoint;
    const auto wanted = endpoint(hostname, port);
    for (const auto& [id, opened] : opened_)
        if (opened.info.teamId == team_id && endpoint(opened.info.hostname, opened.info.port) == wanted)
            return &opened.info;
    return nullptr;
}

std::vector<FingerprintInfo> FingerprintManager::list() const {
    std::vector<FingerprintInfo> list;
    for (const auto& [id, opened] : opened_)
        list.push_back(opened.info);
    std::ranges::sort(
        list, {}, [](const FingerprintInfo& info) { return std::tie(info.hostname, info.port, info.id); });
    return list;
}

void FingerprintManager::store(EncryptedFingerprintRecord record, FingerprintInfo info) {
    auto id = record.id;
    opened_.insert_or_assign(std::move(id), Opened{std::move(record), std::move(info)});
}

bool FingerprintManager::remove(const std::string& id) {
    return opened_.erase(id) > 0;
}

void FingerprintManager::clear() {
    log::info("[FingerprintManager] clear: Clearing all fingerprints from both caches");
    opened_.clear();
}

} // namespace velith::fingerprints
