/*
 * Converts between the byte formats of a security key and those of OpenSSH, without any device.
 * Authenticator data becomes a public key line, the application is read back out of such a line,
 * and signatures are rewritten for SSH; status codes, assertions and version names are covered
 * too. The builders nest: cose makes the public key, attested puts it behind a credential id, and
 * header starts the data. A row can therefore damage one part and leave the others valid.
 */
#include "crypto/primitives.h"
#include "fido2/discovery.h"
#include "fido2/signing.h"
#include "fido2/sk_signature.h"
#include "fido2/ssh_public_key.h"
#include "support/cbor_writer.h"
#include "utils/base64.h"

#include <gtest/gtest.h>
#include <numeric>

namespace velith::fido2 {
namespace {

using namespace support::cbor;
namespace wire = ssh::wire;

// The expected line for the key from counting() and the application "ssh:", without a comment or
// the space before it.
const std::string known_line =
    "sk-ssh-ed25519@openssh.com "
    "AAAAGnNrLXNzaC1lZDI1NTE5QG9wZW5zc2guY29tAAAAIAABAgMEBQYHCAkKCwwNDg8QERITFBUWFxgZGhscHR4fAAAABHNzaDo=";

Bytes counting() {
    Bytes key(32);
    std::iota(key.begin(), key.end(), 0);
    return key;
}

// A 32-byte hash, one byte of flags and a 4-byte big-endian counter make 37 bytes. The counter
// bytes 0, 0, 1, 2 are 1 * 256 + 2 = 258.
Bytes header(std::uint8_t flags, std::string_view application = "ssh:") {
    const auto hash = crypto::sha256(as_bytes(application));
    return joined({{hash.begin(), hash.end()}, {flags, 0, 0, 1, 2}});
}

// Flags 0x41 are a touch (0x01) and attested data (0x40). Behind the header come 16 bytes of
// AAGUID, the length 2 in two bytes, the id 7 7 and the key.
Bytes attested(const Bytes& key) {
    return joined({header(0x41), Bytes(16), {0, 2, 7, 7}, key});
}

// The labels are 1 for the key type, -1 for the curve, and -2 and -3 for x and y. Type 1 with
// curve 6 is Ed25519, type 2 with curve 1 is P-256. The default y is present for Ed25519 too and
// must do no harm there.
Bytes cose(int kty, int crv, const Bytes& x, const Bytes& y = bytes(counting())) {
    return map({integer(1), integer(kty), integer(-1), integer(crv), integer(-2), x, integer(-3), y});
}

TEST(Fido2Error, TellsEachStatusOfTheKey) {
    // The status is the two hex digits behind "err = 0x", in either case: "0x31abc" is read as
    // 0x31, while "0x3" is too short. The first such mark decides, so "0xZZ" is not made good by
    // the 0x31 after it.
    const std::pair<const char*, const char*> rows[] = {
        {"err = 0x26", "Algorithm 'requested by velith' is not supported by this security key."},
        {"err = 0x27", "Your security key refused the request."},
        {"err = 0x28", "Failed to generate key on security key."},
        {"err = 0x2d", "Operation was cancelled."},
        {"err = 0x2E", "This credential was not found on the connected security key."},
        {"err = 0x2f", "You did not touch your security key in time. Try again."},
        {"err = 0x3a", "You did not touch your security key in time. Try again."},
        {"x, err = 0x31abc", "Incorrect PIN. 3 attempts left before your security key blocks its PIN."},
        {"err = 0x32", "Your security key's PIN is blocked. Only a reset of the key, which erases its "
                       "credentials, unblocks it."},
        {"err = 0x34",
         "Too many incorrect PINs in a row. Unplug your security key, plug it back in and try again."},
        {"err = 0x35", "This needs your security key's PIN, but the key has none. Set a PIN with the key's "
                       "own tool first."},
        {"err = 0x36", "Your security key needs its PIN for this."},
        {"err = 0x05", "Security key error: status 0x05"},
        {"err = 0x3", "Communication with security key failed. Please try again."},
        {"err = 0xZZ err = 0x31", "Communication with security key failed. Please try again."},
    };
    // Counts the questions for the remaining tries. Only the row with 0x31 may ask, as the number
    // would cost a further exchange and matters to no other message.
    int reads = 0;
    for (const auto& [failure, message] : rows)
        EXPECT_EQ(from_ctap_error(failure, [&] { return ++reads, 3; }).user_message(), message) << failure;
    EXPECT_EQ(reads, 1);
    EXPECT_EQ(Fido2Error::InvalidPin(1).user_message(),
              "Incorrect PIN. 1 attempt left before your security key blocks its PIN.");
    // The number of tries may be unknown; the sentence then ends without it.
    EXPECT_EQ(Fido2Error::InvalidPin({}).user_message(), "Incorrect PIN.");
    EXPECT_EQ(Fido2Error::InvalidPin(3).display(), "Invalid PIN (Some(3) attempts remaining)");
}

TEST(OpenSshPublicKey, IsMadeOfAuthenticatorData) {
    const auto x = bytes(counting());
    const auto good = cose(1, 6, x);

    // What follows the key, such as the extension map, is not read as part of it. Text labels are
    // skipped, the later of two equal labels counts, and maps and strings of indefinite length are
    // accepted. An array that claims 2^64 - 1 items has to end as missing data, and 5000 nested
    // arrays have to meet the depth limit before they exhaust the stack.
    const struct {
        Bytes data;
        const char* type;
        std::string answer;
    } rows[] = {
        {attested(good), "sk-ed25519", known_line},
        {attested(joined({good, map({text("credProtect"), integer(3)})})), "sk-ed25519", known_line},
        {attested(map({text("alg"), array({}), integer(1), integer(2), integer(1), integer(1), integer(-1),
                       integer(6), integer(-2), x})),
         "sk-ed25519", known_line},
        {attested(joined({{0xbf, 1, 1, 0x20, 6, 0x21, 0x5f}, x, {0xff, 0xff}})), "sk-ed25519", known_line},
        {Bytes(36, 0x40), "sk-ed25519", "AuthData too short"},
        {header(0x01), "sk-ed25519", "No attested credential data"},
        {joined({header(0x41), Bytes(17)}), "sk-ed25519", "AuthData truncated at credential ID length"},
        {joined({header(0x41), Bytes(16), {0, 2, 7}}), "sk-ed25519", "AuthData truncated at credential ID"},
        {attested({}), "sk-ed25519", "AuthData truncated at public key"},
        {attested({good.begin(), good.end() - 1}), "sk-ed25519",
         "Invalid CBOR in credential public key: unexpected end"},
        {attested(joined({{0x9b}, Bytes(8, 0xff)})), "sk-ed25519",
         "Invalid CBOR in credential public key: unexpected end"},
        {attested(Bytes(5000, 0x81)), "sk-ed25519",
         "Invalid CBOR in credential public key: nested too deeply"},
        {attested(array({})), "sk-ed25519", "COSE key must be a CBOR map"},
        {attested(cose(1, 1, x)), "sk-ecdsa", "COSE key is kty Some(1), crv Some(1), not a P-256 key"},
        {attested(map({integer(1), integer(1)})), "sk-ed25519",
         "COSE key is kty Some(1), crv None, not a Ed25519 key"},
        {attested(map({integer(1), integer(2), integer(-1), integer(1), integer(-2), bytes({})})), "sk-ecdsa",
         "COSE key missing y-coordinate (label -3)"},
        {attested(cose(1, 6, text("x"))), "sk-ed25519", "COSE public key must be a byte string"},
        {attested(cose(1, 6, bytes(Bytes(33)))), "sk-ed25519",
         "Invalid Ed25519 public key length: 33 (expected 32)"},
        {attested(cose(2, 1, bytes(Bytes(31)), bytes({}))), "sk-ecdsa",
         "Invalid x-coordinate length: 31 (expected 32)"},
        {attested(good), "rsa", "rsa"},
    };

    for (const auto& [data, type, answer] : rows) {
        const auto key = openssh_public_key_of(data, type, "ssh:", {});
        // Without any comment the line ends at the key data; an empty comment, as below, still
        // adds the space.
        EXPECT_EQ(key ? key->line : key.error().detail(), answer);
    }
    const auto with = [&](const char* comment) {
        return openssh_public_key_of(attested(good), "sk-ed25519", "ssh:", comment).value();
    };
    EXPECT_EQ(with("").fingerprint, "SHA256:/p0CbeE3dk2SyW1OXXsThGc12ezDVD8eGw2/vtztDfk");
    EXPECT_EQ(with("").line, known_line + " ");
    // The line break is dropped, so a comment cannot begin a second key on a line of its own.
    EXPECT_EQ(with("me\nssh-rsa AAAA").line, known_line + " messh-rsa AAAA");
}

TEST(OpenSshPublicKey, GivesItsApplicationBack) {
    // Writes each string with its length, as in an SSH key blob. The first word is "any" because
    // the key type has to come from the blob, not from the text before it.
    const auto line = [](std::initializer_list<std::string_view> strings) {
        Bytes blob;
        for (const auto string : strings)
            wire::put_string(blob, string);
        return "any " + base64::encode(blob);
    };
    // The application stands behind curve and point for ECDSA, but directly behind the key for
    // Ed25519. The byte 0xff is never valid UTF-8, so it must be refused both as type and as
    // application.
    const std::pair<std::string, const char*> rows[] = {
        {known_line + " me", "ssh:"},
        {line({sk_ecdsa, "curve", "point", "ssh:work", "more"}), "ssh:work"},
        {"word", "Invalid OpenSSH public key format"},
        {line({sk_ecdsa, "curve", "point"}), "SSH key blob is truncated"},
        {line({"\xff"}), "Invalid key type encoding"},
        {line({"ssh-ed25519", "key"}), "Unsupported FIDO2 key type: ssh-ed25519"},
        {line({sk_ed25519, "key", "\xff"}), "Invalid application ID encoding"},
        {line({sk_ed25519, "key", ""}), "Missing application ID"},
    };
    for (const auto& [text, answer] : rows) {
        const auto application = extract_application_id_from_public_key(text);
        EXPECT_EQ(application ? *application : application.error().detail(), answer);
    }
}

TEST(SkSignature, IsWrittenAsOpenSshReadsIt) {
    // Writes the length in a single byte, so the content must stay below 128 bytes.
    const auto sequence = [](const Bytes& content) {
        return joined({{0x30, static_cast<std::uint8_t>(content.size())}, content});
    };
    // The DER integer 1: tag 2, length 1, value 1.
    const Bytes one{2, 1, 1};
    const std::string invalid = "invalid DER signature: ";

    // For 2, 2, 0, 0x80 the zero stays, as 0x80 alone would be negative. With s = 1 this makes (4
    // + 2) + (4 + 1) = 11 bytes, 0x0b. In the row with 34 bytes one of two zeros goes, leaving 33,
    // and (4 + 33) + (4 + 1) = 42 is 0x2a. Zero, negative, empty and 33-byte values without a
    // leading zero are out of range.
    const struct {
        std::string_view type;
        Bytes signature;
        std::string answer; // behind the type's name
    } rows[] = {
        {sk_ed25519, Bytes(64, 0x11), "00000040" + std::string(128, '1') + "0500000007"},
        {sk_ed25519, Bytes(63), "an Ed25519 signature is 64 bytes, the key returned 63"},
        {sk_ecdsa,
         {0x30, 0x81, 7, 2, 2, 0, 0x80, 2, 1, 1},
         "0000000b"
         "000000020080"
         "0000000101"
         "0500000007"},
        {sk_ecdsa, sequence(joined({{2, 34, 0, 0}, Bytes(32, 0xff), one})),
         "0000002a0000002100" + std::string(64, 'f') + "00000001010500000007"},
        {sk_ecdsa, sequence(joined({{2, 33}, Bytes(33, 1), one})), invalid + "integer out of range"},
        {sk_ecdsa, sequence(joined({{2, 1, 0}, one})), invalid + "integer out of range"},
        {sk_ecdsa, sequence(joined({one, {2, 1, 0x80}})), invalid + "integer out of range"},
        {sk_ecdsa, sequence(joined({one, {2, 0}})), invalid + "integer out of range"},
        {sk_ecdsa, {0x30, 0x82, 0, 6, 2, 1, 1, 2, 1, 1}, invalid + "unreadable sequence"},
        {sk_ecdsa, {0x30, 0x81}, invalid + "unreadable sequence"},
        {sk_ecdsa, joined({sequence(joined({one, one})), {0}}), invalid + "not a single SEQUENCE"},
        {sk_ecdsa, sequence({2, 5, 1}), invalid + "unreadable r"},
        {sk_ecdsa, sequence(one), invalid + "unreadable s"},
        {sk_ecdsa, sequence(joined({one, one, {0}})), invalid + "not two INTEGERs"},
        {"ssh-rsa", Bytes(64), "ssh-rsa"},
    };

    for (const auto& [type, signature, answer] : rows) {
        const auto blob = encode_sk_signature(type, signature, 5, 7);
        // Skips the 4-byte length and the name of the type. What is left is the signature, then
        // the flags 5 in one byte and the counter 7 in four.
        EXPECT_EQ(blob ? to_hex(std::span(*blob).subspan(4 + type.size())) : blob.error().detail(), answer);
    }
}

TEST(Assertion, IsRefusedUnlessItIsWhatWasAskedFor) {
    // Flag 0x01 is the touch and 0x04 the verified PIN, so 0x05 is both. The id asked for is 7; an
    // empty id passes, since a key may leave it out when only one credential was offered. A PIN
    // without a touch is refused even where no PIN was needed.
    const struct {
        Bytes data;
        Bytes id;
        bool needs_verification;
        const char* answer;
    } rows[] = {
        {header(0x01), {7}, false, "1 258"},
        {header(0x05), {}, true, "5 258"},
        {Bytes(36), {7}, false, "authenticator data is 36 bytes, shorter than its 37-byte header"},
        {header(0x05, "ssh:other"), {7}, false, "the key signed for another application"},
        {header(0x05), {8}, false, "the key signed with another credential"},
        {header(0x04), {7}, false, "the key signed without a touch"},
        {header(0x01), {7}, true, "the key signed without verifying the PIN"},
    };

    for (const auto& [data, id, needs_verification, answer] : rows) {
        const auto state = check_assertion(data, id, Bytes{7}, "ssh:", needs_verification);
        EXPECT_EQ(state ? std::to_string(state->flags) + " " + std::to_string(state->counter)
                        : state.error().detail(),
                  answer);
    }
}

TEST(Version, IsTheFirstOfCtap2) {
    using Versions = std::vector<std::string>;
    // U2F_V2 is passed over, and the first FIDO name wins although a plain 2.0 follows. Only the
    // underscore between the numbers becomes a dot, so "_PRE" stays.
    EXPECT_EQ(version_text(Versions{"U2F_V2", "FIDO_2_1_PRE", "FIDO_2_0"}), "2.1_PRE");
    // A name without a second number is not reshaped but given as it is.
    EXPECT_EQ(version_text(Versions{"U2F_V2", "FIDO_3"}), "FIDO_3");
    EXPECT_EQ(version_text(Versions{"U2F_V2"}), std::nullopt);
}

} // namespace
} // namespace velith::fido2
