/*
 * Checks that a claim on a folder keeps other processes out until it is closed, even after its
 * lock file was read.
 */
#include "lib/folder_claim.h"
#include "support/temporary_folder.h"
#include "utils/files.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace velith::lib {
namespace {

// The child exits with 0 only if its claim fails and names the owner, so any other outcome, a
// crash included, counts as true here.
bool can_another_process_claim(const std::filesystem::path& folder, pid_t owner) {
    const pid_t process = ::fork();
    if (process == 0) {
        const auto claim = claim_folder(folder, {});
        ::_exit(!claim && claim.error() == owner ? 0 : 1);
    }
    int status = 0;
    ::waitpid(process, &status, 0);
    return status != 0;
}

TEST(FolderClaim, OutlastsAnotherLookAtItsFile) {
    const support::TemporaryFolder folder;
    auto claim = claim_folder(folder.path(), {});
    ASSERT_TRUE(claim);
    // Reading opens and closes the file. A POSIX record lock would be lost at that close, as it
    // goes with the first descriptor of the file that the process closes.
    EXPECT_TRUE(read_file(folder.path() / "running.lock"));
    EXPECT_FALSE(can_another_process_claim(folder.path(), ::getpid()));
    claim->close();
    EXPECT_TRUE(can_another_process_claim(folder.path(), ::getpid()));
}

} // namespace
} // namespace velith::lib
