/*
 * Checks which team key chains are verified or refused, and which links may be made. Each fixture
 * starts with a root by ann and a second link that adds bob. Tests lengthen that chain with the
 * functions that make links, or change a link and sign it again, so that the rule in question
 * refuses it and not its signature. Refusals are compared as whole texts, so it matters which rule
 * is checked first. Pins stand for what a device saw earlier, stubs for links of which only number
 * and digest are left.
 */
#include "support/keys.h"
#include "team_keys/chain_encoding.h"
#include "team_keys/new_links.h"
#include "utils/base64.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::teams {
namespace {

using test::counting_key;
using test::data_key;

// Begins the refusals of a chain. Those of a link that can't be made, such as for a missing admin,
// come without it.
const std::string refused = "Team key chain refused: ";

// The seed fills all 32 bytes of the private key, so a signer has the same key in each run. The
// same id with another seed makes an impostor.
LinkSigner signer(const char* user_id, std::uint8_t seed) {
    return {user_id, crypto::SigningKey(crypto::SecureBytes(Bytes(32, seed)).as_array())};
}

ChainMember member(const LinkSigner& person, bool admin) {
    return {person.user_id, base64::encode(person.key.public_key()), admin};
}

// Success reads as "none", so a table can list accepted and refused cases side by side.
template <class T>
std::string refusal_of(const Result<T, std::string>& result) {
    return result ? "none" : result.error();
}

// Ann has made the team and added Bob, who is no admin.
class KeyChains : public testing::Test {
  protected:
    // The root is already in chain_ here, since members are initialized before this body runs.
    KeyChains() { add(member_link(verified(), ann_, member(bob_, false))); }

    // Only for chains that must verify. Tests of a refusal call verify_team_chain() themselves.
    VerifiedChain verified(const std::optional<PinnedHead>& pin = {}) const {
        return verify_team_chain("t1", chain_, pin).value();
    }

    void add(const Result<TeamKeyLink, std::string>& link) { chain_.push_back(link.value()); }

    // A draft of the link after the head, with the head's members and key. It still carries the
    // head's signature, so it needs signed_link() once it has been changed.
    TeamKeyLink next() const {
        auto link = verified().head;
        ++link.seq;
        link.prevHash = verified().head_hash;
        return link;
    }

    // Numbers start at 1: pin_at(2) is for chain_[1]. That entry must be a whole link, as a stub
    // has no link().
    PinnedHead pin_at(std::uint32_t seq, bool first_use = false) const {
        const auto& link = *chain_[seq - 1].link();
        return {seq, link_hash("t1", link), link.tekVersion, first_use};
    }

    // As a server that no longer keeps the first links.
    KeyChain with_stubs(std::size_t count) const {
        auto chain = chain_;
        for (auto& entry : std::span(chain).first(count)) {
            // A copy, because the assignment below replaces the entry that link() points into.
            const auto link = *entry.link();
            entry = LinkStub{link.seq, digest_of(signing_encoding("t1", link), link.signature)};
        }
        return chain;
    }

