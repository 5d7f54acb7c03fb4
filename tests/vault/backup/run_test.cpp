/*
 * Runs the automatic backup on real files and checks what it writes, skips, clears away and leaves
 * alone. The fixture turns the backup on, then run() calls run_core with a made-up time and day,
 * so weeks pass at once, and returns a short text to compare. Tests change an entry where the next
 * run must find something new, and compare the folder through files(). while_writing() steps in
 * halfway through a write, and the last fixture puts the folder on a drive of its own.
 */
#include "local_vault.h"
#include "support/comes_true.h"
#include "support/keys.h"

#include <csignal>
#include <future>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/wait.h>

namespace velith::vault::backup_auto {
namespace {

using namespace std::chrono;
using Files = std::map<std::string, std::string>;

const Day today = 2024y / March / 5;

class DailyRun : public LocalVault {
  protected:
    DailyRun() { enable(folder_); }

    // "written", "skipped" or the failure, and the time that is told.
    std::string run(std::int64_t now, Day day = today) {
        const auto result = run_core(account_, teams_, home_ / "data", user_, contents_, now, day);
        if (!result)
            return outcome(result);
        EXPECT_EQ(result->fileName, result->written ? std::optional(name_of(day)) : std::nullopt);
        return fmt::format("{} {}", result->written ? "written" : "skipped",
                           result->lastBackupAt.value_or(-1));
    }

    // Reads the settings at each call, since the name depends on them and a test may have changed
    // them.
    std::string name_of(Day day) const { return file_name(series_of(config(), user_), day); }

    fs::path of_age(int age) const { return folder_ / name_of(today - days(age)); }

    // Sorted by path, so std::ranges::includes() can tell whether each earlier path is still there
    // with the same content. What cannot be read counts as empty.
    Files files() const {
        Files all;
        for (const auto& entry : fs::directory_iterator(folder_))
            all[entry.path()] = read_file(entry.path()).value_or("");
        return all;
    }

    // When the next backup is written and doesn't have its name yet.
    void while_writing(std::function<void()> work) {
        // Only a flush below folder_ counts, so writing the settings does not set it off. The work
        // is taken out before it is called, so it runs once, even if it writes a backup itself.
        steps_.while_flushing = [this, work](const std::string& path) mutable {
            if (work && path.starts_with(folder_.native()))
                std::exchange(work, nullptr)();
        };
    }

