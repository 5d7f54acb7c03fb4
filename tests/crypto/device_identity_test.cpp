/*
 * Checks the proof that a device gives to a server: a signature over the server's challenge, made
 * with a key that depends on the device's seed, the server and the account. The proof carries its
 * public key and signature in Base64, so the first test decodes both and verifies them itself. The
 * others look at when keys differ and which input is refused.
 */
#include "crypto/device_identity.h"
#include "crypto/ed25519.h"
#include "support/keys.h"
#include "utils/base64.h"

#include <gtest/gtest.h>
#include <set>

namespace velith::crypto {
namespace {

// A function, so that the key is asked for while a test runs and not during static initialisation.
const auto seed = [] { return test::counting_key().as_array(); };
constexpr std::string_view server = "https://api.example.com";

std::string repeated(std::string_view text, int times) {
    std::string all;
    while (times-- > 0)
        all += text;
    return all;
}

TEST(DeviceIdentity, SignsTheChallengeAsItCame) {
    // The challenge must be signed byte for byte, with its line feeds and even a zero byte. The
    // two long ones have exactly 200 bytes, since "ü" takes two in UTF-8.
    for (const auto& challenge :
         {std::string("one\ntwo\n"), std::string(200, 'x'), repeated("ü", 100), std::string(1, '\0')}) {
        const auto proof = attest(seed(), server, "u1", challenge).value();
        const auto key = *as_fixed<PublicKey>(base64::decode(proof.public_key).value());
        const auto signature = *as_fixed<Signature>(base64::decode(proof.signature).value());
        // The fixed first line is part of what is signed, so a signature over the bare challenge
        // would not verify.
        EXPECT_TRUE(verify_signature(key, as_bytes("velith-device-attest/v1\n" + challenge), signature));
    }
}

TEST(DeviceIdentity, IsAnotherForEveryServerAccountAndDevice) {
    std::set<std::string> keys;
    for (const char* origin :
         {"https://api.example.com", "http://api.example.com", "https://api.example.com:8"})
        for (const char* account : {"u1", "u2"})
            for (const auto* device : {&test::counting_key(), &test::data_key()})
                keys.insert(attest(device->as_array(), origin, account, "x").value().public_key);
    // 3 servers times 2 accounts times 2 devices. The set drops duplicates, so a smaller number
    // means that two of them share a key. A different scheme or port makes a different server.
    EXPECT_EQ(keys.size(), 12u);
}

TEST(DeviceIdentity, RefusesWhatItCannotBind) {
    const std::string no_challenge = "Not a device challenge";
    const std::string not_plain = "A device key needs a plain server and account";

    // The first row has a bad server, no account and no challenge; its refusal shows that the
    // challenge is looked at first. The limit counts bytes: 101 times "ü" is 202 bytes and too
    // long, though it is fewer than 200 characters.
    const struct {
        std::string_view server, account;
        std::string challenge, refusal;
    } rows[] = {
        {"a|b", "", "", no_challenge},
        {server, "u1", std::string(201, 'x'), no_challenge},
        {server, "u1", repeated("ü", 101), no_challenge},
        {"", "u1", "x", not_plain},
        {server, "", "x", not_plain},
        {"https://a|b", "u1", "x", not_plain},
        {server, "u|1", "x", not_plain},
    };

    for (const auto& [origin, account, challenge, refusal] : rows)
        EXPECT_EQ(attest(seed(), origin, account, challenge).error(), refusal);
}

} // namespace
} // namespace velith::crypto
