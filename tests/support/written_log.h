/*
 * Sends the log to a file in a temporary folder and counts how often a text stands in it.
 */
#pragma once

#include "support/temporary_folder.h"
#include "utils/files.h"
#include "utils/log.h"

namespace velith::support {

// What the program logs from now on.
class WrittenLog {
  public:
    WrittenLog() {
        // Flushed before the switch, so that earlier lines stay out of the count.
        log::flush(30);
        log::open_file(folder_ / "log").value();
    }

    std::size_t count(std::string_view text) const {
        log::flush(30);
        const auto lines = read_file(folder_ / "log").value();
        std::size_t times = 0;
        for (std::size_t at = 0; (at = lines.find(text, at)) != lines.npos; ++at)
            ++times;
        return times;
    }

  private:
    TemporaryFolder folder_;
};

} // namespace velith::support
