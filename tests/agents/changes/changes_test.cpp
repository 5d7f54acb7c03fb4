/*
 * Takes rights away from AI agents, or moves a server, while their calls are under way, and checks
 * what ends, what goes on and what the agent is told. Gate can stand in front of the SSH server
 * and hold a connection back, and the fixture Changes turns changes into short calls or values
 * that tables can list. A test typically starts a call, waits for the question, event or arrival
 * that shows how far it has come, makes the change, lets the call go on and reads its result.
 * Without that wait the change could hit an earlier step than the one meant.
 */
#include "agents/shared_server.h"
#include "support/raw_http.h"

namespace velith::agents {
namespace {

using namespace support;

// Passes connections on to a server, but its greeting only when the test says so.
class Gate {
  public:
    // The thread handles one arrival at a time: it counts it, waits for a pass and only then
    // connects to the server, which therefore sees nothing of a connection that is held back. Once
    // passed, the two directions run in tasks of their own and the loop accepts again.
    explicit Gate(int server_port)
        : thread_([this, server_port] {
              while (Descriptor client{::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC)}) {
                  give(arrivals_);
                  take(passes_);
                  const auto ends = std::make_shared<std::array<Descriptor, 2>>(
                      std::array{std::move(client), connect_to(server_port)});
                  for (const int from : {0, 1})
                      tasks::spawn([ends, from] { pass_on((*ends)[from], (*ends)[1 - from]); });
              }
          }) {}

    // Shutting the listener down makes a blocked accept4 fail, which ends the loop; otherwise the
    // thread would still be blocked there when it is joined.
    ~Gate() { ::shutdown(listener_.get(), SHUT_RDWR); }

    int port() const { return port_of(listener_.get()); }

    void wait_for_arrival() { take(arrivals_); }

    void let_one_pass() { give(passes_); }

  private:
    // Arrivals and passes are counted, so giving may come before taking: a test can allow a
    // connection before it has arrived.
    static void give(Watched<int>& count) {
        const auto held = count.lock();
        ++*held;
        count.notify();
    }

    static void take(Watched<int>& count) {
        auto held = count.lock();
        EXPECT_TRUE(
            count.wait(held, {}, std::chrono::steady_clock::now() + 60s, [](int now) { return now > 0; }));
        --*held;
    }

    // Copies until the sender closes (recv gives 0) or fails (below 0). Shutting the other side
    // down in both directions then also ends the recv of the task that copies the opposite way.
    static void pass_on(const Descriptor& from, const Descriptor& to) {
        char buffer[16 * 1024];
        for (ssize_t size; (size = ::recv(from.get(), buffer, sizeof buffer, 0)) > 0;)
            send_all(to, {buffer, static_cast<std::size_t>(size)});
        ::shutdown(to.get(), SHUT_RDWR);
    }

    // The order of the members matters: the thread uses the listener and both counts, so it starts
    // after them and is joined before they are destroyed.
    Descriptor listener_ = listen_on_loopback();
    Watched<int> arrivals_{Rank::log}, passes_{Rank::log};
    std::jthread thread_;
};

class Changes : public SharedServer {
  protected:
    // A new sign-in with a new agent. "web" belongs to a team that allows all, and nothing is shared yet.
    void start_over(int port) {
        // Locked first, so that no account is open while the stored state is deleted. The sign-in
        // then finds nothing of what an earlier row shared, blocked or revoked.
        lock();
        std::filesystem::remove_all(folder_.path() / "agent-access");
        sign_in("u1");
        load("web", port, {}, "t");
        set_teams(R"([{"id":"t"},{"id":"u"}])");
        switch_on();
        agent_ = new_agent();
        // An event left over from an earlier row would otherwise be taken for one of this row.
        for (const auto* event : {prepare_host_event, approval_requested_event})
            take_all(event);
    }

    void share_web(const char* commands, const json::Array& rules = {}) {
        share("web", commands, "readWrite",
              {{"filesAsRoot", true}, {"rules", rules}, {"label", label("web", "t")}});
    }

