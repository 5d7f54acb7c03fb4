/*
 * Tests the proofs beneath a lookup from the bottom up: the VRF that gives a label its place, the
 * curve arithmetic, the leaf hashes and the co-paths of the tree. LabelProofs joins them: its log
 * gives an honest answer, a row changes it, and verify decodes the hex and asks
 * format::verify_label whether the newest revision is in the tree and the next one is not.
 */
#include "support/bytes.h"
#include "support/key_log.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::kt {
namespace {

using test::from_hex;
namespace curve = crypto::edwards25519;

// RFC 9381, appendix B.3.
const struct {
    const char *key, *label, *proof, *output;
} examples[] = {
    {"d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a", "",
     "8657106690b5526245a92b003bb079ccd1a92130477671f6fc01ad16f26f723f26f8a57ccaed74ee1b190bed1f479d97"
     "27d2d0f9b005a6e456a35d4fb0daab1268a1b0db10836d9826a528ca76567805",
     "90cf1df3b703cce59e2a35b925d411164068269d7b2d29f3301c03dd757876ff"
     "66b71dda49d2de59d03450451af026798e8f81cd2e333de5cdf4f3e140fdd8ae"},
    {"3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c", "\x72",
     "f3141cd382dc42909d19ec5110469e4feae18300e94f304590abdced48aed5933bf0864a62558b3ed7f2fea45c92a465"
     "301b3bbf5e3e54ddf2d935be3b67926da3ef39226bbc355bdc9850112c8f4b02",
     "eb4440665d3891d668e7e0fcaf587f1b4bd7fbfe99d0eb2211ccec90496310eb"
     "5e33821bc613efb94db5e5b54c70a848a0bef4553a41befc57663b56373a5031"},
    {"fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025", "\xaf\x82",
     "9bc0f79119cc5604bf02d23b4caede71393cedfbb191434dd016d30177ccbf8096bb474e53895c362d8628ee9f9ea3c0"
     "e52c7a5c691b6c18c9979866568add7a2d41b00b05081ed0f58ee5e31b3a970e",
     "645427e5d00c62a23fb703732fa5d892940935942101e456ecca7bb217c61c45"
     "2118fec1219202a0edcf038bb6373241578be7217ba85a2687f7a0310b2df19f"},
};

TEST(Vrf, TakesTheExamplesOfItsStandardAndNoBitChanged) {
    for (const auto& [key, label, proof, output] : examples) {
        EXPECT_EQ(to_hex(vrf::verify(from_hex(key), label, from_hex(proof)).value()), output);
        EXPECT_FALSE(vrf::verify(from_hex(key), "another", from_hex(proof)));
    }
    // The 640 bits are the proof's 80 bytes: a point of 32, a challenge of 16 and a scalar s of
    // 32.
    for (std::size_t bit = 0; bit < 640; ++bit) {
        auto proof = from_hex(examples[0].proof);
        proof[bit / 8] ^= 1 << bit % 8;
        EXPECT_FALSE(vrf::verify(from_hex(examples[0].key), "", proof)) << bit;
    }
}

TEST(Vrf, RefusesWhatOnlyTheArithmeticWouldTake) {
    const auto key = from_hex(examples[0].key);
    const auto proof = from_hex(examples[0].proof);
    // The number added below is the order of the base point's group in little-endian form. s plus
    // the order gives the same points, so the equations still hold; without a range check on s a
    // label would have a second proof.
    auto s_plus_order = proof;
    sodium_add(s_plus_order.data() + 48,
               from_hex("edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010").data(), 32);
    EXPECT_FALSE(vrf::verify(key, "", s_plus_order));
    EXPECT_FALSE(vrf::verify(key, "", ByteView(proof).first(79)));
    EXPECT_FALSE(vrf::verify(ByteView(key).first(31), "", proof));

    // With the secret 0 anybody can prove, and all labels have the same place.
    const auto h = vrf::encode_to_curve(curve::identity, "x").value();
    // With a secret of 0 the proof's point is the identity and s = nonce + challenge * 0 = 7, so
    // the equations hold for a prover who knows nothing. The key itself has to be refused.
    const curve::Scalar nonce{7};
    const auto challenge = vrf::challenge(curve::identity, h, curve::identity, curve::multiply_base(nonce),
                                          curve::multiply(nonce, h));
    EXPECT_FALSE(vrf::verify(curve::identity, "x",
                             from_hex(to_hex(curve::identity) + to_hex(challenge) + to_hex(nonce))));

    // The identity with a sign bit, and with y = p + 1.
    EXPECT_FALSE(curve::decode_point(from_hex("01" + std::string(60, '0') + "80")));
    // p is 2^255 - 19, whose lowest byte is ed. The ee here thus makes p + 1, which reduces to 1,
    // the identity's y.
    EXPECT_FALSE(curve::decode_point(from_hex("ee" + std::string(60, 'f') + "7f")));
}

TEST(Curve, MultipliesOutsideTheMainSubgroup) {
    // This is y = p - 1, that is -1, the point of order two. It vanishes under the even scalar 6 +
    // 256 = 262 and stays under 263, which a multiplication made for the main subgroup alone could
    // get wrong.
    const auto of_order_two = curve::decode_point(from_hex("ec" + std::string(60, 'f') + "7f")).value();
    const auto mixed = curve::subtract(curve::multiply_base({1}), of_order_two);
    EXPECT_EQ(curve::multiply({6, 1}, mixed), curve::multiply_base({6, 1}));
    EXPECT_EQ(curve::multiply({7, 1}, mixed), curve::subtract(curve::multiply_base({7, 1}), of_order_two));
    EXPECT_EQ(curve::multiply({}, mixed), curve::multiply_base({}));
}

TEST(Leaves, ExistOnlyForValuesThatTheirKindCanHave) {
    const std::string mark(40, 'a');
    // Kind 1 takes a text that is not empty. Kind 2 takes a number of at most 12 digits without a
    // leading zero, a colon and 40 lower-case hex digits.
    const std::tuple<std::uint8_t, std::string, bool> rows[] = {
        {1, "x", true},
        {1, "", false},
        {0, "x", false},
        {3, "x", false},
        {2, "0:" + mark, true},
        {2, "999999999999:" + mark, true},
        {2, "1000000000000:" + mark, false},
        {2, "01:" + mark, false},
        {2, ":" + mark, false},
        {2, "1:" + mark + "a", false},
        {2, "1:" + std::string(40, 'A'), false},
    };
    for (const auto& [kind, value, exists] : rows)
        EXPECT_EQ(format::leaf_hash({}, kind, value, 1).has_value(), exists) << value;
}

class LabelProofs : public testing::Test {
  protected:
    LabelProofs() {
        // ann gets revisions 0, 1 and 2; the other users fill the tree so that co-paths have
        // siblings.
        for (const char* user : {"ann", "ann", "ann", "bob", "cy", "dee"})
            log_.publish(user, {"a list", ""});
    }

