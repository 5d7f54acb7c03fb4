/*
 * Runs the team key commands through the TeamCommands fixture, which supplies the requests from a
 * chain of signed links, wrapped keys and a sealed team name. A command checks the chain against
 * the pin, the head this device stored earlier in its cache, and against the key it has loaded,
 * before it hands out or keeps anything. Loading or opening a team comes first, signing adds links
 * that the tests append to chain_, and become switches to another person's account. The tests
 * follow the pin through restarts, refusals, failed writes and the one way to forget it, and check
 * that commands work for the account they name.
 */
#include "crypto/teams.h"
#include "support/comes_true.h"
#include "team_commands.h"
#include "teams/team_payload.h"

#include <future>

namespace velith::teams {
namespace {

const std::string does_not_extend =
    chain_refusal + "it does not extend the chain this device verified before";
const std::string may_not_forget =
    "This device forgets what it verified of a team only after it refused the team's key over it";

TEST_F(TeamCommands, LoadANewTeamAndPinItsRoot) {
    const auto hash = link_hash("t1", *chain_[0].link());
    // The reply gives the key version beside the head and leaves the head's own as null, while the
    // stored pin has it inside the same object. Both texts are compared in full, so a renamed or
    // reordered member fails here.
    EXPECT_EQ(
        load().text,
        R"({"head":{"seq":1,"hash":")" + hash +
            R"(","tekVersion":null,"firstUse":false},"tekVersion":1,"keySignerUserId":"ann","firstUse":false})");
    EXPECT_EQ(rows("team_"),
              R"(team_chain_pin:ann:t1={"seq":1,"hash":")" + hash + R"(","tekVersion":1,"firstUse":false})");
    EXPECT_EQ(act("tm_get_team_status").text,
              R"({"teamId":"t1","isLoaded":true,"tekVersion":1,"role":"owner"})");
    EXPECT_EQ(act("tm_get_loaded_teams").text, R"(["t1"])");
    EXPECT_EQ(load({{"role", "Boss"}}).refusal(), "Invalid role: Boss");
    EXPECT_EQ(act("tm_generate_team_tek_passwordless", {{"teamId", ""}}).refusal(),
              "Invalid key: A team key needs its team id");

    // A team that was left takes its key along, and leaves its pin.
    const auto host = new_host();
    // After either command the key is gone, so the role can't be set and an entry doesn't open.
    // The next round loads again, which the remaining pin permits as it is of the same chain.
    for (const char* unload : {"tm_unload_team_key", "tm_unload_all_team_keys"}) {
        load().value();
        EXPECT_EQ(act("tm_is_team_loaded").text, "true");
        EXPECT_EQ(act(unload).text, "null");
        EXPECT_EQ(act("tm_get_team_status").text,
                  R"({"teamId":"t1","isLoaded":false,"tekVersion":null,"role":null})");
        EXPECT_EQ(act("tm_set_team_role", {{"role", "admin"}}).text, "false");
        EXPECT_FALSE(opens(host));
    }
    EXPECT_NE(rows("team_"), "");
    // Without the session the account's data key is gone, and with it the means to open the
    // wrapped team key.
    account_.lock()->clear_session_keeping({});
    EXPECT_EQ(load().refusal(), "User not logged in - DEK not available");
}

// Uses a fixed link hash and a fixed sealed name, so a change to how links are hashed or names are
// sealed fails here instead of on teams that already exist.
TEST_F(TeamCommands, LoadTheKnownChainWithItsKnownPayload) {
    const auto root = root_link("t1", {"ann", ann_.signing}, counting_key().as_array());
    const crypto::TekBinding binding{"t1", "mka1ZeABHSIlz7HlxiqhYkhGPNJuSd7XHbEUz3Dw5Qk=", 1};
    const auto wrap =
        crypto::encrypt_tek_with_dek_as(ann_.dek.as_array(), counting_key().as_array(), binding, false);
    chain_ = {root};
    // Replaces just the key fields of Ann's usual request with a wrap made for the fixed link
    // hash.
    wraps_["ann"] = with(wraps_["ann"], *as_json(wrap.value()).object());
    payload_ = {
        {"encryptedPayload", "jH6fN0ZiEf66sh+WTg5UyxkleQBXZeSSaJ3S4uNpoHvZdP0dF31Ns/8p8vHFKU70Bt4AZeU="},
        {"payloadNonce", "AwMDAwMDAwMDAwMD"}};
    // Two things are in the way in turn: the pin of the fixture's own chain, then, with that
    // unreadable, the fixture's key, which is loaded under the same version 1.
    EXPECT_EQ(open().refusal(), does_not_extend);
    set_row("team_chain_pin:ann:t1", "{}"); // unreadable, and so none
    EXPECT_EQ(open().refusal(), "Team key v1 refused: another key under the loaded version");
    EXPECT_EQ(act("tm_pin_team_chain").refusal(),
              chain_refusal + "it is not the chain this device's key of the team belongs to");
    // Signing and rotating give the same refusal as pinning, as the loaded key doesn't belong to
    // the chain in the request.
    EXPECT_EQ(sign_grant(bob_).refusal(), act("tm_pin_team_chain").refusal());
    EXPECT_EQ(rotate({}).refusal(), act("tm_pin_team_chain").refusal());
    act("tm_unload_team_key");
    EXPECT_EQ(open().text, R"("Ops")");
    // The new pin holds the fixed hash, which shows that the root built above hashes to it.
    EXPECT_TRUE(rows("team_").contains(binding.link));
}

