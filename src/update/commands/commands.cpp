/*
 * Binds the update functions to the command names under which they are called. An update passes
 * through three of them in order: update_verify_manifest_signature keeps a manifest whose
 * signature verifies, then update_download_artifact and update_install_downloaded refuse a digest
 * that no kept manifest names. The other handlers describe the installation, report that the page
 * is up, clear old downloads and count the work that a restart would interrupt.
 */
#include "update/commands/commands.h"

#include "sftp/manager/manager.h"
#include "sftp/watcher/watcher.h"
#include "ssh/session/manager.h"
#include "ssh/tunnel/manager.h"
#include "update/agent_work.h"
#include "update/artifacts.h"
#include "update/pending_folder.h"
#include "update/run_marker.h"
#include "update/verified_manifest.h"
#include "utils/log.h"

#include <algorithm>
#include <unistd.h>

namespace velith::update {

// What a restart would cut off.
struct UpdateRuntimeActivitySnapshot {
    std::size_t activeSshSessions = 0;
    std::size_t activeSftpSessions = 0;
    std::size_t activeSftpJobs = 0;
    std::size_t activeSftpWatchers = 0;
    std::size_t activeTunnels = 0;
    json::Omitted<std::size_t> activeAgentActions; // absent when there are none
};

BOOST_DESCRIBE_STRUCT(UpdateRuntimeActivitySnapshot, (),
                      (activeSshSessions, activeSftpSessions, activeSftpJobs, activeSftpWatchers,
                       activeTunnels, activeAgentActions))

namespace {

Result<std::string, Refusal> version(Installation& installation) {
    return installation.version;
}

// "program" when velith can replace its own file, "system" when it must be updated the way it was installed.
Result<std::optional<std::string>, Refusal> bundle_type(Installation& installation) {
    // Without keys no type is given at all, which differs from "system".
    if (!installation.has_keys())
        return std::nullopt;
    // Putting a new file in the place of an old one needs write permission on the folder, so the
    // folder is tested and not the program file. access() answers for the real user of the
    // process.
    return ::access(installation.program.parent_path().c_str(), W_OK) == 0 ? "program" : "system";
}

Result<void, Refusal> update_report_frontend_ready(RunGuard& guard) {
    guard.frontend_ready();
    return {};
}

Result<bool, std::string> update_verify_manifest_signature(Installation& installation,
                                                           const std::string& message,
                                                           const std::string& signature,
                                                           const std::string& key_id) {
    // A signature that doesn't match gives false, while an error in the check itself is passed on
    // by TRY.
    if (!TRY(verify_manifest_signature(installation.manifest_keys, key_id, message, signature)))
        return false;
    // The signature is good even if the manifest can't be stored, so the answer stays true. A
    // later download may then fail with "checksum_mismatch: ", as it looks for the stored
    // manifest.
    if (const auto kept = verified_manifest::record(installation.data, message, signature, key_id); !kept)
        log::warn("[Update] Verified manifest not kept: {}", kept.error());
    return true;
}

Result<std::vector<std::string>, std::string>
update_prune_downloaded_artifacts(Installation& installation, const std::optional<std::string>& keep) {
    return prune_downloads(installation.data, keep.value_or(""));
}

// Lists the final states, so a status that is added to the enum counts as unfinished until it is
// named here.
bool is_unfinished(const sftp::TransferJob& job) {
    using enum sftp::JobStatus;
    return job.status != Completed && job.status != Failed && job.status != Cancelled;
}

Result<UpdateRuntimeActivitySnapshot, Refusal>
update_get_runtime_activity_snapshot(ssh::SshSessionManager& terminals, sftp::SftpSessionManager& files,
                                     sftp::FileWatcherManager& watchers, ssh::tunnel::TunnelManager& tunnels,
                                     AgentWork& agents) {
    // Read once, so that the test for zero and the stored number agree. `count` has to be set,
    // since calling an empty std::function throws.
    const auto actions = agents.count();
    // The values are given by position and have to follow the order of the members. They are read
    // one after another, so work that starts or ends meanwhile may be counted in part.
    return UpdateRuntimeActivitySnapshot{terminals.session_count(),
                                         files.session_count(),
                                         static_cast<std::size_t>(std::ranges::count_if(
                                             files.transfer_queue().list_all_jobs(), is_unfinished)),
                                         watchers.watcher_count(),
                                         tunnels.forward_count(),
                                         actions > 0 ? std::optional(actions) : std::nullopt};
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("plugin:app|version", {}, version);
    commands.add("plugin:app|bundle_type", {}, bundle_type);
    commands.add("update_report_frontend_ready", update_report_frontend_ready);
    commands.add("update_verify_manifest_signature", update_verify_manifest_signature);
    // This handler and the next come straight from update/artifacts.h, the others are defined
    // above.
    commands.add("update_download_artifact", update_download_artifact);
    commands.add("update_install_downloaded", update_install_downloaded);
    commands.add("update_prune_downloaded_artifacts", update_prune_downloaded_artifacts);
    commands.add("update_get_runtime_activity_snapshot", update_get_runtime_activity_snapshot);
}

} // namespace velith::update