    // A null folder takes web out of its folder, while the tree still lists f. Another team moves
    // both the host and the folder to that team.
    void put_web_into(const json::Value& folder, const char* team = "t") {
        const json::Object host{{"label", label("web", team)}, {"folderId", folder}};
        call("agents_set_tree",
             {{"tree", json::Object{{"hosts", json::Object{{"web", host}}},
                                    {"folders",
                                     json::Object{{"f", json::Object{{"name", "F"}, {"teamId", team}}}}}}}});
    }

    // Commands stay at the allowlist level; callers vary the files and the rules. The default rule
    // covers the command true but not id, so running id still raises a question.
    void grant_folder(const char* files, const json::Array& rules = {"true"}) {
        call("agents_set_folder_grant", {{"folderId", "f"},
                                         {"grant", json::Object{{"commands", "allowlist"},
                                                                {"rules", rules},
                                                                {"files", files},
                                                                {"filesAsRoot", true},
                                                                {"label", json::Object{{"name", "F"}}}}}});
    }

    // As the window tells it before it answers, when the user has signed in and had that remembered.
    void remember(const json::Value& user) {
        const json::Object host{{"label", label("web")}, {"signsInAs", user}};
        call("agents_set_tree", {{"tree", json::Object{{"hosts", json::Object{{"web", host}}}}}});
    }

    // The user has connected once with a login of root's.
    void load_root() {
        load_entry("root",
                   vault::Identity{.label = "R", .username = "root", .password = SecureString("secret")});
        EXPECT_TRUE(connect("web", "once", R"(,"overrideIdentityId":"root")").starts_with("{"));
        call("ssh_disconnect", {{"sessionId", "once"}});
    }

    // leadsTo is set while a new route or user of web awaits the user's word. The lookup needs web
    // to be shared, as at() throws otherwise.
    bool waits() { return state().resolved.at("web").leadsTo.has_value(); }

    // Where "web" leads now, as the user is told it.
    json::Value shown() { return parsed(json::to_text(*state().resolved.at("web").leadsTo)); }

    // The shared hosts that agents can use and that lead through a record.
    std::string through(const char* record) { return call("agents_hosts_through", {{"recordId", record}}); }

    // The route goes along with the confirmation, so that what the user saw can be compared with
    // where web leads now. The answer is [] when it is accepted.
    std::string confirm_route(const json::Value& route) {
        return call("agents_acknowledge_hosts", {{"hostIds", json::Array{"web"}}, {"route", route}});
    }

    std::string confirm_shown() { return confirm_route(shown()); }

