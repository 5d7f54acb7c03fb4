#include "sftp/manager/manager.h"

#include "utils/log.h"
#include "utils/tasks.h"

namespace velith::sftp {

namespace {

constexpr char account_switched[] = "Account switched";

AppError unknown(const std::string& session_id) {
    return AppError::NotFound("SFTP session " + session_id);
}

} // namespace

SftpSessionManager::SftpSessionManager(shell::App app, StallLimit stall_limit)
    : transfer_queue_(std::move(app), std::bind_front(&SftpSessionManager::get_active_sftp, this),
                      stall_limit) {
    log::info("[SFTP] Creating new SftpSessionManager");
}

Result<std::shared_ptr<StoredSftpSession>, AppError>
SftpSessionManager::get_session(const std::string& session_id) {
    const auto table = table_.lock();
    const auto found = table->sessions.find(session_id);
    if (found == table->sessions.end())
        return Fail(unknown(session_id));
    return found->second;
}

Result<std::shared_ptr<SftpClient>, AppError>
SftpSessionManager::get_active_sftp(const std::string& session_id) {
    return TRY(get_session(session_id))->active_sftp();
}

Result<std::string, AppError> SftpSessionManager::get_session_state(const std::string& session_id) {
    log::debug("[SFTP] get_session_state: Getting state for session {}", session_id);
    const auto session = TRY(get_session(session_id));
    auto path = *session->current_dir.lock();
    log::debug("[SFTP] get_session_state: Current directory is {}", path);
    return path;
}

Result<void, AppError> SftpSessionManager::set_current_directory(const std::string& session_id,
                                                                 const std::string& path) {
    log::debug("[SFTP] set_current_directory: Setting directory for session {} to {}", session_id, path);
    const auto session = TRY(get_session(session_id));
    *session->current_dir.lock() = path;
    log::debug("[SFTP] set_current_directory: Successfully updated to {}", path);
    return {};
}

Result<void, key_manager::StaleOwner>
SftpSessionManager::add_session_for_owner(std::uint64_t epoch, std::shared_ptr<StoredSftpSession> session) {
    const auto session_id = session->info.lock()->sessionId;
    auto table = table_.lock();
    if (table->owner_epoch != epoch) {
        table.unlock();
        log::warn(
            "[SFTP] open_session_from_host_entry: Session was opened for a previous account; closing it");
        session->hang_up(account_switched);
        return Fail(key_manager::StaleOwner());
    }
    table->sessions.emplace(session_id, std::move(session));
    log::info("[SFTP] open_session_from_host_entry: Session {} stored (total sessions: {})", session_id,
              table->sessions.size());
    return {};
}

Result<void, AppError> SftpSessionManager::close_session(const std::string& session_id) {
    log::info("[SFTP] close_session: Closing SFTP session {}", session_id);
    auto table = table_.lock();
    const auto taken = table->sessions.extract(session_id);
    const auto remaining = table->sessions.size();
    table.unlock();
    if (!taken) {
        log::warn("[SFTP] close_session: Session {} not found", session_id);
        return Fail(unknown(session_id));
    }
    const auto await_uploads = transfer_queue_.cancelled_uploads_of(session_id);
    await_uploads();
    taken.mapped()->hang_up("SFTP session closed");
    log::info("[SFTP] close_session: Session {} closed (remaining: {})", session_id, remaining);
    return {};
}

std::vector<std::string> SftpSessionManager::close_all_for_owner(std::uint64_t epoch) {
    auto taken = std::exchange(*table_.lock(), Table{.owner_epoch = epoch}).sessions;
    transfer_queue_.cancel_running_jobs();
    std::vector<std::string> session_ids;
    std::vector<std::function<void()>> uploads;
    for (const auto& [id, session] : taken) {
        session_ids.push_back(id);
        uploads.push_back(transfer_queue_.cancelled_uploads_of(id));
    }
    if (!taken.empty()) {
        log::info("[SFTP] close_all_for_owner: Closing {} SFTP session(s) of the previous account",
                  taken.size());
        tasks::spawn([taken = std::move(taken), uploads = std::move(uploads)] {
            for (const auto& await_uploads : uploads)
                await_uploads();
            for (const auto& [id, session] : taken)
                session->hang_up(account_switched);
        });
    }
    return session_ids;
}

} // namespace velith::sftp
