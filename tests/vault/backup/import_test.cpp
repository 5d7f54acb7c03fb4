/*
 * Imports backups into the account of user u1 and looks at what would be stored. The import is
 * reached either through the vault_backup_import command, with a sealed file on disk, or directly
 * through reseal_document, with a document built in memory. It answers with folders, fingerprints
 * and newly encrypted entries, and tells which entries the vault still has. That depends on the
 * ids given as present and on what the vault and host managers hold, so loading must come before
 * the import that should notice it.
 */
#include "hosts/payload.h"
#include "sample.h"
#include "support/temporary_folder.h"
#include "support/vault_commands.h"
#include "utils/files.h"
#include "utils/json_members.h"
#include "utils/text.h"
#include "vault/backup/commands.h"
#include "vault/backup/file.h"
#include "vault/backup/import.h"
#include "vault/entries/manager.h"

#include <fmt/format.h>
#include <sys/stat.h>

namespace velith::vault::backup {
namespace {

using test::json_text;
using test::outcome;

class Import : public test::VaultCommandsTest {
  protected:
    Import() {
        register_commands(commands_);
        sign_in("u1");
        replace_file(folder_ / "sample", test::sample_backup).value();
    }

    // Gives the raw JSON of the answer, so a refusal comes back as a quoted text. The arguments
    // are pasted in unescaped: a quote or backslash in a path would break the request.
    std::string import_file(const std::string& path, const std::string& password = "correct horse",
                            const std::string& user_id = "u1") {
        return call("vault_backup_import",
                    json_text(fmt::format("{{'input':{{'expectedUserId':'{}','path':'{}','password':'{}',"
                                          "'personalWorkspaceId':'u1'}}}}",
                                          user_id, path, password)));
    }

    // Skips the file and its password. What counts as there is put together at each call from the
    // given ids, folders_ and both managers, so the same document can give another result after a
    // load.
    Result<BackupImportResult, Refusal> reseal(const BackupDocument& document,
                                               const std::string& workspace = "u1",
                                               const std::vector<std::string>& present = {},
                                               const std::vector<std::string>& unreadable = {}) {
        const Present found(present, unreadable, folders_, *hosts_.lock(), *vault_.lock());
        return reseal_document(*account_.lock(), "u1", json::to_text(document), workspace, found);
    }

    // Puts what is missing into the vault, as the page does. Gives the ids of all that is there then.
    std::vector<std::string> store(const BackupImportResult& result) {
        std::vector<std::string> ids;
        for (const auto& folder : result.folders) {
            folders_.push_back({folder.id, folder.name, folder.parentId});
            ids.push_back(folder.id);
        }
        for (const auto& entry : result.entries) {
            ids.push_back(entry.id);
            const auto payload = payload_of(entry);
            if (entry.kind == "host") {
                load_host(entry.id, payload);
            } else {
                load(entry.id, parse_vault_payload(payload).value());
            }
        }
        return ids;
    }

    void load(const std::string& id, DecryptedVaultEntry entry) {
        // One lock covers reading the epoch and loading under it, so the owner cannot change in
        // between.
        const auto vault = vault_.lock();
        vault->load_entry_for_owner(vault->owner_epoch(), {}, id, std::move(entry)).value();
    }

    void load_host(const std::string& id, std::string_view payload) {
        const auto hosts = hosts_.lock();
        hosts->load_host_for_owner(hosts->owner_epoch(), id, hosts::parse_ssh_host_payload(payload).value())
            .value();
    }

    // As the vault opens it.
    static std::string payload_of(const ImportedEntry& entry) {
        // Only the answer's own fields and the owner u1 go into the record, so opening it also
        // shows that the wrapped key, nonces and authenticated text belong together.
        const EncryptedRecord record{
            entry.id,           entry.encryptedCek, entry.cekNonce, entry.encryptedPayload,
            entry.payloadNonce, entry.payloadAad,   std::nullopt,   "u1"};
        const auto kind = entry.kind == "host" ? RecordKind::host : RecordKind::identity;
        return std::string(
            as_text(open_record("", kind, record, PersonalVault{test::vault_key(), "u1"}).value()));
    }

    static BackupEntry entry(const std::string& kind, const std::string& id, const std::string& payload) {
        return {.id = id, .kind = kind, .payload = WipedString(json_text(payload))};
    }

