#pragma once

#include "sftp/files/file_status.h"
#include "sftp/transfer/scheduler.h"
#include "utils/sha256.h"

#include <ctime>
#include <map>
#include <set>

// What velith itself has left half or empty never passes for a complete file. velith fills an empty file only
// where one of its own transfers can have left it.
//
// So a new file of which nothing has arrived is removed, and the next run goes on behind any other half. Once
// velith has ended, nobody knows its halves any more: then take_up_half() in earlier_half.h finds them, and
// the NewFilesNote tells whether an empty file can be one.
namespace velith::sftp {

// The address of the server that has the half, empty for this computer, and the file that it is to become. So
// after a lost session the next one's jobs go on with its halves, but another server's files are never taken
// for them.
using HalfPlace = std::pair<std::string, End>;

// How much of an uploaded copy was read back to check it. The next run goes on behind that while the copy is
// the same.
struct ReadBack {
    Sha256 digest;
    std::uint64_t size = 0;
    Stamp copy; // as it was then
};

// The beginning of a file that a job had copied when it failed.
struct Half {
    std::string source_path;
    FileStatus source; // as it was then
    std::uint64_t size = 0;
    std::string written_path;
    std::uint64_t most = 0;                 // of what was under way too, some may have arrived
    std::optional<ReadBack> read_back = {}; // before the connection was lost
    std::time_t noted = std::time(nullptr);
};

// What is left at all destinations. The queue's lock guards it.
class Halves {
  public:
    const Half* find(const HalfPlace& place) const;
    void note(const HalfPlace& place, Half half);
    void forget(const HalfPlace& place);

    // Whether the file was there before the job that writes into it. No job removes it then.
    void note_found(const HalfPlace& place, bool was_there);
    bool was_found(const HalfPlace& place) const;

    // When the last new file was made that is still empty.
    std::optional<std::time_t> last_empty() const;
    // Forgets the halves that lie hidden beside old files of this computer, but for those of the wanted
    // destinations, and gives their paths.
    std::vector<std::string> take_hidden(const std::set<End>& wanted);

  private:
    std::map<HalfPlace, Half> halves_;
    std::set<HalfPlace> found_files_;
};

} // namespace velith::sftp
