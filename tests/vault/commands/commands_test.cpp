/*
 * Calls the vault's commands by name with JSON arguments and compares their answers, the records
 * they seal and the state they leave in the managers. A fixture signs in u1 and loads keys for the
 * teams t1 and t2, and its helpers lay the members of a test row over those of a sealed record to
 * form a command's input. Where a command gives back new sealed fields, these are laid over the
 * old record, which is then opened to see that key, binding and payload still fit together. A
 * refusal comes back as a quoted JSON string.
 */
#include "hosts/manager.h"
#include "hosts/opening.h"
#include "ssh_keys/key_pair.h"
#include "support/command.h"
#include "support/records.h"
#include "support/temporary_folder.h"
#include "support/vault_commands.h"
#include "utils/base64.h"
#include "utils/files.h"
#include "utils/json_members.h"
#include "vault/commands/commands.h"
#include "vault/entries/loading.h"

#include <gtest/gtest.h>

namespace velith::vault {
namespace {

// Opens to the identity below under the test vault key. Its payloadAad names u1, k1 and the kind,
// so a test that asks for another entry or user with it gets a refusal. Being fixed text, it also
// stops opening if the way records are sealed changes.
const std::string kept_identity =
    R"({"id":"k1","encryptedCek":"Js7A8Vj01s7DiP0fOzKkzSm5qJ4E3Swp25ZtgLXJfnYnNKvPxYMk7al9FHGFk8fz",)"
    R"("cekNonce":"AQEBAQEBAQEBAQEB","encryptedPayload":"MdZs3wm5NJfdzd8t+5YIUB9N0+cNcKrLJ4+t7ACX5+IvZeLDUpgBYDGR0)"
    R"(milewW0d+IjGP+hcQJZFdShHtz3JoWoniU4I7/yYtrDavqH+Hl3FIBbmDQbpTV2NjFilMM=","payloadNonce":"AgICAgICAgICAgIC",)"
    R"("payloadAad":"user_id:u1|entry_id:k1|type:identity|version:1","personalWorkspaceId":"u1"})";
// Its members stand in alphabetical order, as a changed payload is written, so results can be
// compared as text.
const std::string identity =
    R"({"createdAt":1,"label":"L","password":"pw","type":"identity","username":"root"})";

// Members over those of an object.
std::string with(const std::string& object, const std::string& members) {
    auto value = json::parse(object).value();
    // Later members win and new ones are added: {"a":1,"b":2} with {"b":3,"c":null} gives
    // {"a":1,"b":3,"c":null}. Nested objects are replaced whole, not merged.
    for (const auto& [key, member] : *json::parse(members)->object())
        (*value.object())[key] = member;
    return json::write(value);
}

class VaultCommands : public test::VaultCommandsTest {
  protected:
    // Both managers below are in place by now, since members are initialized before this body
    // runs. No key is loaded for t3, which a refusal further down relies on.
    VaultCommands() {
        register_commands(commands_);
        sign_in("u1");
        load_team_key("t1");
        load_team_key("t2");
    }

    std::string load_identity(const std::string& record) {
        return call("vm_load_identity_entry", R"({"encryptedEntry":)" + record + "}");
    }

    // A record's sealed fields with whatever else the command takes.
    // Commands take a record's sealed fields among their own members.
    std::string update(const EncryptedRecord& record, const std::string& members) {
        // Three layers, the later winning: the record's fields, the defaults here, then the
        // members of the test. So {"entryId":"k2"} stands in for the record's own id, and
        // {"cekNonce":"AAAA"} spoils a sealed field.
        return call(
            "vm_update_entry",
            R"({"input":)" +
                with(json::to_text(record),
                     with(R"({"expectedUserId":"u1","updatesJson":"{}","entryId":")" + record.id + R"("})",
                          members)) +
                "}");
    }

