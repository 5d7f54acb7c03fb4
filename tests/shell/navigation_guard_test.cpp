/*
 * Checks which addresses a window may move to and which blobs count as the page's own. The
 * refusals are read back from a log file, because what the log says matters as much as the
 * decision: it names scheme and host, and leaves out ports, paths and queries, which may hold
 * secrets.
 */
#include "shell/navigation_guard.h"
#include "support/temporary_folder.h"
#include "utils/log.h"

#include <fstream>
#include <gtest/gtest.h>

namespace velith::shell {
namespace {

TEST(NavigationGuard, KeepsWindowsOnTheFrontEnd) {
    const support::TemporaryFolder folder;
    ASSERT_TRUE(log::open_file(folder / "log"));

    const struct {
        const char *url, *refused; // what the log names, nothing for an allowed one
    } rows[] = {
        {"velith-app://localhost", ""},
        {"velith-app://localhost/hosts?a=b#c", ""},
        {"about:blank", ""},
        {"http://velith-app.localhost:1/x", "http://velith-app.localhost"},
        {"velith-app://example.com/secret", "velith-app://example.com"},
        {"velith-app://localhost@example.com/secret", "velith-app://example.com"},
        {"https://velith-app.localhost.example.com/secret", "https://velith-app.localhost.example.com"},
        {"https://example.com/secret?secret", "https://example.com"},
        {"http://localhost/", "http://localhost"},
        {"about:srcdoc", "about://"},
        {"file:///etc/secret", "file://"},
        {"data:text/html,secret", "data://"},
        {"javascript:secret", "javascript://"},
        {"velith://callback?code=secret", "velith://callback"},
        {"secret", "://"},
        {"secret path?x=https:y", "://"},
        {"", "://"},
    };

    std::string expected;
    for (const auto& [url, refused] : rows) {
        // An empty text starts with its terminating zero, so the expression is true for rows that
        // expect no refusal.
        EXPECT_EQ(may_navigate("main", url), !*refused) << url;
        if (*refused)
            expected += "[NavGuard] Refused navigation of 'main' to " + std::string(refused) + "\n";
    }

    // The log has to be flushed before the file is read, or lines could still be missing.
    log::flush(60);
    std::ifstream file(folder / "log");
    std::string logged;
    for (std::string line; std::getline(file, line);)
        logged += line.substr(line.find('[')) + "\n";
    EXPECT_EQ(logged, expected);
}

TEST(NavigationGuard, KnowsThePagesOwnFiles) {
    // The origin inside the blob address has to match as a whole: a longer host that merely begins
    // with it is refused, and so is the plain address without "blob:".
    EXPECT_TRUE(is_own_blob("blob:velith-app://localhost/1"));
    EXPECT_FALSE(is_own_blob("blob:velith-app://localhost.example.com/1"));
    EXPECT_FALSE(is_own_blob("blob:https://example.com/1"));
    EXPECT_FALSE(is_own_blob("velith-app://localhost/1"));
}

} // namespace
} // namespace velith::shell
