/*
 * Calls the fingerprint commands by name with JSON text and compares the JSON text they answer.
 * fingerprint_encrypt seals a record without putting it in the store; fingerprint_load opens one
 * into the store, where get, list, remove and clear find it. The tests of the commands share a
 * fixture with u1 signed in and the key of team t1 loaded, while the last test calls the payload
 * parser alone.
 */
#include "fingerprints/commands/commands.h"
#include "fingerprints/manager.h"
#include "fingerprints/opening.h"
#include "fingerprints/sealing.h"
#include "support/vault_commands.h"

#include <gtest/gtest.h>

namespace velith::fingerprints {
namespace {

const std::string refused = R"("Vault encryption operation failed.")";

class FingerprintCommands : public test::VaultCommandsTest {
  protected:
    // The key versions differ, 2 for u1 and 3 for t1, so the dekVersion of a sealed record shows
    // which key was used.
    FingerprintCommands() {
        register_commands(commands_);
        sign_in("u1", 2);
        load_team_key("t1", 3);
    }

    // The text in more goes inside the input object after the last fixed member, so it is either
    // empty or starts with a comma.
    std::string encrypt(const std::string& more) {
        return call("fingerprint_encrypt", R"({"input":{"expectedUserId":"u1","hostname":"Example.com",)"
                                           R"("port":22,"fingerprint":"SHA256:x","algorithm":"SHA256")" +
                                               more + "}}");
    }

    // The record goes in as raw JSON, not as a quoted string, so the answer of encrypt can be
    // passed on unchanged.
    std::string load(const std::string& record) {
        return call("fingerprint_load", R"({"record":)" + record + "}");
    }