    std::string reencrypt(const EncryptedRecord& record, const std::string& members) {
        // Layered like update. The new entry is e2 unless the test names another, but there is no
        // default for where the entry comes from or goes to, so the members have to say both.
        return call("vm_reencrypt_entry",
                    R"({"input":)" +
                        with(json::to_text(record),
                             with(R"({"expectedUserId":"u1","newEntryId":"e2","sourceEntryId":")" +
                                      record.id + R"("})",
                                  members)) +
                        "}");
    }

    std::string opened(const EncryptedRecord& record, RecordKind kind) {
        // The team id decides which vault opens the record. Each team is opened with the same data
        // key, so t1 and t2 differ only by the id in the binding.
        const auto payload =
            record.teamId ? open_record("[Test]", kind, record, TeamVault{&test::data_key(), *record.teamId})
                          : open_record("[Test]", kind, record, PersonalVault{test::vault_key(), "u1"});
        // A record that doesn't open yields its error text, so a failed comparison shows the
        // reason.
        return payload ? std::string(as_text(*payload)) : payload.error().display();
    }

    VaultManagerState& vault_ = manage<VaultManagerState>(key_manager::ResetStep::vault);
    hosts::HostManagerState& hosts_ = manage<hosts::HostManagerState>(key_manager::ResetStep::hosts);
};

// A typed login is tied to the digest of the host's login settings. The steps below build on each
// other: what one call keeps or forgets is what the next listing starts from.
TEST_F(VaultCommands, KeepWhatWasTypedForAHostUntilThatChanges) {
    const auto edit = [&](std::uint16_t port) {
        hosts::DecryptedSshHost host{.name = "web", .host = "h", .port = port};
        // Has to be taken before the host is moved into the manager.
        const auto digest = host.login_digest();
        // One lock spans both calls, so the epoch just read is still the current one when the host
        // is loaded.
        const auto manager = hosts_.lock();
        manager->load_host_for_owner(manager->owner_epoch(), "web", std::move(host)).value();
        return digest;
    };
    const auto keep = [&](const std::string& digest, const std::string& more) {
        return call("vm_keep_login",
                    R"({"input":)" +
                        with(R"({"hostId":"web","username":"ada","loginDigest":")" + digest + R"("})", more) +
                        "}");
    };
    // Lists the logins as one text, each followed by a space: a stored one of ada and one of root
    // for agents give "ada stored root for agents ".
    const auto kept = [&] {
        std::string users;
        for (const auto& login : json::read<std::vector<TypedLogin>>(call("vm_list_logins")).value())
            users += fmt::format("{}{}{} ", login.username, login.isStored ? " stored" : "",
                                 login.isForAgents ? " for agents" : "");
        return users;
    };
    const auto digest = edit(22);
    // A digest other than the host's present one is refused, as the login was typed for settings
    // that no longer hold.
    EXPECT_TRUE(keep("old", "{}").contains("was changed meanwhile. Try again."));
    keep(digest, R"({"password":"one"})");
    // The login for agents is kept beside the other one instead of replacing it, so the password
    // "one" is still found under once:web.
    keep(digest, R"({"password":"two","isForAgents":true,"username":"root"})");
    EXPECT_EQ(kept(), "ada root for agents ");
    EXPECT_EQ(*std::get<Identity>(vault_.lock()->find("once:web")->entry).password, SecureString("one"));
    // Marks only ada's login, since isForAgents chooses between the two.
    call("vm_note_stored_login", R"({"hostId":"web","isForAgents":false})");
    EXPECT_EQ(kept(), "ada stored root for agents ");
    // With an identity id only that login goes, and ada's stays.
    call("vm_forget_login", R"({"hostId":"web","identityId":"agents:web"})");
    EXPECT_EQ(kept(), "ada stored ");
    // Another port gives another digest, so the login typed for port 22 is no longer listed and
    // its entry has left the vault.
    const auto moved = edit(23);
    EXPECT_EQ(kept(), "");
    EXPECT_FALSE(vault_.lock()->find("once:web"));
    // Kept with a chosen identity and no password. Forgetting it afterwards needs no identity id.
    keep(moved, R"({"identityId":"chosen"})");
    EXPECT_EQ(kept(), "ada ");
    call("vm_forget_login", R"({"hostId":"web"})");
    EXPECT_EQ(kept(), "");
    keep(moved, "{}");
    // What u1 typed must not reach the next account.
    sign_in("u2");
    EXPECT_EQ(kept(), "");
}

