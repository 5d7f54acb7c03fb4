#pragma once

#include "update/updater.h"

#include <boost/describe/class.hpp>

// An update is downloaded, then installed. Both steps check two signatures: that of the release's manifest,
// which must name the file's digest, and that of the file itself. The page tells failures apart by their
// beginnings "checksum_mismatch: " and "signature_invalid: ".
namespace velith::update {

struct DownloadUpdatePayload {
    std::string endpoint;
    std::string expectedVersion;
    std::string releaseId;
    std::string expectedSha256;
};

struct DownloadedArtifact {
    std::string path;
    std::uint64_t sizeBytes = 0;
    std::string sha256;
};

struct DownloadedInstallUpdatePayload {
    std::string endpoint;
    std::string expectedVersion;
    std::string expectedSha256;
    std::string artifactPath;
};

struct InstalledUpdate {
    std::string version;
    std::string currentVersion;
};

BOOST_DESCRIBE_STRUCT(DownloadUpdatePayload, (), (endpoint, expectedVersion, releaseId, expectedSha256))
BOOST_DESCRIBE_STRUCT(DownloadedArtifact, (), (path, sizeBytes, sha256))
BOOST_DESCRIBE_STRUCT(DownloadedInstallUpdatePayload, (),
                      (endpoint, expectedVersion, expectedSha256, artifactPath))
BOOST_DESCRIBE_STRUCT(InstalledUpdate, (), (version, currentVersion))

Result<DownloadedArtifact, std::string> update_download_artifact(Installation& installation,
                                                                 const DownloadUpdatePayload& payload);
// Doesn't restart the program.
Result<InstalledUpdate, std::string> update_install_downloaded(Installation& installation,
                                                               const DownloadedInstallUpdatePayload& payload);

// Gives the address that the page has passed. Refuses it unless it is the update check of this build's
// release service and asks for `version`.
Result<Url, std::string> pinned_updater_endpoint(std::string_view endpoint, std::string_view base,
                                                 std::string_view version);

} // namespace velith::update