    const fs::path folder_ = home_ / "backups";
};

TEST_F(DailyRun, WritesAFileThatOpensWithThePasswordAlone) {
    steps_.derivations = 0;
    const auto answer = json::read<AutoBackupRunResult>(call("auto_run", rows())).value();
    EXPECT_EQ(steps_.derivations, 0);
    ASSERT_EQ(answer.fileName, name_of(local_day(answer.lastBackupAt.value())));
    EXPECT_EQ(status(folder_ / *answer.fileName).permissions(), fs::perms(0600));
    EXPECT_TRUE(opened(read_file(folder_ / *answer.fileName).value()).contains("web1"));
    EXPECT_EQ(files().size(), 1u);
}

TEST_F(DailyRun, WritesOnlyWhatIsNotThereYet) {
    add_host("I", "{}");
    EXPECT_EQ(run(1), "written 1");
    const auto first = files();
    // The same entries in another order are no change. A day later the run still writes no file,
    // but it moves lastBackupAt on.
    std::ranges::reverse(contents_.entries);
    // The digest leaves the nonces out, so this would show only if the record were opened.
    const auto nonce = std::exchange(contents_.entries[0].cekNonce, "broken");
    EXPECT_EQ(run(2, today + days(1)), "skipped 2");
    EXPECT_EQ(files(), first);
    EXPECT_EQ(config().lastBackupAt, 2);
    contents_.entries[0].cekNonce = nonce;

    // Each of these alone must bring a new file. One that is gone, is a link or is two bytes short
    // does not count as the last backup, though the entries are the same. Turning the backup on
    // comes last because its file joins the earlier one.
    const std::function<void()> reasons[] = {
        [&] { contents_.entries[0].favorite = true; },
        [&] { remove(of_age(0)); },
        [&] { remove_all(folder_); },
        [&] { rename(of_age(0), home_ / "moved"), create_symlink(home_ / "moved", of_age(0)); },
        [&] { resize_file(of_age(0), file_size(of_age(0)) - 2); },
        [&] { enable(folder_); },
    };
    for (const auto& reason : reasons) {
        reason();
        EXPECT_EQ(run(3), "written 3");
        EXPECT_EQ(run(4), "skipped 4");
    }
    EXPECT_EQ(files().size(), 2u); // with the one from before it was turned on anew
}

TEST_F(DailyRun, ReplacesOnlyWhatItsPresentSettingsWroteLast) {
    int changes = 0;
    const auto run_changed = [&](Day day) {
        contents_.entries[0].sortOrder = ++changes;
        EXPECT_EQ(run(1, day), "written 1");
    };
    std::set<std::string> kept;
    // The first run adds a file and the second replaces that one. Contents are compared, not
    // paths: when the clock returns to tomorrow, the earlier file of that day must survive
    // although the new one takes its name.
    const auto run_twice = [&](Day day) {
        run_changed(day);
        run_changed(day);
        std::set<std::string> present;
        for (const auto& [path, content] : files())
            present.insert(content);
        EXPECT_TRUE(std::ranges::includes(present, kept));
        EXPECT_EQ(present.size(), kept.size() + 1);
        kept = present;
    };
    for (const int day : {1, 0, 1}) // the clock is a day ahead for a while
        run_twice(today + days(day));
    for (const char* password : {"second password", "third password"}) {
        enable(folder_, password);
        run_twice(today + days(1));
    }

    for (int day = 2; day < 40; ++day)
        run_changed(today + days(day));
    EXPECT_EQ(files().size(), 10u);
}

TEST_F(DailyRun, ClearsAwayItsOwnOldFilesAndNothingElse) {
    for (int age = 1; age < 40; ++age)
        replace_file(of_age(age), "old").value();
    // A link and a directory whose names fit are still not backups to clear, so both stay although
    // they are over four weeks old.
    create_symlink(of_age(1), of_age(50));
    create_directory(of_age(51));
    const auto leftover = [&](int age, const std::string& id = "0b5f2c6e-8a1d-4c3b-9e7f-1a2b3c4d5e6f") {
        return folder_ / ("." + name_of(today - days(age)) + "." + id + ".tmp");
    };
    // Of the half-written files, those two and sixty days old go, while yesterday's stays. So do
    // the directory and the one whose id has another form.
    for (const int age : {1, 2, 60})
        replace_file(leftover(age), "half").value();
    create_directory(leftover(3));
    replace_file(leftover(4, "mine"), "somebody's").value();
    std::set<std::string> kept = {folder_ / file_name("other", today - days(52)),
                                  folder_ / ("velith-auto-" + user_ + "-2024-1-2.velith-vault")};
    for (const auto& path : kept)
        replace_file(path, "somebody's").value();
    kept.insert({leftover(1), leftover(3), leftover(4, "mine")});
    for (const int age : {0, 1, 2, 3, 4, 5, 6, 7, 14, 21, 50, 51})
        kept.insert(of_age(age));

    EXPECT_EQ(run(1), "written 1");
    std::set<std::string> left;
    for (const auto& [path, content] : files())
        left.insert(path);
    EXPECT_EQ(left, kept);
}

TEST_F(DailyRun, KeepsItsFilesWhateverAnotherUserPutsBesideThem) {
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root can make another user's files";
    // Seven files dated in the future belong to user 1000. If they counted, they would take the
    // places of the newest seven and push out the three own ones. With today's file, 7 + 3 + 1 =
    // 11 must be left.
    for (int age = -7; age < 4; ++age) {
        if (age == 0)
            continue;
        replace_file(of_age(age), "").value();
        ASSERT_EQ(::chown(of_age(age).c_str(), age < 0 ? 1000 : 0, -1), 0);
    }
    EXPECT_EQ(run(1), "written 1");
    EXPECT_EQ(files().size(), 11u);
}

TEST_F(DailyRun, LeavesTheFilesOfTheAccountsOtherComputers) {
    ASSERT_EQ(run(1), "written 1");
    const auto of_the_other = files();
    remove(config_file()); // another computer has settings of its own
    enable(folder_, "another password");
    for (int day = 0; day < 40; ++day) {
        contents_.entries[0].sortOrder = day;
        EXPECT_EQ(run(day, today + days(day)), fmt::format("written {}", day));
    }
    // The first file is 39 days old in the end, and shares its day with the first run under the
    // new settings, yet its path and content are unchanged.
    EXPECT_TRUE(std::ranges::includes(files(), of_the_other));
}

TEST_F(DailyRun, LeavesFilesWhoseNamesAllComputersUsedInEarlierVersions) {
    ASSERT_EQ(run(1), "written 1");
    const auto own = of_age(0);
    auto settings = config();
    // Settings without a computer, whose last file is named by the user alone. Even that one,
    // dated today, must not be replaced.
    settings.computer.reset();
    settings.auto_->lastFile = file_name(user_, today);
    replace_file(config_file(), json::to_pretty_text(settings)).value();
    for (int age = 0; age < 40; ++age)
        copy_file(own, folder_ / file_name(user_, today - days(age)));
    const auto before = files();
    contents_.entries[0].sortOrder = 1;
    EXPECT_EQ(run(2), "written 2");
    EXPECT_TRUE(std::ranges::includes(files(), before));
}

TEST_F(DailyRun, KeepsTheLastWholeBackupHoweverManyIncompleteOnesFollow) {
    add_host("I", "{}");
    ASSERT_EQ(run(1), "written 1");
    const auto whole = files();
    const auto key = std::exchange(contents_.entries[1].encryptedCek, "");
    const auto run_on = [&](int day) {
        contents_.entries[0].sortOrder = day;
        return run_core(account_, teams_, home_ / "data", user_, contents_, day, today + days(day)).value();
    };
    for (int day = 0; day < 40; ++day)
        EXPECT_EQ(run_on(day).unreadable, std::vector<std::string>{"I"});
    EXPECT_TRUE(std::ranges::includes(files(), whole));
    EXPECT_EQ(files().size(), 11u);
    EXPECT_EQ(config().unreadable, std::vector<std::string>{"I"});
    // Nothing has changed since the last run, so no file is written, yet the answer still has to
    // name what the last one lacks.
    const auto unchanged = run_on(39);
    EXPECT_EQ(std::pair(unchanged.written, unchanged.unreadable),
              std::pair(false, std::vector<std::string>{"I"}));
    EXPECT_TRUE(call("status").ends_with(R"("unreadable":["I"]})"));

    contents_.entries[1].encryptedCek = key;
    // A backup by hand, which lacks nothing, says nothing of the automatic one.
    record_backup(home_ / "data", user_, 40, {}).value();
    EXPECT_EQ(run(40, today + days(40)), "written 40");
    EXPECT_TRUE(config().unreadable.empty());
    EXPECT_TRUE(std::ranges::includes(files(), whole)); // its "I" may be gone from the vault by now
}

TEST_F(DailyRun, ChangesNothingWithoutAReadableEntry) {
    ASSERT_EQ(run(1), "written 1");
    for (int age = 1; age < 40; ++age)
        replace_file(of_age(age), "old").value();
    const auto before = std::pair(files(), read_file(config_file()));

    contents_.entries[0].payloadAad += "x";
    EXPECT_EQ(run(2), "None of the entries could be read");
    contents_.entries.clear();
    EXPECT_EQ(run(2), "skipped 1");
    // The list is still empty, which gave no failure before, so the key is checked even when there
    // is nothing to back up.
    account_.lock()->set_session(test::data_key(), user_, 1);
    EXPECT_EQ(run(2), "The automatic backup was turned on under another vault key: turn it off and on again");
    EXPECT_EQ(std::pair(files(), read_file(config_file())), before);
}

TEST_F(DailyRun, HoldsNoLockAndHasReplacedNothingWhileItWrites) {
    ASSERT_EQ(run(1), "written 1");
    const auto before = std::pair(read_file(of_age(0)), read_file(config_file()));
    add_host("I", "{}");
    while_writing([&] {
        ASSERT_TRUE(account_.try_lock());
        ASSERT_TRUE(teams_.try_lock());
        EXPECT_EQ(std::pair(read_file(of_age(0)), read_file(config_file())), before);
        // The run began with the backup turned on. When it records its time, it must keep the
        // change made meanwhile and not turn the backup on again.
        call("auto_disable");
    });
    EXPECT_EQ(run(2), "written 2");
    EXPECT_EQ(config().lastBackupAt, 2);
    EXPECT_FALSE(config().auto_);
}

TEST_F(DailyRun, ThatIsKilledLeavesTheLastBackupAndTheNextOneClearsUp) {
    ASSERT_EQ(run(1), "written 1");
    const auto backups = files();
    const auto settings = read_file(config_file());
    add_host("I", "{}");
    // The kill happens in a child process, which shares the folder but not the memory, so no hook
    // is left for the runs below. SIGKILL lets nothing tidy up, hence the half-written file.
    EXPECT_EXIT((while_writing([] { ::raise(SIGKILL); }), run(2)), testing::KilledBySignal(SIGKILL), "");
    auto left = files();
    EXPECT_EQ(left.size(), 2u);
    std::erase_if(left, [](const auto& file) { return file.first.ends_with(".tmp"); });
    EXPECT_EQ(left, backups);
    EXPECT_EQ(read_file(config_file()), settings);

    EXPECT_EQ(run(3), "written 3");
    EXPECT_TRUE(opened(read_file(of_age(0)).value()).contains(R"("id":"I")"));
    // A run that writes nothing clears up too: the leftover is two days old by then.
    EXPECT_EQ(run(4, today + days(2)), "skipped 4");
    EXPECT_EQ(files().size(), 1u);
}

TEST_F(DailyRun, GivesWayToABackupThatWasTurnedOnAnew) {
    Files of_the_new_one;
    while_writing([&] {
        enable(folder_, "another password");
        EXPECT_EQ(run(2), "written 2");
        of_the_new_one = {{of_age(0), read_file(of_age(0)).value()}};
    });
    // The outer run finds that its settings are no longer the present ones, gives up its file and
    // tells the time of the inner run.
    EXPECT_EQ(run(1), "skipped 2");
    EXPECT_EQ(files(), of_the_new_one);
    EXPECT_EQ(config().lastBackupAt, 2);
}

TEST_F(DailyRun, DoesNotTurnItselfOffWhenItsSettingsCannotBeRead) {
    // A link to itself makes reading fail with ELOOP. That must not pass for missing settings, nor
    // may the link be replaced by new ones.
    while_writing([&] { remove(config_file()), create_symlink(config_file(), config_file()); });
    EXPECT_EQ(run(1), "Failed to save backup: Too many levels of symbolic links");
    EXPECT_TRUE(is_symlink(config_file()));
}

// Mounts of this thread and of those it starts. Nobody else sees them, and none outlives the program.
class OwnDrive : public DailyRun {
  protected:
    void SetUp() override {
        // The mounts are made private as well, or those of the tests could spread to the rest of
        // the system.
        if (::unshare(CLONE_NEWNS) < 0 || ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) < 0)
            GTEST_SKIP() << "nothing can be mounted here";
    }