TEST_F(VaultCommands, GiveAndDropWhatIsLoaded) {
    // Holds no password, so answers that equal it exactly also prove that none was given away.
    const std::string metadata =
        R"({"entryId":"k1","entryType":"identity","label":"L","username":"root","createdAt":1})";
    const std::string not_loaded = R"("Entry 'k1' is not loaded. Please load it first.")";
    EXPECT_EQ(load_identity(kept_identity), metadata);
    // The sealed binding names k1, so the same record under the id k2 must not open.
    EXPECT_EQ(load_identity(with(kept_identity, R"({"id":"k2"})")),
              R"("Vault encryption operation failed.")");
    // Of the two answers, only the one asked for with includeSensitive has the password.
    EXPECT_EQ(call("vm_get_entry_data", R"({"entryId":"k1","includeSensitive":true})"),
              R"({"metadata":)" + metadata + R"(,"password":"pw"})");
    EXPECT_EQ(call("vm_get_entry_data", R"({"entryId":"k1","includeSensitive":false})"),
              R"({"metadata":)" + metadata + "}");
    EXPECT_EQ(call("vm_export_key_bundle", R"({"entryId":"k1"})"), R"("Entry is not an SSH key")");
    EXPECT_EQ(call("vm_unload_entry", R"({"entryId":"k1"})"), "null");
    // The commands share one set of arguments, and a member that one of them has no use for is
    // ignored.
    for (const std::string command : {"vm_unload_entry", "vm_export_key_bundle", "vm_get_entry_data"})
        EXPECT_EQ(call(command, R"({"entryId":"k1","includeSensitive":true})"), not_loaded);
    // Loaded again so that vm_clear_all has something to drop.
    load_identity(kept_identity);
    EXPECT_EQ(call("vm_clear_all"), "null");
    EXPECT_EQ(call("vm_unload_entry", R"({"entryId":"k1"})"), not_loaded);
    // The command for several entries reports success or error for each one, beside the same
    // metadata.
    EXPECT_EQ(call("vm_load_identity_entries", R"({"encryptedEntries":[)" + kept_identity + "]}"),
              R"([{"entryId":"k1","success":true,"error":null,"metadata":)" + metadata + "}]");
}

TEST_F(VaultCommands, ExportAKeyThatOtherProgramsUse) {
    // The private key is itself protected with "pw", and the export leaves that in place:
    // ssh-keygen needs the password below.
    const auto pair = ssh::keys::generate_keypair("ed25519", {}, "pw").value();
    auto payload = json::parse(
        R"({"keyType":"ssh-ed25519","label":"my key.v2","createdAt":1,"originalFormat":"ppk_v3","originalPrivateKey":"P"})");
    (*payload->object())["privateKey"] = pair.privateKey.view();
    (*payload->object())["publicKey"] = pair.publicKey;
    const auto record = test::seal_own("k", "ssh-key", json::write(*payload), "u1", test::vault_key());
    call("vm_load_key_entry", R"({"encryptedEntry":)" + json::to_text(record) + "}");

    const auto answer = json::parse(call("vm_export_key_bundle", R"({"entryId":"k"})")).value();
    // The space and the dot of "my key.v2" both become underscores.
    EXPECT_EQ(json::text_member(answer, "filename"), "my_key_v2.zip");
    // A second export has to equal the first, data included, so nothing like the time of the
    // export may get into the archive.
    EXPECT_EQ(json::parse(call("vm_export_key_bundle", R"({"entryId":"k"})")), answer);
    const support::TemporaryFolder folder;
    ASSERT_TRUE(replace_file(folder / "bundle.zip",
                             as_text(base64::decode(*json::text_member(answer, "data")).value())));
    const auto in_folder = "cd " + folder.path().string() + " && ";
    support::output_of(in_folder + "unzip -q bundle.zip");
    // ssh-keygen derives the public key from the exported private one, which shows that the two
    // belong together. It refuses a private key file that others can read, so the modes kept in
    // the archive matter here too.
    EXPECT_EQ(support::output_of(in_folder + "ssh-keygen -y -P pw -f my_key_v2"), pair.publicKey + "\n");
    // The key in its original format is as private as the other and gets 600 as well. The pattern
    // leaves out bundle.zip, which lies in the same folder.
    EXPECT_EQ(support::output_of(in_folder + "stat -c '%a %n' my*"),
              "600 my_key_v2\n600 my_key_v2.ppk\n644 my_key_v2.pub\n");
}

