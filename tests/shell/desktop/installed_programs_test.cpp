/*
 * Checks how the Exec line of a desktop entry and a file become the words of a command. The tests
 * write small entries into a temporary folder and pass them to command_of, which yields nothing
 * when no command may be made.
 */
#include "shell/installed_programs.h"
#include "support/temporary_folder.h"

#include <fstream>
#include <gtest/gtest.h>

namespace velith::shell {
namespace {

using Words = std::vector<std::string>;

TEST(InstalledPrograms, StartAsTheirDesktopEntriesSay) {
    const support::TemporaryFolder folder;
    const std::string entry = folder / "paint.desktop";
    const std::string file = "/tmp/a b.png";

    const struct {
        std::string exec;
        Words words;
    } rows[] = {
        {"sh %f", {"sh", file}},
        {"sh --new", {"sh", "--new", file}},
        {"sh %i --title %c @@u %U @@", {"sh", "--title", "Paint", "@@u", "file:///tmp/a%20b.png", "@@"}},
        {R"(sh "two words" --file=%F 100%%)", {"sh", "two words", "--file=" + file, "100%"}},
    };

    for (const auto& [exec, words] : rows) {
        // The temporary stream closes at the end of the statement, so the entry is complete before
        // it is read.
        std::ofstream(entry) << "[Desktop Entry]\nType=Application\nName=Paint\nExec=" << exec << "\n";
        EXPECT_EQ(command_of(entry, file), words) << exec;
    }
    EXPECT_FALSE(command_of(folder / "gone.desktop", file));
}

TEST(InstalledPrograms, LetNoShellCarryOutAFilesName) {
    const support::TemporaryFolder folder;
    const auto entry = folder / "editor.desktop";
    // Here the file's name would become part of a shell's script, so names with characters that
    // mean something to a shell are refused, while letters such as é, digits, dashes and
    // underscores pass.
    for (const std::string exec : {R"(sh -c "cat %f")", R"(sh -c 'cat "%U"')"}) {
        std::ofstream(entry) << "[Desktop Entry]\nType=Application\nName=Editor\nExec=" << exec << "\n";
        EXPECT_TRUE(command_of(entry, "/tmp/é-1_2.cfg")) << exec;
        for (const char* name : {"$(id).cfg", "`id`", "a;id", "a +!id", "it's"})
            EXPECT_FALSE(command_of(entry, std::filesystem::path("/tmp") / name)) << exec << name;
    }
}

} // namespace
} // namespace velith::shell
