/*
 * Decides whether new work may start while an update waits to be installed. The public function
 * reads the pending update from the state store in the data folder, then tests how it is to be
 * installed and compares its time with the clock. It caches and writes nothing, so a changed
 * record counts from the next call.
 */
#include "update/gate.h"

#include "update/installation.h"
#include "utils/files.h"
#include "utils/json.h"
#include "utils/log.h"
#include "utils/text.h"

namespace velith::update {

namespace {

struct StoredPendingUpdate {
    std::string targetVersion;
    std::optional<std::int64_t> downloadedAt;
    bool installScheduled = false;
    std::string installMode;
    std::optional<std::int64_t> deadlineAt;
};

struct StoredUpdateState {
    std::optional<StoredPendingUpdate> pendingUpdate;
};

struct UpdateStateFile {
    std::optional<StoredUpdateState> updateState;
};

BOOST_DESCRIBE_STRUCT(StoredPendingUpdate, (),
                      (targetVersion, downloadedAt, installScheduled, installMode, deadlineAt))
BOOST_DESCRIBE_STRUCT(StoredUpdateState, (), (pendingUpdate))
BOOST_DESCRIBE_STRUCT(UpdateStateFile, (), (updateState))

std::optional<StoredPendingUpdate> read_pending_update(const std::filesystem::path& path) {
    // A missing store gives no warning, unlike one that can't be read or parsed. A path that can't
    // be checked counts as missing.
    if (std::error_code unknown; !std::filesystem::exists(path, unknown))
        return std::nullopt;
    const auto content = read_file(path);
    if (const auto readable = content ? text::check_utf8(*content) : Fail(content.error().text); !readable) {
        log::warn("[Update] Failed to read update-state file for mandatory gate: {}", readable.error());
        return std::nullopt;
    }
    const auto file = json::read<UpdateStateFile>(*content);
    if (!file)
        log::warn("[Update] Failed to parse update-state file for mandatory gate: {}", file.error());
    return file && file->updateState ? file->updateState->pendingUpdate : std::nullopt;
}

} // namespace

Result<void, std::string> ensure_mandatory_update_gate_allows(const std::filesystem::path& data,
                                                              std::string_view action, const Clock& clock) {
    const auto pending = read_pending_update(data / state_store);
    if (!pending || !pending->installScheduled || pending->installMode != "deadline")
        return {};
    // An update without a deadline of its own is due from its download time: with downloadedAt
    // 5000 and no deadlineAt, work is refused at 6000. With neither time, nothing is left to wait
    // for and work is refused too.
    const auto deadline = pending->deadlineAt ? pending->deadlineAt : pending->downloadedAt;
    if (deadline && *deadline > clock.utc_ms())
        return {};
    return Fail(
        fmt::format("A mandatory update to version {} is ready to install. Finish current work and let "
                    "the update install before starting a new {}.",
                    pending->targetVersion, action));
}

} // namespace velith::update
