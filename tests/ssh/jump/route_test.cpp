/*
 * Builds small networks of hosts from a compact text, resolves the way to the host with id T and
 * compares either the ids in the order they are connected or the debug text of the error. Two more
 * tests check the wording of failures: the names put in front of an error for each stage of a
 * route, and the reason why a jump host would not open a channel. They need no server, since the
 * names and errors are built by hand.
 */
#include "ssh/jump/names.h"
#include "ssh/jump/route.h"
#include "utils/text.h"

#include <gtest/gtest.h>

namespace velith::ssh::jump {
namespace {

// Hosts by their one-letter ids: what they are connected through, and a team behind a slash. "T:AB A:C/x C:
// B:"
std::string route(std::string_view text) {
    std::unordered_map<std::string, hosts::DecryptedSshHost> hosts;
    for (auto word : text::split_words(text)) {
        hosts::DecryptedSshHost host{.name = "host " + std::string(word.substr(0, 1))};
        const auto id = std::string(word.substr(0, 1));
        // The team has to be cut off before the loop below, which would otherwise read its letters
        // as jump hosts.
        if (const auto slash = word.find('/'); slash != word.npos) {
            host.teamId = word.substr(slash + 1);
            word = word.substr(0, slash);
        }
        // Skips the id and the colon. A word without its colon, such as "B", would make substr
        // throw, so hosts without jump hosts are written "B:".
        for (const char jump : word.substr(2))
            host.jumpHostIds.emplace_back(1, jump);
        hosts.emplace(id, std::move(host));
    }
    const auto found = resolve_route(hosts, "T");
    if (!found)
        return found.error().debug();
    std::string ids;
    // A host that comes back under another one's id shows as "?" and fails the comparison.
    for (const auto& [id, host] : *found)
        ids += host.name == "host " + id ? id : "?";
    return ids;
}

// Jump hosts of the first host in a list are followed, those of later ones are not, as these are
// reached from the one before: in "T:AB A: B:A" the A of B is ignored. In "T:AB A:CD C:E B: D: E:"
// A leads to C and D, and C to E, which gives ECDAB. Eight hosts are accepted and nine refused,
// whether listed or chained. A team binds the hosts listed by its member, so T without a team may
// list A of x and B of y.
TEST(Route, GoesThroughTheJumpHostsOfTheFirstOne) {
    const struct {
        const char* hosts;
        const char* route;
    } rows[] = {
        {"T:", ""},
        {"T:AB A:CD C:E B: D: E:", "ECDAB"},
        {"T:AB A: B:A", "AB"},
        {"T:ABCDEFGH A: B: C: D: E: F: G: H:", "ABCDEFGH"},
        {"T:A A:B B:C C:D D:E E:F F:G G:H H:", "HGFEDCBA"},
        {"T:ABCDEFGHI A: B: C: D: E: F: G: H: I:", "TooManyJumpHosts"},
        {"T:A A:B B:C C:D D:E E:F F:G G:H H:I I:", "TooManyJumpHosts"},
        {"A:", R"(MissingJumpHost("T"))"},
        {"T:A", R"(MissingJumpHost("A"))"},
        {"T:AB A:", R"(MissingJumpHost("B"))"},
        {"T:A A:T", R"(ThroughItself("host T"))"},
        {"T:AT A:", R"(ThroughItself("host T"))"},
        {"T:AA A:", R"(RepeatedHost("host A"))"},
        {"T:AB A:B B:", R"(RepeatedHost("host B"))"},
        {"T:A A:B B:A", R"(RepeatedHost("host A"))"},
        {"T:A/x A:", R"(OutsideTeam("host A"))"},
        {"T:AB/x A:/x B:/y", R"(OutsideTeam("host B"))"},
        {"T:AB A:C/x B:/y C:/x", "CAB"},
        {"T:A A:C/x C:", R"(OutsideTeam("host C"))"},
    };

    for (const auto& [hosts, expected] : rows)
        EXPECT_EQ(route(hosts), expected) << hosts;
}

// Indexes count from 0 while the text counts from 1. An empty user leaves out the "@", and the
// tunnel of the last jump host leads to the target.
TEST(Route, NamesWhereItFails) {
    const HopName target("db", "anna", "10.0.0.9", 22);
    const RouteNames direct{{}, target};
    const RouteNames names{{{"gate", "", "gate.example", 2222}, {"inner", "root", "10.0.0.1", 22}}, target};

    EXPECT_EQ(direct.target_error("Connection refused"), "Connection refused");
    EXPECT_EQ(names.target_error("Connection refused"),
              "Target \"db\" (anna@10.0.0.9:22, via gate → inner): Connection refused");
    EXPECT_EQ(names.jump_error(0, "Connection refused"),
              "Jump host 1/2 \"gate\" (gate.example:2222): Connection refused");
    EXPECT_EQ(names.tunnel_error(0, "no"),
              "Jump host 1/2 \"gate\" (gate.example:2222) could not open a tunnel to \"inner\" "
              "(root@10.0.0.1:22): no");
    EXPECT_EQ(names.tunnel_error(1, "no"),
              "Jump host 2/2 \"inner\" (root@10.0.0.1:22) could not open a tunnel to \"db\" "
              "(anna@10.0.0.9:22): no");
}

// The codes 1 to 4 have fixed texts that leave out what the server said. With 5 its words are
// quoted, without control characters and outer spaces; the long row ends after 199 letters, where
// its space stood at the 200th place.
TEST(Route, TellsWhyAJumpHostDoesNotConnectOn) {
    using enum ConnectionError::Kind;

    const struct {
        ConnectionError error;
        std::string description;
    } rows[] = {
        {{refused, "open failed", 1}, "forwarding is not allowed there (AllowTcpForwarding)"},
        {{refused, "Connection refused", 2}, "the connection failed"},
        {{refused, "", 3}, "forwarding is not supported there"},
        {{refused, "", 4}, "the jump host is out of resources"},
        {{refused, " \x1b[1mno\n way ", 5}, "the jump host refused it ([1mno way)"},
        {{refused, " \t\n ", 5}, "the jump host refused it"},
        {{refused, std::string(199, 'x') + " " + std::string(50, 'y'), 5},
         "the jump host refused it (" + std::string(199, 'x') + ")"},
        {{lost, "Socket error: disconnected"}, "Socket error: disconnected"},
    };

    for (const auto& [error, description] : rows)
        EXPECT_EQ(describe_channel_error(error), description);
}

} // namespace
} // namespace velith::ssh::jump
