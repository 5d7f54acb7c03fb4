/*
 * Checks both signature schemes of the updater against fixed examples: minisign signatures over
 * program files and Ed25519 signatures over release manifests. The first test spoils a good
 * signature byte by byte, the second runs a table of trusted keys and expected outcomes, and the
 * third stores a manifest and tampers with it on disk. Keys, message and signature are constants
 * that belong together: changing a single character of the message calls for a new signature.
 */
#include "crypto/minisign.h"
#include "publisher.h"
#include "utils/hex.h"

namespace velith::update {
namespace {

const std::string hello = "hello\n";

TEST(Minisign, TakesTheKnownSignatureAndNoChangeOfIt) {
    const std::string key = "untrusted comment: minisign public key: 0807060504030201\n"
                            "RWQBAgMEBQYHCAOhB7/zzhC+HXDdGOdLwJln5NYwm6UNXx3chmQSVTG4\n";
    // Kept apart because the untrusted comment is not signed, so a change in it would not have to
    // be noticed.
    const std::string first_line = "untrusted comment: signature\n";
    const std::string signed_part =
        "RUQBAgMEBQYHCJW9EkMWxs6buKMtyf9iQstZnl/"
        "JVX6bcNnk6YHUtSNV2t+uis8Y6wBHAirrTCY2AaaAft2KdItK60I8DOSfeAk=\n"
        "trusted comment: timestamp:1700000000\tfile:app.bin\tversion:1.4.2\n"
        "6jRG3eJuGnKQV0vCEQNtatKeLeouZ9y9yj3JKpjT3rrBaTxKKpng0s3dOH75WlEvGwQBkFsrn4gZPM5E1ZmMAg==\n";
    EXPECT_EQ(crypto::minisign::verify(key, first_line + signed_part, as_bytes(hello)).value(),
              "timestamp:1700000000\tfile:app.bin\tversion:1.4.2");

    // Takes the text by value and flips the lowest bit of one byte, leaving the original intact
    // for the next round.
    const auto changed = [](std::string text, std::size_t at) {
        text[at] ^= 1;
        return text;
    };
    // Covers every byte after the first line, including line ends, Base64 padding and the trusted
    // comment, since all of them must matter.
    for (std::size_t at = 0; at < signed_part.size(); ++at)
        EXPECT_FALSE(crypto::minisign::verify(key, first_line + changed(signed_part, at), as_bytes(hello)))
            << at;
    for (std::size_t at = 0; at < hello.size(); ++at)
        EXPECT_FALSE(crypto::minisign::verify(key, first_line + signed_part, as_bytes(changed(hello, at))))
            << at;
    EXPECT_FALSE(crypto::minisign::verify("", first_line + signed_part, as_bytes(hello)));

    // What was signed is the file's BLAKE2b-512 digest. No letter that says so makes a program of the digest.
    const auto digest = hex::decode("f60ce482e5cc1229f39d71313171a8d9f4ca3a87d066bf4b205effb528192a75"
                                    "f14f3271e2c1a90e1de53f275b4d4793eef2f5e31ea90d2ce29d2e481c36435f")
                            .value();
    // Turning U into W changes the label but not the signature bytes, and these do fit the digest
    // when it is offered as the file. The label alone must therefore lead to refusal.
    const auto relabelled = "RWQ" + signed_part.substr(3);
    EXPECT_FALSE(crypto::minisign::verify(key, first_line + relabelled, digest));
    EXPECT_FALSE(crypto::minisign::verify(key, "", as_bytes(hello)));
}

const std::string id = "release-manifest-v1";
const std::string key = "A6EHv/POEL4dcN0Y50vAmWfk1jCbpQ1fHdyGZBJVMbg=";
const std::string keys = id + ":" + key;
const std::string message = R"({"manifestVersion":1,"release":{"version":"1.4.2"},"artifacts":[{"sha256":)"
                            R"("5891b5b522d5df086d0ff0b110fbd9d21bb4fc7163af34d08286a2e846f6be03"}]})";
const std::string signature =
    "qF9NcGXMYTxxMiP+BK00+jfxQ6Faaw+G6PetqssD1F8OVG7rLj1RaDcLsA/rLL/ooyxsuvpaqRcFKB92xu4KBA==";

TEST(Manifest, HoldsOnlyUnderTheTrustedKey) {
    // Under the neutral point as key, this signature fits every message.
    Bytes neutral(32), fits_all(64);
    // The neutral point is encoded as a 1 followed by zeros. With it as key A and as R, and with S
    // = 0, the equation S*B = R + k*A holds for every k, hence for every message.
    neutral[0] = fits_all[0] = 1;
    // Columns are trusted keys, key id, message, signature and outcome. Blanks and malformed other
    // entries are skipped. An unknown id gives "no" even for the signature "!", so the key is
    // looked up before the signature is decoded. Of two entries with one id the first decides,
    // though its key is too short. Under a usable key, a signature without its padding or of 63
    // bytes is an error, not a "no".
    const std::array<std::string, 5> rows[] = {
        {keys, id, message, signature, "yes"},
        {"x, other:AA , " + id + " : " + key + " ", id, message, " " + signature + "\n", "yes"},
        {keys, id, message + " ", signature, "no"},
        {keys, "RELEASE-MANIFEST-V1", message, "!", "no"},
        {":" + key, "", message, signature, "no"},
        {"", id, message, signature, "no"},
        {id + ":AAAA," + keys, id, message, signature, "no"},
        {id + ":" + base64::encode(neutral), id, message, base64::encode(fits_all), "no"},
        {keys, id, message, signature.substr(0, 86), "Invalid manifest signature encoding: "},
        {keys, id, message, base64::encode(Bytes(63)), "Invalid manifest signature length: signature error"},
    };
    for (const auto& [trusted, key_id, text, given, expected] : rows) {
        const auto holds = verify_manifest_signature(trusted, key_id, text, given);
        const std::string outcome = !holds ? holds.error() : *holds ? "yes" : "no";
        // The fault must be told without the "Base64 decoding failed" wording, so that the user
        // sees one explanation and not two.
        EXPECT_TRUE(outcome.starts_with(expected) && !outcome.contains("Base64 decoding failed"))
            << trusted << " " << given << ": " << outcome;
    }
}

TEST(Manifest, IsVerifiedAgainAtEachUse) {
    const support::TemporaryFolder data;
    const auto load = [&](const char* version) {
        return verified_manifest::load(data.path(), keys, version);
    };
    verified_manifest::record(data.path(), message, signature, id).value();
    // The signed digest in the message is the SHA-256 of hello, which ties the two constants
    // together.
    EXPECT_EQ(load("1.4.2").value().artifacts, std::vector{digest_of(hello)});

    auto stored = content_of(data / "updates/manifests/1.4.2.json");
    // The copy is a validly signed manifest under a file name that claims another version, so the
    // signed version has to be compared with the one asked for.
    put(data / "updates/manifests/1.4.3.json", stored);
    EXPECT_FALSE(load("1.4.3"));
    // As a path this would reach the valid 1.4.2 file; it is refused because it is not a version.
    EXPECT_FALSE(load("../manifests/1.4.2"));
    // One digit of the digest goes from 5 to 6, and the stored signature no longer fits.
    put(data / "updates/manifests/1.4.2.json", stored.replace(stored.find("5891"), 1, "6"));
    EXPECT_FALSE(load("1.4.2"));

    // A version that is no version, missing artifacts and a message that is not an object fail
    // alike. The signature fits none of them, yet the error speaks of the version.
    for (const char* nameless :
         {R"({"release":{"version":"../x"},"artifacts":[]})", R"({"release":{"version":"1.0.0"}})", "[]"})
        EXPECT_EQ(verified_manifest::record(data.path(), nameless, signature, id).error(),
                  "The signed release manifest does not name a version");
    EXPECT_EQ(
        VerifiedRelease::from_message(R"({"release":{"version":"1.0.0"},)"
                                      R"("artifacts":[{"sha256":" AB "},{"sha256":1},{"sha256":" "},3]})")
            .value()
            .artifacts,
        std::vector<std::string>{"ab"});
}

} // namespace
} // namespace velith::update
