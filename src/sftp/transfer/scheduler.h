#pragma once

#include "sftp/types/transfer.h"

#include <map>
#include <span>
#include <vector>

namespace velith::sftp {

// The file that a job writes. Two jobs that write one file at once destroy it.
struct Destination {
    std::string session_id; // empty for this computer
    std::string path;

    auto operator<=>(const Destination&) const = default;
};

Destination destination_of(const TransferJob& job);

// The rule of starts. The jobs of a session start in their order. A session that runs one already takes no
// second slot while another session waits. A job whose destination is being written holds nobody back.
bool may_start(const std::string& job_id, const std::map<std::string, TransferJob>& jobs,
               std::span<const std::string> job_order);

// Finds the first job that may start, without the walk through all jobs that may_start makes for each.
class Scheduler {
  public:
    // The place is the job's in the order of all. The job stays where it is until it is withdrawn.
    void add(std::uint64_t place, const TransferJob& job);
    void withdraw(std::uint64_t place, const TransferJob& job);

    const TransferJob* next(std::span<const TransferJob> running) const;

  private:
    using Waiting = std::map<std::uint64_t, const TransferJob*>;

    std::map<std::string, Waiting> by_session_; // none of them is empty
};

} // namespace velith::sftp