    void TearDown() override {
        // Zero means there is no server and -1 that fork failed; kill() would take these for the
        // whole process group and for every process it may signal.
        if (server_ > 0) {
            ::kill(server_, SIGKILL);
            ::waitpid(server_, nullptr, 0);
        }
        ::umount2(folder_.c_str(), MNT_DETACH);
        ::umount2((home_ / "fuse").c_str(), MNT_DETACH);
    }

    // Like a network drive, the folder is then served by a process.
    bool serve_folder() {
        create_directory(home_ / "served");
        create_directory(home_ / "fuse");
        if (::access("/dev/fuse", R_OK | W_OK) < 0 ||
            ::mount("fusectl", (home_ / "fuse").c_str(), "fusectl", 0, nullptr) < 0)
            return false;
        const auto served = home_ / "served";
        const auto unmounted = device();
        server_ = ::fork();
        // The server dies with the test. It stays in the foreground, so this process id is the one
        // to stop later, and with both timeouts at 0 the kernel asks it again instead of using
        // remembered answers.
        if (server_ == 0) {
            ::prctl(PR_SET_PDEATHSIG, SIGKILL);
            ::execlp("bindfs", "bindfs", "-f", "-o", "attr_timeout=0,entry_timeout=0", served.c_str(),
                     folder_.c_str(), nullptr);
            ::_exit(1);
        }
        bool has_ended = false;
        support::comes_true(
            [&] { return device() != unmounted || (has_ended = ::waitpid(server_, nullptr, WNOHANG)); });
        // waitpid() has already collected the process, and its number may be used again.
        if (has_ended)
            server_ = 0;
        // The kernel names a FUSE connection by the minor number of its device, and the file there
        // holds the number of requests still open.
        requests_ = home_ / "fuse" / std::to_string(minor(device())) / "waiting";
        return device() != unmounted;
    }

