/*
 * Drives the host and folder commands with JSON calls for the signed-in account u1 and, where a
 * test loads its key, for team t1. host_load opens a sealed record into the store, and metadata,
 * updates and new seals are made from that open copy, so a host has to be loaded before it can be
 * changed or sealed. What the commands seal is opened again to check its content. Folder commands
 * answer with the opened data directly. Several tests end by changing the owner or dropping a key,
 * since later calls would no longer work.
 */
#include "cache/files/device_cache.h"
#include "folders/commands/commands.h"
#include "hosts/commands/commands.h"
#include "hosts/manager.h"
#include "hosts/opening.h"
#include "hosts/payload.h"
#include "support/records.h"
#include "support/temporary_folder.h"
#include "support/vault_commands.h"
#include "utils/base64.h"
#include "utils/files.h"
#include "utils/json_members.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <thread>

namespace velith::hosts {
namespace {

// A fixed record sealed for u1. The AAD repeats the host id and the workspace, so neither can be
// changed in the outer members without a mismatch.
const std::string own_host =
    R"({"id":"h1","encryptedCek":"24a18WJbn+c0Ya+5QZ9OXCsX8jd0zP/TWw2XP+pZczRDHM1fuOaNxkWlZf/NRtsD",)"
    R"("cekNonce":"AwMDAwMDAwMDAwMD",)"
    R"("encryptedPayload":"IEaiJo+4y9XHFePVQ9wbZE1nXwj/Ahbci6wQ/IaAzRGcvwk8uuvotwyovLTiZNCkhLktY5NBCeo538d0Idotov6Y9cRWLym3LLoBJFvEk1h6nx0Nzgk6iVGxpjerZp18ay0ASjj2uPUqksVqETFS7XoVg2JZzsZrrau2LtxvmhsiKlBTtP68h0lhGHcj/NzPzpFTJlx3kylLNKsn4j5DZjl4tuzEW59Hm7CpLg==",)"
    R"("payloadNonce":"BAQEBAQEBAQEBAQE","payloadAad":"h1:ssh-host|personal_workspace_id:u1",)"
    R"("teamId":null,"personalWorkspaceId":"u1"})";
// What pages get to see: the length of the password but not the password. The length counts
// characters, so "pä" gives 2 although it takes three bytes in UTF-8. The digest is computed from
// the same login fields, password included, instead of being written out.
const std::string own_host_data =
    R"({"id":"h1","name":"web","host":"10.0.0.5","port":22,"username":"root","authType":"password",)"
    R"("createdAt":1,"passwordLength":2,"loginDigest":")" +
    DecryptedSshHost{.host = "10.0.0.5",
                     .port = 22,
                     .username = "root",
                     .authType = SshHostAuthType::password,
                     .password = SecureString("pä")}
        .login_digest() +
    "\"}";
// The AAD has another form than that of own_host, with user, entry, type and version before the
// workspace; both forms have to open.
const std::string own_folder =
    R"({"id":"f1","encryptedCek":"zz68wLCpgUXYY58Vkvwow45Q2se4LGFGn/se57tDIz6+XuTAiz8eklqZwmHFU7es",)"
    R"("cekNonce":"BwcHBwcHBwcHBwcH",)"
    R"("encryptedPayload":"KME63WNwQ5+45OEg08G7M8xAeGHlf+0NsImAQGq9UG4RIkfaXARy/lW3L63qCgH/DjHUlSFky8mhcd3PWHs=",)"
    R"("payloadNonce":"CAgICAgICAgICAgI",)"
    R"("payloadAad":"user_id:u1|entry_id:f1|type:unknown|version:1|personal_workspace_id:u1",)"
    R"("personalWorkspaceId":"u1"})";

// The answer when a store belongs to another owner than the signed-in account. The tests bring
// this about with reset_for_owner(7) on one store, leaving the account as it is.
const std::string stale =
    R"("The signed-in account changed while this operation was running; its result was discarded")";
const std::string refused = R"("Vault encryption operation failed.")";

// Gives each test a new account state, host store and folder on disk. Folder commands are
// registered too, because host and folder records are opened with the same account and team keys.
class HostCommands : public test::VaultCommandsTest {
  protected:
    HostCommands() {
        register_commands(commands_);
        folders::register_commands(commands_);
        sign_in("u1");
    }

