/*
 * Drives the editing of remote files in outside programs from end to end: a file is fetched to a
 * local copy, a program is started on it, and its saves are reported and uploaded again. The
 * fixture's server works on the test's own folder, so a remote path is simply path(name). A test
 * sends shell lines through a pipe to a scripted editor, listeners gather the resulting events
 * into one text, and the test compares that text, the copy and the served file. The helpers for
 * writing, stopping, uploading and reading work on the watch in open_, so a file has to be opened
 * first. The derived fixtures differ only in their SaveDelays, which decide whether a wait or an
 * event can bring a report.
 */
#include "sftp/commands/commands.h"
#include "sftp/manager/manager.h"
#include "sftp/watcher/edit_copy.h"
#include "sftp/watcher/watcher.h"
#include "ssh/connect/update_gate.h"
#include "support/comes_true.h"
#include "support/command.h"
#include "support/full_disk.h"
#include "support/kept_app.h"
#include "support/program_end.h"
#include "support/served_folder.h"
#include "utils/files.h"
#include "utils/log.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <list>
#include <sys/stat.h>

namespace velith::sftp {
namespace {

using namespace std::chrono_literals;
using support::comes_true;
using support::output_of;
namespace fs = std::filesystem;

// A save that is whole is reported at once, and only the program's end or a test's own step ends the other
// waits.
constexpr SaveDelays patient{.after_close = 300ms, .while_open = 1h, .deaf = 1h, .handed_over = 0s};

// The session "s", whose server has the file "notes". Its program does what it is told, line by line.
class OwnEditor : public ServedFolder {
  protected:
    // watchers_ is a reference into app_, which is declared earlier and therefore exists when this
    // initializer runs.
    explicit OwnEditor(SaveDelays delays = patient) : watchers_(app_.manage<FileWatcherManager>(delays)) {
        log::set_level(log::Level::error);
        ::setenv("XDG_RUNTIME_DIR", path("run").c_str(), 1);
        register_commands(commands_);
        app_.manage<ssh::UpdateGate>();
        // Makes uploads of the transfer queue known to the watchers when they begin. What
        // upload_begins returns is told of the end, as ForgetsASaveOnlyAfterAnUploadThatBeganLater
        // does by hand.
        sessions_.transfer_queue().on_upload(std::bind_front(&FileWatcherManager::upload_begins, watchers_));
        add_session("s");
        put("notes", "first");
        // The script runs each order with eval in its own shell, so a descriptor opened by "exec
        // 4>" stays open for later orders and "exit" ends the program itself. After each order it
        // adds one newline to "done", which does() waits for.
        put("editor",
            fmt::format(
                "#!/bin/sh\ncd {}; while read -r line; do eval \"$line\"; echo >>done; done 2>&- <orders\n",
                path("")));
        output_of(fmt::format("cd {}; chmod +x editor; mkfifo orders", path("")));
        // Opening a pipe for writing alone would block until a reader comes; with O_RDWR it
        // returns at once on Linux. The descriptor also keeps a writer alive between orders, so
        // the script's read doesn't meet the end of input. O_CLOEXEC keeps started programs from
        // inheriting that writer, which would hold up their end in the destructor.
        orders_ = Descriptor(::open(path("orders").c_str(), O_RDWR | O_CLOEXEC));
    }

    ~OwnEditor() {
        // A program that hasn't opened the pipe yet would wait for ever.
        fs::remove(path("orders"));
        // With the last writer gone, a script that waits in read gets the end of input and leaves
        // its loop.
        orders_.close();
        watchers_.stop_all({});
    }

    // Each session gets a server process of its own, started through the launcher. The list keeps
    // it for as long as the fixture lives, and adding another doesn't move it.
    void add_session(const std::string& id, SftpPrivilegeMode mode = SftpPrivilegeMode::Standard,
                     const std::string& launcher = support::SftpServerProcess::plain) {
        auto session = std::make_shared<StoredSftpSession>(
            SftpSessionInfo{.sessionId = id, .privilegeMode = mode}, servers_.emplace_back(launcher).client);
        ASSERT_TRUE(sessions_.add_session_for_owner(sessions_.owner_epoch(), std::move(session)));
    }

    // The arguments come without their braces: "sessionId":"s" is sent as {"sessionId":"s"}. An
    // answer that is a JSON string is returned without its quotes, anything else as it stands, so
    // tests compare with "null", "[]" or a bare error text.
    std::string call(const std::string& name, const std::string& arguments) {
        const auto answer = commands_.run(*commands_.find(name), name, app_, window_, "{" + arguments + "}");
        return json::read<std::string>(answer.text.reveal()).value_or(answer.text.reveal());
    }

    // Returns the watch as JSON or the error text, and leaves open_ alone. Tests use it for a
    // second file while open_ goes on naming the first.
    std::string try_open(const std::string& program, const std::string& session = "s",
                         const std::string& name = "notes") {
        return call("sftp_open_with_external",
                    fmt::format(R"("sessionId":"{}","remotePath":"{}","programPath":"{}")", session,
                                path(name), program));
    }

