#pragma once

#include "error/app_error.h"
#include "key_manager/stale_owner.h"
#include "sftp/manager/session.h"
#include "sftp/transfer/queue.h"

#include <map>
#include <vector>

namespace velith::sftp {

// The open file sessions of the signed-in account.
class SftpSessionManager {
  public:
    explicit SftpSessionManager(shell::App app, StallLimit stall_limit = {});

    TransferQueue& transfer_queue() { return transfer_queue_; }

    Result<std::shared_ptr<StoredSftpSession>, AppError> get_session(const std::string& session_id);
    Result<std::shared_ptr<SftpClient>, AppError> get_active_sftp(const std::string& session_id);

    Result<std::string, AppError> get_session_state(const std::string& session_id);
    Result<void, AppError> set_current_directory(const std::string& session_id, const std::string& path);

    std::size_t session_count() { return table_.lock()->sessions.size(); }

    std::uint64_t owner_epoch() { return table_.lock()->owner_epoch; }

    // A session that was opened for another account than the present one is hung up instead.
    Result<void, key_manager::StaleOwner> add_session_for_owner(std::uint64_t epoch,
                                                                std::shared_ptr<StoredSftpSession> session);

    Result<void, AppError> close_session(const std::string& session_id);
    // Cancels all transfers that run, and hangs the sessions up in the background. Returns their ids at once.
    std::vector<std::string> close_all_for_owner(std::uint64_t epoch);

  private:
    // Both are under one lock, so a session is either stored before a change of account or refused after it.
    struct Table {
        std::map<std::string, std::shared_ptr<StoredSftpSession>> sessions;
        std::uint64_t owner_epoch = 0;
    };

    Guarded<Table> table_{Rank::sftp_sessions};
    TransferQueue transfer_queue_; // last: its threads look into the table
};

} // namespace velith::sftp
