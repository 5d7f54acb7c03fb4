/*
 * Builds the plain text of a backup from encrypted entries and checks what gets in, what is
 * altered on the way and what stays out. The helpers own() and of_team() seal an entry and append
 * it to contents_, which built() passes to build_document together with the account's and the
 * teams' keys. After that count_ and unreadable_ describe the latest build, and payloads() reads
 * the text back by entry id. A team's entry gets in only if its key is loaded, the team is listed
 * in contents_ and the user's role there suffices.
 */
#include "sample.h"
#include "support/records.h"
#include "support/vault_commands.h"
#include "support/written_log.h"
#include "utils/json_members.h"
#include "vault/backup/document.h"

namespace velith::vault::backup {
namespace {

using teams::TeamRole;
using test::json_text;

class Document : public test::VaultCommandsTest {
  protected:
    Document() { sign_in("u1"); }

    // The reference points into the vector of entries and may dangle after the next add, so a test
    // has to finish changing an entry before it appends another.
    BackupEntryInput& own(const std::string& kind, const std::string& id, const std::string& payload = "{}",
                          const std::string& workspace = "u1") {
        return add(kind, test::seal_own(id, kind, json_text(payload), workspace, test::vault_key()));
    }

    BackupEntryInput& of_team(const std::string& team, const std::string& kind, const std::string& id,
                              const std::string& payload = "{}") {
        return add(kind, test::seal_for_team(team, id, type_word(kind), json_text(payload)));
    }

    BackupEntryInput& add(const std::string& kind, EncryptedRecord record) {
        return contents_.entries.emplace_back(BackupEntryInput{std::move(record), kind});
    }

    // The document's text, or the failure's.
    std::string built() {
        // The account stays locked until the text has been revealed, whereas the lock on the teams
        // is a temporary that ends with the call to build_document.
        const auto keys = account_.lock();
        const auto written = build_document(*keys, *teams_.lock(), "u1", contents_, 5);
        // Both results are reset on failure, so a test never reads those of an earlier build.
        count_ = written ? written->count : 0;
        unreadable_ = written ? written->unreadable : std::vector<std::string>();
        return written ? written->text.reveal() : written.error().user_message();
    }

    std::map<std::string, std::string> payloads() {
        // Unwraps both the parse and, through it, the build: a failure text is no document and
        // ends the test here.
        std::map<std::string, std::string> by_id;
        const auto document = json::read<BackupDocument>(built()).value();
        // Of two entries with one id only the later stays in the map. Tests that repeat an id look
        // at the list of entries or at count_ instead.
        for (const auto& entry : document.entries)
            by_id[entry.id] = entry.payload.reveal();
        return by_id;
    }