    using Change = std::function<void()>;
    const Change unshare = [this] { call("agents_set_host_share", {{"hostId", "web"}}); };
    const Change block = [this] { call("agents_set_host_blocked", {{"hostId", "web"}, {"blocked", true}}); };
    const Change switch_off = [this] { call("agents_set_enabled", {{"enabled", false}}); };
    // Reads agent_ when it is called, so it hits the agent that start_over made last, not the one
    // from when the fixture was built.
    const Change revoke = [this] { call("agents_revoke_key", {{"id", agent_.key_id}}); };
    const Change forbid = [this] { set_teams("[]"); };
};

// Tries each change at three points where a call can wait: for the user's answer, for the host to
// be prepared and for the connection. Afterwards the command must either have run or have been
// refused with the reason that fits.
TEST_F(Changes, StopACommandWhereverItWaits) {
    enum Step { asking, preparing, connecting };

    Gate gate(server_.port());
    load("web", gate.port());
    // Trusting the server takes a connection of its own. Its pass is given beforehand and its
    // arrival used up afterwards, so both counts are back at 0 when the rows start.
    gate.let_one_pass();
    trust("web");
    gate.wait_for_arrival();
    *prepares_ = false;

    const std::string lowered =
        "!The user lowered what AI agents may do on this server while being asked. Try again.";
    const std::string not_shared = "!This server is no longer shared with AI agents.",
                      no_team = "!This server's team does not allow AI agents.",
                      moved = "!This server's address or login was changed meanwhile. Try again.";
    const auto everywhere = [](const std::string& text) { return std::array{text, text, text}; };
    const std::string off = "!AI agents are switched off in velith.",
                      revoked = "!This access key was revoked in velith.";
    // The three texts are indexed by Step, and nothing_printed means that the command ran.
    // Switching off, revoking and locking withdraw an open question, so at that step the agent
    // hears of the withdrawal and later of the reason itself. The two rows with load change the
    // port and the login.
    const std::pair<Change, std::array<std::string, 3>> changes[] = {
        {[] {}, everywhere(nothing_printed)},
        {unshare, everywhere(not_shared)},
        {block, everywhere(not_shared)},
        {[&] { share_web("ask"); }, everywhere(lowered)},
        {[&] { share_web("allowlist"); }, {nothing_printed, lowered, lowered}}, // a yes needs no rule
        {forbid, everywhere(no_team)},
        {[&] { call("agents_update_labels", {{"labels", json::Object{{"web", label("web", "strict")}}}}); },
         everywhere(no_team)},
        {[&] { set_teams(R"([{"id":"t","limits":{"commands":"ask","files":"readWrite"}}])"); },
         everywhere(
             "!The organization of this server's team lowered what AI agents may do here while the user "
             "was asked. Try again.")},
        {[&] { load("web", server_.port(), {}, "t"); }, everywhere(moved)},
        {[&] { load("web", gate.port(), {}, "t", "secret", "root"); }, everywhere(moved)},
        {switch_off, {"!" + withdrawn, off, off}},
        {revoke, {"!" + withdrawn, revoked, revoked}},
        {[&] { lock(); }, {"!" + withdrawn, "!" + locked, "!" + locked}},
    };
    for (const auto& [change, expected] : changes)
        for (const auto step : {asking, preparing, connecting}) {
            SCOPED_TRACE(fmt::format("change {}, step {}", &change - &changes[0].first, int(step)));
            start_over(gate.port());
            // The rule id does not cover touch ran, which raises the question. The rule touch *
            // does, so the call goes straight on to preparing the host.
            share_web("allowlist", {step == asking ? "id" : "touch *"});
            auto running = start("touch ran");
            const bool runs = expected[step] == nothing_printed;
            if (step == asking) {
                const auto asked = question();
                change();
                answer(asked, "once");
            }
            // A call refused at the question never asks to prepare the host, and one refused while
            // preparing never reaches the gate. Waiting for either would run out of time.
            if (step != asking || runs) {
                const auto asked = next(prepare_host_event);
                if (step == preparing)
                    change();
                reply(asked);
            }
            if (step == connecting || runs) {
                gate.wait_for_arrival();
                if (step == connecting)
                    change();
                gate.let_one_pass();
            }
            EXPECT_EQ(running.get(), expected[step]);
            EXPECT_EQ(exists("ran"), runs);
            // A refused call must not leave its connection behind, even when the change came while
            // it was connecting. The server sees the end a little later, hence the repeated look.
            EXPECT_TRUE(runs || comes_true([&] { return server_.connections() == 0; }));
            at_home("rm -f ran");
        }
}

// Sets up two questions, a reusable connection and a terminal under one share, makes a change and
// spells out in words which of them are still there.
TEST_F(Changes, EndWhatRestedOnTheOldRights) {
    struct Row {
        Change change;
        std::string left; // of a question, a question for sudo's password, the connection and the terminal
        bool is_by_folder = false;
        bool calls_go_on = false; // on the old connection
    };

    // Keeps a port taken during the whole test, so that moving the endpoint there fails. The last
    // row shows that this alone takes nothing from agents.
    const auto other = listen_on_loopback();
    const Change take_port = [&] { call("agents_set_port", {{"port", port_of(other.get())}}); };
    // Revoking a key ends the questions and the terminal of its agent, but the connection is not
    // tied to that key and stays. The team limit of full and readWrite lacks filesAsRoot, so it
    // ends just the reading as root, and with it the question for the password.
    const Row rows[] = {
        {switch_off, ""},
        {[&] { take_port(), switch_off(); }, ""},
        {[&] { sign_in("u2"); }, ""},
        {revoke, "connection "},
        {[&] { share_web("full"); }, "question password terminal ", false, true},
        {unshare, ""},
        {block, ""},
        {block, "", true},
        {unshare, "question password terminal ", true, true}, // the folder shares it as before
        {[&] { grant_folder("read"); }, "question terminal ", true},
        {[&] { grant_folder("readWrite", {}); }, "question password connection terminal ", true},
        {[&] { put_web_into(nullptr); }, "", true},
        {[&] { put_web_into("f", "u"); }, "question ", true},
        {[&] { call("agents_update_labels", {{"labels", json::Object{{"web", label("web", "u")}}}}); },
         "question password "},
        {forbid, ""},
        {[&] { set_teams(R"([{"id":"t","limits":{"commands":"full","files":"readWrite"}}])"); },
         "question connection terminal "},
        {take_port, "question password connection terminal "},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        start_over(server_.port());
        if (row.is_by_folder) {
            // The order counts: a host already in the folder is covered when the grant is made,
            // whereas one put in later waits for the user's word.
            put_web_into("f");
            grant_folder("readWrite");
        } else {
            share_web("allowlist");
        }
        open_terminal("s");
        auto command = start("id");
        question();
        auto reading = begin(agent_, "list_directory", {{"server", "web"}, {"as_root", true}});
        question();
        // Held across the change, so that the old connection can still be looked at when it is no
        // longer offered for reuse.
        const auto connection = runtime_.connections.reusable("web", agent_.owner_epoch);

        row.change();
        std::string left;
        for (const auto& asked : state().approvals)
            left += asked.kind == ApprovalKind::command ? "question " : "password ";
        // A connection that is out of reuse need not be closed: it may live on for the calls that
        // already use it, and the row says which is expected.
        if (runtime_.connections.reusable("web", agent_.owner_epoch))
            left += "connection ";
        else
            EXPECT_TRUE(comes_true([&] { return connection->ssh().is_running() == row.calls_go_on; }));
        if (!state().terminals.empty())
            left += "terminal ";
        EXPECT_EQ(left, row.left);
        EXPECT_EQ(sessions_.find("s") != nullptr,
                  runtime_.signed_in()->user_id == "u1"); // the tab is the user's
        // Withdraws the questions that are still open, so that both calls can end before the next
        // row.
        lock();
    }
}

// A server lets a command go on when its connection ends.
TEST_F(Changes, EndCommandsOnTheServerToo) {
    const Change leave = [&] { sign_in("u2"); };
    for (const auto& change : {unshare, switch_off, leave, revoke}) {
        start_over(server_.port());
        share_web("full");
        auto running = start("sleep 1000");
        // The change must find the command running; without this wait it could come before the
        // process exists.
        EXPECT_TRUE(comes_true([&] { return server_.processes("sleep") == 1; }));
        change();
        running.get();
        EXPECT_TRUE(comes_true([&] { return server_.processes("sleep") == 0; }));
    }
}

// Widens the share from allowlist to full while a command runs and expects its whole output. The
// file begun shows that the command has started, and removing it ends the loop, so the change
// falls in between.
TEST_F(Changes, ThatGiveMoreLetACommandGoOn) {
    start_over(server_.port());
    share_web("allowlist");
    auto running = start("touch begun; while test -e begun; do sleep 0.01; done; echo whole");
    answer(question(), "once");
    EXPECT_TRUE(comes_true([&] { return exists("begun"); }));
    share_web("full");
    at_home("rm begun");
    EXPECT_EQ(running.get(), "exit_code: 0\nstdout:\nwhole\nstderr: (empty)\n");
}

// web has no team here but is reached through gate, which belongs to t. What t forbids must hold
// for web too: for a running command, for one being prepared and for a terminal being opened.
TEST_F(Changes, OfATeamReachWhatGoesThroughItsJumpHosts) {
    load("gate", server_.port(), {}, "t");
    load("web", server_.port(), {"gate"});
    set_teams(R"([{"id":"t"}])");
    open_terminal("s");
    auto running = start_held("long");
    forbid();
    EXPECT_TRUE(running.get().starts_with("exit_code: unknown"));
    EXPECT_TRUE(state().terminals.empty());

    set_teams(R"([{"id":"t"}])");
    // Drops the event of the command above, so that the next one belongs to the command below.
    take_all(prepare_host_event);
    *prepares_ = false;
    running = start("touch ran");
    const auto asked = next(prepare_host_event);
    forbid();
    reply(asked);
    EXPECT_EQ(running.get(), "!This server's team does not allow AI agents.");
    EXPECT_FALSE(exists("ran"));

    set_teams(R"([{"id":"t"}])");
    running = begin(agent_, "open_terminal", {{"server", "web"}});
    const auto tab = next(open_terminal_event);
    connect("web", "late");
    forbid();
    reply(tab, json::Object{{"sessionId", "late"}});
    EXPECT_EQ(running.get(), "!This server's team does not allow AI agents.");
    EXPECT_TRUE(state().terminals.empty());
}

// The record of web changes without a confirmation from the user. Until one comes, commands are
// refused and agents do not see the server in their list.
TEST_F(Changes, BySomebodyElseOfWhereAServerLeadsNeedTheUsersWord) {
    const SshServer other;
    call("agents_set_tree", {{"tree", json::Object()}});
    const auto lead_to = [&](int port, std::vector<std::string> jump_hosts) {
        load_host("web", {.name = "web",
                          .host = "127.0.0.1",
                          .port = static_cast<std::uint16_t>(port),
                          .username = "anna",
                          .authType = hosts::SshHostAuthType::password,
                          .password = SecureString("secret"),
                          .jumpHostIds = std::move(jump_hosts)});
    };
    load("gate", server_.port());
    // The first round changes the port alone. The second keeps that port and adds the jump host,
    // so just the way there differs.
    for (const bool has_jump_host : {false, true}) {
        lead_to(other.port(), has_jump_host ? std::vector<std::string>{"gate"} : std::vector<std::string>());
        trust("web");
        EXPECT_EQ(run("touch ran"), waits_for_user);
        EXPECT_TRUE(use(agent_, "list_servers").starts_with("No servers"));
        EXPECT_EQ(through("web"), "[]");                                     // an edit now confirms nothing
        call("agents_acknowledge_hosts", {{"hostIds", json::Array{"web"}}}); // nor does moving the host
        EXPECT_TRUE(waits());
        EXPECT_EQ(confirm_shown(), "[]");
        EXPECT_EQ(run("true"), nothing_printed);
    }
}

TEST_F(Changes, OfTheUsersOwnTakeNothingFromAgents) {
    const auto lead = [&](const char* id, const char* address, std::vector<std::string> jump_hosts = {}) {
        load_host(id, {.name = id, .host = address, .port = 22, .jumpHostIds = std::move(jump_hosts)});
    };
    load_entry("login", vault::Identity{.username = "ada"});
    load_host("gate", {.name = "gate", .authType = hosts::SshHostAuthType::identity, .identityId = "login"});
    load("web", 22, {"gate"});
    // The order is needed: the new record of gate names no identity, so login bears on web only
    // until then, and the new record of web names no jump host, which cuts gate off.
    const std::pair<const char*, Change> edits[] = {
        {"login", [&] { load_entry("login", vault::Identity{.username = "eve"}); }},
        {"gate", [&] { lead("gate", "10.0.0.1"); }},
        {"web", [&] { load_host("web", {.host = "10.0.0.2", .port = 23, .username = "anna"}); }},
    };
    for (const auto& [record, edit] : edits) {
        EXPECT_EQ(through(record), R"(["web"])");
        edit();
        EXPECT_TRUE(waits()) << record; // also when the state is read right now
        confirm();
        EXPECT_FALSE(waits()) << record;
    }
    EXPECT_EQ(through("gate"), "[]");
}

TEST_F(Changes, OfWhereAServerLeadsAreConfirmedOnlyAsTheUserSawThem) {
    const auto lead_to = [&](const char* address) {
        load_host("gate", {.name = "gate", .host = address, .port = 22, .username = "ada"});
        load_host(
            "web",
            {.name = "web", .host = "10.0.0.1", .port = 22, .username = "ada", .jumpHostIds = {{"gate"}}});
    };
    lead_to("10.0.0.2");
    const auto seen = shown();
    EXPECT_EQ(member(seen.array()->front(), "hostname"), "10.0.0.2");
    lead_to("10.0.0.3");
    EXPECT_TRUE(confirm_route(seen).contains("were changed again meanwhile"));
    share("web");
    EXPECT_TRUE(state().resolved.at("web").leadsTo);
    EXPECT_EQ(confirm_shown(), "[]");
    EXPECT_FALSE(state().resolved.at("web").leadsTo);
}

// web gets a new address, is blocked and let in again, and the tree is sent twice on the way. None
// of these steps may pass the new address off as confirmed.
TEST_F(Changes, OfWhereAServerLeadsAreNotConfirmedByABlockThatEnds) {
    set_teams(R"([{"id":"t"}])");
    put_web_into("f");
    grant_folder("none");
    unshare();
    EXPECT_FALSE(state().resolved.at("web").leadsTo);
    load_host("web", {.name = "web", .host = "10.0.0.1", .port = 22, .username = "anna"});
    block();
    put_web_into("f");
    call("agents_set_host_blocked", {{"hostId", "web"}, {"blocked", false}});
    put_web_into("f");
    EXPECT_TRUE(state().resolved.at("web").leadsTo);
}

// web starts to sign in as root while a command is being prepared. That command and the next one
// are refused until the user has confirmed root, and going back from root needs a confirmation as
// well.
TEST_F(Changes, OfTheUserAsWhomAgentsSignInNeedTheUsersWord) {
    load_root();
    const json::Object as_root{{"overrideIdentityId", "root"}};
    *prepares_ = false;
    auto running = start("touch ran");
    auto asked = next(prepare_host_event);
    remember("root");
    reply(asked, as_root);
    EXPECT_EQ(running.get(), waits_for_user);
    EXPECT_EQ(run("touch ran"), waits_for_user);
    EXPECT_FALSE(exists("ran"));
    confirm(); // an edit of the jump hosts confirms no other user
    EXPECT_TRUE(waits());

    EXPECT_EQ(confirm_shown(), "[]");
    running = start("id -un");
    reply(next(prepare_host_event), as_root);
    EXPECT_TRUE(running.get().contains("root"));
    remember(nullptr);
    EXPECT_TRUE(waits());
    load("web", server_.port(), {}, {}, "secret", "root"); // a login can also be kept in the host's record
    EXPECT_FALSE(waits());

    // Whoever signs in for an agent lets it work as that user.
    for (const bool is_for_agent : {false, true}) {
        load("web", server_.port());
        remember("anna");
        share("web", "full");
        // Sharing over an existing share does not settle a pending change, so the share is taken
        // away first and then made anew, with anna as its user.
        call("agents_set_host_share", {{"hostId", "web"}});
        remember("anna");
        share("web", "full");
        EXPECT_FALSE(waits());
        running = begin(agent_, "open_terminal", {{"server", "web"}});
        asked = next(open_terminal_event);
        const std::string session = is_for_agent ? "theirs" : "own";
        connect("web", session, R"(,"overrideIdentityId":"root")");
        // Keeps the login as one made for the agent, so root needs no further word. In the other
        // round the same login was for the user's own tab, and the agent has to wait.
        if (is_for_agent)
            vault_.lock()->keep_login({"web", true, "", "root", "root"}, {});
        remember("root");
        reply(asked, json::Object{{"sessionId", session}});
        EXPECT_EQ(running.get() == waits_for_user, !is_for_agent);
        EXPECT_EQ(waits(), !is_for_agent);
    }
}

// The agent holds a shell as root, which the user had confirmed. When web goes back to anna, the
// agent loses that shell, while the session stays open for the user.
TEST_F(Changes, BackToTheUsualUserLeaveAgentsNoShellOfAnother) {
    load_root();
    remember("root");
    EXPECT_EQ(confirm_shown(), "[]");
    auto opening = begin(agent_, "open_terminal", {{"server", "web"}});
    const auto tab = next(open_terminal_event);
    connect("web", "s", R"(,"overrideIdentityId":"root")");
    reply(tab, json::Object{{"sessionId", "s"}});
    EXPECT_TRUE(opening.get().contains("terminal_id"));
    EXPECT_EQ(state().terminals.size(), 1u);
    remember("anna");
    EXPECT_TRUE(waits());
    EXPECT_TRUE(state().terminals.empty());
    EXPECT_TRUE(sessions_.find("s"));
}

// After a new sign-in the remembered user is not known until the tree brings it. web does not wait
// in the meantime, but does once anna is named where root was confirmed.
TEST_F(Changes, OfTheUserAsWhomAgentsSignInShowOnlyOnceTheWindowHasToldThem) {
    load_root();
    remember("root");
    EXPECT_EQ(confirm_shown(), "[]");
    lock();
    sign_in("u1");
    load("web", server_.port());
    EXPECT_FALSE(waits());
    remember("anna");
    EXPECT_TRUE(waits());
}

// The host names an identity that is not loaded yet. A new port counts as a change even then; the
// first username to arrive, ada, does not, but going from ada to root does.
TEST_F(Changes, OfWhereAServerLeadsCountWhileItsIdentityIsNotThere) {
    const auto lead_to = [&](int port) {
        load_host("web", {.name = "web",
                          .host = "127.0.0.1",
                          .port = static_cast<std::uint16_t>(port),
                          .authType = hosts::SshHostAuthType::identity,
                          .identityId = "login"});
    };
    const auto load_login = [&](const std::string& username) {
        load_entry("login", vault::Identity{.username = username});
    };
    lead_to(server_.port()); // as at the start, when hosts are read before identities
    EXPECT_FALSE(waits());
    lead_to(server_.port() + 1);
    EXPECT_TRUE(waits());

    EXPECT_EQ(confirm_shown(), "[]");
    EXPECT_FALSE(waits());
    load_login("ada");
    EXPECT_FALSE(waits());
    call("agents_set_tree", {{"tree", json::Object()}});
    load_login("root");
    EXPECT_TRUE(waits());
}

TEST_F(Changes, OfAKeyEndTheWorkOfItsAgentAlone) {
    // A copy, because agent_ is replaced below and start_held works for the agent that is current.
    const auto revoked = agent_;
    auto lost = start_held("lost");
    agent_ = new_agent();
    auto running = start_held("first");
    call("agents_revoke_key", {{"id", revoked.key_id}});
    EXPECT_EQ(lost.get(), "!The agent lost its access while this ran. velith asked the server to end it.");
    EXPECT_EQ(last_entry(),
              "command failed: The agent lost its access while this ran. velith asked the server to end it.");
    at_home("touch first.end");
    EXPECT_EQ(running.get(), nothing_printed);
}

// The account changes while a command runs. Its log entry belongs to u1, whose agent started it,
// so u2 finds an empty list both before and after the command has ended.
TEST_F(Changes, OfTheAccountEndItsCommands) {
    auto running = start_held("second");
    sign_in("u2");
    EXPECT_EQ(call("agents_list_activity"), "[]");
    running.get();
    EXPECT_TRUE(hangs_up(1));
    EXPECT_EQ(call("agents_list_activity"), "[]");
    sign_in("u1");
    EXPECT_EQ(last_entry(),
              "command failed: The agent lost its access while this ran. velith asked the server to end it.");
}

} // namespace
} // namespace velith::agents
