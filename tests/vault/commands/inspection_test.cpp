/*
 * Seals payloads, strips them down to how they are parked in the queue, and checks what
 * inspect_parked_payload tells of them. A readable copy gives its metadata and a list of what is
 * withheld, with secrets named but not shown; an unreadable one gives a text for the user. The
 * fixture holds the two sources of keys, a session of u1 and a manager with the key of t1, and a
 * copy needs the one that fits its owner.
 */
#include "hosts/payload.h"
#include "support/records.h"
#include "vault/inspection/inspection.h"

#include <gtest/gtest.h>

namespace velith::vault {
namespace {

// The passphrase is empty and so isn't listed as withheld, while the certificate is.
const std::string key =
    R"({"keyType":"sk-ed25519","keyHandle":"h","label":"L","publicKey":"P","createdAt":1,"certificate":"C","passphrase":""})";
// The password has 6 characters but 7 bytes in UTF-8, and the expected length is 6.
const std::string host =
    R"({"name":"n","host":"h","port":22,"username":"u","authType":"password","createdAt":1,)"
    R"("password":"pässe!","notes":"x"})";

class Inspection : public testing::Test {
  protected:
    Inspection() {
        // Loaded as a viewer, so reading a copy must not ask for a higher role.
        teams_.load_team_key_for_owner(0, "t1", test::data_key(), 1, "", teams::TeamRole::viewer);
    }

    std::string inspect(const std::string& type, const std::string& payload,
                        const std::optional<std::string>& team_id = {}) {
        // Success and failure both become text, so each case is a single comparison.
        const auto inspected = inspect_parked_payload({type, "e1", payload, team_id}, session_, teams_);
        return inspected ? json::to_text(*inspected) : inspected.error().user_message();
    }

    std::optional<key_manager::KeySession> session_{{"u1", test::data_key(), 1, 0}};
    teams::TeamKeyManager teams_;
};

// As it lies in the queue: without its id, and without its workspace.
std::string parked(EncryptedRecord record) {
    // A different id rather than none: reading has to go by the e1 of the queue's item, or the
    // binding wouldn't match.
    record.id = "another";
    record.personalWorkspaceId.reset();
    return json::to_text(record);
}

TEST_F(Inspection, TellsWhatIsInACopy) {
    const std::string kept = R"("reason":"Kept, but not shown here"})";
    const std::string host_metadata =
        R"({"kind":"host","data":{"metadata":{"id":"e1","name":"n","host":"h","port":22,)"
        R"("username":"u","authType":"password","createdAt":1)";

    // Empty notes and a missing password must not be listed as withheld, and no password length is
    // given.
    const std::string without_secrets =
        R"({"name":"n","host":"h","port":22,"username":"u","authType":"password","createdAt":1,"notes":""})";
    // Computed from the payload, since the digest depends on the host's login settings.
    const auto digest = [](const std::string& payload) {
        return R"(,"loginDigest":")" + hosts::parse_ssh_host_payload(payload)->login_digest() + '"';
    };

    const struct {
        std::string type, word, payload, answer;
    } rows[] = {
        {"host", "unknown", host,
         host_metadata + R"(,"passwordLength":6)" + digest(host) +
             R"(},"withheld":[{"label":"Password","reason":"not shown here","length":6},)" +
             R"({"label":"Notes",)" + kept + "]}}"},
        {"host", "unknown", without_secrets,
         host_metadata + digest(without_secrets) + R"(},"withheld":[]}})"},
        {"folder", "unknown", R"({"name":"Lab","createdAt":7,"icon":"disk:ssd"})",
         R"({"kind":"folder","data":{"metadata":{"id":"e1","name":"Lab","createdAt":7,"icon":"disk:ssd"},"withheld":[]}})"},
        {"vault_key", "ssh-key", key,
         R"({"kind":"vaultEntry","data":{"metadata":{"entryId":"e1","entryType":"ssh-key","label":"L","fingerprint":"",)"
         R"("keyType":"sk-ed25519","createdAt":1,"hasCertificate":true},"withheld":[{"label":"Certificate",)" +
             kept + "]}}"},
        {"identity", "identity", R"({"label":"L","username":"root","createdAt":1,"password":"pw"})",
         R"({"kind":"vaultEntry","data":{"metadata":{"entryId":"e1","entryType":"identity","label":"L","username":"root",)"
         R"("createdAt":1},"withheld":[{"label":"Password",)" +
             kept + "]}}"},
    };