    // Building does not empty this, so a test can add to it and build again.
    BackupContents contents_;
    std::size_t count_ = 0;
    std::vector<std::string> unreadable_;
};

TEST_F(Document, CarriesPlacesWorkspacesAndTeams) {
    load_team_key("t1");
    load_team_key("t2");
    // Teams and workspaces are written only if an entry that gets in uses them, so t3 is missing
    // from the text. The teams listed as t2, t1 come out as t1, t2.
    contents_.teams = {{"t2", "Dev", "viewer"}, {"t3", "Unused", "viewer"}, {"t1", "Ops", "owner"}};
    contents_.workspaces = {{"w1", "Work"}, {"w2", "Unused"}};
    own("host", "h", "[1.50, 2]", "w1").sortOrder = -2;
    // An empty workspace id is treated as none, and the field is missing from the text.
    own("folder", "f", "{}", "").parentId = "p";
    auto& key = of_team("t2", "ssh-key", "k");
    key.favorite = true;
    key.folder = "f";
    // A team's entry has no place in a personal workspace, so w2 is dropped here and does not
    // count as used. The folder "f" is the user's own and becomes null for the same entry.
    key.personalWorkspaceId = "w2";
    // A team's folder is written anew: the icon goes, name and createdAt stay, and schemaVersion
    // is added.
    of_team("t1", "folder", "g", "{'name':'G','icon':'x','createdAt':3}");
    EXPECT_EQ(
        built(),
        json_text("{'exportedAt':5,'entries':["
                  "{'id':'h','kind':'host','favorite':false,'folder':null,'folderId':null,'sortOrder':-2,"
                  "'personalWorkspaceId':'w1','payload':'[1.50, 2]'},"
                  "{'id':'f','kind':'folder','favorite':false,'folder':null,'folderId':null,"
                  "'sortOrder':null,'parentId':'p','payload':'{}'},"
                  "{'id':'k','kind':'ssh-key','favorite':true,'folder':null,'folderId':null,"
                  "'sortOrder':null,'teamId':'t2','payload':'{}'},"
                  "{'id':'g','kind':'folder','favorite':false,'folder':null,'folderId':null,"
                  "'sortOrder':null,'teamId':'t1',"
                  R"('payload':'{\'createdAt\':3,\'name\':\'G\',\'schemaVersion\':1}'},)"
                  "{'id':'w1','kind':'personal_workspace','favorite':false,'folder':null,'folderId':null,"
                  R"('sortOrder':null,'payload':'{\'name\':\'Work\'}'}],)"
                  "'teams':[{'id':'t1','name':'Ops'},{'id':'t2','name':'Dev'}]}"));
    // The text lists five entries, as the workspace is written as one too, but the count covers
    // the four that came from the vault.
    EXPECT_EQ(count_, 4u);
}

TEST_F(Document, LeavesToATeamWhatTheUserMayNotCopy) {
    load_team_key("t1");
    load_team_key("unlisted");
    // The one entry here that can get in. The others fail whatever the role: a team's fingerprint
    // is not copied, "unlisted" has a key but is not in contents_.teams, and "unloaded" is listed
    // but has no key.
    of_team("t1", "host", "h");
    of_team("t1", "fingerprint", "never");
    of_team("unlisted", "host", "never");
    of_team("unloaded", "host", "never");
    // Roles rank viewer, maintainer, admin, owner, and the user needs at least the one named. A
    // word that is no known role, such as "member" or "Viewer" with a capital, refuses even the
    // owner.
    const std::tuple<TeamRole, const char*, bool> cases[] = {
        {TeamRole::viewer, "viewer", true},         {TeamRole::viewer, "maintainer", false},
        {TeamRole::maintainer, "maintainer", true}, {TeamRole::maintainer, "admin", false},
        {TeamRole::admin, "maintainer", true},      {TeamRole::admin, "owner", false},
        {TeamRole::owner, "owner", true},           {TeamRole::owner, "member", false},
        {TeamRole::owner, "Viewer", false},
    };
    const support::WrittenLog log;
    for (const auto& [role, least, is_taken] : cases) {
        teams_.lock()->set_role("t1", role);
        contents_.teams = {{"t1", "Ops", least}, {"unloaded", "Other", "viewer"}};
        EXPECT_EQ(built().contains("\"teams\""), is_taken) << least;
        EXPECT_EQ(count_, is_taken ? 1u : 0u) << least;
    }
    // Four of the nine cases admit the host and leave out the other three entries. The remaining
    // five leave out four, and their log line carries another number.
    EXPECT_EQ(log.count("[VaultBackup] 3 team entries left out: their team keeps them"), 4u);
}

TEST_F(Document, LetsATeamsHostSignInWithTheUsersOwnIdentity) {
    load_team_key("t1");
    contents_.teams = {{"t1", "Ops", "viewer"}};
    const std::string host = "{'name':'a','authType':'password'}";
    of_team("t1", "host", "overridden", host);
    of_team("t1", "host", "without its identity", host);
    of_team("t1", "host", "no object", "[]");
    own("host", "personal", host);
    own("identity", "i1");
    own("identity", "i2");
    of_team("t9", "identity", "kept by its team");
    // The last override that names an available identity wins: "gone" is skipped, so i2 replaces
    // i1. An identity the team keeps to itself is not available, and overrides do not touch the
    // user's own hosts.
    contents_.hostOverrides = {{"overridden", "i1"},   {"overridden", "i2"},
                               {"overridden", "gone"}, {"no object", "i1"},
                               {"personal", "i1"},     {"without its identity", "kept by its team"}};
    auto found = payloads();
    // The override changes how the host signs in as well as naming the identity; the other members
    // stay.
    EXPECT_EQ(found["overridden"], json_text("{'authType':'identity','identityId':'i2','name':'a'}"));
    EXPECT_EQ(found["without its identity"], json_text(host));
    EXPECT_EQ(found["personal"], json_text(host));
    // A payload that is not an object has nowhere to put an identity and is carried unchanged.
    EXPECT_EQ(found["no object"], "[]");
}

// After the import the copies are the user's own, and could use whatever they name.
TEST_F(Document, LetsATeamsEntriesNameOnlyEntriesOfTheirTeam) {
    load_team_key("t1");
    load_team_key("t2");
    contents_.teams = {{"t1", "Ops", "viewer"}, {"t2", "Dev", "viewer"}};
    own("identity", "mine");
    own("ssh-key", "my key");
    of_team("t2", "identity", "of t2");
    of_team("t1", "identity", "of t1", "{'sshKeyId':'my key'}");
    // A host that names the identity "mine" must not be satisfied by this key: a reference has to
    // match in kind as well as in id and team.
    of_team("t1", "ssh-key", "mine"); // the id of the user's identity
    of_team("t1", "ssh-key", "key of t1");
    of_team("t1", "host", "gate of t1");
    own("host", "my gate");
    const std::pair<std::string, std::string> cases[] = {
        {"{'identityId':'mine'}", "{}"},
        {"{'identityId':'of t2','fido2KeyId':'my key'}", "{}"},
        {"{'sshKeyId':'my key','identityId':'gone','name':'a'}", "{'name':'a'}"},
        {"{'sshKeyId':'key of t1', 'identityId':'of t1'}", "{'sshKeyId':'key of t1', 'identityId':'of t1'}"},
    };
    // Uses the host's own JSON as its id, so that a case can be found again in the result.
    const auto id_of = [](std::string host) {
        std::ranges::replace(host, ':', '='); // no team's record has an id with a colon
        return host;
    };
    for (const auto& [host, _] : cases)
        of_team("t1", "host", id_of(host), host);
    // The user's own host may name the user's own identity, so the same payload that loses its
    // reference in the team passes unchanged here.
    own("host", "own", cases[0].first);
    // The first jump is a host of the team, the second belongs to the user, and the third is of
    // the team but no host.
    of_team("t1", "host", "behind", "{'jumpHostIds':['gate of t1','my gate','key of t1']}");
    auto found = payloads();
    EXPECT_EQ(found["of t1"], "{}");
    EXPECT_EQ(found["own"], json_text(cases[0].first));
    for (const auto& [host, expected] : cases)
        EXPECT_EQ(found[id_of(host)], json_text(expected));
    const auto behind = json::parse(found["behind"]).value();
    const auto* route = behind.find("jumpHostIds")->array();
    // The route keeps its length. Jumps that are not permitted stay as ids that match no entry, so
    // the loss is visible and the route does not silently become a shorter one.
    ASSERT_EQ(route->size(), 3u);
    EXPECT_EQ(json::text_of(&route->at(0)), "gate of t1");
    for (const auto* id : {&route->at(1), &route->at(2)})
        EXPECT_FALSE(found.contains(json::text_of(id).value()));
}

TEST_F(Document, LeavesATeamsEntriesOnlyInFoldersOfTheirTeam) {
    load_team_key("t1");
    contents_.teams = {{"t1", "Ops", "viewer"}};
    own("folder", "own");
    of_team("t1", "folder", "team's", "{'name':'F','createdAt':1}");
    // Both rounds use the ids h and i, so the result is read by position: 0 and 1 are the folders,
    // 2 and 3 name the user's folder, 4 and 5 the team's.
    for (const std::string folder : {"own", "team's"}) {
        of_team("t1", "host", "h").folderId = folder;
        of_team("t1", "identity", "i").folder = folder;
    }
    const auto entries = json::read<BackupDocument>(built()).value().entries;
    const std::optional<std::string> kept = "team's";
    // Folder places are kept in two fields, folderId and folder, and each is tested with both
    // folders.
    EXPECT_EQ(std::tuple(entries[2].folderId, entries[3].folder, entries[4].folderId, entries[5].folder),
              std::tuple(std::nullopt, std::nullopt, kept, kept));
}

TEST_F(Document, CanKeepToTheFingerprintsOfItsHosts) {
    const std::string record = "{'hostname':'a','port':22,'fingerprint':'f','algorithm':'SHA256'";
    own("fingerprint", "of the host", record + ",'hostEntryId':'h'}");
    own("fingerprint", "of another", record + ",'hostEntryId':'x'}");
    own("fingerprint", "of none", record + "}");
    // Names the right host but lacks the other members of a fingerprint, so it cannot be matched
    // to that host.
    own("fingerprint", "no record", "{'hostEntryId':'h'}");
    // Added after its fingerprints, so the choice must not depend on the order of the entries.
    own("host", "h");
    EXPECT_EQ(payloads().size(), 5u);
    contents_.fingerprintsOfHostsOnly = true;
    EXPECT_TRUE(payloads().contains("of the host"));
    // The two are the host and its one complete fingerprint; without the setting all five entries
    // were taken.
    EXPECT_EQ(count_, 2u);
}

TEST_F(Document, NamesWhatItLacksOfTheUsersOwnRecords) {
    // The first three no longer match what was sealed: changed additional data, a wrong nonce, a
    // foreign id. The last opens correctly but holds bytes that are not UTF-8.
    const std::function<void()> spoilt[] = {
        [&] { own("host", "e").payloadAad += "x"; },
        [&] { own("ssh-key", "e").cekNonce = "AAAA"; },
        [&] { own("host", "other").id = "e"; },
        [&] { own("fingerprint", "e", "\xff"); },
    };
    for (const auto& spoil : spoilt) {
        contents_.entries.clear();
        spoil();
        EXPECT_EQ(built(), "None of the entries could be read");
        // The spoilt entry stays in contents_. With a readable one beside it the build succeeds
        // and reports the other by id, where before it failed as a whole.
        own("host", "good");
        EXPECT_EQ(payloads(), (std::map<std::string, std::string>{{"good", "{}"}}));
        EXPECT_EQ(unreadable_, std::vector<std::string>{"e"});
    }
}

TEST_F(Document, RefusesWhatItCannotHold) {
    // Resizing the entries fills up with empty kinds, hence the message that ends after the colon.
    // In the next case 10,000 workspaces and the one good entry make 10,001. Signing in as u2 must
    // come last, because nothing signs u1 in again.
    const std::pair<std::function<void()>, std::string> cases[] = {
        {[&] { of_team("t9", "note", "e"); }, "Unknown entry kind: note"},
        {[&] { own("personal_workspace", "e"); }, "Unknown entry kind: personal_workspace"},
        {[&] { contents_.entries.resize(10'000); }, "Unknown entry kind: "},
        {[&] { contents_.workspaces.value.resize(10'000); }, "A backup holds at most 10000 entries"},
        {[&] { sign_in("u2"); }, "Account mismatch: the request is for user u1 but user u2 is signed in"},
    };
    for (const auto& [spoil, answer] : cases) {
        // Only the entries are cleared. The workspaces of the fourth case are still there in the
        // fifth, so the account mismatch has to be reported ahead of the size limit.
        contents_.entries.clear();
        own("host", "good");
        spoil();
        EXPECT_EQ(built(), answer);
    }
}

TEST_F(Document, LeavesOutWhatTeammatesHaveSpoilt) {
    load_team_key("t1");
    contents_.teams = {{"t1", "Ops", "viewer"}};
    own("host", "good");
    // These entries fail in turn by a changed id, a changed kind, a folder without its members, a
    // text that is no JSON and one that is not UTF-8.
    of_team("t1", "host", "other").id = "e";
    of_team("t1", "identity", "e").kind = "ssh-key";
    of_team("t1", "folder", "e");
    of_team("t1", "host", "e", "no JSON");
    of_team("t1", "host", "e", "\xff");
    EXPECT_EQ(payloads(), (std::map<std::string, std::string>{{"good", "{}"}}));
    // Unlike the user's own records, a team's spoilt ones are not reported to the user as
    // unreadable.
    EXPECT_TRUE(unreadable_.empty());
}

TEST(ContentsDigest, IsTheKnownOne) {
    const auto contents = json::read<BackupContents>(json_text(
        "{'entries':[{'kind':'host','id':'h1','personalWorkspaceId':'w1','favorite':true,'folderId':'f1',"
        "'sortOrder':-2,'encryptedCek':'A','cekNonce':'','encryptedPayload':'B','payloadNonce':'',"
        "'payloadAad':'C'}],'workspaces':[{'id':'w1','name':'Work'}],"
        "'teams':[{'id':'t1','name':'Ops','personalMinRole':'admin'}],"
        "'hostOverrides':[{'hostId':'h1','identityId':'i1'}]}"));
    // The digest is compared with a fixed value, so a change in the order or encoding of the
    // fields shows up here even if it agrees with itself.
    EXPECT_EQ(contents_digest(contents.value()),
              "4c8af9d31db7a6b7c4ded1bf6b52b932dd37cb4f2f6f71155995b55fd5c09604");
}

} // namespace
} // namespace velith::vault::backup