    std::string load(const std::string& record) {
        return call("host_load", R"({"encryptedHost":)" + record + "}");
    }

    // What a record of the signed-in account seals.
    std::string opened(const EncryptedHostEntry& entry) {
        // Opens the record directly with the session's key, past the host store, so the exact
        // sealed text can be compared. The lock is held until that is done, because the key
        // belongs to the session. It fits only records of workspace u1, and a session must exist.
        const auto keys = account_.lock();
        const auto payload = vault::open_record("[Test] open", vault::RecordKind::host, entry,
                                                vault::PersonalVault{keys->session()->dek, "u1"});
        return std::string(as_text(payload.value()));
    }

    support::TemporaryFolder folder_;
    HostManagerState& hosts_ = manage<HostManagerState>(key_manager::ResetStep::hosts);
    cache::DeviceCache& device_ =
        app_.manage<cache::DeviceCache>([] { return crypto::SecureBytes(32); }, folder_.path());
};

// One change to a record, and what comes of it.
std::string with(const std::string& record, std::string_view key, const json::Value& value) {
    // Nothing is sealed again, so the changed member stands against a key, payload and AAD that
    // still belong to the original.
    auto changed = json::parse(record).value();
    (*changed.object())[key] = value;
    return json::write(changed);
}

TEST_F(HostCommands, LoadHostsAndGiveThemToPages) {
    EXPECT_EQ(load(own_host), own_host_data);
    // Loading the same record twice gives the same answer and leaves one entry in the list, not
    // two.
    EXPECT_EQ(load(own_host), own_host_data);
    EXPECT_EQ(call("host_list_cached"), "[" + own_host_data + "]");
    const auto data = [&](bool include_password) {
        return call("host_get_data",
                    fmt::format(R"({{"hostId":"h1","includePassword":{}}})", include_password));
    };
    // The password is a member of its own beside the metadata, and it is left out entirely, not
    // set to null, when it isn't asked for.
    EXPECT_EQ(data(true), R"({"metadata":)" + own_host_data + R"(,"password":"pä"})");
    EXPECT_EQ(data(false), R"({"metadata":)" + own_host_data + "}");

    EXPECT_EQ(call("host_unload", R"({"hostId":"h1"})"), "true");
    EXPECT_EQ(call("host_unload", R"({"hostId":"h1"})"), "false");
    EXPECT_EQ(data(true), R"("Host not loaded: h1")");
    load(own_host);
    EXPECT_EQ(call("host_clear_all"), "null");
    EXPECT_EQ(load(own_host), own_host_data);
    // h1 is loaded at this point, so the empty list shows that another user's sign-in drops the
    // hosts of the one before.
    sign_in("u2");
    EXPECT_EQ(call("host_list_cached"), "[]");
}

TEST_F(HostCommands, RefuseRecordsThatArentWhatTheySay) {
    auto payload = base64::decode(*json::text_member(*json::parse(own_host), "encryptedPayload")).value();
    // One flipped bit in the ciphertext is enough to fail authentication. The text remains valid
    // base64 of the same length, so no earlier check catches it.
    payload[9] ^= 1;

    // The answers fall into three groups: failed authentication, a nonce of the wrong length (3 or
    // 16 bytes where the original has 12), and members that disagree with the scope or id the
    // record was sealed for.
    const struct {
        const char* key;
        json::Value value;
        std::string answer;
    } rows[] = {
        {"encryptedPayload", base64::encode(payload),
         R"("Failed to decrypt vault entry. The password may be incorrect.")"},
        {"payloadNonce", "AAAA", R"("Invalid vault data format.")"},
        {"cekNonce", "AwMDAwMDAwMDAwMDAwMDAw==", R"("Invalid vault data format.")"},
        {"personalWorkspaceId", nullptr, refused},
        {"personalWorkspaceId", "w1", refused},
        {"payloadAad", "h2:ssh-host|personal_workspace_id:u1", refused},
        {"id", "h2", refused},
        {"teamId", "t1", refused},
    };

    // h1 is open before the changed copies arrive, so the list below also proves that a refused
    // copy neither replaces nor removes the good one.
    load(own_host);
    for (const auto& [key, value, answer] : rows)
        EXPECT_EQ(load(with(own_host, key, value)), answer) << key;
    EXPECT_EQ(call("host_list_cached"), "[" + own_host_data + "]");

    // Only the host store changes its owner here; the session of u1 goes on, so the record could
    // still be decrypted, but the result may not be stored.
    hosts_.lock()->reset_for_owner(7);
    EXPECT_EQ(load(own_host), stale);
    account_.lock()->clear_session_keeping({});
    EXPECT_EQ(load(own_host), R"("Please log in first.")");
    EXPECT_EQ(call("host_list_cached"), "[]");
}

TEST_F(HostCommands, OpenFoldersOneByOneOrAllAtOnce) {
    // Hides the fixture's function of the same name within this test; here it is the expected
    // answer for own_folder.
    const std::string opened = R"({"id":"f1","name":"Lab","createdAt":7,"icon":"disk:ssd"})";
    const auto batch = [&](const std::string& entries) {
        return call("folder_decrypt_batch", R"({"encryptedEntries":[)" + entries + "]}");
    };
    const auto team_folder = [](std::string_view payload) {
        return json::to_text(test::seal_for_team("t1", "f2", "unknown", payload));
    };
    // Odd optional members do no harm: the schemaVersion is text, the icon "Server" is left out of
    // the answer, and the unknown member is dropped. A negative createdAt is passed on as it is.
    const auto plain =
        team_folder(R"({"name":"T","createdAt":-1,"schemaVersion":"2b","icon":"Server","more":1})");
    EXPECT_EQ(call("folder_decrypt", R"({"encryptedEntry":)" + own_folder + "}"), opened);
    EXPECT_EQ(batch(""), "[]");
    // The key of t1 is not loaded yet. One folder that can't be opened refuses the whole batch,
    // even though own_folder alone would open.
    EXPECT_EQ(batch(own_folder + "," + plain), refused);
    load_team_key("t1");
    // Answers come in the order of the entries, whichever key each one needs.
    EXPECT_EQ(batch(plain + "," + own_folder), R"([{"id":"f2","name":"T","createdAt":-1},)" + opened + "]");
    // createdAt is required and must be a number. A payload that decrypts well but breaks this
    // rule also fails the batch, including the good folder before it.
    for (const char* damaged : {R"({"name":"T"})", R"({"name":"T","createdAt":"now"})"})
        EXPECT_EQ(batch(own_folder + "," + team_folder(damaged)), R"("Invalid vault data format.")");

    // Wiping the account takes the personal key but not the team's, so team folders still open
    // without a login.
    account_.lock()->wipe();
    EXPECT_EQ(batch(plain), R"([{"id":"f2","name":"T","createdAt":-1}])");
    EXPECT_EQ(batch(plain + "," + own_folder), R"("Please log in first.")");
}

// The exact text sealed for h1: members sorted by name, absent ones written as null, and the
// unknown x kept. Since sealing gives the same text each time, the tests can compare it as a
// string.
const std::string own_payload =
    R"({"authType":"password","createdAt":1,"fido2KeyId":null,"host":"10.0.0.5","identityId":null,)"
    R"("name":"web","notes":null,"password":"pä","port":22,"schemaVersion":1,)"
    R"("serverFingerprint":"SHA256:x","sshKeyId":null,"tags":null,"username":"root","x":{"b":1}})";

TEST_F(HostCommands, SealAHostUnderItsOldKeyOrANewOne) {
    load(own_host);
    const auto before = json::read<EncryptedHostEntry>(own_host).value();
    const std::string wrap =
        fmt::format(R"({{"encryptedCek":"{}","cekNonce":"{}"}})", before.encryptedCek, before.cekNonce);
    // The empty teamId counts as none, as the entry's missing team below shows.
    const auto seal = [&](const std::string& keep_wrap) {
        return call("host_get_encrypted",
                    R"({"hostId":"h1","teamId":"","personalWorkspaceId":"u1","keepWrap":)" + keep_wrap + "}");
    };
    // The first round keeps the old wrapped key, the second makes a new one. Each answer is loaded
    // again at the end, so the second round seals a host that came from the first.
    for (const auto& keep_wrap : {wrap, std::string("null")}) {
        const auto text = seal(keep_wrap);
        const auto entry = json::read<EncryptedHostEntry>(text).value();
        EXPECT_EQ(entry.encryptedCek == before.encryptedCek, keep_wrap == wrap);
        EXPECT_EQ(entry.cekNonce == before.cekNonce, keep_wrap == wrap);
        // The payload nonce must be new even when the key is kept, because using a nonce twice
        // under one key would break the encryption.
        EXPECT_NE(entry.payloadNonce, before.payloadNonce);
        EXPECT_EQ(entry.payloadAad, before.payloadAad);
        EXPECT_EQ(entry.teamId, std::nullopt);
        EXPECT_EQ(opened(entry), own_payload);
        EXPECT_EQ(load(text), own_host_data);
    }

    auto other = before;
    // Turns the first character from 2 into 3, which is still valid base64. The wrap can therefore
    // be read, and fails only when the session's key is used to open it.
    other.encryptedCek[0] ^= 1;
    EXPECT_EQ(
        seal(fmt::format(R"({{"encryptedCek":"{}","cekNonce":"{}"}})", other.encryptedCek, other.cekNonce)),
        R"("Failed to open the host's key: Decryption failed: Authentication tag invalid or wrong key")");
    EXPECT_EQ(seal(R"({"encryptedCek":"-","cekNonce":""})"), R"("Invalid kept CEK")");
    EXPECT_EQ(seal(R"({"encryptedCek":"","cekNonce":"AAAA"})"), R"("Invalid kept CEK nonce")");

    // The key is one byte short of the usual 32. The user stays u1 and h1 stays loaded, so the
    // call gets as far as wrapping a new key and fails there.
    account_.lock()->set_session(crypto::SecureBytes(31), "u1", 1);
    EXPECT_TRUE(seal("null").starts_with(R"("Failed to wrap CEK with DEK: Invalid key length)"))
        << seal("null");
}

TEST_F(HostCommands, ChangeAHostOnlyWhenItsRecordIsAnswered) {
    // Each call asks for the same two changes, removing the password and setting the jump hosts;
    // arguments adds the scope and must start with a comma unless it is empty.
    const auto update = [&](const std::string& arguments) {
        return call("host_update_and_encrypt",
                    R"({"hostId":"h1","updatesJson":"{\"password\":null,\"jumpHostIds\":[\"h1\",\"h2\"]}")" +
                        arguments + "}");
    };
    // Seals the host in the store and opens the result, which shows what the store holds now and
    // not what an update answered.
    const auto current = [&] {
        return opened(json::read<EncryptedHostEntry>(
                          call("host_get_encrypted", R"({"hostId":"h1","personalWorkspaceId":"u1"})"))
                          .value());
    };
    const std::string own = R"(,"personalWorkspaceId":"u1")";
    EXPECT_EQ(update(own), R"("Host not found in cache: h1. Please load it first.")");
    EXPECT_EQ(call("host_get_encrypted", R"({"hostId":"x"})"), R"("Host not found in cache: x")");
    load(own_host);

    EXPECT_EQ(update(""), R"("A personal host names its personal workspace")");
    EXPECT_EQ(update(R"(,"personalWorkspaceId":"w 1")"), R"("Invalid personal workspace id")");
    EXPECT_EQ(update(own + R"(,"teamId":"t1")"), R"("Host is not in the requested team")");
    // The scope is right and the change itself is valid; it is the sealing that fails. The next
    // check shows that the store keeps the old host in that case.
    EXPECT_EQ(update(own + R"(,"keepWrap":{"encryptedCek":"-","cekNonce":""})"), R"("Invalid kept CEK")");
    EXPECT_EQ(current(), own_payload);

    // The answer and the store must hold the same change, or a page would save something other
    // than what it goes on working with.
    const auto answer = json::read<EncryptedHostEntry>(update(own)).value();
    EXPECT_NE(current(), own_payload);
    EXPECT_EQ(opened(answer), current());
    const auto payload = json::parse(current()).value();
    EXPECT_TRUE(payload.find("password")->is_null());
    // A host can't be its own jump host: of h1 and h2, given for h1, only h2 remains.
    EXPECT_EQ(json::write(*payload.find("jumpHostIds")), R"(["h2"])");

    // The reset empties the store, so an h1 is put in for the new owner. Without it the lookup
    // could fail first, and the check of the owner would not be reached.
    hosts_.lock()->reset_for_owner(7);
    (void)hosts_.lock()->load_host_for_owner(7, "h1", {});
    EXPECT_EQ(update(own), stale);
    account_.lock()->wipe();
    EXPECT_EQ(update(own), R"("Not logged in")");
}

TEST_F(HostCommands, LoseNoneOfTheChangesThatComeAtOnce) {
    load(own_host);
    const std::vector<std::string> members{"name", "host",       "username",   "sshKeyId",
                                           "icon", "identityId", "fido2KeyId", "notes"};
    std::vector<std::jthread> pages;
    // Eight threads each change another member of the same host. If an update worked on a copy
    // read before another one was stored, it would put back the old value of that member.
    for (const auto& member : members)
        pages.emplace_back([&, member] {
            call("host_update_and_encrypt", fmt::format(R"({{"hostId":"h1","personalWorkspaceId":"u1",)"
                                                        R"("updatesJson":"{{\"{}\":\"new\"}}"}})",
                                                        member));
        });
    // Destroying the jthreads joins them, so all updates are finished before the host is read.
    pages.clear();
    const auto payload = json::parse(serialize_ssh_host(*hosts_.lock()->find("h1")).view()).value();
    for (const auto& member : members)
        EXPECT_EQ(json::text_member(payload, member), "new") << member;
}

TEST_F(HostCommands, SealTeamHostsUnderTheTeamsKey) {
    load_team_key("t1");
    // The same payload as h1 under another id and the team's key, so the result can be compared
    // with own_payload again.
    const auto record = test::seal_for_team("t1", "h2", "unknown", own_payload);
    ASSERT_TRUE(load(json::to_text(record)).starts_with(R"({"id":"h2","name":"web")"));
    const auto seal = [&](const std::string& arguments) {
        return call("host_get_encrypted", R"({"hostId":"h2")" + arguments + "}");
    };
    const std::string team = R"(,"teamId":"t1")";
    // The team has to be named: leaving it out asks for a personal host, and h2 isn't one.
    EXPECT_EQ(seal(""), R"("Host is not in the requested team")");
    EXPECT_EQ(seal(team + R"(,"personalWorkspaceId":"u1")"),
              R"("A team host is not in a personal workspace")");
    // For a personal host a wrap that can't be read is an error, but here the call still succeeds
    // and seals a record that opens with the team's key.
    const auto sealed =
        json::read<EncryptedHostEntry>(seal(team + R"(,"keepWrap":{"encryptedCek":"not","cekNonce":"read"})"))
            .value();
    EXPECT_EQ(sealed.payloadAad, "team_id:t1|entry_id:h2|type:unknown|version:1");
    const auto host = decrypt_team_host_entry(sealed, *teams_.lock(), "t1");
    EXPECT_EQ(serialize_ssh_host(host.value()).view(), own_payload);

    // Without its keys the team store still has the right owner, so the answer names the missing
    // key. After the reset the owner is wrong, and that is reported instead.
    teams_.lock()->unload_all();
    EXPECT_EQ(seal(team), R"("Team key not loaded: t1")");
    teams_.lock()->reset_for_owner(7);
    EXPECT_EQ(seal(team), stale);
}

} // namespace
} // namespace velith::hosts