    // value() lets the test fail if the answer is an error and no watch. The result refers to
    // open_, which the next call overwrites, so a test that needs the earlier watch takes a copy
    // of it.
    const ActiveWatcher& open(const std::string& program = "") {
        return open_ =
                   json::read<ActiveWatcher>(try_open(program.empty() ? path("editor") : program)).value();
    }

    // The program has the copy as $1.
    void start_doing(const std::string& line) { ASSERT_TRUE(write_all(orders_.get(), line + "\n")); }

    // The size of "done" has to be read before the order is sent, or a quick program could finish
    // first and the wait would never end well. An order that ends the program adds nothing to
    // "done", so "exit" and "kill" go through start_doing().
    void does(const std::string& line) {
        const auto done = content_of("done").size();
        start_doing(line);
        ASSERT_TRUE(comes_true([&] { return content_of("done").size() > done; })) << line;
    }

    // The text is put into the JSON unescaped, so it must hold no quotes, backslashes or line
    // breaks.
    std::string write_watched(const std::string& text) {
        return call("sftp_write_watched_file",
                    fmt::format(R"("watchId":"{}","content":"{}")", open_.watchId, text));
    }

    void stop() { call("sftp_stop_file_watcher", fmt::format(R"("watchId":"{}")", open_.watchId)); }

    // As the page answers a report.
    JobStatus upload(const std::string& session = "s", bool overwrites = false) {
        // The number of jobs before the call is the index of the new one: with two jobs listed,
        // the new one is at(2). The count is taken for the given session, as each session has its
        // own list.
        const auto jobs = sessions_.transfer_queue().list_jobs(session).size();
        call("sftp_enqueue_upload",
             fmt::format(R"("sessionId":"{}","localPath":"{}","remotePath":"{}"{})", session, open_.localPath,
                         open_.remotePath, overwrites ? R"(,"conflictPolicy":"overwrite")" : ""));
        const auto status = [&] { return sessions_.transfer_queue().list_jobs(session).at(jobs).status; };
        EXPECT_TRUE(comes_true([&] { return is_finished(status()); }));
        return status();
    }

    // "(missing)" tells a copy that is gone from one that is empty.
    std::string copy() const { return read_file(open_.localPath).value_or("(missing)"); }

    // What the copy held at each report, "stopped" and "cut off".
    std::string heard() const {
        const std::lock_guard lock(heard_->mutex);
        return heard_->text;
    }

    // Waits until enough text has come, then compares exactly, so a wrong or surplus report shows
    // up in the message. The result of the wait needs no check, since the comparison fails too if
    // nothing came. The text is never reset: a late surplus report is found by the next comparison
    // in the same test.
    void expect_heard(const std::string& expected) const {
        comes_true([&] { return heard().size() >= expected.size(); });
        EXPECT_EQ(heard(), expected);
    }

    // Listeners add to this from other threads while the test reads it, hence the mutex. Each
    // listener holds its own share, so the text lives as long as any of them.
    struct Heard {
        std::mutex mutex;
        std::string text;

        void add(const std::string& event) {
            const std::lock_guard lock(mutex);
            text += "[" + event + "]";
        }
    };

