/*
 * Checks how records are sealed, opened and refused. A record holds its payload encrypted with a
 * content key (CEK), that key wrapped with a personal or team key, and a text that binds the
 * payload to its place. Most tests seal a record with the helpers, change something in it or in
 * the Sample around it, and compare the error of opening it. The last one opens fixed ciphertexts,
 * so a change made to sealing and opening alike is noticed too.
 */
#include "crypto/envelope.h"
#include "crypto/primitives.h"
#include "support/records.h"
#include "utils/base64.h"

#include <functional>
#include <gtest/gtest.h>

namespace velith::vault {
namespace {

using crypto::SecureBytes;

// A record with all that opens it.
struct Sample {
    RecordKind kind;
    bool in_team;
    EncryptedRecord record;
    // Serves as the team key or the personal key, depending on in_team. The default is the one the
    // record is expected to be sealed with.
    SecureBytes key = test::data_key();
    // Matters for a team record alone: if false, open() hands over a null pointer, which stands
    // for a team key that is not loaded.
    bool has_key = true;
    // The team whose vault is opened, not the one written in the record. It starts out equal to
    // the team that seal() uses.
    std::string team_id = "t1";

    // Reads the members anew at each call, so a test can seal first, change any of them and then
    // open.
    Result<SecureBytes, VaultError> open() const {
        if (in_team)
            return open_record("[Test] open", kind, record, TeamVault{has_key ? &key : nullptr, team_id});
        return open_record("[Test] open", kind, record, PersonalVault{key, "u1"});
    }
};

// Hosts, folders and fingerprints share the text "unknown", so their type cannot tell them apart.
std::string_view type_of(RecordKind kind) {
    return kind == RecordKind::ssh_key ? "ssh-key" : kind == RecordKind::identity ? "identity" : "unknown";
}

// Leaves the other members at their defaults, with which the sample opens. An own record is put in
// workspace w1 and a team's record in team t1.
Sample seal(RecordKind kind, bool in_team, std::string_view payload = "{}") {
    return {kind, in_team,
            in_team ? test::seal_for_team("t1", "e1", type_of(kind), payload)
                    : test::seal_own("e1", type_of(kind), payload, "w1")};
}

// Flips one bit of the decoded bytes and encodes them again. The field stays valid Base64 of the
// same length, so what fails is the authentication and not the decoding.
void change_byte(std::string& base64) {
    auto bytes = base64::decode(base64).value();
    bytes[bytes.size() / 2] ^= 1;
    base64 = base64::encode(bytes);
}

const std::string other_entry = "Crypto error: Entry metadata is not bound to this entry";
const std::string other_team = "Crypto error: Entry metadata is not bound to this team";
const std::string other_workspace = "Crypto error: Entry is not bound to this personal workspace";
const std::string no_workspace = "Crypto error: Entry names no personal workspace";
const std::string no_team_key = "Crypto error: Team key not loaded: t1";
// The rows below put a prefix before it that tells the layers apart: "Crypto error: " when the
// content key does not unwrap, "Vault decryption failed: " when the payload does not open.
const std::string not_authentic = "Decryption failed: Authentication tag invalid or wrong key";

// Each row changes one thing in records of all kinds, or two, which tells what is looked at first.
TEST(Envelope, RefusesARecordThatIsNotWhatItShouldBe) {
    // The kinds are grouped by which checks they get and in what order, as the rows with two
    // changes show.
    struct Refusals {
        std::string entry; // keys and identities
        std::string host;  // and folders
        std::string fingerprint;
    };

    const auto all = [](const std::string& text) { return Refusals{text, text, text}; };

    // An empty refusal means that the record must still open. Workspaces are not compared for team
    // records nor for fingerprints, and a change of team means nothing to an own record. Where
    // both nonces have a wrong length, the one of the content key is reported, so it is checked
    // first.
    const struct {
        std::string name;
        std::function<void(Sample&)> change;
        Refusals own, team;
    } rows[] = {
        {"nothing", [](Sample&) {}, all(""), all("")},
        {"id", [](Sample& s) { s.record.id = "e2"; }, all(other_entry), all(other_entry)},
        {"workspace",
         [](Sample& s) { s.record.personalWorkspaceId = "w2"; },
         {other_workspace, other_workspace, ""},
         all("")},
        {"no workspace",
         [](Sample& s) { s.record.personalWorkspaceId.reset(); },
         {no_workspace, no_workspace, ""},
         all("")},
        {"id and workspace",
         [](Sample& s) {
             // With both wrong, keys and identities report the id, and hosts and folders the
             // workspace, so their checks run in opposite orders. Fingerprints have no workspace
             // check and report the id.
             s.record.id = "e2";
             s.record.personalWorkspaceId.reset();
         },
         {other_entry, no_workspace, other_entry},
         all(other_entry)},
        {"team", [](Sample& s) { s.team_id = "t2"; }, all(""), all(other_team)},
        {"no team key", [](Sample& s) { s.has_key = false; }, all(""), all(no_team_key)},
        {"id and no team key",
         [](Sample& s) {
             // Keys and identities are compared with their text before the team key is needed. For
             // the other kinds the missing key is noticed first.
             s.record.id = "e2";
             s.has_key = false;
         },
         all(other_entry),
         {other_entry, no_team_key, no_team_key}},
        {"key", [](Sample& s) { s.key = test::counting_key(); }, all("Crypto error: " + not_authentic),
         all("Crypto error: " + not_authentic)},
        {"key's length", [](Sample& s) { s.key.push_back(0); }, all("Crypto error: Invalid DEK length"),
         all("Crypto error: Invalid TEK length")},
        {"wrap", [](Sample& s) { change_byte(s.record.encryptedCek); }, all("Crypto error: " + not_authentic),
         all("Crypto error: " + not_authentic)},
        {"payload", [](Sample& s) { change_byte(s.record.encryptedPayload); },
         all("Vault decryption failed: " + not_authentic), all("Vault decryption failed: " + not_authentic)},
        {"text", [](Sample& s) { s.record.payloadAad += "|x"; },
         all("Vault decryption failed: " + not_authentic), all("Vault decryption failed: " + not_authentic)},
        {"nonces' lengths",
         [](Sample& s) { s.record.payloadNonce = s.record.cekNonce = base64::encode(Bytes(16)); },
         all("Invalid vault payload: Invalid CEK nonce length: 16 (expected 12)"),
         all("Invalid vault payload: Invalid CEK nonce length: 16 (expected 12)")},
        {"payload nonce's length", [](Sample& s) { s.record.payloadNonce = base64::encode(Bytes(11)); },
         all("Invalid vault payload: Invalid payload nonce length: 11 (expected 12)"),
         all("Invalid vault payload: Invalid payload nonce length: 11 (expected 12)")},
    };

    for (const auto& row : rows)
        for (const bool in_team : {false, true})
            for (const auto kind : {RecordKind::ssh_key, RecordKind::identity, RecordKind::host,
                                    RecordKind::folder, RecordKind::fingerprint}) {
                // Sealed anew for each combination, since the change spoils the sample.
                auto sample = seal(kind, in_team);
                row.change(sample);
                const auto& refusals = in_team ? row.team : row.own;
                // Relies on the order of the enumerators: ssh_key and identity first, then host
                // and folder, then fingerprint. A new kind put between them would land in one of
                // these groups.
                const auto& refusal = kind <= RecordKind::identity ? refusals.entry
                                      : kind <= RecordKind::folder ? refusals.host
                                                                   : refusals.fingerprint;
                const auto payload = sample.open();
                EXPECT_EQ(payload ? "" : payload.error().display(), refusal)
                    << row.name << " of kind " << static_cast<int>(kind) << (in_team ? " in a team" : "");
                // Opening must also give back the payload that seal() put in by default.
                if (payload)
                    EXPECT_EQ(as_text(*payload), "{}");
            }
}

TEST(Envelope, TellsATeamsRecordsApartByTheirType) {
    for (const auto kind : {RecordKind::ssh_key, RecordKind::identity, RecordKind::host})
        for (const auto sealed_as : {RecordKind::ssh_key, RecordKind::identity, RecordKind::host}) {
            // Sealed as one kind and opened as another: of the nine pairs, the three with equal
            // kinds open. Folders and fingerprints are left out because type_of gives them the
            // same text as a host.
            auto sample = seal(sealed_as, true);
            sample.kind = kind;
            EXPECT_EQ(sample.open().has_value(), kind == sealed_as);
        }
}

TEST(Envelope, SaysWhichFieldIsNoBase64) {
    // This array and the two after it run in parallel, in the order in which decode_record looks
    // at the fields.
    std::string EncryptedRecord::* const fields[] = {
        &EncryptedRecord::encryptedCek, &EncryptedRecord::cekNonce, &EncryptedRecord::encryptedPayload,
        &EncryptedRecord::payloadNonce};
    const std::string labels[] = {"CEK", "CEK nonce", "payload", "payload nonce"};
    const std::string names[] = {"encrypted_cek", "cek_nonce", "encrypted_payload", "payload_nonce"};
    auto sample = seal(RecordKind::host, false);
    // The damage adds up from the last field to the first. At i = 1 the CEK nonce, the payload and
    // the payload nonce are all broken, and the CEK nonce must be the one reported.
    for (int i = 3; i >= 0; --i) { // each comes before those that are broken already
        // A line feed at the end is enough, so the decoder does not skip white space.
        sample.record.*fields[i] += "\n";
        const auto error = decode_record(sample.record).error();
        EXPECT_EQ(error.field, names[i]);
        EXPECT_EQ(error.text, "Invalid " + labels[i] + " Base64: " + error.base64.value().display());
        // open() must pass on the same text, wrapped as an invalid payload.
        EXPECT_EQ(sample.open().error(), VaultError::InvalidPayload(error.text));
    }
}

TEST(Envelope, RefusesAPayloadThatIsNoText) {
    // The byte 0xff never occurs in UTF-8. The record itself is sealed properly, so decryption
    // succeeds and the refusal comes from the check of the text after it.
    const auto error = seal(RecordKind::folder, false, "\xff").open().error();
    EXPECT_EQ(error.kind(), VaultError::Kind::InvalidPayload);
    EXPECT_TRUE(error.detail().starts_with("Invalid UTF-8 in decrypted payload: ")) << error.detail();
}

TEST(Envelope, KeepsAContentKeyOrMakesANewOne) {
    const KeyContext context{test::data_key().as_array(), "e1"};
    const auto record = seal(RecordKind::identity, false).record;
    const auto key = open_content_key(decode_record(record)->cek, context).value();
    // Sealing with an opened content key takes over its wrap unchanged, so whoever holds that key
    // can still read the record. The payload nonce has to be new, because two payloads under one
    // key and nonce would give away how they differ.
    const auto again = seal_record(as_bytes("{}"), record.payloadAad, key).value();
    EXPECT_EQ(again.encryptedCek, record.encryptedCek);
    EXPECT_EQ(again.cekNonce, record.cekNonce);
    EXPECT_NE(again.payloadNonce, record.payloadNonce);
    EXPECT_NE(new_content_key(context)->key, key.key);
    // The wrap is tied to the entry id: made for e1, it opens neither for e2 nor when no entry is
    // named.
    EXPECT_FALSE(open_content_key(key.wrap, {context.key, "e2"}));
    EXPECT_FALSE(open_content_key(key.wrap, {context.key}));
    // An empty id would tie the wrap to nothing, so no key is made for it.
    EXPECT_EQ(new_content_key({context.key, ""}).error().user_message(),
              "Invalid key: A personal entry key needs its entry id");
}

TEST(Envelope, OpensWhatOthersShared) {
    const auto own = test::seal_own("e1", "ssh-host", "{}");
    // Unwrapped here with the owner's key. From now on the content key is all that is used, as for
    // somebody who was given this one record.
    const auto cek = open_content_key(decode_record(own)->cek, {test::data_key().as_array(), "e1"})->key;
    // Gives the payload or the error as one string, so that a single comparison covers both
    // outcomes.
    const auto text = [&](const EncryptedRecord& record, std::string_view owner = "u1") {
        const auto payload = decrypt_shared_payload(record, owner, cek);
        return payload ? std::string(as_text(*payload)) : payload.error().display();
    };
    // Works on a copy, so each case starts from the intact record and differs from it in one
    // field.
    const auto changed = [&](std::string EncryptedRecord::* field, std::string value) {
        auto record = own;
        record.*field = std::move(value);
        return record;
    };
    EXPECT_EQ(text(own), "{}");
    EXPECT_EQ(text(own, "u2"), "Crypto error: Entry metadata names another owner");
    EXPECT_EQ(text(changed(&EncryptedRecord::id, "e2")), other_entry);
    EXPECT_EQ(text(changed(&EncryptedRecord::payloadNonce, "AA==")),
              "Invalid vault payload: Invalid payload nonce");
    // "AA==" above is valid Base64 for a single byte, while "?" is no Base64 at all. Both give the
    // same short text here, without the length or the decoding error that open_record would
    // report.
    EXPECT_EQ(text(changed(&EncryptedRecord::payloadNonce, "?")),
              "Invalid vault payload: Invalid payload nonce");
    EXPECT_TRUE(text(changed(&EncryptedRecord::encryptedPayload, "?"))
                    .starts_with("Invalid vault payload: Invalid payload Base64: "));
    auto elsewhere = own;
    elsewhere.personalWorkspaceId = "w2";
    EXPECT_EQ(text(elsewhere), other_workspace);
}

// Records as they lie in people's vaults.
TEST(Envelope, OpensWhatWasSealedBefore) {
    // The key is given explicitly because these were sealed with another one than the default of
    // Sample. The texts, including their order of fields, must stay acceptable as they stand.
    const Sample samples[] = {
        {RecordKind::identity,
         false,
         {"k1", "Js7A8Vj01s7DiP0fOzKkzSm5qJ4E3Swp25ZtgLXJfnYnNKvPxYMk7al9FHGFk8fz", "AQEBAQEBAQEBAQEB",
          "MdZs3wm5NJfdzd8t+5YIUB9N0+cNcKrLJ4+t7ACX5+IvZeLDUpgBYDGR0milewW0d+"
          "IjGP+hcQJZFdShHtz3JoWoniU4I7/yYtrDavqH+Hl3FIBbmDQbpTV2NjFilMM=",
          "AgICAgICAgICAgIC", "user_id:u1|entry_id:k1|type:identity|version:1", std::nullopt, "u1"},
         test::vault_key()},
        {RecordKind::folder,
         false,
         {"f1", "zz68wLCpgUXYY58Vkvwow45Q2se4LGFGn/se57tDIz6+XuTAiz8eklqZwmHFU7es", "BwcHBwcHBwcHBwcH",
          "KME63WNwQ5+45OEg08G7M8xAeGHlf+0NsImAQGq9UG4RIkfaXARy/lW3L63qCgH/DjHUlSFky8mhcd3PWHs=",
          "CAgICAgICAgICAgI", "user_id:u1|entry_id:f1|type:unknown|version:1|personal_workspace_id:u1",
          std::nullopt, "u1"},
         test::vault_key()},
    };
    for (const auto& sample : samples) {
        const auto payload = sample.open();
        // Stops the test on failure, since the next line reads the payload.
        ASSERT_TRUE(payload) << payload.error().display();
        EXPECT_TRUE(as_text(*payload).contains("\"createdAt\"")) << as_text(*payload);
    }
}

} // namespace
} // namespace velith::vault
