/*
 * Tests the commands by which an owner shares one vault entry and a recipient opens and loads it.
 * The fixture plays the server: it holds the current entry, Ann's latest signed share list and the
 * wraps made for each person, and builds requests from them. A successful seal or rewrap replaces
 * the list and stores the new wraps, so the order of calls within a test matters. On the
 * recipient's side, share() turns that state into a request, open() checks it, and load() puts the
 * opened result into the host or vault manager. Refusal tables override a few fields of a request
 * that would otherwise pass, so each row points at one check.
 */
#include "crypto/signing.h"
#include "hosts/manager.h"
#include "sharing/commands/commands.h"
#include "sharing/records.h"
#include "support/people_commands.h"
#include "support/records.h"
#include "vault/entries/manager.h"

namespace velith::sharing {
namespace {

using namespace test;
using Changes = json::Object;

// These texts are compared in full with what a command returns, so a reworded refusal in the
// commands must be changed here too.
const std::string older_list = "An older share list than this account saw";
const std::string shared_before = "This key of the entry was shared before; it is not wrapped again";
const std::string does_not_open = "Decryption failed. The password may be incorrect.";
const std::string id_is_taken = "An entry with this id is already loaded from another vault";

// Ann has the host "e1", and has invited Bob (i1) and Cy (i2) to it.
class ShareCommands : public PeopleCommandsTest {
  protected:
    // The order matters: everybody joins before Ann signs in, and the entry must exist before the
    // first list is signed, because that list contains the hash of the entry's wrapped key.
    ShareCommands() {
        register_commands(commands_);
        for (const auto* person : {&ann_, &bob_, &cy_})
            join_cloud(*person);
        sign_in(ann_);
        new_content_key();
        // An invitation carries a null user id and only a hash of the address. Sealing later fills
        // in the user id and clears the hash.
        const auto invited = [](const char* id, const char* address) {
            return json::Object{
                {"invitationId", id}, {"userId", nullptr}, {"addressHash", crypto::address_hash(address)}};
        };
        list_ = signed_list({{"recipients", json::Array{invited("i1", "bob@x"), invited("i2", "cy@x")}}});
    }

    // Encrypts the payload again as "e1" and signs the new entry, but leaves list_ alone. The list
    // therefore still names the previous key until a rewrap succeeds or a test signs another list.
    void new_content_key(std::string_view payload =
                             R"({"type":"ssh-host","name":"db","host":"h","port":22,)"
                             R"("username":"u","authType":"password","password":"pw","createdAt":1})") {
        // The additional data depends on type_, so a test that changes type_ must do so before
        // calling this.
        const auto aad = type_ == "host" ? "e1:ssh-host|personal_workspace_id:ann"
                                         : vault::personal_entry_aad("ann", "e1", type_, "ann").value();
        const auto record = seal("e1", aad, payload, {ann_.dek.as_array(), "e1"});
        entry_ = {
            "e1", "1", record.encryptedCek, record.cekNonce, record.encryptedPayload, record.payloadNonce,
            aad};
        // Signed last, because the signature covers the wrapped key, its nonce, the payload and
        // the additional data that were just set.
        entry_ = signed_entry(entry_);
    }

    // Takes a copy, so a test can alter an entry and have Ann sign it properly without touching
    // entry_. The signed owner is fixed as "ann".
    crypto::SignedEntryState signed_entry(crypto::SignedEntryState e) const {
        e.signature = base64::encode(ann_.signing.sign(
            crypto::build_signed_message({e.entryId, "ann", e.cekVersion, e.encryptedCek, e.cekNonce,
                                          e.encryptedPayload, e.payloadNonce, e.payloadAad})));
        return e;
    }

    // The current list, or the first one, with changes.
    std::string list_text(const Changes& changes) const {
        // Serves only until list_ is filled. After that the base is the latest list, so its
        // ownerWrapHash does not follow entry_ by itself.
        const json::Object first{
            {"v", 1},
            {"ownerId", "ann"},
            {"entryId", "e1"},
            {"seq", 1},
            {"generation", 1},
            {"entityType", "host"},
            {"ownerWrapHash", crypto::owner_wrap_hash(entry_.encryptedCek, entry_.cekNonce)}};
        return json::write(with(list_.list.empty() ? first : *json::parse(list_.list)->object(), changes));
    }