    dev_t device() const {
        struct stat status{};
        ::stat(folder_.c_str(), &status);
        return status.st_dev;
    }

    // Runs the work against the stopped server, and gives its answer once the server is back.
    std::string with_drive_gone(const std::function<std::string()>& work) {
        // The drive must be idle first, so that a later number other than 0 comes from the work.
        EXPECT_TRUE(support::comes_true([&] { return read_file(requests_) == "0\n"; }));
        ::kill(server_, SIGSTOP);
        ::waitpid(server_, nullptr, WUNTRACED);
        auto answer = std::async(std::launch::async, work);
        EXPECT_TRUE(support::comes_true([&] { return read_file(requests_) != "0\n"; }));
        const bool is_free = account_.try_lock().has_value() && teams_.try_lock().has_value();
        EXPECT_TRUE(is_free);
        // If a lock were held, the command would wait for it forever, as its holder waits for the
        // server. A failed check still lets SIGCONT go out, so the thread can end.
        if (is_free)
            EXPECT_TRUE(call("export", passwords() + rows() + ",'complete':true")
                            .ends_with(R"("count":1,"unreadable":[]})"));
        ::kill(server_, SIGCONT);
        return answer.get();
    }

    pid_t server_ = 0;
    fs::path requests_;
};

TEST_F(OwnDrive, ThatIsFullKeepsWhatItHad) {
    ASSERT_EQ(::mount("tmpfs", folder_.c_str(), "tmpfs", 0, "size=1m"), 0);
    ASSERT_EQ(run(1), "written 1");
    const auto before = std::pair(files(), read_file(config_file()));
    add_host("I", std::string(1'000'000, 'x'));
    EXPECT_EQ(run(2), "The backup could not be written: No space left on device");
    EXPECT_EQ(std::pair(files(), read_file(config_file())), before);
}

TEST_F(OwnDrive, ThatHasGoneHoldsUpNobodyElse) {
    if (!serve_folder())
        GTEST_SKIP() << "there is no FUSE here";
    EXPECT_TRUE(with_drive_gone([&] { return enable(folder_); }).contains(folder_.native()));
    EXPECT_EQ(with_drive_gone([&] { return run(1); }), "written 1");
    // Even a run that writes nothing has to ask the drive, to see whether its last file is still
    // there.
    EXPECT_EQ(with_drive_gone([&] { return run(2); }), "skipped 2");
}

} // namespace
} // namespace velith::vault::backup_auto
