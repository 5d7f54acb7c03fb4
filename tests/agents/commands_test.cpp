/*
 * Checks the settings that decide what AI agents may do: switching the endpoint on and off, keys,
 * shares, folder grants, blocks and team limits. Tests change them through the app's commands and
 * then look from three sides: at the state the app reports, at the answers agents get to tool
 * calls and at raw HTTP replies. The state belongs to the account that is signed in, so many tests
 * lock or switch accounts to see what is kept. Hosts and folders come from a tree that has to be
 * sent again after a sign-in.
 */
#include "agents/agent_program.h"
#include "support/raw_http.h"
#include "utils/files.h"

namespace velith::agents {
namespace {

using namespace support;

class Settings : public AgentProgram {
  protected:
    // The result is the status followed by the body in one text, such as 200 and then a brace, so
    // tests can compare its beginning.
    std::string request(const std::string& line, const std::string& headers) {
        return round_trip(port_,
                          http_request(line, headers, R"({"jsonrpc":"2.0","id":1,"method":"initialize"})"))
            .brief();
    }

    std::string host() const { return fmt::format("Host: 127.0.0.1:{}\r\n", port_); }

    std::string knock(const std::string& token) {
        return request("POST /mcp", host() + "Authorization: Bearer " + token + "\r\n").substr(0, 3);
    }

    std::string set_tree(const std::map<std::string, std::string>& folder_of_host,
                         const char* name = "Production") {
        json::Object hosts;
        for (const auto& [id, folder] : folder_of_host)
            hosts[id] = json::Object{{"label", label(id)}, {"folderId", folder}};
        return call("agents_set_tree",
                    {{"tree", json::Object{{"hosts", hosts},
                                           {"folders", json::Object{{"f", json::Object{{"name", name}}}}}}}});
    }

    void grant(const char* commands) {
        call("agents_set_folder_grant",
             {{"folderId", "f"},
              {"grant", json::Object{{"commands", commands},
                                     {"files", "readWrite"},
                                     {"label", json::Object{{"name", "Production"}}}}}});
    }