    std::string verify(const KeyTransparencyLookup& lookup, std::optional<std::uint32_t> at_least = {},
                       const std::string& label = "uid:ann") {
        const auto proof = from_hex(lookup.vrfProof);
        const auto root = crypto::as_fixed<crypto::Digest>(from_hex(lookup.epoch.rootHash)).value();
        const auto proven = format::verify_label(
            log_.public_key, label,
            {root, proof, lookup.newest ? &*lookup.newest : nullptr, lookup.nextAbsence}, at_least);
        return proven ? "proven" : proven.error().display();
    }

    support::KeyLog log_{0};
};

TEST_F(LabelProofs, ShowTheNewestRevisionAndNoOther) {
    const auto honest = log_.look_up("ann");
    const auto history = log_.history("ann");
    const std::string not_in_tree = "revision 2 is not in the tree";
    const std::string newer = "a newer revision than the one shown is in the tree";
    // nextAbsence shows that the place after the newest revision is empty. Revision 1 can be shown
    // with its true path while 2 is hidden, but the next place then holds a leaf and its absence
    // cannot be proven. UINT32_MAX is refused, as no revision could follow it.
    const std::pair<std::function<void(KeyTransparencyLookup&)>, std::string> rows[] = {
        {[](auto&) {}, "proven"},
        {[&](auto& l) { l.vrfProof = log_.look_up("bob").vrfProof; },
         "the VRF proof does not belong to this label"},
        {[](auto& l) { l.newest->value += " "; }, not_in_tree},
        {[](auto& l) { ++l.newest->minEpochId; }, not_in_tree},
        {[&](auto& l) { l.newest->coPath = history.revisions[1].coPath; }, not_in_tree},
        {[](auto& l) { l.newest->coPath.siblings.pop_back(); }, not_in_tree},
        {[](auto& l) { l.nextAbsence.siblings.insert(l.nextAbsence.siblings.begin(), std::string(64, '1')); },
         newer},
        {[](auto& l) { l.newest->kind = 3; }, "revision 2 does not decode"},
        {[](auto& l) { l.newest->revision = UINT32_MAX; }, "revision 4294967295 does not decode"},
        {[&](auto& l) { l.newest = history.revisions[1], l.nextAbsence = history.revisions[2].coPath; },
         newer},
        {[&](auto& l) { l.newest.reset(), l.nextAbsence = history.revisions[0].coPath; }, newer},
    };
    for (const auto& [change, text] : rows) {
        auto lookup = honest;
        change(lookup);
        EXPECT_EQ(verify(lookup), text);
    }
    EXPECT_EQ(verify(honest, 2), "proven");
    EXPECT_EQ(verify(honest, 3), "revision 2 is older than revision 3, seen before");
    EXPECT_EQ(verify(log_.look_up("eve"), {}, "uid:eve"), "proven");
    // Absence is fine when nothing was seen before. Once revision 0 was seen it is a step back,
    // and the text says 0 for the missing revision too.
    EXPECT_EQ(verify(log_.look_up("eve"), 0, "uid:eve"), "revision 0 is older than revision 0, seen before");
}

TEST(CoPaths, HaveOneSpellingAlone) {
    const std::string none(64, '0');
    // The bitmap has 256 bits, and a sibling is listed where its bit is set. The digit 8 sets the
    // top bit, which stands for the level right below the root.
    const std::string top = "8" + none.substr(1);
    crypto::Digest sibling;
    sibling.fill(0xab);
    const auto root = tree::hash_node(tree::empty, sibling);
    EXPECT_TRUE(tree::verify_co_path(tree::empty, {}, tree::empty, {none, {}}));
    EXPECT_FALSE(tree::verify_co_path(tree::empty, {}, tree::empty, {top, {none}}));
    EXPECT_TRUE(tree::verify_co_path(root, {}, tree::empty, {top, {to_hex(sibling)}}));
    // The same bytes in upper case, and a bitmap with a byte too many, are refused, so that a path
    // has one accepted text.
    EXPECT_FALSE(tree::verify_co_path(root, {}, tree::empty, {top, {"AB" + to_hex(sibling).substr(2)}}));
    EXPECT_FALSE(tree::verify_co_path(root, {}, tree::empty, {top + "00", {to_hex(sibling)}}));
}

} // namespace
} // namespace velith::kt
