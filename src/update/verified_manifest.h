#pragma once

#include "utils/result.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace velith::update {

// What a signed manifest says of its release.
struct VerifiedRelease {
    std::string version;
    std::vector<std::string> artifacts; // their SHA-256, in lower case
    std::optional<bool> rollbackAllowed;
    std::optional<std::string> minimumVersion;

    static std::optional<VerifiedRelease> from_message(std::string_view message);
};

// False also for a key that isn't trusted. Fails when the signature is malformed.
Result<bool, std::string> verify_manifest_signature(std::string_view trusted_keys, std::string_view key_id,
                                                    std::string_view message, std::string_view signature);

// The manifests that were verified, one file a version in the data folder.
namespace verified_manifest {

std::optional<std::filesystem::path> manifest_path(const std::filesystem::path& data,
                                                   std::string_view version);
// The caller has checked the signature.
Result<VerifiedRelease, std::string> record(const std::filesystem::path& data, const std::string& message,
                                            const std::string& signature, const std::string& key_id);
// Verifies it again: a file that was changed counts as none.
std::optional<VerifiedRelease> load(const std::filesystem::path& data, std::string_view trusted_keys,
                                    std::string_view version);

} // namespace verified_manifest
} // namespace velith::update
