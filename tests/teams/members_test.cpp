/*
 * Follows a team's members from invitation through acceptance to removal and the rotation of the
 * key. An inviter must have opened the team and gets a sealed key for the invitee, whose device
 * checks it against the signed chain before accepting it. Rotation then makes a new key for the
 * members the chain lists, re-wraps the entries, and leaves the old state in place if it fails.
 * The tests play both sides by switching accounts with become, and share the fixture's chain,
 * wraps and invitations. The last ones add a public log of keys and an account that changes in the
 * middle of a check.
 */
#include "fingerprints/commands/commands.h"
#include "fingerprints/manager.h"
#include "team_commands.h"
#include "teams/invites.h"
#include "teams/team_payload.h"

namespace velith::teams {
namespace {

const std::string is_member =
    "This account is a member of the team; it leaves the team instead of declining an invitation.";
const std::string not_listed = "The team's key chain does not list this member";
const std::string does_not_open = "Decryption failed. The password may be incorrect.";

// The results are filled by position, so a member moved in its struct would put its value under
// the wrong name in this text. A head without a key version is written with null.
TEST(TeamInvites, AreAnsweredWithEveryMemberInItsPlace) {
    EXPECT_EQ(json::to_text(CreateInviteBlobResult{"b", "n"}), R"({"inviteBlob":"b","inviteBlobNonce":"n"})");
    const AcceptTeamInviteResult accepted{{"k", "n", 2}, {{.seq = 7, .hash = "h"}, 2, "u1", true}};
    EXPECT_EQ(json::to_text(accepted), R"({"encryptedTek":"k","tekNonce":"n","tekVersion":2,"verification":{)"
                                       R"("head":{"seq":7,"hash":"h","tekVersion":null,"firstUse":false},)"
                                       R"("tekVersion":2,"keySignerUserId":"u1","firstUse":true}})");
}

TEST_F(TeamCommands, InviteSomebodyWhoDeclinesAndThenAccepts) {
    const auto decline = [&] { return ask_with_input("tm_sign_own_chain_revoke", usual()); };
    // The fixture has loaded a key, but one that isn't proven, and such a key may not be passed
    // on. Opening the team proves it, and the plain load of the same key that follows doesn't undo
    // that.
    EXPECT_EQ(blob_for(bob_).refusal(),
              "This team's key is not unlocked on this device. Open the team once, then invite.");
    EXPECT_EQ(open().text, R"("Ops")");
    load().value(); // the key stays proven
    const auto host = new_host();
    invite(bob_);

    become(bob_);
    EXPECT_EQ(ask_with_input("tm_decrypt_pending_invite_team_name", join_data()).text, R"("Ops")");
    // An invitation shows the team's name to the invitee before they accept, but not its entries.
    EXPECT_FALSE(opens(host));
    add(decline());

    become(ann_);
    EXPECT_EQ(decline().refusal(), is_member); // the founder, even without a loaded key
    open().value();
    invite(bob_);

    become(bob_);
    // This link isn't added to the chain, so the invitation still stands and can be accepted next.
    EXPECT_EQ(decline().refusal(), passed);
    EXPECT_EQ(accept()["verification"].find("firstUse")->boolean(), false);
    // Accepting stores no pin; Bob's device has just the key it was given, and the open that
    // follows does the rest.
    EXPECT_EQ(rows("team_chain_pin:bob"), "");
    EXPECT_EQ(open().text, R"("Ops")");
    EXPECT_TRUE(opens(host));
    // Once the team is open on his device, Bob can't decline any more. Accepting again is refused
    // as well, since a device that holds a key wants an earlier wrap of its own to check the new
    // one against.
    EXPECT_EQ(decline().refusal(), is_member);
    EXPECT_EQ(accept().refusal(), "This device already holds a key of this team; its new key needs your own "
                                  "earlier key to check against");
    EXPECT_EQ(sign_grant(cy_).refusal(), "Only an owner or admin may change this team's members");
    EXPECT_EQ(rotate({}).refusal(), "Only an owner or admin may change this team's members");
    // An ordinary member may sign one kind of change: their own removal.
    EXPECT_EQ(sign(RevokedMember{"bob"}).refusal(), passed);
}

TEST_F(TeamCommands, AcceptOnlyTheKeyThatTheChainVouchesFor) {
    open().value();
    // The chain before Bob was added, used below to show an invitation that the chain doesn't
    // support.
    const auto root = chain_;
    invite(bob_);
    const auto binding = verify_team_chain("t1", chain_, {})->binding();
    // Sealed by Ann for Bob with the right binding, but around a different key. It opens without
    // trouble, so the comparison with the chain's commitment is what must refuse it.
    const auto other_key = crypto::create_invite_blob(
        counting_key().as_array(),
        {ann_.x25519.encrypted_private_key, ann_.x25519.private_key_nonce, ann_.dek.as_array()},
        bob_.x25519.public_key, {binding, "ann", "bob"});
    become(bob_);
    // One change to a good request per row. Without an earlier key Bob has to agree to trust on
    // first use; the first row withdraws that, and the second offers Ann's wrap as his earlier
    // key, which his account can't open. Naming Cy as the inviter fails too, as the seal is tied
    // to Ann.
    const std::pair<json::Object, std::string> rows[] = {
        {{{"trustOnFirstUse", false}},
         "This team's new key cannot be checked: the server holds no earlier key of yours for it"},
        {{{"anchor", wraps_["ann"]}}, does_not_open},
        {{{"keyChain", as_json(root)}},
         "This team's key chain does not list you as a member; ask an owner or admin to invite you again"},
        {{{"inviterUserId", nullptr}},
         "This team key cannot be checked: the server did not say who sealed it"},
        {{{"inviterUserId", "cy"}}, does_not_open},
        {{{"inviterPublicKey", base64::encode(Bytes(32))}}, "Key derivation failed."},
        {*as_json(other_key.value()).object(),
         chain_refusal + "the key is not the one the chain commits to for v1"},
    };
    // The row is merged last, so its own trustOnFirstUse replaces the true given here.
    for (const auto& [change, refusal] : rows)
        EXPECT_EQ(accept(with({{"trustOnFirstUse", true}}, change)).refusal(), refusal);
    EXPECT_EQ(
        ask_with_input("tm_decrypt_pending_invite_team_name", with(join_data(), {{"inviterUserId", nullptr}}))
            .refusal(),
        "The server did not say who sent this invitation");
}

TEST_F(TeamCommands, RotateTheKeyAwayFromWhoeverWasRemoved) {
    open().value();
    invite(bob_);
    invite(cy_);
    const auto host = new_host();
    for (const auto* person : {&bob_, &cy_}) {
        become(*person);
        accept().value();
    }
    // Three links, the root, Bob and Cy, kept for Bob to come back with after his removal.
    const auto before = chain_;
    become(ann_);
    open().value();
    add(sign(RevokedMember{"bob"}));
    // One person who isn't in the chain stops the whole rotation, though Cy is a proper member,
    // and the version stays at 1.
    EXPECT_EQ(rotate({keys_of(cy_), keys_of(bob_)}, {host}).refusal(), not_listed);
    EXPECT_EQ(version(), 1);

    // Kept because the rotation replaces Ann's wrap with one of the new key.
    const auto old_wrap = wraps_["ann"];
    const auto rotated = rotate({keys_of(ann_), keys_of(cy_)}, {host});
    EXPECT_EQ(version(), 2);
    // Ann and Cy were given, yet one member comes back: the person rotating isn't among the
    // members in the reply.
    EXPECT_EQ(rotated["members"].array()->size(), 1u);
    // Still the head from Ann's last open. The removal is link 4, and neither signing it nor
    // rotating moves the pin.
    EXPECT_TRUE(rows("team_chain_pin:ann").contains(R"("seq":3,)"));
    // The reply has just the fields that changed, so they are laid over the old entry. The
    // hostname hash is null, as this entry isn't a fingerprint.
    const auto new_host = with(host, *rotated["entries"].array()->at(0).object());
    EXPECT_TRUE(new_host.find("hostnameHash")->is_null());
    EXPECT_TRUE(opens(new_host));
    EXPECT_FALSE(opens(host));
    // Ann's device retired the old key when it rotated, so it can still move a write made under it
    // to the new one.
    EXPECT_TRUE(opens(with(host, object_of(act("tm_bind_team_write", host)))));
    EXPECT_EQ(load(old_wrap).refusal(), chain_refusal + "v1 is not the team's current key (v2)");
    EXPECT_EQ(open().text, R"("Ops")");

    // Cy was away, and still has a write under the old key.
    become(cy_);
    // Cy's wrap of version 1 serves as the earlier key that the new one is checked against. It has
    // to be read before accepting.
    const auto anchor = wraps_["cy"];
    EXPECT_EQ(accept({{"anchor", anchor}})["tekVersion"], 2);
    // A key can be retired only beside a loaded one, so the open has to come first. Until then a
    // write under the old key can't be moved; after it the answer is true when the key was added
    // and false when it was already there.
    EXPECT_EQ(act("tm_retire_team_key", anchor).refusal(), "Team key not loaded: t1");
    EXPECT_EQ(open().text, R"("Ops")");
    EXPECT_TRUE(opens(new_host));
    EXPECT_EQ(act("tm_bind_team_write", host).refusal(), does_not_open);
    EXPECT_EQ(act("tm_retire_team_key", anchor).text, "true");
    EXPECT_EQ(act("tm_retire_team_key", anchor).text, "false");
    EXPECT_TRUE(opens(with(host, object_of(act("tm_bind_team_write", host)))));

    become(bob_);
    // The chain from before his removal still loads version 1 for Bob, but that key doesn't open
    // what was wrapped under version 2.
    load({{"keyChain", as_json(before)}}).value();
    EXPECT_FALSE(opens(new_host));
}

TEST_F(TeamCommands, RotateAllOrNothing) {
    add(sign_grant(bob_));
    const auto host = new_host();
    const auto zero_list = crypto::sign_signed_key_list(bob_.signing, "bob", {}, 1).value();
    const auto zero_key = with(keys_of(bob_), {{"x25519PublicKey", base64::encode(Bytes(32))},
                                               {"signedKeyList", as_json(zero_list)}});
    // The failures lie at different points: an entry, the team's name, and the sealing for a
    // member. After each of them version 1 must still be current and open the entry, since a
    // half-finished rotation would leave entries that no key of the device opens.
    const std::pair<json::Object, std::string> rows[] = {
        {{{"entries", json::Array{with(host, {{"kind", "fingerprint"}, {"payloadAad", nullptr}})}}},
         "Fingerprint h1 needs its payload to be re-keyed"},
        {{{"encryptedPayload", "AAAA"}},
         "Payload decryption failed: Decryption failed: Authentication tag invalid or wrong key"},
        {{{"members", json::Array{zero_key}}}, "Key derivation failed."},
    };
    for (const auto& [change, refusal] : rows) {
        EXPECT_EQ(rotate({}, {}, change).refusal(), refusal);
        EXPECT_EQ(version(), 1);
        EXPECT_TRUE(opens(host));
    }
}

// Else one such entry would leave the team's key to the member who wrote it, also once they are removed.
TEST_F(TeamCommands, RotateOverEntriesThatNobodyCanRead) {
    for (const auto* member : {"cekNonce", "encryptedCek"})
        for (const auto* text : {"AAAA", "none"}) {
            const auto host = new_host();
            const auto broken = with(host, {{member, text}});
            const auto rotated = rotate({}, {broken, host});
            const auto entries = rotated["entries"];
            // The broken entry comes back in its place with its text unchanged, and the good one
            // behind it is re-wrapped as usual.
            EXPECT_EQ(*entries.array()->at(0).find(member), text);
            EXPECT_TRUE(opens(with(host, *entries.array()->at(1).object())));
        }
}

// Bob joined with his real keys, and the server has no log that could prove any.
TEST_F(TeamCommands, RotateOnlyForTheKeysThatTheChainKnows) {
    open().value();
    invite(bob_);
    // Has Bob's id but newly made keys, which are not the ones his grant put into the chain.
    const Person false_bob("bob");
    const auto honest = keys_of(bob_);
    const json::Value false_key = false_bob.x25519.public_key;
    // The false keys with their own list, the same without a list, Bob's real list beside a false
    // key, and Cy's real list and key under Bob's name. The chain's record of Bob refuses them
    // without help from a log.
    const json::Object lies[] = {
        keys_of(false_bob),
        with(keys_of(false_bob), {{"signedKeyList", nullptr}}),
        with(honest, {{"x25519PublicKey", false_key}}),
        with(honest, {{"signedKeyList", as_json(cy_.list)}, {"x25519PublicKey", cy_.x25519.public_key}}),
    };
    for (const auto& lie : lies) {
        EXPECT_TRUE(rotate({lie}).refusal().contains("not the ones the team knows them by"))
            << json::write(lie);
        EXPECT_EQ(version(), 1);
    }
    for (const auto* person : {&ann_, &bob_})
        join_cloud(*person);
    // The log now confirms the false keys, and the rotation is still refused: the log doesn't
    // outweigh the chain. It passes once Bob's real list is published again, when log and chain
    // agree.
    log_.publish("bob", false_bob.list);
    EXPECT_TRUE(rotate({keys_of(false_bob)}).refusal().contains("not the ones the team knows them by"));
    log_.publish("bob", bob_.list);
    EXPECT_EQ(rotate({keys_of(bob_)})["tekVersion"], 2);
}

TEST_F(TeamCommands, RotateLookupHashesAndKeepThePayloadAndTheFirstUse) {
    manage<fingerprints::FingerprintManagerState>(key_manager::ResetStep::fingerprints);
    fingerprints::register_commands(commands_);
    const json::Object endpoint{
        {"hostname", "db.example"}, {"port", 22}, {"fingerprint", "x"}, {"algorithm", "a"}};
    const auto record = with(object_of(ask_with_input("fingerprint_encrypt", with(usual(), endpoint))),
                             {{"kind", "fingerprint"}});
    // Has a field beyond the name and the date, to show that rotation carries the text over as it
    // is instead of writing it anew from the fields it knows.
    const std::string text = R"({"name":"Ops","createdAt":1,"colour":"red"})";
    // Copied before the rotation replaces the loaded key.
    const auto old_key = *teams_.lock()->get_tek("t1");
    payload_ = *as_json(seal_team_payload(as_bytes(text), old_key.as_array(), "t1").value()).object();
    teams_.lock()->set_first_use("t1", true);

    // A good record, one whose bound text is damaged, and one with the same endpoint under another
    // id. None of them stops the rotation, while a missing payloadAad does, as RotateAllOrNothing
    // shows.
    const auto rotated =
        rotate({}, {record, with(record, {{"payloadAad", "damaged"}}), with(record, {{"id", "twin"}})});
    const auto entries = *rotated["entries"].array();
    // The lookup hash depends on the team's key, so the rotated one must match what the lookup
    // command now answers, and differ from the one before. A record whose payload can't be opened
    // gets null.
    EXPECT_EQ(*entries.at(0).find("hostnameHash"), act("fingerprint_hostname_hash", endpoint).value());
    EXPECT_NE(*entries.at(0).find("hostnameHash"), *record.find("hostnameHash"));
    EXPECT_TRUE(entries.at(1).find("hostnameHash")->is_null());
    EXPECT_TRUE(
        entries.at(2).find("hostnameHash")->is_null()); // no two of a team's entries can have the same
    const auto sealed = rotated.as<TeamPayloadEncryptResult>();
    const auto new_key = *teams_.lock()->get_tek("t1");
    EXPECT_EQ(
        as_text(
            read_team_payload(sealed.encryptedPayload, sealed.payloadNonce, new_key.as_array(), "t1")->text),
        text);
    EXPECT_EQ(load()["firstUse"], true);
}

TEST_F(TeamCommands, GiveNoKeyToKeysThatTheLogDoesNotHold) {
    open().value();
    for (const auto* person : {&ann_, &bob_})
        join_cloud(*person);
    const Person false_bob("bob");
    EXPECT_EQ(blob_for(false_bob).refusal(), not_confirmed);
    EXPECT_EQ(sign_grant(false_bob).refusal(), not_confirmed);
    // The key and the list disagree with each other, which is found without the log. With no list
    // at all, the next case, even Bob's real key isn't confirmed.
    EXPECT_EQ(sign(ChainMember{"bob", false_bob.signing_key}, {{"granteeSignedKeyList", as_json(bob_.list)}})
                  .refusal(),
              "This person's signing key is not the one their signed key list holds");
    EXPECT_EQ(sign(ChainMember{"bob", bob_.signing_key}).refusal(), not_confirmed);
    invite(bob_);
    EXPECT_EQ(rotate({keys_of(false_bob)}).refusal(), not_confirmed);
    EXPECT_EQ(version(), 1);

    // Somebody who has published nothing yet can still be a member.
    EXPECT_EQ(
        sign(ChainMember{"cy", cy_.signing_key}, {{"granteeKeyTransparency", as_json(log_.look_up("cy"))}})
            .refusal(),
        passed);
    become(bob_);
    // The recipient checks as well: an inviter's key that the log doesn't confirm is refused even
    // with trust on first use. Without that change the same invitation is accepted.
    EXPECT_EQ(accept({{"trustOnFirstUse", true}, {"inviterPublicKey", cy_.x25519.public_key}}).refusal(),
              not_confirmed);
    EXPECT_EQ(accept().refusal(), passed);
}

TEST_F(TeamCommands, GiveNothingWhenTheAccountChangesDuringACheck) {
    open().value();
    for (const auto* person : {&ann_, &bob_, &cy_})
        join_cloud(*person);
    invite(bob_);
    const std::function<Reply()> calls[] = {[&] { return blob_for(cy_); }, [&] { return sign_grant(cy_); },
                                            [&] { return rotate({keys_of(bob_)}); },
                                            [&] { return accept(); }};
    // The accepting call below runs as Ann, so she needs an invitation to send along, if only
    // Bob's, to get as far as the check.
    blobs_["ann"] = blobs_["bob"];
    for (const auto& call : calls) {
        // The call before has left Cy signed in, so each round starts again with Ann and an open
        // team.
        become(ann_);
        open().value();
        // The account is compared again after the check, so an answer prepared for Ann isn't given
        // out once Cy is signed in.
        switch_account_during_next_check(cy_);
        EXPECT_EQ(call().refusal(), stale_owner);
    }
}

} // namespace
} // namespace velith::teams
