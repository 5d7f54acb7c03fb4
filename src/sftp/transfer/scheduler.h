#pragma once

#include "sftp/types/transfer.h"

#include <map>
#include <span>
#include <vector>

namespace velith::sftp {

// The file that a job reads, or the one that it writes. Two jobs that write one file at once destroy it. The
// session isn't compared, since two sessions may lead to one server, or to servers that share a folder.
struct End {
    bool is_remote = false;
    std::string path;

    auto operator<=>(const End&) const = default;
};

End source_of(const TransferJob& job);
End destination_of(const TransferJob& job);

// Finds the next job to start: the jobs of a session start in their order, and a session that runs one
// already takes no second slot while another session waits. A job whose destination is being written waits
// without blocking those behind it.
class Scheduler {
  public:
    using Waiting = std::map<std::uint64_t, const TransferJob*>; // by place

    // `place` is the job's position among all jobs. The job must stay at its address until it is withdrawn.
    void add(std::uint64_t place, const TransferJob& job);
    void withdraw(std::uint64_t place, const TransferJob& job);

    const TransferJob* next(std::span<const TransferJob> running) const;
    const Waiting& waiting(const std::string& session_id) const;

  private:
    std::map<std::string, Waiting> by_session_; // none of them is empty
};

} // namespace velith::sftp