    // Signs the exact text that it returns. Without a signer Ann signs; another person gives a
    // list that is well formed but has the wrong signature.
    SignedList signed_list(const Changes& changes, const Person* signer = nullptr) const {
        const auto text = list_text(changes);
        return {text, crypto::sign_share_list((signer ? *signer : ann_).signing, text)};
    }

    Changes current(const Changes& changes) const { return {{"currentList", as_json(signed_list(changes))}}; }

    // What sealing and rewrapping both send. It is a snapshot of entry_ and list_: a test can keep
    // the result, move on to a new key, and replay the old request later.
    json::Object owned() const {
        return {{"expectedUserId", "ann"},
                {"entryId", "e1"},
                {"entryType", type_},
                {"encryptedCek", entry_.encryptedCek},
                {"cekNonce", entry_.cekNonce},
                {"ownerEncryptedPrivateKey", ann_.x25519.encrypted_private_key},
                {"ownerPrivateKeyNonce", ann_.x25519.private_key_nonce},
                {"currentList", as_json(list_)},
                {"liveInvitationIds", json::Array{"i1", "i2"}}};
    }

    // Sends the invitation that belongs to the person, with changes applied last so that they win
    // over every default. The address has a leading space and a capital X while the list hashed
    // "bob@x", so a passing seal also shows that the two spellings match.
    Reply seal_for(const Person& person, const Changes& changes = {}) {
        const json::Object recipient{{"recipientUserId", person.id},
                                     {"invitationId", person.id == "bob" ? "i1" : "i2"},
                                     {"recipientEmail", " " + person.id + "@X"},
                                     {"recipientPublicKey", person.x25519.public_key},
                                     {"recipientSignedKeyList", as_json(person.list)},
                                     {"recipientKeyTransparency", as_json(log_.look_up(person.id))}};
        auto reply = ask_with_input("share_seal_for_recipient", with(with(owned(), recipient), changes));
        // A refusal leaves list_ and seals_ as they were, which lets a table of refused requests
        // run one after another against the same state.
        if (reply.ok) {
            const auto sealed = reply.as<SealForRecipientResult>();
            list_ = sealed.shareList;
            seals_[person.id] = {{"generation", sealed.generation},
                                 {"wrappedCek", sealed.wrappedCek},
                                 {"wrappedCekNonce", sealed.wrappedCekNonce}};
        }
        return reply;
    }

    // Uses the person's id as the share id too, so the returned wraps can be stored under the same
    // keys as those from seal_for.
    Reply rewrap(const std::vector<const Person*>& people, const Changes& changes = {}) {
        std::vector<RewrapRecipient> recipients;
        for (const auto* person : people)
            recipients.push_back(
                {person->id, person->id, person->x25519.public_key, person->list, log_.look_up(person->id)});
        auto reply = ask_with_input("share_rewrap",
                                    with(with(owned(), {{"recipients", as_json(recipients)}}), changes));
        if (reply.ok) {
            const auto result = reply.as<RewrapResult>();
            list_ = result.shareList;
            // The result names the generation it expects to replace, and the wraps belong to the
            // next one. With expectedGeneration 1, they are stored as generation 2. People who got
            // no wrap keep their earlier one here.
            for (const auto& wrap : result.wraps)
                seals_[wrap.shareId] = {{"generation", result.expectedGeneration + 1},
                                        {"wrappedCek", wrap.wrappedCek},
                                        {"wrappedCekNonce", wrap.wrappedCekNonce}};
        }
        return reply;
    }

    Reply note(const SignedList& list) {
        return ask_with_input("share_note_list", {{"expectedUserId", "ann"}, {"list", as_json(list)}});
    }