TEST_F(TeamCommands, RefuseALinkOfAMemberWhoIsNoAdmin) {
    add(sign_grant(bob_));
    // Ann signs a correct link that adds Cy, and Bob then signs the same content. As the third
    // link, after the root and Bob's own, it is refused because of who signed it, and the pin
    // remains at link 1.
    auto link = sign_grant(cy_).as<TeamKeyLink>();
    chain_.push_back(signed_link("t1", link, {"bob", bob_.signing}));
    EXPECT_EQ(load().refusal(),
              chain_refusal + "link 3: signed by a member who may only take themselves out");
    EXPECT_TRUE(rows("team_").contains(R"("seq":1,)"));
}

TEST_F(TeamCommands, RefuseYesterdaysChainAlsoAfterARestart) {
    add(sign_grant(bob_));
    // Two links long, the root and Bob's grant. The removal added next makes three, which is the
    // head that gets pinned.
    const auto yesterday = chain_;
    add(sign(RevokedMember{"bob"}));
    act("tm_load_team_key", with(wraps_["ann"], {{"role", "owner"}})).value();
    EXPECT_TRUE(rows("team_").contains(R"("seq":1,)")); // neither signing nor loading pins
    EXPECT_EQ(act("tm_pin_team_chain")["head"].find("seq")->whole(), 3u);
    // A chain cut back to two links is valid in itself; just the pin at link 3 reveals that the
    // removal is missing.
    chain_ = yesterday;
    EXPECT_EQ(rotate({keys_of(bob_)}).refusal(), does_not_extend);
    EXPECT_EQ(sign_grant(cy_).refusal(), does_not_extend);

    // Signs out and drops the open cache, so the pin that refuses the load below must have been
    // read back from storage.
    account_.lock()->clear_session_keeping({});
    device_.slot.write()->reset();
    become(ann_);
    EXPECT_EQ(load().refusal(), does_not_extend);
    // A chain that falls behind the pin isn't a reason to forget the pin; otherwise an old chain
    // could be made acceptable by asking twice.
    EXPECT_EQ(act("tm_forget_team_chain_pin").refusal(), may_not_forget);
}

TEST_F(TeamCommands, LoadAndPinNothingWhenTheNameDoesNotOpen) {
    // Copied while the key is loaded, as switching accounts below leaves the manager without it.
    const auto tek = *teams_.lock()->get_tek("t1");
    const auto sealed = [&](std::string_view text, const char* team_id = "t1") {
        // Seals under the real team key. With another team id the text is bound to t2, so it fails
        // to open for t1 although the key is right.
        return *as_json(seal_team_payload(as_bytes(text), tek.as_array(), team_id).value()).object();
    };
    const std::string tag = "Decryption failed: Authentication tag invalid or wrong key";
    const std::string length = "Invalid payload nonce length";
    open().value();
    invite(bob_);
    // What the load, the reading with a loaded key and the invitation answer, where they differ.
    const std::pair<json::Object, std::vector<std::string>> rows[] = {
        {{{"encryptedPayload", "A"}}, {"Base64 decoding failed: Invalid input length: 1"}},
        {{{"payloadNonce", "AAAA"}},
         {length + ": expected 12 bytes, got 3", length + ": expected 12 bytes, got 3", length}},
        {sealed("{}", "t2"),
         {"Payload decryption failed: " + tag, "Team payload decryption failed: " + tag,
          "Team payload decryption failed"}},
        {sealed("\xff"), {"Decrypted data is not valid UTF-8"}},
        {sealed(R"({"name":"a","name":"b","createdAt":1})"), {"Invalid team payload format"}},
    };
    // A row has one text for all three answers, or three in the order load, reading, invitation.
    // The middle index picks the right one in both cases: 1 / 2 is 0 and 3 / 2 is 1.
    for (const auto& [payload, texts] : rows) {
        become(bob_);
        EXPECT_EQ(ask_with_input("tm_decrypt_pending_invite_team_name", with(join_data(), payload)).refusal(),
                  texts.back());
        become(ann_);
        // Taken just before the refused open, to show that it neither stores a pin nor leaves a
        // key loaded.
        const auto pin = this->rows("team_");
        EXPECT_EQ(open(payload).refusal(), texts.front());
        EXPECT_EQ(act("tm_decrypt_team_payload", payload_).refusal(), "Team key not loaded: t1");
        EXPECT_EQ(this->rows("team_"), pin);
        // The root alone keeps the pin at link 1. Loading the whole chain could move it to link 2,
        // and the next round would no longer notice if a refused open had pinned.
        load({{"keyChain", as_json(KeyChain{chain_[0]})}}).value();
        EXPECT_EQ(act("tm_decrypt_team_payload", with(payload_, payload)).refusal(), texts[texts.size() / 2]);
    }
    EXPECT_EQ(act("tm_decrypt_team_payload", payload_).text, R"("Ops")");
}