    // Tied to the reset step for fingerprints, through which the end of a session reaches this
    // store.
    FingerprintManagerState& fingerprints_ =
        manage<FingerprintManagerState>(key_manager::ResetStep::fingerprints);
};

// Expected for example.com and port 22 in u1's own scope. Case and outer spaces of the hostname
// make no difference, but the scope does: the same endpoint in t1 has another hash.
constexpr char own_hash[] = "c807fd122f3a2714ecbc52c6488d327b3e2f8f58eb700cbc467cfa9805b5009e";

TEST_F(FingerprintCommands, FindARecordByItsHashAndItsEndpoint) {
    EXPECT_EQ(
        call("fingerprint_hostname_hash", R"({"hostname":" Example.COM","port":22,"expectedUserId":"u1"})"),
        std::string("\"") + own_hash + "\"");
    const auto text =
        encrypt(R"(,"id":"f1","firstSeen":5,"lastSeen":6,"history":[{"a":1}],"hostEntryId":"h1")");
    const auto record = json::read<EncryptedFingerprintRecord>(text).value();
    EXPECT_EQ(record.hostnameHash, own_hash);
    EXPECT_EQ(record.userId, "u1");
    EXPECT_EQ(record.payloadAad, "user_id:u1|entry_id:f1|type:unknown|version:1");
    EXPECT_EQ(record.dekVersion, 2u);
    EXPECT_EQ(call("fingerprint_list_all"), "[]");

    // The hostname keeps the spelling it was sealed with, although lookups ignore case. seenCount
    // is 1 because the input gave none.
    const std::string info =
        R"({"id":"f1","hostname":"Example.com","port":22,"fingerprint":"SHA256:x","algorithm":"SHA256",)"
        R"("firstSeen":5,"lastSeen":6,"seenCount":1,"hostEntryId":"h1","history":[{"a":1}]})";
    EXPECT_EQ(load(text), info);
    const auto get = [&](const char* arguments) { return call("fingerprint_get", arguments); };
    EXPECT_EQ(get(R"({"hostname":"EXAMPLE.com ","port":22})"), info);
    EXPECT_EQ(get(R"({"hostname":"example.com","port":23})"), "null");
    // The endpoint is the same, but the open record is personal, so a lookup within t1 must miss
    // it.
    EXPECT_EQ(get(R"({"hostname":"example.com","port":22,"teamId":"t1"})"), "null");
    EXPECT_EQ(call("fingerprint_remove", R"({"id":"f1"})"), "true");
    EXPECT_EQ(call("fingerprint_remove", R"({"id":"f1"})"), "false");

    load(text);
    EXPECT_EQ(call("fingerprint_list_all"), "[" + info + "]");
    EXPECT_EQ(call("fingerprint_clear_all"), "null");
    EXPECT_EQ(call("fingerprint_list_all"), "[]");

    load(text);
    // The same user signs in again, so it is the end of the session that empties the store, not a
    // change of user.
    account_.lock()->clear_session_keeping({});
    sign_in("u1", 2);
    EXPECT_EQ(call("fingerprint_list_all"), "[]");
}

TEST_F(FingerprintCommands, KeepTheRecordsOfTeamsApart) {
    const auto text = encrypt(R"(,"id":"f2","teamId":"t1")");
    const auto record = json::read<EncryptedFingerprintRecord>(text).value();
    // A team record names no user; its AAD is bound to the team instead.
    EXPECT_EQ(record.userId, std::nullopt);
    EXPECT_EQ(record.payloadAad, "team_id:t1|entry_id:f2|type:unknown|version:1");
    EXPECT_EQ(record.dekVersion, 3u);
    EXPECT_NE(record.hostnameHash, own_hash);
    const auto hash = "\"" + record.hostnameHash + "\"";
    EXPECT_EQ(call("fingerprint_hostname_hash",
                   R"({"hostname":"example.com","port":22,"teamId":"t1","expectedUserId":"u1"})"),
              hash);
    EXPECT_TRUE(load(text).starts_with(R"({"id":"f2","teamId":"t1","hostname":"Example.com")"));

    // The command takes the sealed record itself as its arguments, with expectedUserId added.
    auto write = json::parse(text).value();
    (*write.object())["expectedUserId"] = "u1";
    const auto write_hash = [&] { return call("fingerprint_team_write_hostname_hash", json::write(write)); };
    EXPECT_EQ(write_hash(), hash);
    (*write.object())["teamId"] = "t2";
    // The AAD still says t1, and the fixture loads no key for t2.
    EXPECT_EQ(write_hash(), refused);
    EXPECT_EQ(encrypt(R"(,"teamId":"t2")"), refused);
}

TEST_F(FingerprintCommands, OpenARecordOnceAndOnlyWhereItBelongs) {
    const auto text = encrypt(R"(,"id":"f1")");
    const auto info = load(text);
    // Loads a copy with one member replaced and the rest as sealed. Since f1 is open by now, a
    // refusal also shows that the open record is not handed out for a copy that differs in such a
    // member.
    const auto changed = [&](std::string_view key, const json::Value& value) {
        auto record = json::parse(text).value();
        (*record.object())[key] = value;
        return load(json::write(record));
    };
    EXPECT_EQ(changed("id", "f2"), refused);
    // The key of t1 is loaded, so this is not refused for want of a key: the record was sealed for
    // u1.
    EXPECT_EQ(changed("teamId", "t1"), refused);
    EXPECT_EQ(changed("payloadNonce", "AAAAAAAAAAAAAAAA"),
              R"("Failed to decrypt vault entry. The password may be incorrect.")");
    // The hash has no part in opening the record, so a copy without it still gives the same
    // answer.
    EXPECT_EQ(changed("hostnameHash", ""), info);

    // Without a key, only what is open already.
    load(text);
    // wipe takes the key away but leaves the open record in the store, so the unchanged text can
    // still be answered from there.
    account_.lock()->wipe();
    EXPECT_EQ(load(text), info);
    // A different cekVersion means that this is not the record already open, so it would have to
    // be decrypted, and that needs the key.
    EXPECT_EQ(changed("cekVersion", 2), R"("Please log in first.")");
    EXPECT_EQ(encrypt(""), R"("Account mismatch: the request is for user u1 but no account is signed in")");
}

TEST_F(FingerprintCommands, KeepWhatANewerProgramHasWritten) {
    // One known member with a type this program can't read, and one member it doesn't know.
    const json::Object newer{{"lastSeen", "today"}, {"colour", json::Object{{"of", 1}}}};
    FingerprintEncryptInput input{
        .expectedUserId = "u1", .id = "f1", .hostname = "h", .port = 22, .firstSeen = 5};
    auto record = json::to_text(encrypt_fingerprint(*account_.lock(), *teams_.lock(), input, newer).value());
    EXPECT_TRUE(load(record).contains(R"("firstSeen":5,"lastSeen":0,"seenCount":1)")) << load(record);

    // Sealing f1 again while it is open carries over what could not be read. The kept "today" wins
    // over the 6 given here, so lastSeen reads as 0 again, while seenCount takes the new 2.
    record = encrypt(R"(,"id":"f1","lastSeen":6,"seenCount":2)");
    EXPECT_TRUE(load(record).contains(R"("lastSeen":0,"seenCount":2)")) << load(record);
    EXPECT_EQ(fingerprints_.lock()->find("f1")->others, newer);
}

TEST(FingerprintPayload, NeedsTheKeyAndItsEndpoint) {
    // The closing brace is left off so that each case can append members; on its own this text is
    // the truncated payload among the errors below.
    const std::string least = R"({"hostname":"h","port":22,"fingerprint":"f","algorithm":"SHA256")";
    const auto read = parse_fingerprint_payload(least + R"(,"more":1,"username":null})").value();
    EXPECT_EQ(json::to_text(read), least + R"(,"firstSeen":0,"lastSeen":0,"seenCount":1,"history":[]})");
    // An optional member of the wrong type falls back to its default instead of failing the
    // record: a firstSeen of "x" gives 0, a seenCount of -1 gives 1, and a history of 5 gives an
    // empty list.
    for (const char* member :
         {R"("firstSeen":"x")", R"("seenCount":-1)", R"("hostName":[{}])", R"("history":5)"})
        EXPECT_EQ(json::to_text(parse_fingerprint_payload(least + "," + member + "}").value()),
                  least + R"(,"firstSeen":0,"lastSeen":0,"seenCount":1,"history":[]})");
    // Whoever is in a team can write such a record for all others.
    std::string values = "0";
    // Makes 5,000,001 zeros in about 10 MB of text, which the parser must refuse even though they
    // sit in a member it would otherwise ignore.
    for (int i = 0; i < 5'000'000; ++i)
        values += ",0";
    // Several required members are absent in the second row, but the error names just port. A
    // repeated port is an error too; neither value wins silently.
    for (const auto& [payload, error] : {
             std::pair{least, "unexpected end of the JSON text"},
             {std::string(R"({"hostname":"h"})"), "missing field `port`"},
             {least + R"(,"port":22})", "duplicate field `port`"},
             {least + R"(,"more":[)" + values + "]}", "too many values"},
         })
        EXPECT_EQ(parse_fingerprint_payload(payload).error().display(),
                  std::string("Invalid vault payload: Invalid JSON payload: ") + error);
}

} // namespace
} // namespace velith::fingerprints
