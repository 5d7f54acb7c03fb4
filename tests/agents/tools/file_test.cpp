#include "agents/shared_server.h"
#include "support/written_log.h"

namespace velith::agents {
namespace {

using namespace support;

class Files : public SharedServer {
  protected:
    std::future<std::string> start_on(const std::string& tool, const std::string& path,
                                      json::Object more = {}) {
        more["server"] = "web";
        more["path"] = path;
        return begin(agent_, tool, more);
    }

    std::string write(const std::string& path, json::Object more) {
        return start_on("write_file", path, more).get();
    }

    // Compact, when it is JSON.
    std::string get(const std::string& tool, const std::string& path, json::Object more = {}) {
        const auto text = start_on(tool, path, more).get();
        return text.starts_with("{") ? json::write(parsed(text)) : text;
    }

    // Other tests have servers of the same name at the same time.
    void signal_file_server(const std::string& signal) {
        at_home("pkill -" + signal + " --ns $$ --nslist mnt -u anna -f internal-sftp");
    }

    std::future<std::string> read_as_root() {
        return start_on("read_file", "/etc/shadow", {{"as_root", true}, {"max_bytes", 4}});
    }
};

TEST_F(Files, AreWrittenAndRead) {
    EXPECT_EQ(write("x", {{"content", "a much longer text"}}), "Wrote 18 bytes to x.");
    EXPECT_EQ(write("x", {{"content", "hello "}}), "Wrote 6 bytes to x.");
    EXPECT_EQ(write("x", {{"content_base64", " d8O2cmxkCg==\n"}, {"append", true}}),
              "Appended 7 bytes to x.");
    EXPECT_EQ(start_on("read_file", "x").get(),
              "{\n  \"encoding\": \"utf-8\",\n  \"content\": \"hello wörld\\n\",\n  \"offset\": 0,\n  "
              "\"bytes\": 13,\n  \"fileSize\": 13,\n  \"truncated\": false\n}");
    const std::pair<json::Object, std::string> parts[] = {
        {{{"max_bytes", 0}}, R"("utf-8","content":"h","offset":0,"bytes":1,"fileSize":13,"truncated":true})"},
        {{{"offset", 9}, {"max_bytes", 4}},
         R"("utf-8","content":"rld\n","offset":9,"bytes":4,"fileSize":13,"truncated":false})"},
        {{{"offset", 6}, {"max_bytes", 2}},
         R"("base64","content":"d8M=","offset":6,"bytes":2,"fileSize":13,"truncated":true})"},
        {{{"offset", 100}},
         R"("utf-8","content":"","offset":100,"bytes":0,"fileSize":13,"truncated":false})"},
    };
    for (const auto& [arguments, expected] : parts)
        EXPECT_EQ(get("read_file", "x", arguments), R"({"encoding":)" + expected);
    write("zeros", {{"content", std::string(3, '\0')}}); // escaped they would take eight times as much
    EXPECT_TRUE(get("read_file", "zeros").starts_with(R"({"encoding":"base64","content":"AAAA")"));
    EXPECT_TRUE(get("read_file", "x", {{"offset", UINT64_MAX}}).starts_with("!Could not read x: "));
    EXPECT_TRUE(get("read_file", "/proc/version").contains("Linux")); // its size says 0

    at_home("ln x held"); // for a program that has the file open
    EXPECT_EQ(write("x", {{"content", ""}}), "Wrote 0 bytes to x.");
    EXPECT_EQ(at_home("cat held"), "");
    at_home("touch mounted; mount --bind held mounted"); // as /etc/hosts is in many containers
    EXPECT_EQ(write("mounted", {{"content", "new"}}), "Wrote 3 bytes to mounted.");
    EXPECT_EQ(at_home("cat held; ls -A | grep -c tmp || true"), "new0\n");

    at_home("ln -s later link");
    EXPECT_EQ(write("link", {{"content", "new"}}), "Wrote 3 bytes to link.");
    EXPECT_EQ(at_home("cat later"), "new");

    std::string large;
    while (large.size() < 1'048'576)
        large += fmt::format("{:07}\n", large.size());
    EXPECT_EQ(write("large", {{"content", large}, {"append", true}}), "Appended 1048576 bytes to large.");
    write("large", {{"content", large}, {"append", true}});
    EXPECT_EQ(member(parsed(get("read_file", "large")), "bytes"), "262144");
    const auto read = parsed(get("read_file", "large", {{"offset", 1'048'568}, {"max_bytes", 5'000'000}}));
    EXPECT_TRUE(member(read, "content") == "1048568\n" + large.substr(0, 1'048'568));
    EXPECT_EQ(member(read, "truncated"), "true");
}

TEST_F(Files, AreListed) {
    at_home("mkdir -m 1777 d; cd d; printf abc >b; touch B $(printf 'a\\377'); mkfifo p; ln -s b l; chmod "
            "640 b; touch -d @5 b; mkdir ../many; cd ../many; touch $(seq 1000)");
    EXPECT_TRUE(get("list_directory", " ").contains(R"("name":"d","permissions":"1777")"));
    const auto listing = parsed(get("list_directory", "d"));
    std::string kinds;
    for (const auto& entry : *listing.find("entries")->array())
        kinds += member(entry, "name") + ":" + member(entry, "type") + " ";
    EXPECT_EQ(kinds, "B:file a\uFFFD:file b:file l:symlink p:other ");
    EXPECT_EQ(json::write(listing.find("entries")->array()->at(2)),
              R"({"modified":5,"name":"b","permissions":"640","size":3,"type":"file"})");
    EXPECT_TRUE(get("list_directory", "many").ends_with(R"("path":"many","truncated":false})"));
    at_home("touch many/more");
    const auto many = parsed(get("list_directory", "many"));
    EXPECT_EQ(many.find("entries")->array()->size(), 1000u);
    EXPECT_EQ(member(many, "truncated"), "true");
}

TEST_F(Files, ThatFailHoldNothingUp) {
    at_home("mkfifo -m 666 pipe");
    EXPECT_EQ(get("read_file", "pipe"), "!Could not open pipe: not a regular file");
    EXPECT_EQ(write("pipe", {{"content", "x"}}), "!Could not open pipe: not a regular file");
    EXPECT_TRUE(get("read_file", "none").starts_with("!Could not open none: "));
    EXPECT_TRUE(get("list_directory", "/root/none").starts_with("!Could not list /root/none: "));
    at_home("echo old >locked; chown anna . locked; chmod 444 locked");
    for (const std::string path : {"/etc/shadow", "locked"})
        EXPECT_TRUE(write(path, {{"content", "x"}}).starts_with("!Could not open " + path + ": "));
    at_home("mkdir small; mount -t tmpfs -o size=4k,mode=777 none small");
    for (const auto* before : {"", "echo old >small/x"}) {
        at_home(before);
        EXPECT_TRUE(write("small/x", {{"content", std::string(10'000, 'x')}})
                        .starts_with("!Could not write small/x: "));
        EXPECT_TRUE(last_entry().starts_with("writeFile failed: Could not write"));
    }
    EXPECT_EQ(at_home("cat small/x; ls -A small"), "old\nx\n");

    // A session whose server has gone is opened anew.
    signal_file_server("TERM");
    EXPECT_TRUE(comes_true([&] { return get("list_directory", ".").starts_with("{"); }));
    EXPECT_EQ(take_all(prepare_host_event), 1u);
}

TEST_F(Files, AreReachedAgainWhenTheirServerHasStalled) {
    share("web", "ask");
    const std::pair<std::string, std::function<std::string()>> calls[] = {
        {"!Could not list .: ", [&] { return get("list_directory", "."); }},
        {"!Could not open x: ",
         [&] {
             auto writing = start_on("write_file", "x", {{"content", "x"}});
             answer(question(), "once");
             return writing.get();
         }},
    };
    for (const auto& [failure, call] : calls) {
        call();
        const auto connection = runtime_.connections.reusable("web", agent_.owner_epoch);
        connection->sftp({}).value()->set_timeout(1s);
        // As a read of /proc/kmsg does to a server of root's.
        signal_file_server("STOP");
        EXPECT_EQ(call(), failure + "The host stopped responding");
        EXPECT_FALSE(call().starts_with("!"));
    }
}

TEST_F(Files, LeaveTheOnlyChannelToCommands) {
    const SshServer single("MaxSessions 1");
    load("single", single.port());
    trust("single");
    share("single");
    for (int round = 0; round < 3; ++round) {
        EXPECT_TRUE(use(agent_, "list_directory", {{"server", "single"}}).starts_with("{"));
        EXPECT_EQ(run("true", "single"), nothing_printed);
    }
}

TEST_F(Files, AreShownBeforeTheyAreWritten) {
    share("web", "ask");
    auto writing = start_on("write_file", "a\u202Eb", {{"content", "x\r\n" + std::string(2000, 'y')}});
    auto asked = question();
    EXPECT_EQ(member(asked, "kind") + " " + member(asked, "detail") + " " + member(asked, "size"),
              "writeFile a⟨U+202E⟩b 2003");
    EXPECT_EQ(member(asked, "preview"), "x⟨U+000D⟩\n" + std::string(1997, 'y') + "…");
    EXPECT_EQ(member(asked, "append"), "absent");
    answer(asked, "always");
    EXPECT_EQ(writing.get(), "Wrote 2003 bytes to a\u202Eb.");

    writing = start_on("write_file", "x", {{"content_base64", "/w=="}, {"append", true}});
    asked = question();
    EXPECT_EQ(member(asked, "preview") + " " + member(asked, "append"), "absent true");
    share("web", "ask", "read");
    answer(asked, "once");
    EXPECT_EQ(writing.get(),
              "!The user lowered what AI agents may do on this server while being asked. Try again.");
    EXPECT_EQ(write("x", {{"content", ""}}),
              "!Files on this server are shared for reading only; writing is not allowed.");
    EXPECT_FALSE(exists("x"));
}

TEST_F(Files, AsRootNeedSudosPassword) {
    const WrittenLog log;
    share("web", "full", "readWrite", {{"filesAsRoot", true}});
    EXPECT_EQ(get("read_file", "/etc/hostname").substr(0, 1), "{"); // the connection is there already
    const auto known_hosts = folder_ / "known-hosts";
    std::filesystem::rename(known_hosts, folder_ / "aside");
    EXPECT_EQ(read_as_root().get(),
              "!Switch to root once in its files in velith, which confirms its host key.");
    std::filesystem::rename(folder_ / "aside", known_hosts);

    auto reading = read_as_root();
    auto asked = question();
    EXPECT_TRUE(json::write(asked).contains(
        R"("kind":"sudoPassword","detail":"/etc/shadow","asRoot":true,"action":"readFile","username":"anna","createdAt")"));
    EXPECT_EQ(answer(asked, "once"), "This request asks for the password.");
    EXPECT_EQ(give_password(asked, "secret\n"),
              "The password contains a line break, which sudo cannot read.");
    answer(asked, "deny");
    EXPECT_EQ(reading.get(), "!The user did not give velith sudo's password; nothing was done as root.");

    reading = read_as_root();
    for (const auto* was_wrong : {"absent", "true", "true"}) {
        asked = question();
        EXPECT_EQ(member(asked, "wrongPassword"), was_wrong);
        give_password(asked, "hunter2");
    }
    EXPECT_EQ(reading.get(), "!sudo did not accept the password.");

    reading = read_as_root();
    asked = question();
    const auto port = server_.port();
    EXPECT_EQ(json::write(*asked.find("address")),
              fmt::format(R"({{"hostname":"127.0.0.1","port":{},"username":"anna"}})", port));
    load("web", port + 1);
    EXPECT_EQ(json::to_text(state().approvals), "[" + json::write(asked) + "]");
    give_password(asked, "secret");
    EXPECT_EQ(reading.get(), "!" + std::string(ssh::destination_changed));
    load("web", port);

    reading = read_as_root();
    asked = question();
    clock_.move_by(600s);
    runtime_.keep_house(); // no connection is idle while the user is asked
    give_password(asked, "secret");
    EXPECT_EQ(member(parsed(reading.get()), "content"), "root");
    EXPECT_EQ(member(parsed(read_as_root().get()), "content"), "root");
    EXPECT_TRUE(get("read_file", "/etc/sudoers").starts_with("!Could not open"));
    EXPECT_EQ(take_all(approval_requested_event), 0u);

    at_home("chmod 700 /root");
    auto writing = start_on("write_file", "/root/x", {{"content", "x"}, {"as_root", true}});
    asked = question();
    EXPECT_EQ(member(asked, "kind") + " " + member(asked, "asRoot"), "writeFile true");
    answer(asked, "once");
    EXPECT_EQ(writing.get(), "Wrote 1 bytes to /root/x as root.");
    EXPECT_EQ(log.count("[Agents] Files as root through sudo"), 1u);
    EXPECT_EQ(log.count("hunter2") + log.count("secret"), 0u);
    EXPECT_FALSE(call("agents_list_activity").contains("hunter2"));
}

TEST_F(Files, AreWrittenOnlyWhereTheQuestionSaid) {
    server_.allow_sudo("NOPASSWD: ALL");
    at_home("chmod 755 /home /root; mkdir real; ln -s real folder; ln -s real/secret notes; echo old "
            ">real/secret; chown -R anna .; "
            "mkdir /root/real; ln -s real /root/folder; mkdir -m 1777 /root/shared; touch /root/shared/old; "
            "mkdir /root/theirs; chown anna /root/theirs; mkdir -m 775 /root/group; chgrp 1000 /root/group");
    const auto is_link = [](const std::string& link, const std::string& path) {
        return fmt::format(
            "!Nothing was written: {} is a link, and the user was not shown where it leads. Give "
            "the path without links: {}",
            link, path);
    };
    const auto is_changeable = [](const std::string& folder) {
        return fmt::format(
            "!Nothing was written: anna can change {}, and could lead root to another file from "
            "there. Write there without as_root, or run a command with sudo.",
            folder);
    };
    const std::tuple<bool, std::string, std::string> cases[] = {
        {false, "notes", is_link("notes", "/home/anna/real/secret")},
        {false, "/home/anna//folder/new", is_link("/home/anna//folder", "/home/anna/real/new")},
        {false, "./real/../real/new", "Wrote 1 bytes to ./real/../real/new."},
        {true, "/home/anna/notes", is_link("/home/anna/notes", "/home/anna/real/secret")},
        {true, "new", is_changeable("/home/anna")},
        {true, "/root/folder/new", is_link("/root/folder", "/root/real/new")},
        {true, "/root/shared/new", is_changeable("/root/shared")},
        {true, "/root/theirs/new", is_changeable("/root/theirs")},
        {true, "/root/group/new", is_changeable("/root/group")},
        {true, "/root/shared/old", "Wrote 1 bytes to /root/shared/old as root."},
        {true, "/root/real/new", "Wrote 1 bytes to /root/real/new as root."},
    };
    share("web", "ask", "readWrite", {{"filesAsRoot", true}});
    get("list_directory", "."); // with a connection, links are found before anybody is asked
    for (const auto& [as_root, path, expected] : cases) {
        auto writing = start_on("write_file", path, {{"content", "x"}, {"as_root", as_root}});
        if (!expected.contains("is a link"))
            answer(question(), "once");
        EXPECT_EQ(writing.get(), expected);
        EXPECT_EQ(take_all(approval_requested_event), 0u);
    }
    EXPECT_EQ(at_home("cat real/secret; find /root -name new"), "old\n/root/real/new\n");

    // Nobody was shown anything.
    share("web");
    EXPECT_EQ(write("notes", {{"content", "new"}}), "Wrote 3 bytes to notes.");
    EXPECT_EQ(at_home("cat real/secret; readlink notes"), "newreal/secret\n");
}

TEST_F(Files, KeepWhatSomebodySavesWhileTheUserIsAsked) {
    server_.allow_sudo("NOPASSWD: ALL");
    at_home("chmod 755 /root");
    share("web", "ask", "readWrite", {{"filesAsRoot", true}});
    get("list_directory", "."); // with a connection, the file is looked at before anybody is asked
    const std::tuple<std::string, std::string, bool, std::string> cases[] = {
        {"echo old >x", "echo theirs >x", false, "theirs\n"},
        {"rm x", "echo theirs >x", false, "theirs\n"},
        {"true", "rm x", false, ""},
        {"echo old >x", "printf new >x", false, "new"}, // it has the agent's text already
        {"echo old >x", "echo theirs >x", true, "theirs\nnew"},
    };
    for (const std::string folder : {"/home/anna", "/root"})
        for (const auto& [before, meanwhile, appends, after] : cases) {
            const auto there = "umask 0; cd " + folder + "; ";
            at_home(there + before);
            auto writing =
                start_on("write_file", folder + "/x",
                         {{"content", "new"}, {"append", appends}, {"as_root", folder == "/root"}});
            const auto asked = question();
            at_home(there + meanwhile);
            answer(asked, "once");
            const auto refusal = fmt::format(
                "!Nothing was written: {}/x was changed while the user was asked. Read it again.", folder);
            EXPECT_EQ(writing.get() == refusal, !after.contains("new")) << folder << ": " << meanwhile;
            EXPECT_EQ(at_home(there + "[ ! -e x ] || cat x"), after);
        }
}

TEST_F(Files, AsRootAreReadThroughNoLinkOfAnAccount) {
    server_.allow_sudo("NOPASSWD: ALL");
    at_home("chown -R anna .; ln -s /etc/shadow notes; ln -s /etc folder; chown -h anna notes folder; echo x "
            ">own");
    share("web", "full", "read", {{"filesAsRoot", true}});
    const json::Object as_root{{"as_root", true}};
    for (const auto* path : {"notes", "/home/anna/notes", "/home/anna/folder/shadow"})
        EXPECT_TRUE(get("read_file", path, as_root).starts_with("!Could not open")) << path;
    EXPECT_TRUE(get("list_directory", "folder", as_root).starts_with("!Could not list"));
    EXPECT_TRUE(get("list_directory", ".", as_root).contains(R"("name":"own")"));
    for (const auto* path : {"own", "/home/anna/../anna/own"})
        EXPECT_TRUE(get("read_file", path, as_root).contains(R"("content":"x\n")")) << path;
}

TEST_F(Files, AsRootEndWhenATeamTakesRootAway) {
    server_.allow_sudo("NOPASSWD: ALL");
    load("web", server_.port(), {}, "t");
    set_teams(R"([{"id":"t"}])");
    share("web", "full", "read", {{"filesAsRoot", true}, {"label", label("web", "t")}});
    EXPECT_EQ(member(parsed(read_as_root().get()), "content"), "root");
    EXPECT_EQ(server_.processes("sftp-server"), 1);
    set_teams(R"([{"id":"t","limits":{"commands":"full","files":"read"}}])");
    EXPECT_TRUE(comes_true([&] { return server_.processes("sftp-server") == 0; }));
    EXPECT_TRUE(read_as_root().get().starts_with("!Files on this server are not shared as root"));
    EXPECT_EQ(run("true"), nothing_printed);
    EXPECT_EQ(take_all(prepare_host_event), 1u);
}

TEST_F(Files, AreWrittenToTheEndWhenTheirConnectionRetires) {
    load("web", server_.port(), {}, "t");
    std::vector<std::future<std::string>> commands;
    for (const auto* name : {"a", "b", "c", "d"})
        commands.push_back(start_held(name));
    auto writing = start_on("write_file", "x", {{"content", std::string(1'000'000, 'x')}});
    // Its session is open, but it has to wait for its turn like a command.
    EXPECT_TRUE(server_.logs("subsystem 'sftp'"));
    EXPECT_EQ(writing.wait_for(100ms), std::future_status::timeout);
    clock_.move_by(300s);
    EXPECT_EQ(run("touch a.end b.end c.end d.end"), nothing_printed);
    EXPECT_EQ(writing.get(), "Wrote 1000000 bytes to x.");
    EXPECT_TRUE(hangs_up(1));
}

} // namespace
} // namespace velith::agents