    // While it lives, no file of the agents can be written.
    std::shared_ptr<void> full_disk() {
        // A plain file takes the place of the folder, so nothing can be created below that path.
        // The shared_ptr holds no object, but its deleter still runs when the last copy goes, and
        // puts the real folder back.
        const auto folder = folder_.path() / "agent-access", kept = folder_.path() / "kept";
        std::filesystem::rename(folder, kept);
        replace_file(folder, "").value();
        return {nullptr, [=](void*) {
                    std::filesystem::remove(folder);
                    std::filesystem::rename(kept, folder);
                }};
    }
};

// Two accounts take turns. The agent belongs to u1, so what it logs while u2 is signed in must
// stay hidden from u2 and turn up after the switch back.
TEST_F(Settings, BelongToTheirAccountAndLast) {
    const auto fresh = call("agents_get_state");
    EXPECT_EQ(
        fresh,
        R"({"enabled":false,"port":47823,"running":false,"keys":[],"hosts":{},"folders":{},"blockedHosts":[],"resolved":{},"treeLoaded":false,"terminals":[],"approvals":[],"suggestedRules":["uptime","whoami","hostname","id","date","uname *","df *","du *","free *","ls *","cat *","head *","tail *","wc *","ps aux","systemctl status *","docker ps *"]})");
    switch_on();
    const auto agent = new_agent();
    share("web", "ask", "none");
    set_tree({});
    use(agent, "read_file", {{"server", "web"}, {"path", "x"}});

    lock();
    EXPECT_FALSE(connect_to(port_));
    EXPECT_EQ(call("agents_get_state"), locked);
    EXPECT_EQ(call("agents_set_enabled", {{"enabled", true}}), locked);
    sign_in("u2");
    runtime_.log(agent, {.message = "before the state was read"});
    EXPECT_EQ(call("agents_get_state"), fresh);
    runtime_.log(agent, {.message = "late"});
    EXPECT_EQ(call("agents_list_activity"), "[]");
    EXPECT_EQ(use(agent, "list_servers"), "!" + std::string(key_manager::StaleOwner()));
    // The caller names the account it means, so a request that arrives after a switch clears
    // nothing.
    EXPECT_EQ(call("agents_clear_activity", {{"expectedUserId", "u1"}}),
              "Another account is signed in now. Nothing was changed.");

    sign_in("u1");
    const auto again = parsed(call("agents_get_state"));
    // The tree has to be sent again after a sign-in, whereas the share of web was stored and is
    // already in force.
    EXPECT_EQ(member(again, "treeLoaded"), "false");
    EXPECT_EQ(
        member(again, "resolved"),
        R"({"web":{"source":{"kind":"host"},"provisional":false,"active":true,"effective":{"commands":"ask","files":"none","rules":[],"filesAsRoot":false,"label":{"name":"web","hostname":"127.0.0.1","port":22}}}})");
    EXPECT_EQ(knock(token_), "200");
    EXPECT_EQ(last_entry(), "command allowed: late");
    runtime_.log(agent, {.message = "very late"});
    EXPECT_EQ(last_entry(), "command allowed: very late");
    const auto entries = activity();
    // These are the refused read_file and the three entries logged by hand. The call that was
    // turned down for its stale owner adds none.
    ASSERT_EQ(entries.size(), 4u);
    EXPECT_EQ(*entries[0].message, "Files on this server are not shared with AI agents.");
    EXPECT_EQ(call("agents_clear_activity", {{"expectedUserId", "u1"}}), "null");
    sign_in("u2");
    sign_in("u1");
    EXPECT_EQ(call("agents_list_activity"), "[]");
}

// Moving to a taken port leaves no endpoint at all: the old port is given up too, and the error
// stays in the state until agents are switched off.
TEST_F(Settings, MoveTheEndpoint) {
    EXPECT_EQ(call("agents_set_port", {{"port", 1023}}), "Pick a port from 1024 to 65535.");
    switch_on();
    new_agent();
    const auto other = listen_on_loopback();
    const auto taken = parsed(call("agents_set_port", {{"port", port_of(other.get())}}));
    EXPECT_EQ(member(taken, "running"), "false");
    EXPECT_TRUE(member(taken, "listenError")
                    .starts_with(fmt::format("Port {} on 127.0.0.1 is taken (Address already in use",
                                             port_of(other.get()))));
    EXPECT_FALSE(connect_to(port_));
    call("agents_set_enabled", {{"enabled", false}});
    EXPECT_FALSE(state().listenError);
    switch_on();
    EXPECT_FALSE(state().listenError);
    EXPECT_EQ(knock(token_), "200");
    call("agents_set_enabled", {{"enabled", false}});
    EXPECT_FALSE(connect_to(port_));
}

TEST_F(Settings, LetOnlyAgentsWithAKeyIn) {
    switch_on();
    new_agent();
    const auto key = "Authorization: Bearer " + token_ + "\r\n";
    const std::string no_path = "404 velith's agent server answers on /mcp.",
                      no_pages = "403 velith's agent server does not answer web pages.";
    const std::string no_host = "403 Unexpected Host header.",
                      no_key = "401 Unknown access key. Make one in velith under Settings › AI agents.";
    // The rows fix the order of the checks: path, Origin, Host, key, method. POST / with an Origin
    // and no key is therefore a 404, and PUT without a key a 401, not a 405. A right header does
    // not make up for a wrong one before it, and a key cut to 49 of its 50 characters is refused.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"POST /mcp?a=1", host() + key, "200 {"},
        {"POST /mcp", fmt::format("Host: LOCALHOST:{}\r\nauthorization:  bEARER   {} \r\n", port_, token_),
         "200 {"},
        {"POST /", "Origin: x\r\n", no_path},
        {"POST /mcp/", host() + key, no_path},
        {"POST /MCP", host() + key, no_path},
        {"POST /mcp", host() + key + "Origin: null\r\n", no_pages},
        {"POST /mcp", "origin:\r\n", no_pages},
        {"POST /mcp", key, no_host},
        {"POST /mcp", key + "Host: localhost\r\n", no_host},
        {"POST /mcp", key + fmt::format("Host: evil.example:{}\r\n", port_) + host(), no_host},
        {"POST /mcp", key + fmt::format("Host: [::1]:{}\r\n", port_), no_host},
        {"PUT /mcp", host(), no_key},
        {"POST /mcp", host() + "Authorization: Bearer \r\n" + key, no_key},
        {"POST /mcp", host() + "Authorization: Basic " + token_ + "\r\n", no_key},
        {"POST /mcp", host() + "Authorization: Bearer\t" + token_ + "\r\n", no_key},
        {"POST /mcp", host() + "Authorization: Bearer " + token_ + "\u00A0\r\n", no_key},
        {"POST /mcp", host() + "Authorization: Bearer " + token_.substr(0, 49) + "\r\n", no_key},
        {"PUT /mcp", host() + key, "405 Method Not Allowed"},
    };
    for (const auto& [line, headers, expected] : cases)
        EXPECT_EQ(request(line, headers).substr(0, expected.size()), expected) << line << headers;
    EXPECT_EQ(round_trip(port_, http_request("GET /mcp", host())).header("WWW-Authenticate"),
              R"(Bearer realm="velith")");
    EXPECT_EQ(round_trip(port_, http_request("PUT /mcp", host() + key)).header("Allow"), "GET, POST, DELETE");
    // With the account wiped the answer is 503 although the request brings no key, so the lock is
    // reported ahead of a missing key.
    account_.lock()->wipe();
    EXPECT_EQ(request("POST /mcp", host()), "503 " + locked);
}

TEST_F(Settings, KeepTwentyKeysByTheirHashes) {
    const std::string bad_name = "Give the agent a name of 1 to 64 characters.";
    // A no-break space counts as a blank, so this name is empty once it is trimmed.
    EXPECT_EQ(call("agents_create_key", {{"name", " \u00A0"}}), bad_name);
    EXPECT_EQ(call("agents_create_key", {{"name", std::string(65, 'x')}}), bad_name);
    switch_on();
    // Trimmed, the name is é and 63 times x: 64 characters but 65 bytes in UTF-8. The limit counts
    // characters, so it fits.
    const auto first = new_agent(" é" + std::string(63, 'x') + " ");
    const auto token = token_;
    EXPECT_EQ(state().keys.at(0).name, "é" + std::string(63, 'x'));
    EXPECT_TRUE(token.starts_with("velith_") && token.size() == 50);
    // The 43 characters after the prefix velith_ are the secret part and must not show up in the
    // stored access.
    EXPECT_FALSE(json::to_text(*runtime_.still_valid(first)->access).contains(token.substr(7)));
    for (int i = 1; i < 20; ++i)
        new_agent();
    EXPECT_EQ(call("agents_create_key", {{"name", "x"}}), "An account holds at most 20 agent keys.");

    take_all(changed_event);
    // The time of last use is renewed once a minute has passed. A use 59,999 ms after 1,000,000
    // keeps the old value; 1 ms more makes it 60,000 and the value becomes 1,060,000. The first
    // use and this one are the two changes counted below.
    for (const auto [step, last_use] : {std::pair(0ms, 1'000'000), {59'999ms, 1'000'000}, {1ms, 1'060'000}}) {
        clock_.move_by(step);
        EXPECT_EQ(knock(token), "200");
        EXPECT_EQ(*state().keys[0].lastUsedAt, last_use);
    }
    EXPECT_EQ(take_all(changed_event), 2u);
    call("agents_revoke_key", {{"id", first.key_id}});
    EXPECT_EQ(knock(token), "401");
    EXPECT_EQ(knock(token_), "200");
}

TEST_F(Settings, ShareFoldersAndBlockHosts) {
    // Gives none when nothing shares the host, waits when the user has yet to confirm it, and
    // otherwise the levels in force.
    const auto levels = [&](const std::string& id) {
        const auto resolved = state().resolved;
        return !resolved.contains(id)        ? "none"
               : resolved.at(id).provisional ? "waits"
                                             : json::to_text(resolved.at(id).effective.levels());
    };
    const std::string granted = R"({"commands":"full","files":"readWrite","filesAsRoot":false})",
                      least = json::to_text(Limits());
    EXPECT_EQ(call("agents_acknowledge_hosts", {{"hostIds", json::Array{"h1"}}}), "[]");
    // h1 is in the folder when the grant is made and is covered at once; h4 is put in later and
    // waits until it is acknowledged.
    set_tree({{"h1", "f"}});
    grant("full");
    take_all(changed_event);
    // An unchanged tree raises no event. A new folder name raises one and also reaches the label
    // kept with the grant.
    set_tree({{"h1", "f"}});
    EXPECT_EQ(take_all(changed_event), 0u);
    set_tree({{"h1", "f"}}, "Live");
    EXPECT_EQ(take_all(changed_event), 1u);
    EXPECT_EQ(state().folders.at("f").label.value.name, "Live");

    set_tree({{"h1", "f"}, {"h4", "f"}});
    EXPECT_EQ(json::to_text(state().resolved.at("h4").source), R"({"kind":"folder","folderId":"f"})");
    EXPECT_EQ(levels("h4"), "waits");
    EXPECT_EQ(call("agents_acknowledge_hosts", {{"hostIds", json::Array{"h4"}}}), R"(["h4"])");
    EXPECT_EQ(call("agents_acknowledge_hosts", {{"hostIds", json::Array{"h4"}}}), "[]");
    EXPECT_EQ(levels("h4"), granted);

    call("agents_set_host_blocked", {{"hostId", "h1"}, {"blocked", true}});
    EXPECT_EQ(levels("h1"), "none");
    share("h1", "ask", "none"); // lifts the block
    EXPECT_EQ(levels("h1"), least);
    take_all(changed_event);
    // h1 keeps the label it has, and h4 has no share of its own whose label could change, so no
    // event follows.
    call("agents_update_labels", {{"labels", json::Object{{"h1", label("h1")}, {"h4", label("other")}}}});
    EXPECT_EQ(take_all(changed_event), 0u);
    call("agents_update_labels", {{"labels", json::Object{{"h1", label("shop")}}}});
    EXPECT_EQ(state().hosts.at("h1").label.value.name, "shop");
    call("agents_set_host_blocked", {{"hostId", "h1"}, {"blocked", true}}); // takes its own share along
    call("agents_set_host_blocked", {{"hostId", "h1"}, {"blocked", false}});
    // Its own share went with the block, so h1 falls back to the folder's grant.
    EXPECT_EQ(levels("h1"), granted);
    call("agents_set_folder_grant", {{"folderId", "f"}});
    EXPECT_EQ(levels("h1"), "none");
}

// A setting that cannot be saved must not take effect: the commands fail, no event is sent, the
// state reads as before and the endpoint still answers. An activity entry is treated differently:
// it is kept and saved later.
TEST_F(Settings, StayAsTheyAreWhenTheDiskIsFull) {
    switch_on();
    const auto agent = new_agent();
    share("web", "ask", "none");
    const auto before = call("agents_get_state");
    auto disk = full_disk();
    take_all(changed_event);
    EXPECT_FALSE(call("agents_set_enabled", {{"enabled", false}}).starts_with("{"));
    EXPECT_FALSE(call("agents_set_host_blocked", {{"hostId", "web"}, {"blocked", true}}).starts_with("{"));
    EXPECT_EQ(take_all(changed_event), 0u);
    EXPECT_EQ(call("agents_get_state"), before);
    EXPECT_EQ(knock(token_), "200");
    use(agent, "read_file", {{"server", "web"}, {"path", "x"}});
    disk.reset();
    // Refused for the same reason as the call before, so both are folded into one entry with a
    // count of 2. The change of accounts that follows shows that it was saved.
    use(agent, "read_file", {{"server", "web"}, {"path", "y"}});
    sign_in("u2");
    sign_in("u1");
    EXPECT_EQ(*activity().at(0).count, 2); // the one that could not be saved is there too
}

// Losing rights works the other way round from gaining them: the call reports that saving failed,
// yet the terminal on h1 is gone, because the host has left the folder that shared it.
TEST_F(Settings, LetGoOfAHostThatLeftItsFolderAlsoWhenTheDiskIsFull) {
    set_tree({{"h1", "f"}});
    grant("full");
    runtime_.terminals.add(std::make_shared<AgentTerminal>("t", "s", "h1", "h1", "a", "Bot",
                                                           std::vector<std::string>(), ssh::Destination(),
                                                           std::make_shared<Tap>(), 0ms));
    const auto disk = full_disk();
    EXPECT_NE(set_tree({{"h1", "elsewhere"}}), "null");
    EXPECT_TRUE(state().terminals.empty());
}

// Blocking also removes the host's own share. If that became visible before the block, h1 would
// for a moment get the full grant of its folder, so the listener looks at the state during the
// change.
TEST_F(Settings, NeverGiveAHostItsFoldersGrantOnTheWayToABlock) {
    set_tree({{"h1", "f"}});
    grant("full");
    share("h1", "ask", "none");
    const auto watching =
        app_.listen(changed_event, [&](const std::string&) { EXPECT_TRUE(state().resolved.empty()); });
    call("agents_set_host_blocked", {{"hostId", "h1"}, {"blocked", true}});
    EXPECT_TRUE(state().hosts.empty());
}

TEST_F(Settings, AreWhatAgentsAreTold) {
    switch_on();
    const auto agent = new_agent();
    auto team_label = label("Web", "t");
    team_label["teamName"] = "Ops";
    team_label["username"] = "anna";
    share("b1", "allowlist", "readWrite",
          {{"rules", json::Array{"id"}}, {"filesAsRoot", true}, {"label", team_label}});
    // Until a tree has been sent, agents hear that velith is still starting, not that h1 is
    // unknown.
    for (const auto* tool : {"list_servers", "read_file"})
        EXPECT_EQ(use(agent, tool, {{"server", "h1"}, {"path", "x"}}), "!velith is still starting.");
    set_tree({});
    // b1 is shared, but no list of teams has named t yet, so it does not count. list_servers
    // ignores the argument it has no use for.
    EXPECT_EQ(use(agent, "list_servers", {{"server", 1}}),
              "No servers are shared with AI agents. The user shares them in velith's host list: right-click "
              "a host or folder › AI agent.");
    const auto read = [&](const char* server) {
        return use(agent, "read_file", {{"server", server}, {"path", "x"}});
    };
    // A name matches regardless of case and of blanks around it. An id has to match exactly, so b1
    // with a leading blank finds nothing.
    EXPECT_EQ(read(" wEB "), "!This server's team does not allow AI agents.");
    EXPECT_EQ(read(" b1"), "!No shared server has that id or name. Call list_servers.");
    share("web", "ask", "none", {{"rules", json::Array{"id"}}});
    // WEB fits the names of both servers. In lower case it is also the id of one, and an id goes
    // before names, so the next call is clear.
    EXPECT_EQ(read("WEB"), R"(!Several shared servers are called "WEB"; use the id from list_servers.)");
    EXPECT_EQ(read("web"), "!Files on this server are not shared with AI agents.");

    // t is listed twice, and the limits in the second entry count: files drop from readWrite to
    // read, while the allowlist is already below full. The stored share keeps readWrite, as the
    // last check shows.
    set_teams(R"([{"id":"t"},{"id":"t","limits":{"commands":"full","files":"read","filesAsRoot":true}}])");
    EXPECT_EQ(
        use(agent, "list_servers"),
        json::indented(
            R"({"servers":[{"commands":"rules","files":"read","files_as_root":true,"hostname":"127.0.0.1","id":"b1","name":"Web","port":22,"rules":["id"],"team":"Ops","username":"anna"},)"
            R"({"commands":"ask","files":"none","files_as_root":false,"hostname":"127.0.0.1","id":"web","name":"web","port":22,"rules":[],"team":null,"username":null}]})"));
    EXPECT_EQ(state().hosts.at("b1").files, FileAccess::read_write);
}

// Leaving a team must not raise anything. web was shared as full and readWrite under limits of ask
// and read, so those lower levels are now stored as its own. db, whose team allowed nothing, loses
// its share.
TEST_F(Settings, KeepWhatATeamHadLoweredOnAHostThatHasLeftIt) {
    set_teams(R"([{"id":"t","limits":{"commands":"ask","files":"read"}}])");
    share("web", "full", "readWrite", {{"label", label("web", "t")}});
    share("db", "full", "readWrite", {{"label", label("db", "strict")}}); // that team allows no agents
    call("agents_update_labels", {{"labels", json::Object{{"web", label("web")}, {"db", label("db")}}}});
    const auto hosts = state().hosts;
    EXPECT_EQ(hosts.at("web").levels(), (Limits{CommandLevel::ask, FileAccess::read}));
    EXPECT_FALSE(hosts.at("web").team());
    EXPECT_FALSE(hosts.contains("db"));
}

TEST_F(Settings, KeepServersThatSomebodyElseHasPutIntoAFolderFromAgents) {
    switch_on();
    auto agent = new_agent();
    set_tree({{"web", "f"}});
    grant("full");
    const std::string order(100'000, 'x');
    const auto put = [&](const char* id, const std::string& name) {
        json::Object hosts{{"web", json::Object{{"label", label("web")}, {"folderId", "f"}}}};
        hosts[id] = json::Object{{"label", label(name)}, {"folderId", "f"}};
        call("agents_set_tree",
             {{"tree", json::Object{{"hosts", hosts}, {"folders", parsed(R"({"f":{"name":"F"}})")}}}});
    };
    const auto news = [&] { return call("agents_newly_waiting"); };
    // Hides the fixture's knock: this one asks through a tool call, not over raw HTTP.
    const auto knock = [&](const std::string& server) {
        return use(agent, "read_file", {{"server", server}, {"path", "x"}, {"as_root", true}});
    };
    EXPECT_EQ(news(), "[]");
    // This host joins the folder after the grant, so it waits. Its name of 100,000 characters must
    // not reach agents before the user confirms it.
    put("theirs", order);
    EXPECT_FALSE(use(agent, "list_servers").contains("xxx"));
    EXPECT_EQ(knock("theirs"), waits_for_user);
    EXPECT_EQ(knock(order), waits_for_user);
    EXPECT_EQ(news(), R"(["theirs"])");
    lock();
    sign_in("u1");
    agent = new_agent();
    put("theirs", "web"); // agents know only one server of that name
    // The host was already reported above, and a new sign-in does not make it news again.
    EXPECT_EQ(news(), "[]");
    EXPECT_TRUE(knock("web").contains("not shared as root"));

    call("agents_acknowledge_hosts", {{"hostIds", json::Array{"theirs"}}});
    put("theirs", order);
    // The long name is cut to 60 characters: 59 of its own and an ellipsis.
    EXPECT_TRUE(use(agent, "list_servers").contains('"' + std::string(59, 'x') + "…\""));
}

TEST_F(Settings, AreNotAskedAboutCallsThatMakeNoSense) {
    switch_on();
    const auto agent = new_agent();
    share("web");
    // An unknown argument and a null offset are accepted, so that row gets as far as the NUL
    // check, but a null as_root is not. The size of a write is checked before its path: two rows
    // have a blank path, and the one with a byte too many hears about the size.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"List_Servers", "{}", R"(velith has no tool "List_Servers".)"},
        {"run_command", "{}", "Invalid arguments: missing field `server`"},
        {"read_file", R"({"server":"web","path":"x","offset":-1})", "Invalid arguments: "},
        {"read_file", R"({"server":"web","path":"x","offset":1.5})", "Invalid arguments: "},
        {"read_file", R"({"server":"web","path":"x","as_root":null})", "Invalid arguments: "},
        {"read_file", R"({"server":"web","path":"x\u0000y","offset":null,"new":1})",
         "The path contains a NUL character."},
        {"list_directory", R"({"server":"web","path":")" + std::string(4097, 'x') + "\"}",
         "The path is too long."},
        {"run_command", R"({"server":"web","command":" \t\u00a0"})", "The command is empty."},
        {"run_command", R"({"server":"web","command":"rm -r /srv\u0000/old"})",
         "The command contains a NUL character."},
        {"run_command", R"({"server":"web","command":")" + std::string(65'537, 'x') + "\"}",
         "The command is too long."},
        {"write_file", R"({"server":"web","path":"x"})",
         "Give the content as content or content_base64 (an empty string writes an empty file)."},
        {"write_file", R"({"server":"web","path":"x","content":"","content_base64":""})",
         "Give content or content_base64, not both."},
        {"write_file", R"({"server":"web","path":"x","content_base64":"YQ"})",
         "content_base64 is no base64: "},
        {"write_file", R"({"server":"web","path":" ","content":")" + std::string(1'048'577, 'x') + "\"}",
         "A write takes at most 1048576 bytes."},
        {"write_file", R"({"server":"web","path":" ","content":""})", "The path is empty."},
        {"await_request", R"({"request_id":"x"})",
         "No such request: it was already answered, ran out, or belongs to another agent."},
        {"terminal_read", R"({"terminal_id":"x"})", "No such terminal. Open one with open_terminal."},
    };
    // Errors start with an exclamation mark, hence the one extra character. Only the beginning is
    // compared, as some messages go on with details.
    for (const auto& [tool, arguments, expected] : cases)
        EXPECT_EQ(use(agent, tool, *parsed(arguments).object()).substr(0, expected.size() + 1),
                  "!" + expected);
    // Calls refused for their arguments leave no trace in the activity list.
    EXPECT_EQ(call("agents_list_activity"), "[]");
}

} // namespace
} // namespace velith::agents