TEST_F(TeamCommands, LoadAKeyWhosePinCannotBeStored) {
    add(sign_grant(bob_));
    break_writes_of("team_chain_pin");
    const support::WrittenLog written;
    // The load succeeds without its pin, and the failure is just logged, once. Link 2 is the head
    // after Bob's grant.
    EXPECT_EQ(load().refusal(), passed);
    EXPECT_EQ(written.count("[TeamChainPin] head of team t1 not pinned at link 2: Cache operation failed."),
              1u);
}

TEST_F(TeamCommands, LeaveTheAccountsKeysToOthersWhileTheyCheckAChain) {
    const auto arguments = with(with(wraps_["ann"], payload_), {{"role", "owner"}});
    const auto are_free = [&] { return account_.try_lock().has_value(); };
    for (const char* command :
         {"tm_load_team_key", "tm_load_team_and_get_name", "tm_retire_team_key", "tm_pin_team_chain"}) {
        auto cache = device_.slot.write(); // holds up the check, which needs the pin
        auto answer = std::async(std::launch::async, [&] { return act(command, arguments); });
        // Still unanswered after 100 ms, the command is held up by the cache lock, which is the
        // moment at which the account must be free.
        EXPECT_EQ(answer.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
        // The attempt is repeated, since the command may hold the account for a moment before it
        // reaches the check.
        EXPECT_TRUE(support::comes_true([&] { return std::async(std::launch::async, are_free).get(); }))
            << command;
        // Must come before get, which would otherwise wait forever for a command that waits for
        // this lock.
        cache.unlock();
        EXPECT_EQ(answer.get().refusal(), passed);
    }
}

TEST_F(TeamCommands, ForgetAPinOnlyOnceAfterItWasInTheWay) {
    const auto forget = [&] { return act("tm_forget_team_chain_pin").refusal(); };
    open().value();
    invite(bob_);
    become(bob_);
    accept().value();
    load().value();
    // The size of the literal counts its closing null character, 22 for 21 letters, which also
    // skips the equals sign between the row's name and its value.
    const auto old_pin = rows("team_chain_pin:bob").substr(std::size("team_chain_pin:bob:t1"));
    become(ann_);
    open().value();
    rotate({keys_of(bob_)}).value();
    drop_links(2);

    become(bob_);
    // A row beside the pin, which forgetting must leave alone.
    set_row("team_chain:bob:t1", "[]");
    EXPECT_TRUE(accept().refusal().ends_with("; accepting needs this device to forget what it saw"));
    become(ann_);
    // The refusal was Bob's, so it gives Ann no right to forget her pin.
    EXPECT_EQ(forget(), may_not_forget);
    become(bob_);
    // Makes the deletion fail inside the database. The permission isn't used up by that, as the
    // second attempt passes without another refusal in between.
    run_sql("CREATE TEMP TRIGGER broken BEFORE DELETE ON main.cache_metadata BEGIN SELECT RAISE(ABORT, "
            "'no'); END");
    EXPECT_EQ(forget(), "Cache operation failed.");
    run_sql("DROP TRIGGER broken");
    EXPECT_EQ(forget(), passed);
    EXPECT_EQ(rows("team_chain:") + rows("team_chain_pin:bob"), "team_chain:bob:t1=[]");
    // Forgetting uses up the permission; the next time needs a new refusal. The key accepted after
    // it is marked as first use, and the mark comes back from loading and pinning too.
    EXPECT_EQ(forget(), may_not_forget);
    EXPECT_TRUE(accept().text.ends_with(R"("firstUse":true}})"));
    EXPECT_EQ(load()["firstUse"], true);
    EXPECT_EQ(act("tm_pin_team_chain")["firstUse"], true);

    // On another device of Bob's, which still has the old pin, only a load notes the refusal.
    set_row("team_chain_pin:bob:t1", old_pin);
    EXPECT_TRUE(act("tm_retire_team_key", wraps_["bob"]).refusal().ends_with("another device's first use"));
    EXPECT_EQ(forget(), may_not_forget);
    EXPECT_TRUE(open().refusal().ends_with("another device's first use"));
    EXPECT_EQ(forget(), passed);
}

TEST_F(TeamCommands, SealRecordsForTheirTeamAndType) {
    const std::pair<const char*, const char*> types[] = {{R"({"type":"identity"})", "identity"},
                                                         {R"({"type":"ssh-host"})", "unknown"},
                                                         {"no JSON", "unknown"}};
    // Both commands must give the same binding. The type is taken from the payload, and text that
    // isn't JSON, or a type such as ssh-host, becomes "unknown" without a refusal.
    for (const auto& [payload, type] : types) {
        const json::Value aad = fmt::format("team_id:t1|entry_id:h1|type:{}|version:1", type);
        EXPECT_EQ(seal_entry(payload)["payloadAad"], aad);
        EXPECT_EQ(act("tm_create_vault_entry", {{"payloadJson", payload}, {"entryId", "h1"}})["payloadAad"],
                  aad);
    }
    // The colon makes the id unfit for the binding; the caller gets the general text and not the
    // reason.
    EXPECT_EQ(seal_entry("{}", "h:1").refusal(), "Encryption failed.");
    const auto host = new_host();
    // The unchanged entry is under the current key, so both wrap fields are null and the caller
    // keeps what it has. The others differ from it in one field, to reach one refusal at a time:
    // bad encoding, wrong length, a wrap that doesn't open, a team without a key.
    const std::pair<json::Object, const char*> writes[] = {
        {{}, R"({"tekVersion":1,"encryptedCek":null,"cekNonce":null})"},
        {{{"encryptedCek", "A"}},
         R"("Invalid encryptedCek: Base64 decoding failed: Invalid input length: 1")"},
        {{{"cekNonce", "AAAA"}}, R"("Invalid cekNonce length")"},
        {{{"encryptedCek", "AAAA"}}, R"("Decryption failed. The password may be incorrect.")"},
        {{{"teamId", "t2"}}, R"("Key 'Team key not loaded: t2' is not loaded. Please log in first.")"},
    };
    for (const auto& [change, answer] : writes)
        EXPECT_EQ(act("tm_bind_team_write", with(host, change)).text, answer);
    EXPECT_EQ(act("tm_set_team_role", {{"role", "Viewer"}}).text, "true");
    EXPECT_EQ(seal_entry("{}").refusal(), "Invalid key: Insufficient permissions to encrypt");
}

TEST_F(TeamCommands, WorkOnlyForTheAccountThatTheyName) {
    EXPECT_EQ(act("tm_approve_directory_fill").text, "null");
    EXPECT_EQ(rows("team_directory"), "team_directory_fill_approved:ann:t1=1");
    // Holds the fields of all the commands below together, so that none is refused for a missing
    // one before the account is compared.
    const auto arguments =
        with(new_host(),
             {{"name", "x"}, {"createdAt", 1}, {"payload", ""}, {"payloadJson", ""}, {"entryId", "e"}});
    // Changes who the requests name, while Ann stays signed in. That is the difference to become,
    // which switches the account itself.
    me_ = &bob_;
    const std::string mismatch = "Account mismatch: the request is for user bob but user ann is signed in";
    for (const char* command :
         {"tm_approve_directory_fill", "tm_bind_team_write", "tm_create_vault_entry", "tm_encrypt_team_entry",
          "tm_encrypt_team_payload", "tm_forget_team_chain_pin", "tm_generate_team_tek_passwordless",
          "tm_pin_team_chain"})
        EXPECT_EQ(act(command, arguments).refusal(), mismatch) << command;
    EXPECT_EQ(sign_grant(cy_).refusal(), mismatch);
    EXPECT_EQ(rotate({}).refusal(), mismatch);
    EXPECT_EQ(ask_with_input("tm_sign_own_chain_revoke", usual()).refusal(), mismatch);
}

} // namespace
} // namespace velith::teams
