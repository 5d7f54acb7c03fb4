/*
 * Tests the commands that forget a server's host key and that approve logins with keys already
 * known. The fixture loads hosts that share an address but differ in jump host, team or port, each
 * with a fingerprint of its own. A test first stores known keys through the access object, then
 * runs a command with JSON arguments, and last reads back what is stored. A key can be held in
 * that store, as a loaded host's fingerprint, or in both, so forgetting has to reach both places.
 */
#include "hosts/known_hosts/access.h"
#include "support/connecting_program.h"
#include "utils/files.h"

#include <gtest/gtest.h>

namespace velith::ssh {
namespace {

using known_hosts::Approval;
using known_hosts::KnownHosts;
using known_hosts::Place;

const std::string endpoint = "10.0.0.5:22";

// Every host has this address. "gate" leads to another machine there.
class HostKeyCommands : public testing::Test, protected support::ConnectingProgram {
  protected:
    HostKeyCommands() {
        load_host("gate", {.host = "gate", .port = 22});
        load("direct", {}, {});
        load("behind", {"gate"}, {});
        load("team's", {}, "t1");
        load("other port", {}, {}, 2222);
    }

    // The fingerprint is made from the id, as in "SHA256:behind", so an expected value shows which
    // host it came from.
    void load(const std::string& id, std::vector<std::string> jump_hosts, std::optional<std::string> team,
              std::uint16_t port = 22) {
        load_host(id, {.host = "10.0.0.5",
                       .port = port,
                       .jumpHostIds = std::move(jump_hosts),
                       .serverFingerprint = "SHA256:" + id,
                       .teamId = std::move(team)});
    }

    void know(KnownHosts hosts) {
        ASSERT_TRUE(access_.update([&](KnownHosts& known) { known = std::move(hosts); }));
    }

    // The spaces around the address must not keep the hosts from being matched. What is added has
    // to begin with a comma, as it goes into the same JSON object.
    std::string forget(const std::string& more = "") {
        return call("host_forget_host_key", R"({"hostname":" 10.0.0.5 ","port":22)" + more + "}");
    }