    // The signers stand before chain_, whose root is signed by ann_ as it is initialized.
    const LinkSigner ann_ = signer("ann", 1), bob_ = signer("bob", 2), cy_ = signer("cy", 3);
    KeyChain chain_{root_link("t1", ann_, counting_key().as_array())};
};

// The other tests would pass after a change of the encoding, since they make and verify links with
// the same code. These fixed values would not, and neither would chains that are already stored.
TEST_F(KeyChains, HaveTheirKnownEncoding) {
    EXPECT_EQ(chain_[0].link()->tekCommitment, "Dw8zSzXlhP+eIoApnWQlpR2wv9f+TW6mhgvx0j8yvAo=");
    EXPECT_EQ(verified().key_links.at(0).hash, "mka1ZeABHSIlz7HlxiqhYkhGPNJuSd7XHbEUz3Dw5Qk=");
    EXPECT_EQ(json::to_text(verified().summary(true)),
              R"({"head":{"seq":2,"hash":"QlvVuuo+m2MZXHSAKh1X6lg8yDA3JKiYRRPUZjhLJqY=","tekVersion":null,)"
              R"("firstUse":false},"tekVersion":1,"keySignerUserId":"ann","firstUse":true})");
}

TEST_F(KeyChains, AreRefusedAtTheFirstRuleThatALinkBreaks) {
    const std::string malformed_list = "malformed member list";
    const std::string version = "its key version does not follow";
    const std::string only_leave = "signed by a member who may only take themselves out";
    // Well formed, but not the commitment to the current key, which may not change while the
    // version stays.
    const auto other_commitment = base64::encode(Bytes(32));
    // Signs as ann with another key. In the last row the link even lists that key, and is refused
    // all the same: the key that counts is the one listed before.
    const auto false_ann = signer("ann", 9);
    const auto nobody = signer("", 9);
    using Link = TeamKeyLink;
    // Each row changes the draft of link 3 and names its signer. In the list m[0] is ann, the only
    // admin, and m[1] is bob. It must be sorted, without repeated or empty ids, with valid keys
    // and at least one admin. Bob, who is no admin, may not add cy, raise himself or replace the
    // list, and even when he takes himself out he may not raise the key version along with it.
    const std::tuple<const LinkSigner&, std::function<void(Link&, ChainMembers&)>, std::string> rows[] = {
        {ann_, [](Link& l, auto&) { ++l.seq; }, "out of order"},
        {ann_, [](Link&, auto& m) { m.clear(); },
         "it lists no members (a link from before key transparency phase 5)"},
        {ann_, [](Link&, auto& m) { std::swap(m[0], m[1]); }, malformed_list},
        {ann_, [](Link&, auto& m) { m[1].userId = "ann"; }, malformed_list},
        {ann_, [](Link&, auto& m) { m[0].userId = ""; }, malformed_list},
        {ann_, [](Link&, auto& m) { m[1].signingPublicKey = base64::encode(Bytes(32)); }, malformed_list},
        {ann_, [](Link&, auto& m) { m[0].admin = false; }, malformed_list},
        {ann_, [](Link& l, auto&) { l.tekCommitment.pop_back(); }, "malformed"},
        {ann_, [](Link& l, auto&) { l.tekVersion = INT32_MIN; }, "malformed"},
        {nobody, [](Link&, auto&) {}, "malformed"},
        {ann_, [&](Link& l, auto&) { l.prevHash = pin_at(1).hash; }, "it does not follow the link before"},
        {ann_, [](Link& l, auto&) { l.tekVersion = INT32_MAX; }, version},
        {ann_, [&](Link& l, auto&) { l.tekCommitment = other_commitment; }, version},
        {cy_, [&](Link&, auto& m) { m.push_back(member(cy_, true)); },
         "signed by somebody who may not sign it"},
        {bob_, [&](Link&, auto& m) { m.push_back(member(cy_, false)); }, only_leave},
        {bob_, [](Link&, auto& m) { m[1].admin = true; }, only_leave},
        {bob_, [&](Link&, auto& m) { m = {member(false_ann, true)}; }, only_leave},
        {bob_, [](Link& l, auto& m) { m.pop_back(), ++l.tekVersion; }, only_leave},
        {false_ann, [&](Link&, auto& m) { m[0] = member(false_ann, true); }, "bad signature"},
    };
    for (const auto& [by, change, reason] : rows) {
        // A fresh draft for each row, so that the changes don't add up.
        auto link = next();
        change(link, link.members.value);
        auto chain = chain_;
        chain.push_back(signed_link("t1", link, by));
        EXPECT_EQ(refusal_of(verify_team_chain("t1", chain, {})), refused + "link 3: " + reason);
    }
}

TEST_F(KeyChains, AreRefusedForTheirBeginningOrTheirEnd) {
    auto root = *chain_[0].link();
    // A root has to begin with key version 1.
    root.tekVersion = 2;
    const auto stub = with_stubs(1)[0];
    // Stubs may only stand at the beginning, and never for the whole chain. The team's id is part
    // of what is signed, so the links of t1 fail as those of t2. A stub's digest is not the link's
    // hash: with the hash in its place, link 2 no longer follows. In the last row no earlier list
    // is left, yet bob may not sign, as the link lists him without admin.
    const std::tuple<const char*, KeyChain, const char*> rows[] = {
        {"", {}, "no team id"},
        {"t1", {}, "the team has no key chain"},
        {"t1", with_stubs(2), "the head of the chain was dropped"},
        {"t2", chain_, "link 1: bad signature"},
        {"t1", {chain_[1]}, "link 1: out of order"},
        {"t1", {chain_[0], with_stubs(2)[1], signed_link("t1", next(), ann_)}, "link 2: out of order"},
        {"t1", {LinkStub{1, "AAAA"}, chain_[1]}, "link 1: malformed"},
        {"t1", {LinkStub{1, pin_at(1).hash}, chain_[1]}, "link 2: it does not follow the link before"},
        {"t1", {signed_link("t1", root, ann_)}, "link 1: its key version does not follow"},
        {"t1",
         {stub, signed_link("t1", *chain_[1].link(), bob_)},
         "link 2: signed by somebody who may not sign it"},
    };
    for (const auto& [team_id, chain, reason] : rows)
        EXPECT_EQ(refusal_of(verify_team_chain(team_id, chain, {})), refused + reason);
}

TEST_F(KeyChains, TakeNoLinkWithOneByteChanged) {
    const auto text = json::to_text(chain_);
    for (std::size_t i = 0; i < text.size(); ++i) {
        auto changed = text;
        // Flips one of the lower seven bits, a different one from byte to byte: at i = 9 it is bit
        // 2, a change by 4. The text stays ASCII, so it is refused for its content and not as
        // broken UTF-8.
        changed[i] ^= 1 << i % 7;
        const auto chain = json::read<KeyChain>(changed);
        EXPECT_FALSE(chain && verify_team_chain("t1", *chain, {})) << changed;
    }
    // Without this the loop would also pass if no chain survived the way through JSON.
    EXPECT_TRUE(verify_team_chain("t1", json::read<KeyChain>(text).value(), {}));
}

TEST_F(KeyChains, MustExtendThePin) {
    // Link 3 brings key version 2, which the pins below count on.
    add(rotation_link(verified(), ann_, data_key().as_array()));
    const auto does_not_extend = refused + "it does not extend the chain this device verified before";
    // Number, hash and key version must all agree. The refused pins lie beyond the end, have the
    // hash of another link, or name version 3 where link 3 has 2.
    const std::pair<PinnedHead, std::string> rows[] = {
        {pin_at(1), "none"},
        {pin_at(3), "none"},
        {{4, pin_at(3).hash, 2}, does_not_extend},
        {{2, pin_at(1).hash, 1}, does_not_extend},
        {{3, pin_at(3).hash, 3}, does_not_extend},
    };
    // The pin to link 1 also holds when that link is only a stub.
    for (const auto& chain : {chain_, with_stubs(2)})
        for (const auto& [pin, refusal] : rows)
            EXPECT_EQ(refusal_of(verify_team_chain("t1", chain, pin)), refusal) << pin.seq;
}

TEST_F(KeyChains, RestOnFirstUseWhenTheirRootIsGone) {
    add(rotation_link(verified(), ann_, data_key().as_array()));
    // Links 1 and 2 are stubs here, so the rotation is the only whole link.
    const auto dropped = [&](const std::optional<PinnedHead>& pin) {
        return verify_team_chain("t1", with_stubs(2), pin).value();
    };
    const auto stale = refused + std::string(stale_pin_reason);
    // A root that is present outweighs the pin's own flag. Without it the flag of a pin to the
    // head is taken over, and having no pin means first use.
    EXPECT_EQ(verified(pin_at(1, true)).trust_on_first_use(), false);
    EXPECT_EQ(dropped({}).trust_on_first_use(), true);
    EXPECT_EQ(dropped(pin_at(3, true)).trust_on_first_use(), true);
    EXPECT_EQ(dropped(pin_at(3, false)).trust_on_first_use(), false);
    // This pin is to a stub, older than the first whole link, so it can't vouch for the members
    // listed there.
    EXPECT_EQ(refusal_of(dropped(pin_at(2)).trust_on_first_use()),
              stale + "; accepting needs this device to forget what it saw");

    const auto dek = test::vault_key().as_array();
    // The team's key as this account would have stored it: sealed under dek, bound to the whole
    // chain and to the flag, for key version 2.
    const auto wrap = [&](bool first_use) {
        const auto sealed =
            crypto::wrap_tek_as(data_key().as_array(), dek, verified().binding(), first_use).value();
        return OwnKeyWrap{base64::encode(sealed.sealed), base64::encode(sealed.nonce), 2};
    };
    // The account's own wrap settles what the old pin could not, but only if it doesn't rest on a
    // first use itself.
    EXPECT_FALSE(open_own_wrap(dropped(pin_at(2)), dek, wrap(false)).value().first_use);
    EXPECT_TRUE(open_own_wrap(verified(), dek, wrap(true)).value().first_use);
    EXPECT_EQ(refusal_of(open_own_wrap(dropped(pin_at(2)), dek, wrap(true))),
              stale + "; the key offered instead rests on another device's first use");
    // The link that brought v1 is a stub by now. That is noticed before the empty wrap is looked
    // at.
    EXPECT_EQ(refusal_of(open_own_wrap(dropped({}), dek, {"", "", 1})),
              refused + "it has no key link for v1, the key this account holds");
    // With all links present v1 is found, and the nonce is next: "AAAA" is only 3 bytes.
    EXPECT_EQ(refusal_of(open_own_wrap(verified(), dek, {"", "AAAA", 1})), "Invalid TEK nonce length");

    // A link that the server hangs behind the stubs verifies, but no wrap is bound to it.
    auto forged = with_stubs(2);
    auto link = *forged[2].link();
    // Cy lists herself as admin and signs. With only stubs before it, there is no earlier list to
    // refuse her.
    link.members.value.push_back(member(cy_, true));
    forged[2] = signed_link("t1", link, cy_);
    EXPECT_EQ(refusal_of(open_own_wrap(verify_team_chain("t1", forged, pin_at(2)).value(), dek, wrap(false))),
              "Decryption failed. The password may be incorrect.");
}

TEST_F(KeyChains, GetOnlyLinksThatTheirSignerMaySign) {
    const std::string no_member = "You are not a member in this team's key chain";
    const std::string no_admin = "Only an owner or admin may change this team's members";
    const std::string keeps_admin = "The team's key chain must keep an owner or admin";
    const auto false_ann = signer("ann", 9);
    // An impostor with ann's id is treated as a stranger, since the key has to match too. Ann is
    // the only admin, so she can neither leave nor give up that role.
    const std::tuple<const LinkSigner&, MemberChange, std::string> rows[] = {
        {cy_, RevokedMember{"cy"}, no_member},
        {false_ann, RevokedMember{"bob"}, no_member},
        {bob_, RevokedMember{"ann"}, no_admin},
        {bob_, member(bob_, true), no_admin},
        {ann_, RevokedMember{"cy"}, "The team's key chain does not list this member"},
        {ann_, ChainMember{"cy", base64::encode(Bytes(32))}, "This member has no valid signing key"},
        {ann_, member(bob_, false), "The team's key chain already lists this member"},
        {ann_, RevokedMember{"ann"}, keeps_admin},
        {ann_, member(ann_, false), keeps_admin},
    };
    for (const auto& [by, change, refusal] : rows)
        EXPECT_EQ(refusal_of(member_link(verified(), by, change)), refusal);

    // Ids are ordered by their bytes.
    const auto accented = signer("\xc3\xa9", 4), early = signer("Zed", 5);
    add(member_link(verified(), ann_, member(accented, false)));
    // Zed has to be an admin before ann leaves, or the chain would be left without one.
    add(member_link(verified(), ann_, member(early, true)));
    // Bob needs no admin to take himself out.
    add(own_revoke_link(verified(), bob_));
    add(own_revoke_link(verified(), ann_));
    EXPECT_EQ(verified().head.members.value, (ChainMembers{member(early, true), member(accented, false)}));
}

TEST_F(KeyChains, KnowOnlyTheCurrentKeyAndHaveALastVersion) {
    EXPECT_EQ(refusal_of(verified().check_current_key(2, counting_key())),
              refused + "v2 is not the team's current key (v1)");
    EXPECT_EQ(refusal_of(verified().check_current_key(1, data_key())),
              refused + "the key is not the one the chain commits to for v1");
    // Only a stub before it lets a link jump to the last version: behind a whole root it would be
    // refused, as its version doesn't follow. The rotation then has to refuse, since one more
    // would overflow.
    auto link = *chain_[1].link();
    link.tekVersion = INT32_MAX;
    chain_ = {with_stubs(1)[0], signed_link("t1", link, ann_)};
    EXPECT_EQ(refusal_of(rotation_link(verified(), ann_, data_key().as_array())),
              "The team's key has reached its last version");
}

TEST(ChainEntries, AreToldApartByTheirKeys) {
    const std::string link =
        R"("seq":1,"prevHash":"","tekVersion":1,"tekCommitment":"","signerUserId":"","signature":"")";
    const std::string neither = "data did not match any variant of untagged enum ChainEntry";
    // A link may carry an unknown key and lack "members", but not have null there. A stub takes no
    // key besides its two. 4294967296 is 2^32, one more than a 32-bit number holds.
    const std::pair<std::string, std::string> rows[] = {
        {link, "link"},
        {link + R"(,"digest":"d")", "link"},
        {R"("seq":1,"digest":"d")", "stub"},
        {R"("seq":1,"digest":"d","prevHash":"")", neither},
        {R"("seq":4294967296,"digest":"d")", neither},
        {link + R"(,"members":null)", neither},
    };
    for (const auto& [members, kind] : rows) {
        const auto entry = json::read<ChainEntry>("{" + members + "}");
        // A parse error stands for itself, so one column covers all three outcomes.
        EXPECT_EQ(!entry ? entry.error() : entry->link() ? "link" : "stub", kind) << members;
    }
}

} // namespace
} // namespace velith::teams
