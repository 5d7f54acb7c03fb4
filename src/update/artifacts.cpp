/*
 * Downloads an update and, in a separate call, installs it. Both calls first look up the expected
 * digest in the release manifest kept for that version, so the manifest has to be recorded before
 * either can succeed. They then ask the pinned endpoint for the update. The file's SHA-256 is
 * compared with the digest before it is stored, and again on the bytes read back from the disk,
 * which are the ones that get installed.
 */
#include "update/artifacts.h"

#include "crypto/primitives.h"
#include "update/pending_folder.h"
#include "update/verified_manifest.h"
#include "utils/files.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::update {

namespace {

// Gives the digest in the manifest's form: in lower case, without blanks around it.
Result<std::string, std::string> require_signed_artifact(const Installation& installation,
                                                         std::string_view version, std::string_view sha256) {
    const auto release = verified_manifest::load(installation.data, installation.manifest_keys, version);
    // The comparison is exact, so " AB12 " has to become "ab12" first.
    auto digest = text::lower(text::trim(sha256));
    // A manifest that can't be loaded and one that doesn't list the digest get the same answer.
    if (!release || std::ranges::count(release->artifacts, digest) == 0)
        return Fail(std::string("checksum_mismatch: No verified release manifest names this update"));
    return digest;
}

// Expects the digest as require_signed_artifact() returns it, since upper case or blanks would
// count as a mismatch.
Result<void, std::string> verify_artifact_sha256(ByteView file, std::string_view digest) {
    if (to_hex(crypto::sha256(file)) != digest)
        return Fail(std::string(
            "checksum_mismatch: Downloaded update checksum did not match the signed release manifest"));
    return {};
}

// A new page of the main window doesn't know what this run has installed, and asks for it again.
bool is_in_place(const Installation& installation, std::string_view digest) {
    // A program file that can't be read counts as not in place, and the install then takes its
    // normal course.
    const auto program = read_file(installation.program);
    return program && verify_artifact_sha256(as_bytes(*program), digest);
}

Result<Update, std::string> check_pinned_update(const Installation& installation, const Updater& updater,
                                                std::string_view endpoint, std::string_view version) {
    const auto pinned = TRY(pinned_updater_endpoint(endpoint, installation.release_api_url, version));
    const auto update = updater.check(pinned, version);
    if (!update)
        return Fail("Failed to check updater endpoint: " + update.error());
    // The outer result tells whether the check worked, the inner one whether it offered an update.
    // Both have to be there before the update is used.
    if (!*update)
        return Fail(std::string("No eligible native update is currently available"));
    return **update;
}

std::string failure_to(std::string_view action, const UpdaterError& error) {
    if (error.is_signature_failure)
        return "signature_invalid: The update does not verify against this build's updater key: " +
               error.text;
    return fmt::format("Failed to {}: {}", action, error.text);
}

} // namespace

Result<DownloadedArtifact, std::string> update_download_artifact(Installation& installation,
                                                                 const DownloadUpdatePayload& payload) {
    // Comes first, so that nothing is fetched for a digest that no manifest names.
    const auto digest =
        TRY(require_signed_artifact(installation, payload.expectedVersion, payload.expectedSha256));
    const Updater updater(installation);
    const auto update =
        TRY(check_pinned_update(installation, updater, payload.endpoint, payload.expectedVersion));
    const auto downloaded = updater.download(update);
    if (!downloaded)
        return Fail(failure_to("download update", downloaded.error()));
    const Bytes& file = *downloaded;
    // Checked before anything is written, so a mismatch leaves no file behind.
    TRY(verify_artifact_sha256(file, digest));

    // The release id comes from the page and the file name from the update's address, so both go
    // through sanitize_path_segment() before they become part of a path. From "/files/7/app.bin"
    // only "app.bin" is used.
    const auto folder =
        update_pending_root(installation.data) / sanitize_path_segment(payload.releaseId, "release");
    const auto path = folder / sanitize_path_segment(text::split(update.url.path, '/').back(), "update.bin");
    std::error_code failed;
    std::filesystem::create_directories(folder, failed);
    if (failed)
        return Fail("Failed to create release download directory: " +
                    IoError::from_code(failed.value()).text);
    if (const auto stored = replace_file(path, as_text(file), path.string() + ".part"); !stored)
        return Fail("Failed to store downloaded update: " + stored.error().text);
    log::info("[Update] Downloaded and verified release {} to {}", payload.releaseId, path.string());
    return DownloadedArtifact{text::to_utf8(path.string()), file.size(), digest};
}

Result<InstalledUpdate, std::string>
update_install_downloaded(Installation& installation, const DownloadedInstallUpdatePayload& payload) {
    const auto digest =
        TRY(require_signed_artifact(installation, payload.expectedVersion, payload.expectedSha256));
    // Repeating an install that has succeeded is answered here, without the downloaded file or the
    // release service. The second member is still the version of the running program, which
    // changes only with a restart.
    if (is_in_place(installation, digest))
        return InstalledUpdate{payload.expectedVersion, installation.version};
    // Read once: what is checked is what is installed.
    const auto content = read_file(TRY(validate_download_path(installation.data, payload.artifactPath)));
    if (!content)
        return Fail("Failed to read downloaded update: " + content.error().text);
    const Updater updater(installation);
    const auto update =
        TRY(check_pinned_update(installation, updater, payload.endpoint, payload.expectedVersion));
    const auto file = as_bytes(*content);
    TRY(verify_artifact_sha256(file, digest));
    const auto verified = updater.verify(update, file);
    // A failed verification stands in for the install's result. So install() runs only on a file
    // that has passed, and both kinds of failure are reported in the same way.
    if (const auto installed = verified ? updater.install(file) : verified; !installed)
        return Fail(failure_to("install downloaded update", installed.error()));
    return InstalledUpdate{update.version, installation.version};
}

Result<Url, std::string> pinned_updater_endpoint(std::string_view endpoint, std::string_view base,
                                                 std::string_view version) {
    const auto url = Url::parse(endpoint);
    if (!url)
        return Fail("Failed to parse updater endpoint URL: " + url.error());
    const auto own = TRY(release_service_url(base, "check"));
    // Everything except the query has to agree with the address built from `base`. Credentials and
    // a fragment are refused even if the rest matches.
    if (url->scheme != own.scheme || url->host != own.host || url->effective_port() != own.effective_port() ||
        !url->username.empty() || !url->password.empty() || url->path != own.path || url->fragment)
        return Fail(std::string("Updater endpoint is not this build's release service"));

    // Only the targetVersion pairs are counted. For version 2.1.0,
    // "channel=beta&targetVersion=2.1.0" passes, while an address without the pair is refused, and
    // so is one that has it twice, even with equal values.
    auto pins = url::read_query(url->query.value_or(""));
    std::erase_if(pins, [](const auto& pair) { return pair.first != "targetVersion"; });
    if (pins.size() != 1 || pins.front().second != version)
        return Fail(std::string("Updater endpoint is not pinned to the expected version"));
    return *url;
}

} // namespace velith::update