    cache::DeviceCache& device_ = *app_.state<cache::DeviceCache>();
    const known_hosts::KnownHostsAccess access_ =
        known_hosts::KnownHostsAccess::for_connection(account_, device_.keys, device_.folder,
                                                      sessions_.owner_epoch())
            .value();
};

TEST_F(HostKeyCommands, ForgetAKeyWhereverItCountsForTheHost) {
    const Place direct{endpoint}, behind{endpoint, {"gate:22"}}, teams{endpoint, {}, "t1"};
    const auto pins = [&](std::initializer_list<std::pair<Place, std::string>> keys) {
        KnownHosts known;
        for (const auto& [place, key] : keys)
            known.confirm(place, key);
        return known;
    };

    // With a host id, the key for that host's way goes: for "behind" the one through gate:22,
    // while the direct one and the team's stay. Without an id, all three go. The last column is
    // the answer, the hosts whose own fingerprint was cleared; the team's host is never among
    // them.
    const struct {
        std::string arguments;
        KnownHosts known, left;
        std::string cleared;
    } rows[] = {
        {R"(,"hostId":"behind")", pins({{direct, "a"}, {behind, "b"}, {teams, "c"}}),
         pins({{direct, "a"}, {teams, "c"}}), R"(["behind"])"},
        {R"(,"hostId":"direct")", pins({{direct, "a"}, {behind, "b"}, {teams, "c"}}),
         pins({{behind, "b"}, {teams, "c"}}), R"(["direct"])"},
        {R"(,"hostId":"team's","teamId":"t1")", pins({{direct, "a"}, {behind, "b"}, {teams, "c"}}),
         pins({{direct, "a"}, {behind, "b"}}), "[]"},
        // From when an address had one key for all ways.
        {R"(,"hostId":"behind")", pins({{direct, "SHA256:behind"}}), {}, R"(["behind"])"},
        {R"(,"teamId":"t1")", pins({{direct, "a"}, {behind, "b"}, {teams, "c"}}), {}, "[]"},
        {"", pins({{direct, "a"}, {behind, "b"}, {teams, "c"}}), {}, R"(["behind","direct"])"},
    };

    for (const auto& [arguments, known, left, cleared] : rows) {
        SCOPED_TRACE(&arguments - &rows[0].arguments);
        // Earlier rows have cleared these fingerprints. If they were not loaded again, the fourth
        // row would find none on "behind" to clear.
        load("direct", {}, {});
        load("behind", {"gate"}, {});
        know(known);
        EXPECT_EQ(forget(arguments), cleared);
        EXPECT_EQ(access_.current().value(), left);
    }
    EXPECT_EQ(forget(), "[]");
    EXPECT_TRUE(hosts_.lock()->find("other port")->serverFingerprint);
    EXPECT_TRUE(hosts_.lock()->find("team's")->serverFingerprint);
}

TEST_F(HostKeyCommands, TellWhenAKeyIsNotForgotten) {
    KnownHosts known;
    known.confirm({endpoint}, "a");
    // Saving once creates the file that the iterator below finds; in an empty folder it would have
    // nothing to point at.
    know(known);
    // A file in the place of the folder: nothing can be saved.
    const auto file = std::filesystem::directory_iterator(folder_ / "known-hosts")->path();
    std::filesystem::remove(file);
    std::filesystem::create_directory(file);
    EXPECT_EQ(forget(), "The known host keys could not be saved: " + IoError::from_code(EISDIR).text);
    std::filesystem::remove(file);

    hosts_.lock()->reset_for_owner(7);
    EXPECT_EQ(forget(), "The signed-in account changed");
    // The hosts still belong to owner 7 here, yet the answer is about the sign-in, so that is told
    // first.
    account_.lock()->wipe();
    EXPECT_EQ(forget(), "Not signed in");
}

TEST_F(HostKeyCommands, ApproveLoginsForKeysThatArePeoplesOwn) {
    KnownHosts known;
    known.confirm({endpoint, {"gate:22"}, "t2"}, "a teammate's");
    known.confirm({endpoint}, "a");
    // Only noted and not confirmed, so it must not turn into an approval for "new".
    known.note({"10.0.0.5:2222"}, "b");
    know(known);
    load("behind team's gate", {"gate"}, "t2");
    hosts_.lock()->find("gate")->teamId = "t2";
    load("new", {}, {}, 2222);
    hosts_.lock()->find("new")->serverFingerprint.reset();
    std::string logins;
    for (const auto* id : {"direct", "behind", "team's", "behind team's gate", "new", "not loaded"})
        logins += fmt::format(R"({}{{"hostId":"{}","identityId":"i","hostname":"10.0.0.5","port":{}}})",
                              logins.empty() ? "" : ",", id, id == std::string("new") ? 2222 : 22);
    // A copy that isn't stored yet.
    logins += R"(,{"hostId":"copy","identityId":"i","hostname":"10.0.0.5","port":22,"originalId":"behind"})";
    EXPECT_EQ(call("host_approve_logins", R"({"logins":[)" + logins + "]}"), "null");
    // A personal host is approved with its own fingerprint, even though "a" is known for the
    // address. A team host's fingerprint is not used: "team's" gets the direct "a", as nothing is
    // known for t1. The copy takes the fingerprint of its original.
    EXPECT_EQ(access_.current()->approvals,
              (std::vector<Approval>{{"direct", "i", endpoint, "SHA256:direct"},
                                     {"behind", "i", endpoint, "SHA256:behind"},
                                     {"team's", "i", endpoint, "a"},
                                     {"behind team's gate", "i", endpoint, "a teammate's"},
                                     {"copy", "i", endpoint, "SHA256:behind"}}));
}

} // namespace
} // namespace velith::ssh