    for (const auto& [type, word, payload, answer] : rows) {
        // The parked record no longer tells its workspace, yet a copy from w7 has to open just
        // like one from u1.
        for (const std::string workspace : {"u1", "w7"})
            EXPECT_EQ(inspect(type, parked(test::seal_own("e1", word, payload, workspace))), answer);
        // The record says t1 and the item t2: the record's own team wins. With an empty team in
        // the record, as below, the item's is used.
        EXPECT_EQ(inspect(type, parked(test::seal_for_team("t1", "e1", word, payload)), "t2"), answer);
        auto nameless = test::seal_for_team("t1", "e1", word, payload);
        nameless.teamId = "";
        EXPECT_EQ(inspect(type, parked(nameless), "t1"), answer);
    }

    // Has no times, count or history, so the answer shows what stands in for them: 0, 0, 1 and an
    // empty list.
    const std::string payload = R"({"hostname":"h","port":22,"fingerprint":"SHA256:x","algorithm":"SHA256"})";
    const std::string info =
        R"("hostname":"h","port":22,"fingerprint":"SHA256:x","algorithm":"SHA256","firstSeen":0,)"
        R"("lastSeen":0,"seenCount":1,"history":[]},"withheld":[]}})";
    EXPECT_EQ(inspect("fingerprint", parked(test::seal_own("e1", "unknown", payload))),
              R"({"kind":"fingerprint","data":{"metadata":{"id":"e1",)" + info);
    EXPECT_EQ(inspect("fingerprint", parked(test::seal_for_team("t1", "e1", "unknown", payload))),
              R"({"kind":"fingerprint","data":{"metadata":{"id":"e1","teamId":"t1",)" + info);
}

// Pages tell these texts apart.
TEST_F(Inspection, SaysWhyACopyCantBeRead) {
    const std::string damaged = "This kept copy is damaged and cannot be read.";
    const std::string empty = "This kept copy contains no encrypted entry to show.";
    // Opens well, but its payload {} lacks a label, so the refusal comes from reading the payload
    // and not from decryption.
    const auto own = parked(test::seal_own("e1", "identity", "{}"));

    // The type is looked at first: "ssh-key" is refused as such even with nothing to read. Text
    // that is no record counts as damaged, a record without sealed fields as empty. A copy sealed
    // for e2, or as an identity when a fingerprint is asked for, fails on its binding.
    const struct {
        std::string type, payload, answer;
    } rows[] = {
        {"ssh-key", "", "There is no parked copy to read for entry type 'ssh-key'."},
        {"identity", "", damaged},
        {"identity", "[]", damaged},
        {"identity", "null", damaged},
        {"identity", "{}", empty},
        {"identity", R"({"encryptedCek":"","encryptedCek":""})", empty},
        {"identity", own, "Required field 'label' is missing."},
        {"identity", parked(test::seal_own("e2", "identity", "{}")), "Vault encryption operation failed."},
        {"fingerprint", own, "Vault encryption operation failed."},
        {"host", parked(test::seal_for_team("t3", "e1", "unknown", host)),
         "The key for team 't3' is not loaded, so this copy cannot be read."},
    };

    for (const auto& [type, payload, answer] : rows)
        EXPECT_EQ(inspect(type, payload), answer) << payload;

    // Without a session personal copies can't be read, but a team's copy needs only the team's
    // key.
    session_.reset();
    EXPECT_EQ(inspect("identity", own), "Please log in first.");
    EXPECT_TRUE(inspect("host", parked(test::seal_for_team("t1", "e1", "unknown", host))).starts_with("{"));
}

} // namespace
} // namespace velith::vault
