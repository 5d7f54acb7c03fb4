/*
 * Tracks across starts whether runs of a version ended well, by means of two small files in one
 * folder. begin_run leaves a marker and counts the unconfirmed starts before it; end_run notes the
 * marker's version as good and removes the marker. RunGuard decides when end_run is called: after
 * the page was ready and the healthy time has passed, or when confirm is called from outside.
 */
#include "update/run_marker.h"

#include "update/read_record.h"
#include "utils/descriptor.h"
#include "utils/log.h"
#include "utils/version.h"

#include <fcntl.h>
#include <unistd.h>

namespace velith::update {

namespace run_marker {

namespace {

struct ConfirmedGood {
    std::string version;
};

BOOST_DESCRIBE_STRUCT(ConfirmedGood, (), (version))

std::filesystem::path confirmed_path(const std::filesystem::path& marker_path) {
    return marker_path.parent_path() / "confirmed-good.json";
}

// Every start pays for this, so it doesn't wait for the disk. A half-written file counts as none.
Result<void, IoError> write_in_place(const std::filesystem::path& path, std::string_view content) {
    const Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    if (!file)
        return Fail(IoError::last());
    return write_all(file.get(), content);
}

} // namespace

std::filesystem::path path_in(const std::filesystem::path& data) {
    return data / "updates" / "run.marker";
}

std::optional<RunMarker> read(const std::filesystem::path& path) {
    return read_record<RunMarker>(path);
}

void write(const std::filesystem::path& path, const RunMarker& marker) {
    std::error_code failed;
    std::filesystem::create_directories(path.parent_path(), failed);
    const Result<void, IoError> written =
        failed ? Fail(IoError::from_code(failed.value())) : write_in_place(path, json::to_text(marker));
    if (!written)
        log::warn("Failed to write run marker {:?}: {}", path.string(), written.error().text);
}

RunMarker begin_run(const std::filesystem::path& path, const std::string& version) {
    RunMarker marker{version};
    // A marker still here means that the last run was not confirmed. For the same version its
    // counts carry on, rollbackAttempts included: crashes 1 becomes 2. Another version starts
    // again from zero. The count stops at its maximum and doesn't wrap to 0.
    if (const auto left = read(path); left && left->version == version) {
        marker = *left;
        if (marker.crashes < UINT32_MAX)
            ++marker.crashes;
    }
    write(path, marker);
    return marker;
}

void end_run(const std::filesystem::path& path) {
    // The version must be read before the marker is unlinked. If noting it fails, the marker is
    // still removed.
    if (const auto marker = read(path))
        if (auto written =
                write_in_place(confirmed_path(path), json::to_text(ConfirmedGood{marker->version}));
            !written)
            log::warn("Failed to record the confirmed version: {}", written.error().text);
    // A missing marker is no error, since the timer and a later confirm may both come here.
    if (::unlink(path.c_str()) < 0 && errno != ENOENT) {
        const auto error = IoError::last();
        log::warn("Failed to remove run marker {:?}: {}", path.string(), error.text);
    }
}

std::optional<std::string> confirmed_good_version(const std::filesystem::path& path) {
    const auto confirmed = read_record<ConfirmedGood>(confirmed_path(path));
    return confirmed && Version::parse(confirmed->version) ? std::optional(confirmed->version) : std::nullopt;
}

} // namespace run_marker

void RunGuard::frontend_ready() {
    // Later reports neither restart the timer nor start a second one.
    if (ready_reported_.exchange(true))
        return;
    // The task uses this object's members; timer_ is declared last and so is destroyed before
    // them.
    timer_ = tasks::Task([this](std::stop_token stop) {
        if (tasks::wait_for(stop, healthy_after_))
            confirm();
    });
}

void RunGuard::confirm() {
    if (ready_reported_ && !has_failed_)
        run_marker::end_run(marker_path_);
}

} // namespace velith::update