TEST_F(VaultCommands, NameTheFilesOfAKeyAfterItsLabel) {
    // Each call seals and loads an entry under the same id k, so the export has to show the newest
    // one.
    const auto exported = [&](const std::string& members) {
        const auto payload = with(
            R"({"keyType":"sk-ed25519","keyHandle":"h","publicKey":"P","label":"k","createdAt":1})", members);
        const auto record = test::seal_own("k", "ssh-key", payload, "u1", test::vault_key());
        call("vm_load_key_entry", R"({"encryptedEntry":)" + json::to_text(record) + "}");
        return call("vm_export_key_bundle", R"({"entryId":"k"})");
    };

    // Letters of other scripts, "²" and the hyphen stay, while "../" becomes "___" and an empty
    // label becomes "key". The public key comes first, then the private one if there is any. A
    // file in the original format needs both the key and the name of its format, and a name not
    // known in that spelling, like PPK_V3, gets the ending .original.
    const struct {
        std::string members, files;
    } rows[] = {
        {R"-({"label":"Schlüssel-1 (alt)"})-", "Schlüssel-1__alt_.pub\n"},
        {R"({"label":"../鍵²"})", "___鍵².pub\n"},
        {R"({"label":"","privateKey":"S"})", "key.pub\nkey\n"},
        {R"({"originalPrivateKey":"O"})", "k.pub\n"},
        {R"({"originalFormat":"pem_ec"})", "k.pub\n"},
        {R"({"originalPrivateKey":"O","originalFormat":"pem_ec"})", "k.pub\nk.pem\n"},
        {R"({"originalPrivateKey":"O","originalFormat":"open_ssh"})", "k.pub\nk.key\n"},
        {R"({"originalPrivateKey":"O","originalFormat":"PPK_V3"})", "k.pub\nk.original\n"},
    };

    const support::TemporaryFolder folder;
    const auto archive = folder / "bundle.zip";
    for (const auto& [members, files] : rows) {
        const auto data = json::text_member(json::parse(exported(members)).value(), "data").value();
        ASSERT_TRUE(replace_file(archive, as_text(base64::decode(data).value())));
        // Option -Z1 prints one name per line in the order of the archive, so the order of the
        // files is checked too. The UTF-8 locale lets names like 鍵² through unescaped.
        EXPECT_EQ(support::output_of("LC_ALL=C.UTF-8 unzip -Z1 " + archive.string()), files) << members;
    }
    // 65532 letters and ".pub" make 65536 bytes, one more than the 65535 that the 16-bit name
    // length of a ZIP file can tell.
    EXPECT_EQ(exported(R"({"label":")" + std::string(65532, 'a') + R"("})"),
              R"("Failed to create public key file in ZIP: The name is too long")");
}

// What a page makes of a record and the new sealed fields for it.
EncryptedRecord changed(const EncryptedRecord& record, const std::string& answer) {
    const auto next = json::read<EncryptedRecord>(with(json::to_text(record), answer));
    // Throws the command's answer itself, so the test's output shows what was said in place of a
    // record.
    return next ? *next : throw std::runtime_error(answer);
}