    // Needs an earlier seal or rewrap for Bob, because the generation is read from his stored
    // wrap.
    json::Object received() {
        return {{"expectedUserId", "bob"},
                {"ownerId", "ann"},
                {"entryId", "e1"},
                {"entryType", type_},
                {"generation", seals_["bob"]["generation"]}};
    }

    // What the server gives to Bob now.
    json::Object share() {
        // Reads the entry, list and wrap at the time of the call. Keeping the result preserves a
        // consistent older share, while calling again gives the latest.
        return with(with(received(), seals_["bob"]),
                    {{"recipientEncryptedPrivateKey", bob_.x25519.encrypted_private_key},
                     {"recipientPrivateKeyNonce", bob_.x25519.private_key_nonce},
                     {"ownerPublicKey", ann_.x25519.public_key},
                     {"ownerSigningPublicKey", ann_.signing_key},
                     {"ownerSignedKeyList", as_json(ann_.list)},
                     {"ownerKeyTransparency", as_json(log_.look_up("ann"))},
                     {"shareList", as_json(list_)},
                     {"entry", as_json(entry_)}});
    }

    Reply open(const json::Object& share) { return ask_with_input("share_open_received", share); }

    // Opens the unchanged share first and passes its wrap on to the load. The changes touch only
    // the second request, so a refusal here comes from share_load_entry and not from the opening;
    // the opening itself must succeed.
    Reply load(const Changes& changes = {}) {
        const json::Object payload{{"encryptedPayload", entry_.encryptedPayload},
                                   {"payloadNonce", entry_.payloadNonce},
                                   {"payloadAad", entry_.payloadAad},
                                   {"personalWorkspaceId", "ann"}};
        const auto wrap = *open(share()).value().object();
        return ask_with_input("share_load_entry", with(with(with(received(), wrap), payload), changes));
    }

    hosts::HostManagerState& hosts_ = manage<hosts::HostManagerState>(key_manager::ResetStep::hosts);
    vault::VaultManagerState& vault_ = manage<vault::VaultManagerState>(key_manager::ResetStep::vault);
    const Person ann_{"ann"}, bob_{"bob"}, cy_{"cy"};
    std::string type_ = "host";
    crypto::SignedEntryState entry_;
    SignedList list_;
    // The latest wrap for each person, by user id, in the field names that share_open_received
    // takes.
    std::map<std::string, json::Object> seals_;
};

TEST_F(ShareCommands, BringAHostToItsRecipientAndNeverAnOlderKey) {
    const auto hash = crypto::owner_wrap_hash(entry_.encryptedCek, entry_.cekNonce);
    // With only "i1" live, Cy's invitation drops out of the list. Bob's entry is now bound to his
    // user id, and seq goes from 1 to 2 while the generation stays 1, since the key is the same.
    seal_for(bob_, {{"liveInvitationIds", json::Array{"i1"}}}).value();
    EXPECT_EQ(
        list_.list,
        R"({"entityType":"host","entryId":"e1","generation":1,"ownerId":"ann","ownerWrapHash":")" + hash +
            R"(","recipients":[{"addressHash":null,"invitationId":"i1","userId":"bob"}],"seq":2,"v":1})");
    new_content_key();
    EXPECT_EQ(rewrap({&bob_})["expectedGeneration"], 1);
    // Kept at generation 2, before the next rewrap makes generation 3. It is still properly signed
    // when it is replayed at the end.
    const auto second = share();
    new_content_key();
    rewrap({&bob_}).value();
    // Sealing and rewrapping do not record a sequence number; that takes share_note_list, once the
    // server has the list.
    EXPECT_EQ(rows("share_seq"), "");

