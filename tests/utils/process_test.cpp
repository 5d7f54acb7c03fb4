/*
 * Starts real programs and checks what they inherit, why a start fails and when descriptors run
 * short. output_of() collects a program's output in a temporary file and returns that or the start
 * error's text, so both can be compared as strings. The tests also change the descriptor limit and
 * a signal's handling, which the whole test process shares.
 */
#include "support/temporary_folder.h"
#include "utils/descriptor.h"
#include "utils/descriptor_limit.h"
#include "utils/files.h"
#include "utils/process.h"

#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

namespace velith {
namespace {

rlim_t descriptor_limit() {
    rlimit limit;
    ::getrlimit(RLIMIT_NOFILE, &limit);
    return limit.rlim_cur;
}

// Changes the soft limit alone. The hard limit stays, so the soft one can be raised again without
// privileges.
void set_descriptor_limit(rlim_t most) {
    rlimit limit;
    ::getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = most;
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &limit), 0);
}

// What it prints, or why it didn't start.
std::string output_of(std::vector<std::string> words, const std::filesystem::path& folder = {}) {
    const support::TemporaryFolder place;
    const auto path = place / "output";
    const Descriptor output(::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
    const auto process = start_process(
        {.words = std::move(words), .folder = folder, .outputs = {{output.get(), output.get()}}});
    if (!process)
        return process.error().text;
    // The file is complete only once the process has ended, so the wait comes before the read.
    EXPECT_TRUE(wait_for_process(*process));
    return read_file(path).value_or("");
}

TEST(Processes, GetWhatTheUserWouldGiveThem) {
    set_descriptor_limit(300);
    // The program raises its own limit, yet the child must see the 300 from before, as the first
    // line of its output shows.
    raise_descriptor_limit();
    EXPECT_GT(descriptor_limit(), 300);
    // An ignored signal stays ignored across exec unless it is reset, which the all-zero SigIgn
    // mask of the child proves.
    std::signal(SIGPIPE, SIG_IGN);
    const Descriptor inherited(::open("/", O_RDONLY)); // without close-on-exec
    std::vector<Descriptor> many;                      // more than the program may have
    while (many.size() < 300)
        many.emplace_back(::open("/", O_RDONLY | O_CLOEXEC));
    // The shell lists its own descriptors: just 0, 1 and 2 may show up, neither the inherited one
    // nor any of the many.
    EXPECT_EQ(
        output_of({"sh", "-c", "ulimit -S -n; ls /proc/$$/fd; pwd; grep SigIgn /proc/$$/status"}, "/usr"),
        "300\n0\n1\n2\n/usr\nSigIgn:\t0000000000000000\n");
    std::signal(SIGPIPE, SIG_DFL);
}

TEST(Processes, SayWhyTheyDidNotStart) {
    const support::TemporaryFolder folder;
    const auto text = folder / "text";
    ASSERT_TRUE(replace_file(text, "no program"));
    ::chmod(text.c_str(), 0700);
    // The folder exists but can't be executed, the text has the execute bit but no known format,
    // and in the last case the program exists while its working folder doesn't.
    const std::tuple<std::string, std::filesystem::path, std::string> cases[] = {
        {"/no/program", "", "No such file or directory"},
        {"no-program", "", "No such file or directory"},
        {folder.path(), "", "Permission denied"},
        {text, "", "Exec format error"},
        {"/bin/true", "/no/folder", "No such file or directory"},
    };
    for (const auto& [program, place, reason] : cases)
        EXPECT_EQ(output_of({program}, place), reason) << program;
}

TEST(Descriptors, AreCountedToTheLast) {
    EXPECT_TRUE(require_spare_descriptors());
    const auto before = descriptor_limit();
    set_descriptor_limit(60);
    EXPECT_FALSE(require_spare_descriptors());
    std::vector<Descriptor> all;
    // Opens until the limit stops it, so the last element is the failed one.
    do
        all.emplace_back(::open("/dev/null", O_RDONLY | O_CLOEXEC));
    while (all.back());
    EXPECT_FALSE(require_spare_descriptors());
    const auto started = start_process({.words = {"/bin/true"}});
    // The start was tried with no descriptor free; they are given back before its error is
    // checked.
    all.clear();
    EXPECT_EQ(started.error().text, "Too many open files");
    set_descriptor_limit(before);
}

} // namespace
} // namespace velith