TEST_F(VaultCommands, WriteMembersIntoAPayload) {
    // A null is written as a member and removes nothing. 9007199254740993 is 2^53 + 1, which a
    // double can't hold, so it survives only if integers aren't read as floating point. Updates
    // that are no object, like [1,2], change nothing, yet the payload is sealed anew.
    const struct {
        std::string updates, payload;
    } rows[] = {
        {R"({"label":"new"})",
         R"({"createdAt":1,"label":"new","password":"pw","type":"identity","username":"root"})"},
        {R"({"notes":null,"tags":["a"],"x":{"b":9007199254740993,"a":1.5}})",
         R"({"createdAt":1,"label":"L","notes":null,"password":"pw","tags":["a"],"type":"identity","username":"root",)"
         R"("x":{"a":1.5,"b":9007199254740993}})"},
        {"{}", identity},
        {"[1,2]", identity},
    };

    const auto own = json::read<EncryptedRecord>(kept_identity).value();
    const auto teams = test::seal_for_team("t1", "k1", "identity", identity);
    for (const auto& [updates, payload] : rows)
        for (const auto& before : {own, teams}) {
            // The updates travel as a string that itself holds JSON, hence the second encoding.
            const auto after = changed(before, update(before, R"({"entryType":"identity","updatesJson":)" +
                                                                  json::to_text(updates) + "}"));
            EXPECT_EQ(opened(after, RecordKind::identity), payload);
            EXPECT_EQ(after.payloadAad, before.payloadAad);
            // Sealing again under a kept key needs a fresh nonce, even where the payload is the
            // same.
            EXPECT_NE(after.payloadNonce, before.payloadNonce);
            // Reads as: the sealed key is unchanged exactly when the entry is personal. A team
            // entry gets a new key with each change.
            EXPECT_EQ(after.encryptedCek == before.encryptedCek, !before.teamId);
            EXPECT_EQ(after.cekNonce == before.cekNonce, !before.teamId);
        }
    // With rotateCek a personal entry gets a new key too, and its payload stays the same.
    const auto rotated = changed(own, update(own, R"({"rotateCek":true})"));
    EXPECT_NE(rotated.encryptedCek, own.encryptedCek);
    EXPECT_EQ(opened(rotated, RecordKind::identity), identity);
}