    support::TemporaryFolder folder_;
    VaultManagerState& vault_ = manage<VaultManagerState>(key_manager::ResetStep::vault);
    hosts::HostManagerState& hosts_ = manage<hosts::HostManagerState>(key_manager::ResetStep::hosts);
    // The user's own folders, as reseal reports them. A folder whose id is given as present but
    // that is not in here counts as no longer the user's, and is made again.
    std::vector<PresentFolder> folders_;
};

TEST_F(Import, BringsInAFileOfOtherLibraries) {
    const auto result = json::read<BackupImportResult>(import_file(folder_ / "sample")).value();
    EXPECT_EQ(result.exportedAt, 1700000000000);
    ASSERT_EQ(result.folders.size(), 2u);
    ASSERT_EQ(result.entries.size(), 2u);
    ASSERT_EQ(result.fingerprints.size(), 1u);
    const auto &lab = result.folders[0], &db = result.folders[1];
    const auto &web = result.entries[0], &ops = result.entries[1];
    EXPECT_EQ(std::tie(lab.name, lab.parentId, db.name, db.parentId),
              std::tuple("Lab", std::nullopt, "db", lab.id));
    EXPECT_EQ(std::tie(web.label, web.kind, web.folderId, web.sortOrder),
              std::tuple("web1", "host", db.id, 3));
    EXPECT_EQ(std::tie(ops.label, ops.kind, ops.folder), std::tuple("ops", "identity", "gone"));
    EXPECT_EQ(result.fingerprints[0].hostEntryId, web.id);
    // The identity's id is replaced by its new one. 'x' names nothing in the file and stays, so
    // the host keeps a jump host that cannot be found rather than none. Members come out sorted by
    // name.
    EXPECT_EQ(payload_of(web),
              json_text("{'authType':'identity','createdAt':1,'host':'10.0.0.5','identityId':'" + ops.id +
                        "','jumpHostIds':['x'],'name':'web1','port':22,'username':'root'}"));

    const auto again = import_file(folder_ / "sample");
    for (const auto& id : {lab.id, db.id, web.id, ops.id})
        EXPECT_FALSE(again.contains(id));
}

TEST_F(Import, TellsOfThePasswordBeforeTheAccount) {
    // Password and user are both wrong here, and only the password is told of. The mismatch shows
    // once the file opens.
    EXPECT_EQ(import_file(folder_ / "sample", "wrong", "x"),
              R"("Wrong password, or the backup was changed")");
    EXPECT_EQ(import_file(folder_ / "sample", "correct horse", "x"),
              R"("Account mismatch: the request is for user x but user u1 is signed in")");
}

TEST_F(Import, ReadsOnlyRegularFilesUpToItsLimit) {
    // Opening a pipe that nobody writes to would block, and /dev/zero never ends, so an import
    // that simply read its path would hang. The byte ff in the next file is not valid UTF-8.
    ASSERT_EQ(::mkfifo((folder_ / "pipe").c_str(), 0600), 0);
    replace_file(folder_ / "binary", "\xff").value();
    for (const std::string path :
         {folder_ / "none", folder_ / "pipe", folder_ / "binary", folder_.path(), {"/dev/zero"}})
        EXPECT_EQ(import_file(path), R"("The backup file could not be read")") << path;

    // Growing the file appends zero bytes. At exactly the limit it is still read and refused for
    // its content; one byte more is refused for its size.
    resize_file(folder_ / "sample", backup_file::most_file_bytes);
    EXPECT_EQ(import_file(folder_ / "sample"), R"("This is not a velith backup")");
    resize_file(folder_ / "sample", backup_file::most_file_bytes + 1);
    EXPECT_EQ(import_file(folder_ / "sample"), R"("This file is too large to be a velith backup")");
}

TEST_F(Import, RewritesReferencesOrDropsThem) {
    // "@" stands for the new id of the later "k", and "#" for that of "j".
    const std::array<std::string, 3> cases[] = {
        {"{'sshKeyId':'k','identityId':'gone','fido2KeyId':null}", "{'fido2KeyId':null,'sshKeyId':'@'}", ""},
        {"{'sshKeyId':'j','identityId':'k','fido2KeyId':'folder'}", "{'identityId':'@'}", ""},
        // Without a lost jump host, the host would be connected to directly.
        {"{'jumpHostIds':['gone','j','k',7]}", "{'jumpHostIds':['gone','#','k']}", ""},
        {"{'jumpHostIds':[7],'name':'n'}", "{'name':'n'}", "n"},
        {"{'jumpHostIds':'k','label':'l','name':'n'}", "{'label':'l','name':'n'}", "l"},
        {"{'name':'n','label':5,'jumpHostIds':null}", "{'jumpHostIds':null,'label':5,'name':'n'}", ""},
        {"{'b':[{'z':1,'a':18446744073709551615}], 'a':1, 'a':2}",
         "{'a':2,'b':[{'a':18446744073709551615,'z':1}]}", ""},
        {"['k']", "['k']", ""},
    };
    for (auto [before, after, label] : cases) {
        const auto result = reseal(
            {.entries = {entry("host", "h", before), entry("ssh-key", "k", "{}"), entry("ssh-key", "k", "{}"),
                         entry("host", "j", "{}"), entry("folder", "folder", "{'name':''}")}});
        const auto& entries = result.value().entries;
        // Two entries with one id both come in, under different new ids, and references go to the
        // later. Were the ids equal, '@' could not tell which was used.
        ASSERT_NE(entries[1].id, entries[2].id);
        if (const auto at = after.find('@'); at != after.npos)
            after.replace(at, 1, entries[2].id);
        if (const auto at = after.find('#'); at != after.npos)
            after.replace(at, 1, entries[3].id);
        EXPECT_EQ(payload_of(entries[0]), json_text(after));
        EXPECT_EQ(entries[0].label, label) << before;
    }
}

// Files that were made until 2026 can name one of the user's own hosts there.
TEST_F(Import, LetsATeamsHostUseOnlyJumpHostsOfItsTeam) {
    // Only 'gate' is in the same team as the host. 'own' is personal, 'elsewhere' belongs to t2,
    // and 'gone' is given as present but is not in the file.
    const std::string host = "{'jumpHostIds':['gate','own','elsewhere','gone']}";
    BackupDocument document{.entries = {entry("host", "gate", "{}"), entry("host", "own", "{}"),
                                        entry("host", "elsewhere", "{}"), entry("host", "h", host)}};
    document.entries[0].teamId = document.entries[3].teamId = "t1";
    document.entries[2].teamId = "t2";
    const auto entries = reseal(document, "u1", {"own", "gone"}).value().entries;
    const auto payload = json::parse(payload_of(entries[3])).value();
    const auto route = json::texts_of(*payload.find("jumpHostIds")->array());
    // The route keeps its length of four: a jump host that may not be used is replaced by an id
    // that is neither its old nor its new one. Dropping it would shorten the route, and the host
    // could be reached without that jump.
    ASSERT_EQ(route.size(), 4u);
    EXPECT_EQ(route[0], entries[0].id);
    for (const std::string id : {"own", "gone"})
        EXPECT_EQ(std::ranges::count(route, id), 0);
    for (const auto& other : {entries[1], entries[2]})
        EXPECT_EQ(std::ranges::count(route, other.id), 0);
}

TEST_F(Import, KeepsOnlyPlacesThatPagesReadExactly) {
    // JavaScript numbers are exact up to 2^53 - 1 = 9007199254740991 in either direction. A place
    // beyond that is dropped, not clamped, for entries and folders alike.
    constexpr auto most = (std::int64_t{1} << 53) - 1;
    using Place = std::optional<std::int64_t>;
    for (const auto& [place, kept] : {std::pair<Place, Place>{most, most},
                                      {-most, -most},
                                      {most + 1, {}},
                                      {-most - 1, {}},
                                      {std::numeric_limits<std::int64_t>::max(), {}},
                                      {std::numeric_limits<std::int64_t>::min(), {}}}) {
        BackupDocument document{.entries = {entry("host", "h", "{}"), entry("folder", "f", "{'name':''}")}};
        document.entries[0].sortOrder = document.entries[1].sortOrder = place;
        const auto result = reseal(document).value();
        EXPECT_EQ(result.entries[0].sortOrder, kept);
        EXPECT_EQ(result.folders[0].sortOrder, kept);
    }
}

TEST_F(Import, TakesPersonalFingerprintsAndCopiesOfATeamsEntries) {
    const std::string record =
        "{'hostname':'a','port':22,'fingerprint':'f','algorithm':'SHA256','hostEntryId':";
    // The team's fingerprint has a payload that is not JSON, yet the import succeeds: the entry is
    // left out instead of failing the document.
    BackupDocument document{.entries = {entry("host", "h", "{}"), entry("fingerprint", "team's", "no record"),
                                        entry("identity", "i", "{}"),
                                        entry("fingerprint", "1", record + "'h'}"),
                                        entry("fingerprint", "2", record + "'i'}")}};
    document.entries[0].teamId = document.entries[1].teamId = "t1";
    const auto result = reseal(document, "").value();
    EXPECT_EQ(std::pair(result.entries[0].fromTeam, result.entries[1].fromTeam), std::pair(true, false));
    EXPECT_TRUE(result.entries[0].payloadAad.ends_with("|version:1"));
    ASSERT_EQ(result.fingerprints.size(), 2u);
    EXPECT_EQ(result.fingerprints[0].hostEntryId, result.entries[0].id);
    // 'i' is an identity and not a host, so the fingerprint comes in without the link instead of
    // being lost.
    EXPECT_EQ(result.fingerprints[1].hostEntryId, std::nullopt);
}

// Ends before the password's value: the caller adds that, further members if needed, and the
// closing brace.
const std::string identity_with =
    "{'type':'identity','label':'ops','username':'root','createdAt':1,'password':";

TEST_F(Import, BringsBackADeletedEntryAmongThoseThatAreStillThere) {
    const std::string login = "{'authType':'identity','identityId':'i','jumpHostIds':['gate'],'name':'n'}";
    BackupDocument document{.entries = {entry("folder", "f", "{'name':'F'}"),
                                        entry("identity", "i", identity_with + "'p'}"),
                                        entry("host", "gate", login), entry("host", "lost", login),
                                        entry("fingerprint", "p", "{}"), entry("folder", "t", "{'name':'T'}"),
                                        entry("host", "of team", "{}"), entry("host", "lost of team", "{}")},
                            .teams = {{"t1", "Ops"}}};
    // Has the same user name and password as in the file, so a returning host may go on naming
    // 'i'.
    load("i", Identity{.username = "root", .password = SecureString("p")});
    // Indexes 2 and 3 are the personal hosts, 5 to 7 the team's folder and its two hosts;
    // inserting an entry above would shift them.
    for (auto* host : {&document.entries[2], &document.entries[3]})
        host->folderId = "f";
    for (auto* of_team : {&document.entries[5], &document.entries[6], &document.entries[7]})
        of_team->teamId.emplace("t1");
    for (auto* host : {&document.entries[6], &document.entries[7]})
        host->folderId = "t";
    folders_ = {{"f", "F"}};

    const auto result = reseal(document, "u1", {"f", "i", "gate", "p", "t", "of team"}).value();
    // 'f' is still among the user's folders and is not answered. The team's folder 't' is copied
    // below a new root named after the team, even though its id is present.
    ASSERT_EQ(result.folders.size(), 2u);
    const auto &root = result.folders[0], &copied = result.folders[1];
    EXPECT_EQ(std::tie(root.name, copied.name, copied.parentId), std::tuple("From Ops", "T", root.id));
    EXPECT_TRUE(result.fingerprints.empty());
    std::string missing;
    for (const auto& item : result.entries)
        missing += item.isStillThere ? '-' : '+';
    // In order: i, gate, lost, of team, lost of team. The plus signs stand for the two ids that
    // were not given as present.
    EXPECT_EQ(missing, "--+-+");
    const auto &copy = result.entries[1], &lost = result.entries[2];
    EXPECT_NE(copy.id, "gate");
    EXPECT_EQ(std::tie(copy.folderId, lost.folderId), std::tuple("f", "f"));
    for (const auto* of_team : {&result.entries[3], &result.entries[4]})
        EXPECT_EQ(of_team->folderId, copied.id);
    // 'i' and 'gate' still exist, so the returning host names them by their present ids and not by
    // those of the copies in the answer.
    EXPECT_EQ(payload_of(lost), json_text(login));
}

TEST_F(Import, BringsBackFoldersOfTheUsersOwn) {
    BackupDocument document{.entries = {entry("folder", "there", "{'name':'A'}"),
                                        entry("folder", "moved into a team", "{'name':'B'}"),
                                        entry("folder", "lost", "{'name':'C'}"),
                                        entry("folder", "emptied and deleted", "{'name':'D'}"),
                                        entry("host", "h", "{}"), entry("host", "elsewhere", "{}")}};
    document.entries[4].folderId = "moved into a team";
    document.entries[5].folderId = "emptied and deleted";
    folders_ = {{"there", "renamed"}};
    const auto result = reseal(document, "u1", {"there", "moved into a team", "elsewhere"}).value();
    ASSERT_EQ(result.folders.size(), 3u);
    const auto &moved = result.folders[0], &lost = result.folders[1];
    // B is answered because folders_ lacks it, but its id is present, so it is not missing. C is
    // known nowhere. D's id is unknown too, but its host 'elsewhere' is still there, so D does not
    // count as missing either. The folder 'there' is recognised by its id despite its new name.
    EXPECT_EQ(std::tie(moved.name, moved.isMissing, lost.name, lost.isMissing),
              std::tuple("B", false, "C", true));
    EXPECT_FALSE(result.folders[2].isMissing);
    EXPECT_EQ(result.entries[0].folderId, moved.id);
}

// On another computer, all entries have got new ids.
TEST_F(Import, KnowsWhatAnEarlierImportHasBrought) {
    const auto key = [](const std::string& secret, const std::string& certificate = "") {
        return "{'type':'ssh-key','label':'k','keyType':'ed25519','publicKey':'','createdAt':1,'privateKey':"
               "'" +
               secret + "','certificate':'" + certificate + "'}";
    };
    const auto host = [](const std::string& name, const std::string& more) {
        return "{'name':'" + name + "','host':'a','port':22,'username':'root','createdAt':1," + more + "}";
    };
    BackupDocument document{
        .entries = {entry("host", "web",
                          host("web", "'authType':'identity','identityId':'i','jumpHostIds':['gate']")),
                    entry("identity", "i", identity_with + "null,'sshKeyId':'k'}"),
                    entry("ssh-key", "k", key("1", "old")),
                    entry("host", "gate", host("gate", "'authType':'publicKey','sshKeyId':'k'")),
                    entry("folder", "inner", "{'name':'Inner'}"), entry("folder", "lab", "{'name':'Lab'}")},
        .teams = {{"t1", "Ops"}}};
    document.entries[4].parentId = "lab";
    document.entries[0].folderId = "inner";
    document.entries[3].teamId.emplace("t1");
    // After this the vault holds the entries only under new ids. The second import is given just
    // these, so it can recognise the document's entries by content alone.
    const auto ids = store(reseal(document).value());

    const auto missing = [&] {
        const auto result = reseal(document, "u1", ids).value();
        std::string names;
        for (const auto& folder : result.folders)
            names += folder.name + " ";
        for (const auto& item : result.entries)
            names += item.isStillThere ? "" : item.kind + " ";
        return names;
    };
    EXPECT_EQ(missing(), "");
    // A row gives an index, the new payload there and what is then lacking. A changed key makes
    // the identity that names it lacking too, but not the hosts: 'gate', which names the key, and
    // 'web', which names the identity, are still recognised. A file without the certificate is
    // satisfied by a vault that has one, while a different certificate is not. A renamed folder is
    // lacking, but the host inside it is not.
    const std::tuple<std::size_t, std::string, std::string> changes[] = {
        {0, host("web", "'authType':'none'"), "host "},
        {0, host("other", "'authType':'identity','identityId':'i','jumpHostIds':['gate']"), "host "},
        {0, host("web", "'authType':'password','password':'p','jumpHostIds':['gate']"), "host "},
        {1, identity_with + "'p','sshKeyId':'k'}", "identity "},
        {1, identity_with + "null}", "identity "},
        {2, key("2", "old"), "identity ssh-key "},
        {2, key("1", "renewed"), "identity ssh-key "},
        {2, key("1"), ""},
        {4, "{'name':'Other'}", "Other "},
    };
    for (const auto& [place, payload, lacking] : changes) {
        const auto before = std::exchange(document.entries[place].payload, WipedString(json_text(payload)));
        EXPECT_EQ(missing(), lacking) << payload;
        document.entries[place].payload = before;
    }
}

TEST_F(Import, TellsWhichEntriesTheVaultHasInAnotherState) {
    const auto host = [](const std::string& address, const std::string& more) {
        return "{'name':'n','host':'" + address + "','port':22,'username':'root','createdAt':1," + more + "}";
    };
    const std::string login = "'authType':'password','password':'p','jumpHostIds':['gate']";
    const BackupDocument document{.entries = {entry("host", "h", host("a", login)),
                                              entry("host", "gate", host("former", "'authType':'none'")),
                                              entry("identity", "i", identity_with + "'former'}")}};
    // The vault's 'i' and 'gate' differ from the file's, so their signs stay '+' in every row.
    // Only 'h' is loaded anew for each.
    load("i", Identity{.username = "root", .password = SecureString("new")});
    load_host("gate", json_text(host("moved", "'authType':'none'")));
    // Notes that the file lacks count as a change, while the os and the server's fingerprint do
    // not. That 'gate' itself has changed does not count as a change of 'h' either.
    for (const auto& [now, expected] :
         {std::pair(login, "-++"),
          {login + ",'os':{'type':'linux'},'serverFingerprint':'f'", "-++"},
          {"'authType':'password','password':'other','jumpHostIds':['gate']", "+++"},
          {login + ",'notes':'new'", "+++"}}) {
        load_host("h", json_text(host("a", now)));
        std::string changed;
        for (const auto& item : reseal(document, "u1", {"h", "gate", "i"}).value().entries) {
            EXPECT_TRUE(item.isStillThere);
            changed += item.hasChanged ? '+' : '-';
        }
        EXPECT_EQ(changed, expected) << now;
    }
}

TEST_F(Import, BringsBackWhatIsStillNamedAsWhatIsNamed) {
    const std::string host = "{'name':'n','host':'a','port':22,'username':'root','createdAt':1,"
                             "'authType':'identity','identityId':'i','jumpHostIds':['gate']}";
    const std::string gate = "{'name':'g','host':'b','port':22,'username':'root','createdAt':1,"
                             "'authType':'none'}";
    BackupDocument document{
        .entries = {entry("host", "h", host), entry("host", "gate", gate), entry("host", "gate", gate),
                    entry("identity", "i", identity_with + "'p'}"), entry("identity", "unused", "{}")}};
    for (auto& one : document.entries)
        one.personalWorkspaceId.emplace("u1");
    // The vault's host still names 'i' and 'gate', which are gone. Bringing them back under these
    // ids repairs it without touching the host.
    load_host("h", json_text(host));
    load("made again", Identity{.username = "root", .password = SecureString("p")});
    // Lists the missing entries that come back under the id they have in the file. Those that get
    // a new id are left out.
    const auto kept = [&](const std::vector<std::string>& present,
                          const std::vector<std::string>& unreadable = {}) {
        std::string ids;
        for (const auto& item : reseal(document, "u1", present, unreadable).value().entries)
            if (!item.isStillThere && std::ranges::count(document.entries, item.id, &BackupEntry::id) > 0)
                ids += item.id + " ";
        return ids;
    };
    // Of the two entries 'gate' only one can have the id. 'unused' is named by nothing in the
    // vault and gets a new one. The same login under 'made again' does not stand in for 'i'.
    EXPECT_EQ(kept({"h", "made again"}), "gate i ");
    EXPECT_EQ(kept({"h"}, {"i"}), "gate "); // its place is taken
    document.entries[3].personalWorkspaceId.emplace("u2");
    EXPECT_EQ(kept({"h", "made again"}), "gate "); // on the server, the id is another account's
    EXPECT_FALSE(reseal(document, "u1", {"h"}).value().entries[0].hasChanged);
    load_host("brought by an earlier import", json_text(host));
    EXPECT_TRUE(reseal(document, "u1", {"brought by an earlier import"}).value().entries[0].isStillThere);
    EXPECT_EQ(kept({"h", "gate", "i"}), "");
    // 'h' is still loaded, but it counts only if its id is given as present.
    EXPECT_EQ(kept({}), "");
}

// Whoever made the file may know the identity's id, and not its password. The host then gets the identity
// that is in the file ("@").
TEST_F(Import, GivesAPasswordOnlyToHostsOfAFileThatKnowsIt) {
    // Rows that load nothing come first, since what a row loads stays in the vault for the next.
    // In the first, the file calls 'i' a host, so the login is removed. In the second the vault
    // has no password to compare, in the third it has another one, and both times the host gets
    // the identity from the file. Only an equal password lets it name the vault's 'i'.
    const std::tuple<bool, std::string, std::string, std::string> cases[] = {
        {false, "host", "secret", "{'authType':'none'}"},
        {false, "identity", "secret", "{'authType':'identity','identityId':'@'}"},
        {true, "identity", "former", "{'authType':'identity','identityId':'@'}"},
        {true, "identity", "secret", "{'authType':'identity','identityId':'i'}"},
    };
    for (auto [is_loaded, kind, password, payload] : cases) {
        if (is_loaded)
            load("i", Identity{.username = "root", .password = SecureString("secret")});
        const BackupDocument document{
            .entries = {entry(kind, "i", identity_with + "'" + password + "'}"),
                        entry("host", "h", "{'authType':'identity','identityId':'i'}")}};
        const auto file = backup_file::seal_with_password(as_bytes(json::to_text(document)),
                                                          SecureString("correct horse"), {8192, 1, 1});
        replace_file(folder_ / "made", *file).value();
        const auto answer =
            call("vault_backup_import",
                 json_text("{'input':{'expectedUserId':'u1','path':'" + std::string(folder_ / "made") +
                           "','password':'correct horse','personalWorkspaceId':'u1','presentIds':['i']}}"));
        const auto entries = json::read<BackupImportResult>(answer).value().entries;
        // Searched before the replacement below, as the absence of '@' also tells that the file's
        // entry should count as still there.
        const auto at = payload.find('@');
        EXPECT_EQ(entries[0].isStillThere, at == payload.npos);
        if (at != payload.npos)
            payload.replace(at, 1, entries[0].id);
        EXPECT_EQ(payload_of(entries[1]), json_text(payload));
    }
}

TEST_F(Import, BringsAnIdentitysFormerPasswordOnlyToHostsThatComeBack) {
    const std::string login = "{'authType':'identity','identityId':'i'}";
    const BackupDocument document{
        .entries = {entry("identity", "i", identity_with + "'former'}"), entry("host", "h", login)}};
    load("i", Identity{.username = "root", .password = SecureString("new")});
    // With the host still there, nothing that comes back needs the former password, and the
    // identity counts as present despite the difference.
    EXPECT_TRUE(reseal(document, "u1", {"i", "h"}).value().entries[0].isStillThere);
    // Now 'h' comes back and was saved with the former password, so the identity is brought in as
    // a second one.
    const auto once = reseal(document, "u1", {"i"}).value().entries;
    EXPECT_FALSE(once[0].isStillThere);
    // Once stored, the second identity is recognised: another import does not add a third, and the
    // host names this one.
    load("second", parse_vault_payload(payload_of(once[0])).value());
    const auto again = reseal(document, "u1", {"i", "second"}).value().entries;
    EXPECT_TRUE(again[0].isStillThere);
    EXPECT_EQ(payload_of(again[1]), json_text("{'authType':'identity','identityId':'second'}"));
}

TEST_F(Import, HasHostsThatComeBackUseTheKeyWhoseCertificateWasRenewed) {
    const std::string login = "{'authType':'publicKey','sshKeyId':'k'}";
    const BackupDocument document{
        .entries = {entry("ssh-key", "k",
                          "{'type':'ssh-key','label':'k','keyType':'ed25519','publicKey':'','createdAt':1,"
                          "'privateKey':'1','certificate':'old'}"),
                    entry("host", "h", login)}};
    // The private key is the same, which is enough when the id is too. Under another id, a
    // different certificate makes it a different key, as KnowsWhatAnEarlierImportHasBrought shows.
    load("k", SshKey{.private_key = SecureString("1"), .certificate = SecureString("renewed")});
    const auto entries = reseal(document, "u1", {"k"}).value().entries;
    EXPECT_TRUE(entries[0].isStillThere);
    EXPECT_EQ(payload_of(entries[1]), json_text(login));
}

TEST_F(Import, RefusesADocumentAsAWhole) {
    const auto good = entry("host", "h", "{}");
    // The bad entry follows a good one, so an import that kept what it had read so far would still
    // have something to answer. A workspace's name of the wrong type is let through, a folder's is
    // not.
    const std::pair<BackupEntry, std::string> cases[] = {
        {entry("Host", "x", "{}"), "Unknown entry kind in backup: Host"},
        {entry("identity", "x", "{"), backup_file::damaged},
        {entry("folder", "x", "{'name':5}"), backup_file::damaged},
        {entry("fingerprint", "x", "{}"), backup_file::damaged},
        {entry("personal_workspace", "x", "{'name':5}"), "done"},
    };
    for (const auto& [bad, answer] : cases)
        EXPECT_EQ(outcome(reseal({.entries = {good, bad}})), answer) << bad.kind;
    auto of_teammate = entry("host", "x", "no record");
    // A payload that is not JSON is no reason to refuse when the entry is a team's: the entry is
    // left out.
    of_teammate.teamId = "t1";
    EXPECT_EQ(reseal({.entries = {good, of_teammate}}).value().entries.size(), 1u);
    EXPECT_EQ(outcome(reseal({.entries = {good}}, "a b")), "Invalid personal workspace id");
    EXPECT_EQ(outcome(reseal({.entries = std::vector(10'001, good)})),
              "A backup holds at most 10000 entries");
    EXPECT_EQ(outcome(reseal_document(*account_.lock(), "u1", R"({"entries":[]})", "", {})),
              backup_file::damaged);
}

// An entry is written "name>parent@scope": folders in capitals, hosts in small letters, the scopes t1 and t2
// for teams, others for workspaces. The answer lists the path of each folder and then of each host.
TEST_F(Import, RebuildsTheTreeOfFolders) {
    // A parent that is missing, or is the folder itself, counts as none. A circle is cut at the
    // folder written first: in "C>A A>B B>A D>C", C becomes a root with D below it, then A with B.
    // Workspaces get folders of their own only if personal entries differ in workspace: w1 and w2,
    // or w1 and none. A folder's parent in another scope is ignored, but a host's folder is
    // followed. With two folders "A", the later one is meant.
    const std::pair<std::string, std::string> cases[] = {
        {"C>B@w1 X@w1 B>A@w1 A@w1 h>C@w1 i>gone@w1 j@w1", "X, A, A/B, A/B/C, A/B/C/h, gone/i, j"},
        {"B>A A X", "A, A/B, X"},
        {"A>A B>gone", "A, B"},
        {"A>B B>A X h>B", "X, A, A/B, A/B/h"},
        {"C>A A>B B>A D>C", "C, C/D, A, A/B"},
        {"A@w1 h@w2 i>gone@w1", "Work, Work/A, Personal workspace, Personal workspace/h, Work/i"},
        {"A h@w1 i", "A, Work, Work/h, i"},
        {"A@t1 B>A@w1 h>A@w1 i@t2 j@t1",
         "From Ops, From Ops/A, B, From a team, From Ops/A/h, From a team/i, From Ops/j"},
        {"A>X B>A A X h>A", "A, A/B, X, X/A, A/h"},
    };
    for (const auto& [written, expected] : cases) {
        BackupDocument document{.entries = {entry("personal_workspace", "w1", "{'name':'Work'}")},
                                .teams = {{"t1", "Earlier"}, {"t1", "Ops"}}};
        for (const auto word : text::split_words(written)) {
            const auto scoped = text::split(word, '@');
            const auto names = text::split(scoped[0], '>');
            const std::string name(names[0]);
            const bool is_folder = std::isupper(name[0]);
            auto& added = document.entries.emplace_back(
                entry(is_folder ? "folder" : "host", name, "{'name':'" + name + "'}"));
            if (names.size() > 1)
                (is_folder ? added.parentId : added.folderId).emplace(names[1]);
            if (scoped.size() > 1)
                (scoped[1][0] == 't' ? added.teamId : added.personalWorkspaceId).emplace(scoped[1]);
        }
        const auto result = reseal(document).value();
        std::map<std::string, std::string> paths;
        std::vector<std::string> listed;
        const auto list = [&](const std::string& id, const std::optional<std::string>& parent,
                              const std::string& name) {
            // A parent that is not listed yet shows as its bare id, so the expected paths also
            // prove that parents come before their children. In the first row, "gone" is such an
            // id.
            const auto above = !parent ? "" : (paths.contains(*parent) ? paths[*parent] : *parent) + "/";
            paths[id] = listed.emplace_back(above + name);
        };
        for (const auto& folder : result.folders)
            list(folder.id, folder.parentId, folder.name);
        for (const auto& host : result.entries)
            list(host.id, host.folderId, host.label);
        EXPECT_EQ(fmt::to_string(fmt::join(listed, ", ")), expected) << written;
    }
}

TEST_F(Import, PlacesTheDeepestTreeThatAFileCanHold) {
    BackupDocument document;
    // Written deepest first, so a parent follows its child. Folder 1 names "0", which does not
    // exist, and becomes the root. A walk that called itself for each level would go 10,000 calls
    // deep.
    for (int depth = 10'000; depth > 0; --depth)
        document.entries.emplace_back(entry("folder", std::to_string(depth), "{'name':''}")).parentId =
            std::to_string(depth - 1);
    const auto folders = reseal(document).value().folders;
    ASSERT_EQ(folders.size(), 10'000u);
    for (std::size_t i = 1; i < folders.size(); ++i)
        ASSERT_EQ(folders[i].parentId, folders[i - 1].id);
}

} // namespace
} // namespace velith::vault::backup
