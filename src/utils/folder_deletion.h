#pragma once

#include <cstdint>
#include <fmt/format.h>
#include <string>
#include <string_view>

namespace velith {

// How far the deletion of a folder has come. When it fails, the user has to know that some of what was in the
// folder is gone all the same.
struct FolderDeletion {
    std::uint64_t gone = 0; // entries
    std::string failed_at;  // the path below the folder, or nothing for the folder itself

    std::string failure(std::string_view why) const {
        if (gone == 0)
            return failed_at.empty() ? std::string(why)
                                     : fmt::format("Nothing in it is gone. {}: {}", failed_at, why);
        if (failed_at.empty()) // the folder itself comes last
            return fmt::format("All that was in it is gone, and the empty folder is left. {}", why);
        return fmt::format("{} in it {} gone, and the rest is left. {}: {}",
                           gone == 1 ? "1 item" : fmt::format("{} items", gone), gone == 1 ? "is" : "are",
                           failed_at, why);
    }
};

} // namespace velith