TEST_F(VaultCommands, RefuseToChangeWhatIsntTheEntry) {
    const std::string crypto = "Crypto error: ";
    const auto own = json::read<EncryptedRecord>(kept_identity).value();
    const auto teams = test::seal_for_team("t1", "k1", "identity", identity);

    // Rows with two bad members also fix the order of the checks: a key that is no base64 is told
    // before its empty nonce, and the key's nonce before the payload's. A refusal ending in * is
    // compared only up to there, as the rest is the parser's own wording.
    const struct {
        const EncryptedRecord& record;
        std::string members, refusal;
    } rows[] = {
        {own, R"({"entryId":"k2"})", crypto + "Entry metadata is not bound to this entry"},
        {own, R"({"personalWorkspaceId":null})", crypto + "Entry names no personal workspace"},
        {own, R"({"personalWorkspaceId":"w2"})", crypto + "Entry is not bound to this personal workspace"},
        {own, R"({"encryptedCek":"?","cekNonce":""})", "Base64 decoding failed: *"},
        {own, R"({"cekNonce":"AAAA","payloadNonce":""})", "Invalid CEK nonce length: 3 (expected 12)"},
        {own, R"({"payloadNonce":"AAAA"})", "Invalid payload nonce length: 3 (expected 12)"},
        {own, R"({"expectedUserId":"u2","personalWorkspaceId":"u2"})",
         "Account mismatch: the request is for user u2 but user u1 is signed in"},
        {own, R"({"payloadNonce":"AAAAAAAAAAAAAAAA"})", "Decryption failed. The password may be incorrect."},
        {own, R"({"updatesJson":"{"})", "Failed to parse updates: *"},
        {own, R"({"rotateCek":null})", "invalid args `input` for command `vm_update_entry`: *"},
        {own, R"({"expectedUserId":7})", "invalid args `input` for command `vm_update_entry`: *"},
        {teams, "{}", "A team entry is moved only with its kind"},
        {teams, R"({"entryType":"settings"})", "A team entry is moved only with its kind"},
        {teams, R"({"entryType":"ssh-key"})", crypto + "Entry metadata is not bound to this entry"},
        {teams, R"({"entryType":"identity","teamId":"t2"})",
         crypto + "Entry metadata is not bound to this team"},
    };

    for (const auto& [record, members, refusal] : rows) {
        // Loaded anew for each row, because even a refused update drops k1. It stays only where
        // the arguments couldn't be read or the request named k2.
        load_identity(kept_identity);
        const auto answer = update(record, members);
        const bool is_start = refusal.ends_with('*');
        // The answer begins with a quote, so as many characters as the refusal has, star included,
        // are the quote and the refusal without its star. Adding the star makes both sides alike.
        EXPECT_EQ(is_start ? answer.substr(0, refusal.size()) + "*" : answer,
                  '"' + refusal + (is_start ? "" : "\""))
            << members;
        // Whatever comes of it, nobody goes on with what may be old.
        EXPECT_EQ(vault_.lock()->find("k1") != nullptr,
                  answer.contains("invalid args") || members.contains("k2"))
            << members;
    }
    teams_.lock()->unload_team_key("t1");
    EXPECT_EQ(update(teams, R"({"entryType":"identity"})"), R"("Team key not loaded: t1")");
    // The user still matches, so it is the key of 31 bytes that gets refused.
    account_.lock()->set_session(crypto::SecureBytes(31), "u1", 1);
    EXPECT_EQ(update(own, "{}"), R"("Invalid key length: expected 32 bytes, got 31.")");
}

// From everywhere to everywhere.
TEST_F(VaultCommands, MoveRecordsBetweenVaults) {
    // The arrays here go together by index: payload, the type told to the command, the word in the
    // binding and the kind used for opening. A host is told as "ssh-host" but bound as "unknown".
    const std::string payloads[] = {
        R"({"type":"ssh-key","keyType":"k","privateKey":"p","label":"L","publicKey":"P","createdAt":1})",
        identity, R"({"name":"web"})"};
    const std::string types[] = {"ssh-key", "identity", "ssh-host"};
    const std::string words[] = {"ssh-key", "identity", "unknown"};
    const RecordKind kinds[] = {RecordKind::ssh_key, RecordKind::identity, RecordKind::host};

    for (int i = 0; i < 3; ++i) {
        const auto& payload = payloads[i];
        // Bound to nothing but its id: no user, team or type is named in its payloadAad.
        const auto bare = test::seal("e1", "e1", payload, {test::vault_key().as_array(), "e1"});
        const EncryptedRecord sources[] = {
            test::seal_own("e1", words[i], payload, "u1", test::vault_key()),
            bare,
            test::seal_for_team("t1", "e1", words[i], payload),
        };
        // Three sources to three targets for each of the three kinds, 27 moves in all. Going from
        // t1 to t1 counts as well and still makes a new entry.
        for (const auto& source : sources)
            for (const std::string target : {"w1", "t1", "t2"}) {
                const bool to_team = target[0] == 't';
                const auto place = R"({")" +
                                   std::string(to_team ? "targetTeamId" : "targetPersonalWorkspaceId") +
                                   R"(":")" + target + R"(","entryType":")" + types[i] + R"("})";
                const auto from = R"({"sourceTeamId":)" + json::to_text(source.teamId) +
                                  R"(,"sourcePersonalWorkspaceId":"u1"})";
                auto moved = changed(source, reencrypt(source, with(place, from)));
                // The answer holds only sealed fields. The id and the place have to be set by
                // hand, or opening would check the binding against the old ones.
                moved.id = "e2";
                moved.teamId = to_team ? std::optional(target) : std::nullopt;
                moved.personalWorkspaceId = to_team ? std::nullopt : std::optional(target);
                EXPECT_EQ(opened(moved, kinds[i]), payload) << source.payloadAad << " to " << target;
                // A record bound only to its id has no word to carry along. Moved to a personal
                // workspace it becomes "unknown", but for a team the word follows the type given
                // with the request.
                const auto word = !to_team && source.payloadAad == "e1" ? "unknown" : words[i];
                EXPECT_EQ(moved.payloadAad,
                          to_team ? "team_id:" + target + "|entry_id:e2|type:" + word + "|version:1"
                                  : "user_id:u1|entry_id:e2|type:" + word +
                                        "|version:1|personal_workspace_id:w1");
                EXPECT_NE(moved.encryptedCek, source.encryptedCek);
            }
        // Without a word for its type, a key tells it itself.
        const auto moved =
            changed(bare, reencrypt(bare, R"({"targetTeamId":"t1","sourcePersonalWorkspaceId":"u1"})"));
        // The first two payloads name their type in a member that agrees with their word. The
        // host's has no such member and ends up as "unknown".
        EXPECT_EQ(moved.payloadAad, "team_id:t1|entry_id:e2|type:" + words[i] + "|version:1");
    }
}