    // The order of the members matters: sessions_ and watchers_ refer into app_, and the listeners
    // take their share of heard_ when they are initialised. Destruction runs the other way round,
    // so the subscriptions end before heard_ and app_ go.
    shell::App app_ = support::kept_app();
    shell::Window window_{nullptr};
    shell::Commands commands_;
    std::list<support::SftpServer> servers_;
    SftpSessionManager& sessions_ = app_.manage<SftpSessionManager>(app_);
    FileWatcherManager& watchers_;
    Descriptor orders_;
    ActiveWatcher open_;
    std::shared_ptr<Heard> heard_ = std::make_shared<Heard>();
    shell::Subscription changes_ =
        app_.listen("sftp://file-watcher-changed", [heard = heard_](const std::string& payload) {
            // Reads the copy at the moment of the report instead of noting just that one came, so
            // a report that comes too early shows as an empty or half text.
            heard->add(read_file(json::read<FileWatcherChangedPayload>(payload).value().localPath)
                           .value_or("(missing)"));
        });
    shell::Subscription ends_ = app_.listen("sftp://file-watcher-stopped",
                                            [heard = heard_](const std::string&) { heard->add("stopped"); });
    shell::Subscription halves_ = app_.listen(
        "sftp://file-save-cut-off", [heard = heard_](const std::string&) { heard->add("cut off"); });
};

TEST_F(OwnEditor, ReportsEachSaveOnceAndWhole) {
    // The ways differ in what happens to the file: written in place, held open and empty for a
    // second, replaced by a rename, replaced by sed, and written anew by vim after the old file
    // was moved away. The second way holds it longer than the 300ms of after_close, so a report
    // before the file is closed would read "[]".
    const char* ways[] = {
        R"(printf {} >"$1")",
        R"(exec 4>"$1"; sleep 1; printf {} >&4; exec 4>&-)",
        R"(printf {} >"$1.new"; mv "$1.new" "$1")",
        R"(sed -i 's/.*/{}/' "$1")",
        R"(vim.tiny -u NONE -i NONE -es -b --cmd 'set backupcopy=no writebackup' -c 's/.*/{}/' -c wq "$1" </dev/null)",
    };
    open();
    std::string expected;
    for (int i = 0; const auto* way : ways) {
        const auto text = "text" + std::to_string(++i);
        // Changing the mode, touching the copy, making a backup file and reading the copy come
        // before each save and must not be reported. If one were, the text would hold more than
        // the one new entry, "[text1]" in the first round.
        does(R"(chmod 600 "$1"; touch "$1" "$1~"; cat "$1" >/dev/null; )" +
             fmt::format(fmt::runtime(way), text));
        expect_heard(expected += "[" + text + "]");
        EXPECT_EQ(upload(), JobStatus::Completed);
        EXPECT_EQ(content_of("notes"), text);
    }
    // The program ends right after its save, and the save must still be reported before "stopped".
    // No watch is left then, but the copy stays, because "last" was not uploaded.
    start_doing(R"(printf last >"$1"; exit)");
    expect_heard(expected + "[last][stopped]");
    EXPECT_EQ(watchers_.watcher_count(), 0);
    EXPECT_EQ(copy(), "last");
}

// With hours to wait, no delay can run out during a test, so whatever is reported comes from the
// program's end.
struct LongWaits : OwnEditor {
    LongWaits() : OwnEditor({.after_close = 1h, .while_open = 1h, .deaf = 1h}) {}
};

// The shell kills itself with descriptor 4 still open, so the copy holds the first half of a text.
// It must be told as cut off, not as a save, and must not be deleted.
TEST_F(LongWaits, ReportNothingOfAProgramThatIsKilledWhileItSaves) {
    open();
    start_doing(R"(exec 4>"$1"; printf hal >&4; kill -9 $$)");
    expect_heard("[cut off]");
    EXPECT_EQ(copy(), "hal");
}

struct KeenEars : OwnEditor {
    KeenEars() : OwnEditor({.after_close = 300ms, .while_open = 1h, .deaf = 0s, .handed_over = 0s}) {}
};

// A launcher, or a program that passes the file on to its window that was open already. However long it runs,
// what is saved later arrives.
TEST_F(KeenEars, ReportSavesAfterTheStartedProgramHasEnded) {
    // "true" ends at once, so the watch is reported as stopped and leaves the list. The later save
    // by the test itself brings the same watch back, with the same id.
    const auto list = [&] { return call("sftp_list_file_watchers", R"("sessionId":"s")"); };
    const auto first = open("true");
    expect_heard("[stopped]");
    EXPECT_EQ(list(), "[]");
    // put() takes names below the served folder, so the absolute path of the copy is made relative
    // to it.
    put(fs::relative(first.localPath, path("")), "mine");
    expect_heard("[stopped][mine]");
    EXPECT_EQ(list(), "[" + json::to_text(first) + "]");
    EXPECT_EQ(upload(), JobStatus::Completed);
    EXPECT_EQ(content_of("notes"), "mine");

    // A save that falls together with a program's end may be reported twice, so this launcher stays until the
    // save was heard.
    put("is busy");
    put("launcher", fmt::format("#!/bin/sh\nwhile [ -e '{}' ]; do sleep 0.01; done\n", path("is busy")));
    output_of("chmod +x " + path("launcher"));
    // Opening the same file again joins the existing watch. From here on the editor and the
    // launcher both have the one copy.
    EXPECT_EQ(open().watchId, first.watchId);
    open(path("launcher"));
    does(R"(printf both >"$1")");
    expect_heard("[stopped][mine][both]");
    fs::remove(path("is busy"));
    // Counts the test's own children named "launcher". A child that has ended is still counted
    // until it is waited for, so 0 means its end was taken note of.
    const auto count = fmt::format("pgrep -c -P {} -x launcher", ::getpid());
    EXPECT_TRUE(comes_true([&] { return support::run(count).output == "0\n"; }));
    EXPECT_EQ(upload(), JobStatus::Completed);
    // The launcher's end is not reported, since the editor still has the copy. "stopped" follows
    // once the editor exits as well.
    EXPECT_EQ(heard(), "[stopped][mine][both]");
    start_doing("exit");
    expect_heard("[stopped][mine][both][stopped]");
    EXPECT_EQ(call("sftp_close_session", R"("sessionId":"s")"), "null");
    EXPECT_TRUE(fs::is_empty(path("run/velith-edit")));
}

// An hour of handed_over makes a program that ended well count as one that may have passed its
// file on.
struct HandedOver : OwnEditor {
    HandedOver() : OwnEditor({.handed_over = 1h}) {}
};

// "true" ends with 0 and its file stays listed; "false" ends with 1 and brings the single
// "stopped". open_ still names the first file, as try_open() doesn't change it.
TEST_F(HandedOver, FilesCountAsOpenUnlessTheirProgramFailed) {
    open("true");
    put("other", "");
    try_open("false", "s", "other");
    expect_heard("[stopped]");
    EXPECT_EQ(call("sftp_list_file_watchers", R"("sessionId":"s")"), "[" + json::to_text(open_) + "]");
}

// A program with one window for all its files: the second process passes its file on to the first.
TEST_F(HandedOver, FilesAreInUseForAsLongAsTheWindowIsOpen) {
    // mkdir succeeds for one process only, so the first becomes the window and waits for an order,
    // while a later one finds the folder and exits with 0.
    put("window",
        fmt::format("#!/bin/sh\ncd {}; mkdir open 2>&- || exit 0; read -r line <orders\n", path("")));
    output_of("chmod +x " + path("window"));
    open(path("window"));
    // Without this wait the second process could make the folder first and become the window
    // itself.
    ASSERT_TRUE(comes_true([&] { return fs::exists(path("open")); }));
    put("other", "");
    put("viewer", "#!/bin/sh\n");
    output_of("chmod +x " + path("viewer"));
    try_open(path("viewer"), "s", "other");
    try_open(path("window"), "s", "other");
    const auto count = fmt::format("pgrep -c -P {} -x window", ::getpid());
    // One process left means that the second has passed its file on and ended. Both copies must
    // count as in use by then, though one window process holds them.
    EXPECT_TRUE(comes_true([&] { return output_of(count) == "1\n"; }));
    const auto in_use = [&] {
        return json::read<std::vector<std::string>>(call("sftp_list_copies_in_use", "")).value().size();
    };
    EXPECT_EQ(in_use(), 2);
    // Any line ends the window's read and so the window. Both copies are then free at once,
    // without waiting for the hour of handed_over.
    start_doing("close");
    EXPECT_TRUE(comes_true([&] { return in_use() == 0; }));
}

TEST_F(OwnEditor, KeepsItsCopyPrivate) {
    // The folder exists beforehand with mode 755, which opening has to narrow. In the listing
    // below the three 700 are the root, the session's folder and the copy's folder, and the two
    // 600 are the files inside.
    output_of(fmt::format("mkdir -p -m 755 {}", path("run/velith-edit")));
    ::signal(SIGPIPE, SIG_IGN);
    const auto first = open();
    const auto copy_folder = fs::path(first.localPath).parent_path();
    EXPECT_EQ(copy_folder.parent_path(), path("run/velith-edit/s"));
    EXPECT_EQ(copy_folder.filename().native().size(), 32);
    EXPECT_EQ(output_of("find " + path("run/velith-edit") + " -printf '%m '"), "700 700 700 600 600 ");
    EXPECT_EQ(call("sftp_list_file_watchers", R"("sessionId":"s")"), "[" + json::to_text(first) + "]");

    const Descriptor careless(::fcntl(orders_.get(), F_DUPFD, 50));
    does(R"(touch "$1~"; ls /proc/$$/fd >fds; grep SigIgn /proc/$$/status >>fds)");
    EXPECT_FALSE(content_of("fds").contains("50\n"));
    // The test ignores SIGPIPE before it opens the file, and a started program would inherit that.
    // SIGPIPE is signal 13, bit 12 of the mask, which is 1000 in hex; seven zeros at the end show
    // that signals 1 to 28 are not ignored.
    EXPECT_TRUE(content_of("fds").ends_with("0000000\n")) << content_of("fds");

    EXPECT_EQ(call("sftp_close_session", R"("sessionId":"s")"), "null");
    EXPECT_TRUE(fs::is_empty(path("run/velith-edit")));
}

// A program may save its work as a new file beside the copy. Both ends of a watch, stop() and
// clean_up(), must leave that file and remove the copy along with the backup, swap and lock files.
TEST_F(OwnEditor, KeepsWhatItSavesUnderAnotherName) {
    for (const bool velith_ends : {false, true}) {
        const auto folder = fs::path(open().localPath).parent_path();
        output_of(fmt::format("cd {}; touch notes~ .notes.swp '.~lock.notes#'", folder.native()));
        for (const auto* name : {"drawing", ".env"}) { // a server's settings are often in hidden files
            // "drawing" is removed before each new file is written, so one name is listed at a
            // time and ".env" alone is left at the end.
            output_of(fmt::format("cd {}; rm -f drawing; printf own >{}", folder.native(), name));
            EXPECT_EQ(call("sftp_list_files_beside", fmt::format(R"("watchId":"{}")", open_.watchId)),
                      fmt::format(R"(["{}/{}"])", folder.native(), name));
        }
        velith_ends ? watchers_.clean_up() : stop();
        EXPECT_EQ(output_of("ls -A " + folder.native()), ".env\n");
    }
    // Unlike stop() and clean_up(), this removes the files beside the copy as well.
    watchers_.stop_all({});
    EXPECT_TRUE(fs::is_empty(path("run/velith-edit")));
}

TEST_F(OwnEditor, HasSavesThatALaterRunFindsOnce) {
    put(".env", "first");
    open_ = json::read<ActiveWatcher>(try_open(path("editor"), "s", ".env")).value();
    // Each call makes a new manager, as a later run would, which knows nothing but what is on
    // disk. That a save is found just once must therefore be recorded there too.
    const auto found_later = [] { return FileWatcherManager().take_left(); };
    EXPECT_TRUE(found_later().empty()) << "only velith has written the copy";
    for (const auto* text : {"mine", "longer"}) {
        does(fmt::format(R"(printf {} >"$1")", text));
        EXPECT_EQ(call("sftp_take_left_copies", ""), "[]") << "its own run has the save in hand";
        EXPECT_EQ(found_later(), std::vector{open_.localPath});
        EXPECT_TRUE(found_later().empty()) << "the user was told";
    }
    does(R"(printf sent >"$1")");
    EXPECT_EQ(upload(), JobStatus::Completed);
    EXPECT_TRUE(found_later().empty()) << "the server has it";
}

TEST_F(OwnEditor, SaysWhyItDoesNotOpen) {
    const std::string failed = "Failed to open with external program: ";
    const auto root = path("run/velith-edit");
    // The two cases are a link in place of the folder and a folder of another account. Giving a
    // folder to user 1000 takes root's rights.
    for (const auto* make : {"ln -s ../elsewhere velith-edit", "install -d -m 700 -o 1000 velith-edit"}) {
        output_of(fmt::format("cd {}; mkdir -p elsewhere run; cd run; {}", path(""), make));
        EXPECT_EQ(try_open("true"), failed + "IO error: " + root + " is not a private folder of this user");
        // is_empty follows the link, so this also shows that nothing was written to "elsewhere".
        // The remove below takes away the link and not its target.
        EXPECT_TRUE(fs::is_empty(root));
        fs::remove(root);
    }
    // As a folder name, ".." would lead from run/velith-edit up to run.
    add_session("..");
    EXPECT_EQ(try_open("true", ".."), failed + "Invalid input: Invalid SFTP session id");
    EXPECT_EQ(try_open("true", "x"), failed + "Not found: SFTP session x");
    EXPECT_EQ(try_open("/no/program"),
              failed + "IO error: Failed to launch '/no/program': No such file or directory");
    EXPECT_EQ(watchers_.watcher_count(), 0);
}

// "first" has 5 bytes against the 3 given here, and EFBIG is what a write beyond a size limit
// returns. The folder begun for the copy must be gone again, while the session's own folder may
// stay.
TEST_F(OwnEditor, LeavesNoHalfCopy) {
    const auto copy = support::on_full_disk(
        3, [&] { return create_edit_copy(*session_folder("s"), "notes", as_bytes("first")); });
    EXPECT_EQ(copy.error().code, EFBIG);
    EXPECT_TRUE(fs::is_empty(*session_folder("s")));
}

TEST_F(OwnEditor, NeverLosesASaveThatIsNotOnTheServer) {
    const auto id = open().watchId;
    does(R"(printf mine >"$1")");
    expect_heard("[mine]");
    // A folder in the file's place makes the upload fail, so "mine" exists in the copy alone.
    output_of(fmt::format("cd {}; mv notes away; mkdir notes", path("")));
    EXPECT_EQ(upload(), JobStatus::Failed);

    EXPECT_EQ(open("true").watchId, id) << "the folder that stands there now can't have been fetched";
    // Opening the file again reports the unsent save once more.
    expect_heard("[mine][mine]");
    // The write is answered like a successful one, yet the unsent save is not replaced.
    EXPECT_EQ(write_watched("theirs"), "null");
    EXPECT_EQ(copy(), "mine");
    stop();
    EXPECT_EQ(copy(), "mine");

    // Also one that is still being written, when the session is closed.
    output_of(fmt::format("cd {}; rmdir notes; mv away notes", path("")));
    open();
    // Opening the stream empties the copy and holds it open for writing. An empty text instead of
    // "(missing)" shows that closing the session kept it.
    std::ofstream half(open_.localPath);
    call("sftp_close_session", R"("sessionId":"s")");
    EXPECT_EQ(copy(), "");

    // Seen from run/velith-edit, "../../notes" is the served file itself. It still reads "first"
    // afterwards, so the name led to nothing outside the root being removed.
    watchers_.stop_all({"../../notes"});
    EXPECT_TRUE(fs::is_empty(path("run/velith-edit")));
    EXPECT_EQ(content_of("notes"), "first");
}

TEST_F(OwnEditor, LeavesNoCopyWhileAProgramRemovesFilesOfItsOwn) {
    // The thread and stop_all() race to remove the same files, so either may find one already
    // gone. Fifty rounds give the unlucky orders a chance to occur.
    for (int i = 0; i < 50; ++i) {
        const auto folder = fs::path(open("true").localPath).parent_path();
        std::jthread program([&] {
            std::error_code missing;
            for (const auto& entry : fs::directory_iterator(folder, missing))
                fs::remove(entry.path(), missing);
        });
        watchers_.stop_all({});
        EXPECT_TRUE(fs::is_empty(path("run/velith-edit")));
    }
}

TEST_F(OwnEditor, ForgetsASaveOnlyAfterAnUploadThatBeganLater) {
    open();
    does(R"(printf one >"$1")");
    // The upload begins with "one" and ends after "two" was saved. Its end must not mark "two" as
    // sent, which shows in that "theirs" does not replace it.
    const auto completed =
        watchers_.upload_begins({.localPath = open_.localPath, .remotePath = open_.remotePath});
    does(R"(printf two >"$1")");
    completed.value().ended(Stamp::of(as_bytes("first")));
    write_watched("theirs");
    EXPECT_EQ(copy(), "two");

    add_session("reconnected");
    // An upload through another session counts as well: once it is complete, stop() removes the
    // copy with its folder.
    EXPECT_EQ(upload("reconnected"), JobStatus::Completed);
    stop();
    EXPECT_FALSE(fs::exists(fs::path(open_.localPath).parent_path()));
}

TEST_F(OwnEditor, GoesOnThroughTheSessionInPlaceOfALostOne) {
    const auto before = open();
    add_session("next");
    // Naming a next session moves the watch there instead of ending it, so the editor keeps its
    // copy. The watch keeps its id and changes its sessionId.
    EXPECT_EQ(call("sftp_close_session", R"("sessionId":"s","nextSessionId":"next")"), "null");
    does(R"(printf mine >"$1")");
    expect_heard("[mine]");
    const auto now = json::read<ActiveWatcher>(try_open("true", "next")).value();
    EXPECT_EQ(now.watchId, before.watchId);
    EXPECT_EQ(now.sessionId, "next");
    EXPECT_EQ(upload("next"), JobStatus::Completed);
    EXPECT_EQ(content_of("notes"), "mine");
    EXPECT_EQ(call("sftp_close_session", R"("sessionId":"next")"), "null");
    EXPECT_FALSE(fs::exists(before.localPath));
}

TEST_F(OwnEditor, LeavesNothingButUnsentSavesWhenVelithEnds) {
    open();
    start_doing(R"(printf sent >"$1"; exit)");
    expect_heard("[sent][stopped]");
    EXPECT_EQ(upload(), JobStatus::Completed);
    put("other", "");
    try_open("true", "s", "other");
    expect_heard("[sent][stopped][stopped]");
    open();
    does(R"(printf mine >"$1")");
    // The notes that lie beside the copies are left out, so the list holds just the texts.
    const auto copies = [&] {
        return output_of("find " + path("run/velith-edit") + " -type f ! -name '*.velith-note'");
    };
    watchers_.clean_up();
    // "notes" was sent once but then saved again, so its copy stays. The copy of "other" was never
    // changed and goes. open_ names "notes" again since the last open().
    EXPECT_EQ(copies(), open_.localPath + "\n");

    EXPECT_EQ(upload(), JobStatus::Completed);
    watchers_.clean_up();
    EXPECT_EQ(copies(), "");
}

TEST_F(OwnEditor, BringsBackSavesThoughAnUpdateIsOverdue) {
    // This check refuses whatever it is asked. Uploads of a watched copy must get through all the
    // same, also after its program has ended, while the upload of another file below gets the
    // refusal as its answer.
    app_.state<ssh::UpdateGate>()->check = [](std::string_view) { return Fail(std::string("update first")); };
    open();
    does(R"(printf one >"$1")");
    expect_heard("[one]");
    EXPECT_EQ(upload(), JobStatus::Completed);
    start_doing(R"(printf two >"$1"; exit)");
    expect_heard("[one][two][stopped]");
    EXPECT_EQ(upload(), JobStatus::Completed);
    EXPECT_EQ(content_of("notes"), "two");
    EXPECT_EQ(call("sftp_enqueue_upload", R"("sessionId":"s","localPath":"/etc/passwd","remotePath":"/x")"),
              "update first");
}

TEST_F(OwnEditor, ReportsASaveToTheNextPageWhenNoneHasAnswered) {
    watchers_.listen_for_pages(app_);
    const auto next_page = [&] { app_.emit("sftp://file-session-taken-over", std::string("s")); };
    open();
    does(R"(printf one >"$1")");
    expect_heard("[one]");
    next_page();
    // Compared without waiting: the repeated report has to be there when emit returns.
    EXPECT_EQ(heard(), "[one][one]");
    upload();
    next_page();
    EXPECT_EQ(heard(), "[one][one]");

    start_doing(R"(printf two >"$1"; exit)");
    expect_heard("[one][one][two][stopped]");
    const auto list = [&] { return call("sftp_list_file_watchers", R"("sessionId":"s")"); };
    // The program has ended, but its last save is unanswered, so the watch stays listed. The next
    // page hears both the save and the end again, and the upload then clears the list.
    EXPECT_EQ(list(), "[" + json::to_text(open_) + "]");
    next_page();
    EXPECT_EQ(heard(), "[one][one][two][stopped][two][stopped]");
    EXPECT_EQ(upload(), JobStatus::Completed);
    EXPECT_EQ(content_of("notes"), "two");
    EXPECT_EQ(list(), "[]");
    next_page();
    EXPECT_EQ(heard(), "[one][one][two][stopped][two][stopped]");
}

TEST_F(OwnEditor, ReplacesNothingThatItsProgramNeverHadUnlessThePersonSaysSo) {
    // Sets the server's text, lets the program save "mine" and uploads. The upload may replace a
    // text that the copy once held or that was sent from it: "built in" and "mine" pass, "of a
    // colleague" does not.
    const auto save_over = [&](const std::string& theirs) {
        put("notes", theirs);
        does(R"(printf mine >"$1")");
        return upload();
    };
    open();
    write_watched("built in"); // what the built-in editor has saved on the server
    EXPECT_EQ(save_over("built in"), JobStatus::Completed);
    EXPECT_EQ(save_over("mine"), JobStatus::Completed);
    EXPECT_EQ(save_over("of a colleague"), JobStatus::Failed);
    EXPECT_EQ(content_of("notes"), "of a colleague");
    EXPECT_EQ(upload("s", true), JobStatus::Completed);
    EXPECT_EQ(content_of("notes"), "mine");

    // A copy without a watch still knows with which text its program began.
    does(R"(printf more >"$1")");
    stop();
    put("notes", "of a colleague");
    EXPECT_EQ(upload(), JobStatus::Failed);
    EXPECT_EQ(upload("s", true), JobStatus::Completed);
    EXPECT_EQ(content_of("notes"), "more");

    // "Overwrite" is said once for the same text, also if the upload fails, and for no later one.
    add_session("full", SftpPrivilegeMode::Standard, R"(exec sh -c 'exec "$0" -P open')");
    for (const bool is_changed_again : {false, true}) {
        put("notes", "of a colleague");
        EXPECT_EQ(upload(), JobStatus::Failed);
        EXPECT_EQ(upload("full", true), JobStatus::Failed);
        if (is_changed_again)
            put("notes", "more of a colleague");
        // In the first round the server still has the text that the person agreed to replace, so a
        // plain upload succeeds. In the second the text has changed since, and the agreement no
        // longer covers it.
        EXPECT_EQ(upload(), is_changed_again ? JobStatus::Failed : JobStatus::Completed);
    }
}

TEST_F(OwnEditor, OpensTheFileThatALinkLeadsTo) {
    output_of(fmt::format("cd {}; ln -s notes link", path("")));
    open_ = json::read<ActiveWatcher>(try_open(path("editor"), "s", "link")).value();
    // The watch is for the link's target, so an upload writes to "notes" and leaves the link a
    // link. Opening the link again finds the same watch.
    EXPECT_EQ(open_.remotePath, path("notes"));
    does(R"(printf mine >"$1")");
    expect_heard("[mine]");
    EXPECT_EQ(upload(), JobStatus::Completed);
    EXPECT_EQ(content_of("notes"), "mine");
    EXPECT_TRUE(fs::is_symlink(path("link")));
    EXPECT_EQ(json::read<ActiveWatcher>(try_open("true", "s", "link")).value().watchId, open_.watchId);

    add_session("root", SftpPrivilegeMode::Elevated);
    output_of(fmt::format("cd {}; ln -s link roots", path("")));
    EXPECT_EQ(json::read<ActiveWatcher>(try_open("true", "root", "roots")).value().remotePath, path("notes"));
    // With -h the link itself changes its owner and not "notes". "roots" still belongs to root, so
    // the refusal must come from the second link on the way, the one the message names.
    output_of("chown -h 1000 " + path("link"));
    EXPECT_EQ(try_open("true", "root", "roots"),
              fmt::format("Failed to open with external program: IO error: As root, velith does not follow "
                          "another account's link to what is not its own. {} leads to {}: use that path.",
                          path("link"), path("notes")));
}

TEST_F(OwnEditor, TellsItsOwnWritesFromTheUsers) {
    // Nothing else ends while the program writes: that has velith look at the copy, and half a text is
    // another one.
    open("true");
    expect_heard("[stopped]");
    // The copy holds no unsent save, so opening the file again fetches the new text from the
    // server.
    put("notes", "grown");
    open();
    EXPECT_EQ(copy(), "grown");
    write_watched("built in");
    EXPECT_EQ(copy(), "built in");
    // The program writes the very text that is already there. No save is reported, only the end,
    // so it is the content that counts and not the fact of a write.
    start_doing(R"(printf 'built in' >"$1"; exit)");
    expect_heard("[stopped][stopped]");

    open();
    write_watched("built in");
    start_doing(R"(printf mine >"$1"; exit)");
    expect_heard("[stopped][stopped][mine][stopped]");
}

TEST_F(OwnEditor, LooksAtAllCopiesWhenNoticesWereLost) {
    // The report of one copy holds the thread up, while the other's folder overflows the queue.
    tasks::Event is_held, go_on, was_reported;
    // The events are declared before the watcher, so they outlive it and its callbacks can't touch
    // one that is gone.
    SaveWatcher saves({0ms, 0ms, 0ms});
    output_of(fmt::format("cd {}; mkdir a b; touch a/x b/x", path("")));
    ASSERT_TRUE(saves.add(path("a/x"), [&] { is_held.set(), go_on.wait(); }));
    ASSERT_TRUE(saves.add(path("b/x"), [&] { was_reported.set(); }));
    put("a/x", "a");
    is_held.wait();
    // The loop counts two notices for each write: a limit of 16384 gives 8192 writes, and one more
    // follows. inotify then drops further notices, so the save of b/x can only be found by looking
    // at the copies.
    for (int i = std::stoi(read_file("/proc/sys/fs/inotify/max_queued_events").value()); i > 0; i -= 2)
        put("b/noise", "n");
    put("b/noise", "n");
    put("b/x", "saved");
    go_on.set();
    EXPECT_TRUE(comes_true([&] { return was_reported.is_set(); }));
}

struct ShortWaits : OwnEditor {
    ShortWaits() : OwnEditor({.after_close = 20ms, .while_open = 50ms, .deaf = 200ms}) {}
};

TEST_F(ShortWaits, EndByThemselves) {
    open();
    // Descriptor 4 stays open, so it is the wait of 50ms and not a close that brings this report.
    does(R"(exec 4>>"$1"; printf ' more' >&4)");
    expect_heard("[first more]");
    upload();
    // Takes effect only because the save was uploaded first. The program then appends through its
    // old descriptor, and "ours and mine" shows that the text was written into the same file and
    // not into a new one in its place.
    write_watched("ours");
    does(R"(printf ' and mine' >&4)");
    expect_heard("[first more][ours and mine]");
}

TEST_F(ShortWaits, CostNothingWhileNothingHappens) {
    // Set by the first report, which the write to 0/x below brings about. Until then there is no
    // thread to look at.
    std::atomic<pid_t> thread = 0;
    SaveWatcher saves({0ms, 0ms, 0ms});
    for (int i = 0; i < 10; ++i) {
        fs::create_directory(path(std::to_string(i)));
        ASSERT_TRUE(saves.add(path(std::to_string(i) + "/x"), [&] { thread = ::gettid(); }));
    }
    put("0/x");
    const auto wake_ups = [&] {
        // The line counts how often the thread went to sleep of its own accord. Two equal readings
        // 2.5 seconds apart mean it didn't wake in between. The "^" leaves out the line for
        // nonvoluntary switches.
        return output_of(fmt::format("grep ^voluntary /proc/{}/status", thread.load()));
    };
    EXPECT_TRUE(comes_true([&] {
        if (thread == 0)
            return false;
        const auto before = wake_ups();
        tasks::wait_for({}, 2500ms);
        return wake_ups() == before;
    }));
}

TEST_F(ShortWaits, SurviveSavesReopensAndAClosingSessionAtOnce) {
    open();
    start_doing(
        R"(i=0; while [ -e "$1" ] && [ $i -lt 60 ]; do i=$((i + 1)); printf $i >>"$1"; sleep 0.01; done 2>/dev/null)");
    {
        // The threads join at the end of the inner block, so the count of watches is taken after
        // the last call. Calls made after the session closed may fail, and their answers are not
        // checked.
        const auto again_and_again = [](auto step) {
            return std::jthread([step] {
                for (int i = 0; i < 20; ++i)
                    step();
            });
        };
        const auto reopens = again_and_again([&] { try_open("true"); });
        const auto writes = again_and_again([&] { write_watched("ours"); });
        for (int i = 0; i < 3; ++i)
            upload();
        call("sftp_close_session", R"("sessionId":"s")");
    }
    EXPECT_EQ(watchers_.watcher_count(), 0);
}

TEST(EditCopies, HaveHarmlessNamesAndAPlace) {
    // The colon, the question mark, the line break and the control character U+0085 each become
    // one underscore, which gives three in a row after "b", while "é" stays. A path that ends in
    // no usable name yields "file".
    for (const auto& [remote, leaf] :
         {std::pair("/srv/a:b?\n\u0085é.txt", "a_b___é.txt"), {"/srv/", "file"}, {"/srv/..", "file"}})
        EXPECT_EQ(local_leaf_name(remote), leaf);
    ::setenv("XDG_RUNTIME_DIR", "relative", 1);
    ::setenv("XDG_CACHE_HOME", "/cache", 1);
    // A relative XDG_RUNTIME_DIR is passed over, and the place comes from XDG_CACHE_HOME.
    EXPECT_EQ(edit_root(), "/cache/velith-edit");
}

} // namespace
} // namespace velith::sftp
