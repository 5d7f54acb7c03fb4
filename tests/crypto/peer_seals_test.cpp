/*
 * Opens stored seals that Ann made for Bob and checks that they fail once a bound detail is
 * changed. Invites and shares both go through Bob's wrapped private key and Ann's public key,
 * together with a binding that names the people and the thing sealed. A malformed binding is
 * refused with a message of its own, while a well-formed but wrong one ends in a failed
 * authentication. The last test pins the hashes that such bindings carry, then a wrap that depends
 * on one of them, and the signature over a share list.
 */
#include "crypto/sharing.h"
#include "crypto/teams.h"
#include "support/keys.h"
#include "utils/base64.h"

#include <gtest/gtest.h>

// The known answers were made with another implementation. Ann's private keys are 32 times 01, Bob's is 32
// times 02, and what is sealed is the counting key.
namespace velith::crypto {
namespace {

using test::counting_key;
using test::data_key;

// Bob's wrapped private key and both stored seals use this same nonce text.
constexpr char nonce[] = "AwMDAwMDAwMDAwMD";
constexpr char ann[] = "pOCSkrZRwni5dyxWn1+puxPZBrRqtoyd+dwrRAn4ogk=";
constexpr char bob[] = "zo060cy2M+x7cMF4FKXHbs0CloUFDTRHRboFhw5YfVk=";
// Share bindings must carry this hash of Bob's public key. The last test checks it against
// recipient_key_hash, so the two constants have to change together.
constexpr char bob_hash[] = "cfa570c653bd212b10a9cb551fd7a1b4789855ee17e99ef2b3a2037feb337a08";
// Bob's private key is itself encrypted under the data key, so opening a seal takes two steps:
// unwrap this key, then agree on a shared key with Ann's public key.
const OwnAgreementKey bobs_key{"wpYd6AtSDed8kCfMo/YpANgbRBtshMtaru2tsH5f+cGGRwkiIaeZTzU+kVCCWDVu", nonce,
                               data_key().as_array()};
// It has the 32 bytes a public key needs and so gets past the length check. The tests expect the
// failure later, when the shared key is derived.
const std::string zeros = base64::encode(Bytes(32));
// The message is the same whichever bound detail is wrong.
const std::string does_not_open = "Decryption failed: Authentication tag invalid or wrong key";

// A success reads as "none", so a seal that opens against expectation shows up as a plain text
// mismatch.
template <class T>
std::string error_of(const Result<T, CryptoError>& result) {
    return result ? "none" : result.error().display();
}

TEST(InviteBlobs, OpenOnlyForTheirTeamVersionAndPeople) {
    const InviteBlob blob{"radl1UcUm5M9LKupeUPX6N3j76YJ/4H3uYZkYfuSbDg7Wl4aeuuS91fr3woGbfI4", nonce};
    const InviteBinding binding{{"t1", "L", 3}, "ann", "bob"};
    EXPECT_EQ(decrypt_invite_blob(blob, bobs_key, ann, binding), counting_key());
    const std::string not_plain = "Encryption failed: An invite names its team and members by plain ids";
    // The first four rows are well formed and get as far as the decryption, where the changed
    // team, version or order of people makes the tag fail. An id that is empty or has a colon or a
    // bar is refused for its form, and so is version 0. The text says "Encryption failed" for a
    // bad id even though the blob is being opened here.
    const std::pair<InviteBinding, std::string> others[] = {
        {{{"t2", "L", 3}, "ann", "bob"}, does_not_open},
        {{{"t1", "M", 3}, "ann", "bob"}, does_not_open},
        {{{"t1", "L", 4}, "ann", "bob"}, does_not_open},
        {{{"t1", "L", 3}, "bob", "ann"}, does_not_open},
        {{{"t:1", "L", 3}, "ann", "bob"}, not_plain},
        {{{"t1", "L", 3}, "a|n", "bob"}, not_plain},
        {{{"t1", "L", 3}, "ann", ""}, not_plain},
        {{{"t1", "L", 0}, "ann", "bob"}, "Invalid key: A team key needs its version and chain link"},
    };
    for (const auto& [other, error] : others)
        EXPECT_EQ(error_of(decrypt_invite_blob(blob, bobs_key, ann, other)), error);
    // "AAAA" decodes to 3 bytes where a nonce has 12. That is reported as a length error and not
    // as a wrong key.
    EXPECT_EQ(error_of(decrypt_invite_blob({blob.inviteBlob, "AAAA"}, bobs_key, ann, binding)),
              "Decryption failed: Invalid nonce length");
    const auto tek = counting_key().as_array();
    EXPECT_EQ(error_of(create_invite_blob(tek, bobs_key, "AAAA", binding)),
              "Encryption failed: Invalid public key length");
    // Only the text meant for the user is compared here, not the detailed one.
    EXPECT_EQ(create_invite_blob(tek, bobs_key, zeros, binding).error().user_message(),
              "Key derivation failed.");
}

TEST(ShareSeals, OpenOnlyForTheirEntryGenerationAndPeople) {
    // Keeps the ciphertext, nonce and Bob's key fixed, so a test varies just the binding or the
    // owner's public key.
    const auto open = [](const ShareBinding& binding, std::string_view owner = ann) {
        return open_from_owner("vynp3FFfP9xSMbldHkKUTOAdQe9+S8m+yXSvHdKTWmC0rlkvD1Jow+a+2GI1jZ4r", nonce,
                               bobs_key, owner, binding);
    };
    const ShareBinding binding{"ann", "bob", "e1", "host", bob_hash, 3};
    EXPECT_EQ(open(binding), counting_key());
    // 64 letters have the form of a hex hash, so the refusal comes from the comparison with Bob's
    // real key and not from the form.
    const std::string other_hash(64, 'a');
    // The last four rows have messages of their own, so a caller can tell a seal for another key
    // of the account from one that fails to decrypt.
    const std::pair<ShareBinding, std::string> others[] = {
        {{"cy", "bob", "e1", "host", bob_hash, 3}, does_not_open},
        {{"ann", "cy", "e1", "host", bob_hash, 3}, does_not_open},
        {{"ann", "bob", "e2", "host", bob_hash, 3}, does_not_open},
        {{"ann", "bob", "e1", "ssh-key", bob_hash, 3}, does_not_open},
        {{"ann", "bob", "e1", "host", bob_hash, 2}, does_not_open},
        {{"ann", "bob", "e1", "host", other_hash, 3},
         "Invalid key: The seal is for another key of this account"},
        {{"ann", "bob", "e:1", "host", bob_hash, 3},
         "Invalid key: A share names its entry and accounts by plain ids"},
        {{"ann", "bob", "e1", "Host", bob_hash, 3}, "Invalid key: Not an entry kind that is shared"},
        {{"ann", "bob", "e1", "host", bob_hash, 0},
         "Invalid key: A share needs its generation and recipient key"},
    };
    for (const auto& [other, error] : others)
        EXPECT_EQ(error_of(open(other)), error);
    EXPECT_EQ(error_of(open(binding, "AAAA")), "Invalid key: A share needs a 32-byte X25519 key");
    EXPECT_EQ(open(binding, zeros).error().user_message(), "Key derivation failed.");
    // The binding holds the hash of Bob's key while the seal would go to Ann's. Sealing refuses
    // this, as otherwise the seal would name a key that cannot open it.
    EXPECT_EQ(error_of(seal_for_recipient(counting_key().as_array(), bobs_key, ann, binding)),
              "Invalid key: The seal names another recipient key");
}

TEST(Shares, HaveTheirKnownHashesWrapsAndSignatures) {
    EXPECT_EQ(recipient_key_hash(bob), bob_hash);
    EXPECT_EQ(address_hash(" Ann@Example.ORG "),
              "f5dbd55c3ca11ebe627eadd3a7e95b65271d8ac8219f354013538ff3bc985471");
    // U+0085 is a line break outside ASCII and É a capital outside ASCII. Trimming and lowercasing
    // must handle both, or one address would get two hashes.
    EXPECT_EQ(address_hash("\u0085ZOÉ@x"), address_hash("zoé@x"));
    EXPECT_EQ(owner_wrap_hash("a", "b"), "0eab8a0a3380abf4c7d1fb0b43b66aafbb64a4b953e4eb2dccca579461912d0c");
    // The result is used again below as part of the binding of the received key, so a changed hash
    // breaks that check too.
    const auto state = shared_state_hash("a", "bc", "");
    EXPECT_EQ(state, "4bba87d4404fb83649a19d4ee7df22a3405c514ad8d0638797e4988e0b7cd541");
    const CekWrapResult received{
        base64::decode("wJUd6Q1VCeJ2my/FrfklDcoIVAp6k99PtPa1qWBA5dwTm2oyxkv2lLJ2Hc3dv5oi").value(),
        as_fixed<Nonce>(Bytes(12, 3)).value()};
    EXPECT_EQ(unwrap_received_cek(received, data_key().as_array(), {"ann", "e1", 3, state}), counting_key());

    const SigningKey key(SecureBytes(Bytes(32, 1)).as_array());
    const auto signature = sign_share_list(key, "{}");
    EXPECT_EQ(signature,
              "Kpgz5cffyPzhoEpzZqrsGkSOVW2cg7dp8v5IShOUdraddZajjdgEQTbaYBTnAEY0XoT9zUjOv8F4aIMAK7URDQ==");
    EXPECT_TRUE(verify_share_list(base64::encode(key.public_key()), "{}", signature));
    // The signature covers the exact bytes. "{ }" means the same JSON but has one more space, and
    // that is enough to fail.
    EXPECT_FALSE(verify_share_list(base64::encode(key.public_key()), "{ }", signature));
    // A public key of the wrong length gives false, just as a wrong signature does.
    EXPECT_FALSE(verify_share_list("AAAA", "{}", signature));
}

} // namespace
} // namespace velith::crypto