TEST_F(VaultCommands, RefuseToMoveWhatIsntThere) {
    const std::string crypto = "Crypto error: ";
    const auto own = json::read<EncryptedRecord>(kept_identity).value();
    const auto teams = test::seal_for_team("t1", "k1", "identity", identity);

    // A wrong source id shows up here as a failed decryption, whereas vm_update_entry tells of
    // metadata not bound to the entry. A new id with a colon is refused only as a failed
    // encryption.
    const struct {
        const EncryptedRecord& record;
        std::string members, refusal;
    } rows[] = {
        {own, R"({"sourcePersonalWorkspaceId":"u1"})", "A personal entry names its personal workspace"},
        {own, R"({"sourcePersonalWorkspaceId":"u1","targetPersonalWorkspaceId":"w 1"})",
         "Invalid personal workspace id"},
        {own, R"({"targetPersonalWorkspaceId":"w1"})", crypto + "Entry names no personal workspace"},
        {own, R"({"sourcePersonalWorkspaceId":"u1","targetPersonalWorkspaceId":"w1","targetTeamId":"t1"})",
         "A team entry is not in a personal workspace"},
        {own, R"({"sourcePersonalWorkspaceId":"u1","targetTeamId":"t1","newEntryId":"a:b"})",
         "Encryption failed."},
        {own, R"({"sourcePersonalWorkspaceId":"u1","targetTeamId":"t3"})", "Team key not loaded: t3"},
        {own, R"({"sourcePersonalWorkspaceId":"u1","targetTeamId":"t1","sourceEntryId":"k2"})",
         "Decryption failed. The password may be incorrect."},
        {teams, R"({"sourceTeamId":"t1","targetTeamId":"t2"})", "A team entry is moved only with its kind"},
        {teams, R"({"sourceTeamId":"t2","targetTeamId":"t1","entryType":"identity"})",
         crypto + "Entry metadata is not bound to this team"},
    };

    for (const auto& [record, members, refusal] : rows)
        EXPECT_EQ(reencrypt(record, members), '"' + refusal + '"') << members;
}

TEST_F(VaultCommands, NameACopy) {
    const auto own = json::read<EncryptedRecord>(kept_identity).value();
    // The title is changed on the way, inside the payload, so the copy has to be loaded to see it.
    auto copy =
        changed(own, reencrypt(own, R"({"newEntryId":"k2","sourcePersonalWorkspaceId":"u1",)"
                                    R"("targetPersonalWorkspaceId":"w1","copyTitleStyle":"copySuffix"})"));
    EXPECT_EQ(copy.payloadAad, "user_id:u1|entry_id:k2|type:identity|version:1|personal_workspace_id:w1");
    // Without the new id and workspace the record wouldn't match its binding and couldn't be
    // loaded.
    copy.id = "k2";
    copy.personalWorkspaceId = "w1";
    EXPECT_TRUE(load_identity(json::to_text(copy)).contains(R"-("label":"L (copy)")-"));
}

} // namespace
} // namespace velith::vault
