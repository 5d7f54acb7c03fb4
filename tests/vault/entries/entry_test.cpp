/*
 * Feeds payload texts in JSON to parse_vault_payload and compares the JSON that comes out of
 * build_entry_metadata and build_entry_data with the expected text. The payload helpers give a
 * complete key or identity to which a test adds members, and data_of runs the whole path and
 * returns either the data or the error as one string. The first test covers which input is
 * accepted, the second which secrets are given out, and the third a real certificate made with
 * ssh-keygen.
 */
#include "support/command.h"
#include "support/temporary_folder.h"
#include "utils/files.h"
#include "vault/entries/entry.h"

#include <gtest/gtest.h>

namespace velith::vault {
namespace {

using Texts = std::vector<std::string>;

// A payload with some members put in front. Of two members with one name the last one holds.
std::string key_payload(const std::string& members = "") {
    // The added members follow the defaults, so a row can spoil a single field: with "keyType":7
    // the text holds two keyTypes and the number wins.
    return R"({"type":"ssh-key","keyType":"ssh-ed25519","privateKey":"PRIVATE","label":"L","publicKey":"P",)"
           R"("createdAt":1)" +
           (members.empty() ? "" : "," + members) + "}";
}

std::string identity_payload(const std::string& members = "") {
    return R"({"type":"identity","label":"L","username":"root","createdAt":-5)" +
           (members.empty() ? "" : "," + members) + "}";
}

// An error becomes its display text, so one column of expected strings serves for accepted and
// refused payloads alike.
std::string data_of(const std::string& payload, bool include_sensitive) {
    const auto entry = parse_vault_payload(payload);
    if (!entry)
        return entry.error().display();
    return json::to_text(build_entry_data(build_entry_metadata("e", *entry), *entry, include_sensitive));
}

TEST(EntryPayload, IsReadTolerantly) {
    // The metadata object is closed here but the outer one is not, so that rows can append
    // optional members before the last brace.
    const std::string key_data =
        R"({"metadata":{"entryId":"e","entryType":"ssh-key","label":"L","fingerprint":"",)"
        R"("keyType":"ssh-ed25519","createdAt":1},"publicKey":"P","keyType":"ssh-ed25519")";
    // Here the metadata is still open as well, because an icon belongs inside it; a row without
    // one ends in two braces.
    const std::string identity_data =
        R"({"metadata":{"entryId":"e","entryType":"identity","label":"L","username":"root","createdAt":-5)";
    // A key of this type needs no privateKey, but it does need a keyHandle.
    const std::string security_key =
        R"({"type":"ssh-key","keyType":"sk-ed25519","label":"L","publicKey":"P","createdAt":1)";
    const std::string security_data =
        R"({"metadata":{"entryId":"e","entryType":"ssh-key","label":"L","fingerprint":"",)"
        R"("keyType":"sk-ed25519","createdAt":1},"publicKey":"P","keyType":"sk-ed25519",)"
        R"("keyHandle":"h")";
    const auto missing = [](const std::string& key) { return "Missing required field: " + key; };

    // A required field of the wrong type counts as missing, and so does a createdAt that is a
    // fraction or too large for a signed 64-bit number. Optional members of the wrong type are
    // dropped instead, down to single tags: ["a",1,"b"] becomes ["a","b"]. A pinEnforcedByKey of
    // true forces verifyRequired to true, while the number 1 counts as false.
    const struct {
        std::string payload, data;
    } rows[] = {
        {key_payload(), key_data + "}"},
        {key_payload(R"("verifyRequired":true,"comment":3,"originalFormat":"ppk_v3")"),
         key_data + R"(,"originalFormat":"ppk_v3"})"},
        {key_payload(R"("deviceInfo":{"aaguid":"x"})"), key_data + "}"},
        {key_payload(R"("deviceInfo":{"name":"n"})"),
         key_data + R"(,"deviceInfo":{"name":"n","aaguid":null}})"},
        {key_payload(R"("keyType":7)"), missing("keyType")},
        {key_payload(R"("privateKey":null)"), missing("privateKey")},
        {key_payload(R"("label":null,"publicKey":null)"), missing("label")},
        {key_payload(R"("publicKey":{})"), missing("publicKey")},
        {key_payload(R"("createdAt":1.5)"), missing("createdAt")},
        {key_payload(R"("createdAt":"1")"), missing("createdAt")},
        {key_payload(R"("createdAt":18446744073709551615)"), missing("createdAt")},

        {security_key + R"(,"keyHandle":"h"})",
         security_data + R"(,"verifyRequired":false,"pinEnforcedByKey":false})"},
        {security_key + R"(,"keyHandle":"h","pinEnforcedByKey":true,"verifyRequired":false})",
         security_data + R"(,"verifyRequired":true,"pinEnforcedByKey":true})"},
        {security_key + R"(,"keyHandle":"h","pinEnforcedByKey":1,"verifyRequired":true})",
         security_data + R"(,"verifyRequired":true,"pinEnforcedByKey":false})"},
        {security_key + "}", missing("keyHandle")},

        {identity_payload(), identity_data + "}}"},
        {identity_payload(R"("tags":["a",1,"b"],"sshKeyId":"k","notes":"n","icon":"server-01")"),
         identity_data + R"(,"icon":"server-01"},"notes":"n","tags":["a","b"],"sshKeyId":"k"})"},
        {identity_payload(R"("tags":"a","icon":"Server")"), identity_data + "}}"},
        {identity_payload(R"("username":null,"label":null)"), missing("label")},
        {identity_payload(R"("username":null)"), missing("username")},

        {R"({"type":"settings"})", "Invalid vault payload: Not a key or an identity"},
        {"[]", "Invalid vault payload: Not a key or an identity"},
    };

    for (const auto& [payload, data] : rows)
        EXPECT_EQ(data_of(payload, false), data) << payload;
    // Only the beginning is compared, since the rest is the JSON parser's own wording.
    EXPECT_TRUE(data_of("{", false).starts_with("Invalid vault payload: Failed to parse payload JSON: "));
}

TEST(EntryData, HasSecretsOnlyWhenAskedFor) {
    const auto key =
        key_payload(R"("passphrase":"SECRET1","originalPrivateKey":"SECRET2","certificate":"C")");
    const auto identity = identity_payload(R"("password":"SECRET1")");
    EXPECT_TRUE(data_of(key, false).contains(R"("hasCertificate":true},)"));
    EXPECT_TRUE(data_of(key, false).ends_with(R"("certificate":"C"})"));
    // The search respects case, so the member name "privateKey" would not count as a find of
    // "PRIVATE", only its value would.
    for (const auto& payload : {key, identity}) {
        EXPECT_FALSE(data_of(payload, false).contains("SECRET"));
        EXPECT_FALSE(data_of(payload, false).contains("PRIVATE"));
    }
    const auto all = data_of(key, true);
    for (const std::string secret :
         {R"("privateKey":"PRIVATE")", R"("passphrase":"SECRET1")", R"("originalPrivateKey":"SECRET2")"})
        EXPECT_TRUE(all.contains(secret)) << secret;
    EXPECT_TRUE(data_of(identity, true).ends_with(R"("password":"SECRET1"})"));
}

TEST(EntryData, TellsOfCertificatesThatNeverEnd) {
    const support::TemporaryFolder folder;
    const auto at = [&](const char* name) { return (folder / name).string(); };
    // Signing without a validity interval gives a certificate that is valid forever, which OpenSSH
    // writes as the largest unsigned 64-bit number.
    support::output_of("ssh-keygen -q -t ed25519 -N '' -f " + at("ca") +
                       " && ssh-keygen -q -t ed25519 -N '' -f " + at("u") + " && ssh-keygen -q -s " +
                       at("ca") + " -I id -n alice " + at("u.pub"));
    auto certificate = read_file(at("u-cert.pub")).value();
    // The file ends in a line break, which must go because a raw one inside a JSON string would
    // make the payload invalid.
    certificate.pop_back();
    const auto data = data_of(key_payload(R"("certificate":")" + std::string(certificate) + '"'), false);
    // The metadata shows "forever" as -1, while certificateMetadata below keeps the full
    // 18446744073709551615.
    EXPECT_TRUE(data.contains(R"("hasCertificate":true,"certValidBefore":-1)")) << data;
    EXPECT_TRUE(data.contains(R"("certificateMetadata":{"certType":"user")")) << data;
    EXPECT_TRUE(data.contains(R"("validBefore":18446744073709551615)")) << data;
}

} // namespace
} // namespace velith::vault