    sign_in(bob_);
    const auto loaded = load().text;
    // The reply describes the password by its length, 2 for "pw", and by a digest, and does not
    // contain the password itself.
    EXPECT_EQ(loaded, R"({"id":"e1","name":"db","host":"h","port":22,"username":"u","authType":"password",)"
                      R"("createdAt":1,"passwordLength":2,"loginDigest":")" +
                          hosts_.lock()->find("e1")->login_digest() + "\"}");
    EXPECT_EQ(hosts_.lock()->find("e1")->teamId, "shared:ann");
    // Loading the same entry from the same owner again replaces it instead of counting as a clash
    // of ids.
    EXPECT_EQ(load().refusal(), passed);
    EXPECT_EQ(rows("share_generation"), "share_generation:bob:ann:e1=3");
    // Generation 3 was recorded when Bob opened the latest share, so the genuine share of
    // generation 2 is now refused.
    EXPECT_EQ(open(second).refusal(), "An older key of a shared entry than this account saw");
}

TEST_F(ShareCommands, SignOnlyTheNextListOfTheirOwner) {
    const auto sign = [&](const std::string& text, const std::optional<SignedList>& previous) {
        return ask_with_input("share_sign_list",
                              {{"expectedUserId", "ann"}, {"list", text}, {"previous", as_json(previous)}});
    };
    const std::string out_of_range = "A share list's number is out of range";
    const std::string does_not_follow = "The share list does not follow the previous one";
    // Rows without a previous list test the text alone; the others test how it follows. From list_
    // with seq 1, seq 3 skips a number and seq 2 for "e2" changes the entry. The upper limit is
    // exact: 2147483646 passes and 2147483647 does not.
    const std::tuple<std::string, std::optional<SignedList>, std::string> rows[] = {
        {"{", {}, "Malformed share list"},
        {"[1]", {}, "Unknown share list format"},
        {R"({"v":1.0})", {}, "Unknown share list format"},
        {list_text({{"ownerId", "bob"}}), {}, "A share list of another account"},
        {list_text({{"seq", 0}}), {}, out_of_range},
        {list_text({{"seq", 1.5}}), {}, out_of_range},
        {list_text({{"seq", 2'147'483'647}}), {}, out_of_range},
        {list_text({{"seq", 2'147'483'646}}), {}, passed},
        {list_text({{"seq", 2}}), signed_list({}, &bob_), "The previous share list is not this account's"},
        {list_text({{"seq", 3}}), list_, does_not_follow},
        {list_text({{"seq", 2}, {"entryId", "e2"}}), list_, does_not_follow},
        {list_text({{"entryId", 7}}), {}, "A share list names its entry"},
        {list_text({{"entryId", "e:1"}}), {}, "Not a plain id"},
        {list_text({{"entryId", std::string(129, 'e')}}), {}, "Not a plain id"},
        {list_text({{"ownerWrapHash", "ab"}}), {}, "Not a wrap hash"},
    };
    for (const auto& [text, previous, refusal] : rows)
        EXPECT_EQ(sign(text, previous).refusal(), refusal) << text;

    // The leading space is deliberate: the signed list must come back byte for byte, not parsed
    // and written anew.
    const auto text = " " + list_text({{"seq", 2}, {"ownerWrapHash", std::string(64, 'f')}});
    // Passing rows of the table have already signed lists, so the cache is emptied before the rows
    // of one signing are counted.
    run_sql("DELETE FROM cache_metadata");
    const auto second = sign(text, list_).as<SignedList>();
    EXPECT_EQ(second.list, text);
    // The previous list and the new one name different wrap hashes, and two rows are expected for
    // this entry.
    EXPECT_EQ(std::ranges::count(this->rows("share_wrap_listed:ann:e1:"), '='), 2);
    EXPECT_EQ(sign(text, list_).refusal(), passed); // until the server has taken it
    EXPECT_EQ(note(second).text, "null");
    // Noting an older list is accepted but does not lower the recorded number, which stays 2 on
    // the next line.
    EXPECT_EQ(note(list_).text, "null");
    EXPECT_EQ(this->rows("share_seq"), "share_seq:ann:e1=2");
    // Now that seq 2 is noted, signing another seq 2 is refused, and so are sealing and rewrapping
    // from list_, which is still at seq 1.
    EXPECT_EQ(sign(text, list_).refusal(), older_list);
    EXPECT_EQ(seal_for(bob_).refusal(), older_list);
    EXPECT_EQ(rewrap({}).refusal(), older_list);

    EXPECT_EQ(note(signed_list({{"seq", 9}}, &bob_)).refusal(), "The share list is not this account's");
    EXPECT_EQ(note(signed_list({{"seq", -1}})).refusal(), "A share list has a number");
    EXPECT_EQ(note(signed_list({{"ownerId", "bob"}})).refusal(), "A share list of another account");
}

TEST_F(ShareCommands, SealOnlyForWhomTheListNamesAndTheLogConfirms) {
    const std::string not_named = "The owner's share list does not name this person";
    // Keeps Bob's matching address hash and changes only the user id, so these rows show that a
    // matching address is not enough once the invitation is bound to somebody else or to something
    // that is not text.
    const auto naming = [&](const json::Value& user_id) {
        return current(
            {{"recipients", json::Array{json::Object{{"invitationId", "i1"},
                                                     {"userId", user_id},
                                                     {"addressHash", crypto::address_hash("bob@x")}}}}});
    };
    const std::pair<Changes, std::string> rows[] = {
        {{{"currentList", as_json(signed_list({}, &bob_))}}, "The share list is not this account's"},
        {current({{"entryId", "e2"}}), "The share list names another entry"},
        {current({{"ownerId", "bob"}}), "The share list names another entry"},
        {current({{"ownerWrapHash", std::string(64, 'a')}}), "The share list names another key of the entry"},
        {current({{"generation", 0}}), "A share list's generation is out of range"},
        {current({{"recipients", nullptr}}), "Malformed share list"},
        {{{"liveInvitationIds", json::Array{"i2"}}}, not_named},
        {{{"invitationId", "i2"}}, not_named},
        {{{"recipientEmail", "eve@x"}}, not_named},
        {naming("cy"), not_named},
        {naming(7), not_named},
        {{{"recipientPublicKey", cy_.x25519.public_key}}, not_confirmed},
        {{{"entryType", "Host"}}, "Invalid key: Not an entry kind that is shared"},
    };
    // Each request differs from a passing one only by its row, since a refused seal does not
    // advance list_.
    for (const auto& [changes, refusal] : rows)
        EXPECT_EQ(seal_for(bob_, changes).refusal(), refusal) << json::write(changes);
    EXPECT_TRUE(seal_for(bob_, {{"shareId", "s"}}).refusal().contains("unknown field `shareId`"));

    // Neither somebody whom the log doesn't know, nor anybody at a server without a log.
    log_.revisions.erase("cy");
    // The log entry is gone and the signed key list is null, so nothing vouches for Cy's key.
    EXPECT_EQ(seal_for(cy_, {{"recipientSignedKeyList", nullptr}}).refusal(), not_confirmed);
    EXPECT_EQ(seal_for(cy_, {{"recipientKeyTransparency", as_json(log_.look_up("cy", true))}}).refusal(),
              passed);
    record(ann_, {"https://without-a-log.example", "cloud"});
    EXPECT_EQ(seal_for(bob_).refusal(), not_confirmed);
}

TEST_F(ShareCommands, RewrapANewKeyOnceAndOnlyForThoseWhoRemain) {
    seal_for(bob_).value();
    seal_for(cy_).value();
    // Holds the first key together with the list at seq 3, for a replay after the key has changed.
    const auto first = owned();
    // Sealing alone is enough to mark a key as shared; a rewrap needs a fresh one.
    EXPECT_EQ(rewrap({&bob_}).refusal(), shared_before);

    new_content_key();
    const auto before = owned();
    // Cy is offered as a recipient, but his invitation is no longer live, so he gets no wrap and
    // leaves the list. The list goes from seq 3 to 4 and from generation 1 to 2.
    const auto without_cy =
        rewrap({&cy_, &bob_}, {{"liveInvitationIds", json::Array{"i1"}}}).as<RewrapResult>();
    ASSERT_EQ(without_cy.wraps.size(), 1u);
    EXPECT_EQ(without_cy.wraps[0].shareId, "bob");
    EXPECT_TRUE(list_.list.contains(R"("generation":2)") && list_.list.contains(R"("seq":4)") &&
                !list_.list.contains("i2"));
    // A used key stays refused whichever list comes with it: first the second key with the list
    // from before its rewrap, then the first key with the current list.
    EXPECT_EQ(rewrap({&bob_}, before).refusal(), shared_before);
    EXPECT_EQ(rewrap({&bob_}, with(first, {{"currentList", as_json(list_)}})).refusal(), shared_before);

    // Whoever isn't confirmed waits, and stays in the list.
    new_content_key();
    // Has Bob's id but keys of its own, which do not match what the log holds for Bob.
    const Person false_bob("bob");
    const support::WrittenLog written;
    // Starts from the earlier list because the current one no longer names Cy. One unconfirmed
    // recipient is skipped with a log line and does not fail the whole rewrap.
    const auto without_bob =
        rewrap({&false_bob, &cy_}, {{"currentList", *before.find("currentList")}}).as<RewrapResult>();
    ASSERT_EQ(without_bob.wraps.size(), 1u);
    EXPECT_EQ(without_bob.wraps[0].shareId, "cy");
    EXPECT_EQ(written.count("[Sharing] share_rewrap: a recipient's key is not confirmed now; it waits"), 1u);
    // Bob was left in the list, so his real key can be sealed afterwards. He joins generation 2
    // without another rewrap.
    EXPECT_EQ(seal_for(bob_)["generation"], 2);
}

TEST_F(ShareCommands, OpenOnlyWhatTheOwnerHasSigned) {
    seal_for(bob_).value();
    sign_in(bob_);
    const std::string not_named = "The owner's share list does not name this account";
    const std::string not_signed = "The shared entry is not signed by its owner";
    const auto listing = [&](const Changes& changes) {
        return Changes{{"shareList", as_json(signed_list(changes))}};
    };
    // One copy is changed and keeps its old signature; the other is signed anew by Ann but is a
    // different entry. Both must be refused for "e1".
    auto edited = entry_, other = entry_;
    edited.encryptedPayload = "AAAA";
    other.entryId = "e2";
    // Some rows change two fields so that they agree with each other. Cy's signing key with a list
    // signed by Cy still fails, because the log does not confirm that key for Ann. Generation 2 in
    // both list and request passes the list check, but the wrap was made for generation 1 and does
    // not open.
    const std::pair<Changes, std::string> rows[] = {
        {{{"ownerId", "a:n"}}, "Not a plain id"},
        {{{"ownerPublicKey", cy_.x25519.public_key}}, not_confirmed},
        {{{"ownerSigningPublicKey", cy_.signing_key}, {"shareList", as_json(signed_list({}, &cy_))}},
         not_confirmed},
        {{{"shareList", as_json(signed_list({}, &cy_))}}, "The share list is not the owner's"},
        {listing({{"ownerId", "cy"}}), not_named},
        {listing({{"entryId", "e2"}}), not_named},
        {listing({{"generation", 1.0}}), not_named},
        {listing({{"recipients", json::Array{}}}), not_named},
        {{{"generation", 2}}, not_named},
        {listing({{"ownerWrapHash", nullptr}}), "The shared entry is not the one the owner's list names"},
        {{{"entry", as_json(edited)}}, not_signed},
        {{{"entry", as_json(signed_entry(other))}}, not_signed},
        {{{"entryType", "identity"}}, does_not_open},
        {with(listing({{"generation", 2}}), {{"generation", 2}}), does_not_open},
    };
    for (const auto& [changes, refusal] : rows)
        EXPECT_EQ(open(with(share(), changes)).refusal(), refusal) << json::write(changes);
    // A refused share must not record its generation, or a request claiming a high number would
    // shut out the real one.
    EXPECT_EQ(this->rows("share_generation"), "");
    // Left to the end, since it breaks writes that a successful open needs. Even a valid share is
    // refused when its generation cannot be recorded.
    break_writes_of("share_generation");
    EXPECT_EQ(open(share()).refusal(), "Cache operation failed.");
}

TEST_F(ShareCommands, LoadOnlyTheStateThatWasOpenedAndPushNothingAside) {
    seal_for(bob_).value();
    sign_in(bob_);
    // "A" is not valid base64, while "AAAA" is but holds only three bytes. The generation and
    // additional data rows are well formed and fail at decryption, down to a single added space.
    const std::pair<Changes, std::string> rows[] = {
        {{{"encryptedCek", "A"}}, "Invalid CEK"},
        {{{"cekNonce", "AAAA"}}, "Invalid CEK nonce"},
        {{{"generation", 2}}, does_not_open},
        {{{"payloadAad", entry_.payloadAad + " "}}, does_not_open},
        {{{"entryType", "folder"}}, "Not an entry kind that is shared"},
    };
    for (const auto& [changes, refusal] : rows)
        EXPECT_EQ(load(changes).refusal(), refusal);
    const auto epoch = account_.lock()->owner_epoch();
    // The id may be taken by a host without a team, by one of a team, or by one that another
    // person shared. In each case the load is refused and the existing host keeps its name.
    for (const std::optional<std::string>& team_id : {std::optional<std::string>(), {"t1"}, {"shared:cy"}}) {
        hosts_.lock()->load_host_for_owner(epoch, "e1", {.name = "mine", .teamId = team_id}).value();
        EXPECT_EQ(load().refusal(), id_is_taken);
        EXPECT_EQ(hosts_.lock()->find("e1")->name, "mine");
    }
    // Moves the host manager one epoch past the account, so the load arrives with an epoch that
    // the manager no longer accepts.
    hosts_.lock()->reset_for_owner(epoch + 1);
    EXPECT_EQ(load().refusal(), stale_owner);
}

TEST_F(ShareCommands, BringAnIdentityIntoTheVault) {
    // Set before the new key, which picks its additional data by type, and before any request,
    // which sends it as the entry type.
    type_ = "identity";
    new_content_key(R"({"type":"identity","label":"Deploy","username":"u","password":"pw","createdAt":1})");
    // The fixture's list names the wrapped key of the host, so sealing would refuse the new entry
    // until the list carries its hash.
    list_ = signed_list({{"ownerWrapHash", crypto::owner_wrap_hash(entry_.encryptedCek, entry_.cekNonce)}});
    seal_for(bob_).value();
    sign_in(bob_);
    EXPECT_EQ(load().text,
              R"({"entryId":"e1","entryType":"identity","label":"Deploy","username":"u","createdAt":1})");
    EXPECT_EQ(vault_.lock()->find("e1")->scope, "shared:ann");
    const auto epoch = account_.lock()->owner_epoch();
    // Puts an identity without a sharer's scope in place of the loaded one; after that the shared
    // entry must not replace it, just as with hosts.
    vault_.lock()->load_entry_for_owner(epoch, {}, "e1", vault::Identity()).value();
    EXPECT_EQ(load().refusal(), id_is_taken);
}

TEST_F(ShareCommands, GiveNothingWhenTheAccountChangesDuringACheck) {
    seal_for(bob_).value();
    const auto mismatch = [](const char* user_id) {
        return fmt::format("Account mismatch: the request is for user {} but user cy is signed in", user_id);
    };
    // Cy becomes the signed-in account while the command is waiting for its check. Each case signs
    // the right person in again, as the switch outlasts the refused command.
    switch_account_during_next_check(cy_);
    EXPECT_EQ(seal_for(cy_).refusal(), mismatch("ann"));
    sign_in(bob_);
    switch_account_during_next_check(cy_);
    EXPECT_EQ(open(share()).refusal(), mismatch("bob"));
    sign_in(ann_);
    // The first key was already shared by the seal, so without a fresh one the rewrap would be
    // refused for that reason instead.
    new_content_key();
    switch_account_during_next_check(cy_);
    EXPECT_EQ(rewrap({&bob_}).refusal(), mismatch("ann"));
    sign_in(ann_);
    EXPECT_EQ(rewrap({&bob_}).refusal(), passed); // the key hasn't been used up
}

} // namespace
} // namespace velith::sharing
