/*
 * Checks the word list, the conversion between entropy and mnemonic in both directions, and how
 * forgiving the reading of typed words is. The list is pinned by a hash, the conversion by known
 * pairs, and the reader by variations on one twelve-word mnemonic.
 */
#include "crypto/bip39.h"
#include "crypto/bip39_words.h"
#include "crypto/primitives.h"
#include "support/bytes.h"

#include <gtest/gtest.h>

namespace velith::crypto {
namespace {

// A changed word would lock people out of the vaults they saved a key for.
TEST(Bip39, HasTheStandardWords) {
    std::string list;
    // Each word is followed by a line feed, the last one too. The hash therefore depends on the
    // order and number of the words as well as on their spelling.
    for (const auto word : bip39_words)
        list.append(word).append("\n");
    EXPECT_EQ(to_hex(sha256(as_bytes(list))),
              "2f5eed53a4727b4bf8880d8f3f199efc90e58503646d9ff8eff3a2ed3b24dbda");
}

TEST(Bip39, FollowsTheStandard) {
    const struct {
        const char *entropy, *mnemonic;
    } rows[] = {
        {"00000000000000000000000000000000",
         "abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon about"},
        {"808080808080808080808080808080808080808080808080",
         "letter advice cage absurd amount doctor acoustic avoid letter advice cage absurd amount doctor "
         "acoustic avoid letter always"},
        {"7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f",
         "legal winner thank year wave sausage worth useful legal winner thank year wave sausage worth "
         "useful "
         "legal winner thank year wave sausage worth title"},
        {"f585c11aec520db57dd353c69554b21a89b20fb0650966fa0a9d6f74fd989d8f",
         "void come effort suffer camp survey warrior heavy shoot primary clutch crush open amazing screen "
         "patrol group space point ten exist slush involve unfold"},
    };

    // A checksum of one bit for every 32 bits of entropy is added and the sum is cut into groups
    // of 11 bits. 16 bytes give 128 + 4 = 132 bits, or 12 words; 24 bytes give 18 words and 32
    // bytes give 24.
    for (const auto& [entropy, mnemonic] : rows) {
        EXPECT_EQ(to_mnemonic(test::from_hex(entropy)).view(), mnemonic);
        EXPECT_EQ(to_hex(*from_mnemonic(mnemonic)), entropy);
    }
}

TEST(Bip39, ReadsWhatPeoplePaste) {
    // Ends with a space, so that each case can append its twelfth word directly.
    const std::string eleven =
        "abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon "
        "abandon ";
    // Line feeds, tabs and the wide space U+3000 part words just as a plain space does, also at
    // both ends.
    EXPECT_TRUE(from_mnemonic("\n " + eleven + "\u3000 about\t"));
    EXPECT_TRUE(from_mnemonic(eleven + "\uff41\uff42\uff4f\uff55\uff54")); // in full-width letters

    EXPECT_EQ(from_mnemonic("").error(), "a mnemonic has 12, 15, 18, 21 or 24 words, not 0");
    EXPECT_EQ(from_mnemonic(eleven).error(), "a mnemonic has 12, 15, 18, 21 or 24 words, not 11");
    // The beginning of a word is not completed, even where it could only mean "about".
    EXPECT_EQ(from_mnemonic(eleven + "abou").error(), "word 12 is not in the list");
    EXPECT_EQ(from_mnemonic(eleven + "zzz").error(), "word 12 is not in the list");
    // The last word holds 7 bits of entropy and the 4 of the checksum. For zero entropy the
    // checksum is 3, which makes "about", the word at index 3; "abandon" is index 0.
    EXPECT_EQ(from_mnemonic(eleven + "abandon").error(), "the checksum does not match");
}

} // namespace
} // namespace velith::crypto
