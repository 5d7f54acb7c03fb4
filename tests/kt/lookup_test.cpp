/*
 * Checks the verdict on a key that the server hands out for another person, reached from the log's
 * answer and the account's own kt_ rows. served makes an answer from the fixture's log, a test
 * spoils it, and check turns the verdict or refusal into text. expect_refusal also demands the
 * exact reason in the written log and untouched rows. The log, the clock and the rows live on
 * through a test, so later steps often rest on epochs and revisions taken earlier.
 */
#include "kt/state.h"
#include "support/people_commands.h"

namespace velith::kt {
namespace {

using namespace test;

// What the server hands out for bob.
struct Served {
    std::string key;
    std::optional<crypto::SignedKeyList> list;
    std::optional<KeyTransparencyLookup> lookup;
    // Chooses the listed key that the served one is compared with; an agreement key served as a
    // signing key is refused.
    ServedKey::Kind kind = ServedKey::Kind::agreement;
};

class KeyLookups : public PeopleCommandsTest {
  protected:
    KeyLookups() {
        join_cloud(ann_);
        log_.publish("bob", bob_.list);
    }

    Served served(const Person& person, bool pending = false) {
        return {person.x25519.public_key, person.list, log_.look_up("bob", pending)};
    }

    // The verdict, or the refusal.
    std::string check(const Served& served) {
        const auto verdict = lookup::check_for_account(
            transparency_, "ann", {"bob", {served.kind, served.key}, served.list, served.lookup});
        // The verdict's enum value is the index, so these texts must keep the order of its kinds.
        return verdict ? std::array{"no log", "unlisted", "confirmed",
                                    "pending"}[std::to_underlying(verdict->kind)]
                       : verdict.error();
    }

    void expect_refusal(const Served& served, const std::string& reason,
                        const std::string& text = not_confirmed) {
        const support::WrittenLog written;
        const auto before = rows("kt_");
        EXPECT_EQ(check(served), text) << reason;
        EXPECT_EQ(written.count("[KT] refused the keys of bob: " + reason + "\n"), 1u) << reason;
        EXPECT_EQ(rows("kt_"), before) << reason;
    }

    static std::string hash_of(const Person& person) {
        return to_hex(crypto::sha256(as_bytes(person.list.data)));
    }

    const Person ann_{"ann"}, bob_{"bob"}, false_bob_{"bob"};
};

TEST_F(KeyLookups, TellTheirReasonToTheLogAlone) {
    // A row spoils a fresh answer just enough to reach one step. Setting newest->value to the
    // served list, for example, gets past the comparison of lists and fails at the tree. The epoch
    // ids 0 and 2'147'483'648, which is 2^31, are both refused.
    const std::pair<std::function<void(Served&)>, std::string> rows[] = {
        {[&](Served& s) { s.list = ann_.list; }, "list"},
        {[](Served& s) { s.key = base64::encode(Bytes(33)); }, "served key"},
        {[&](Served& s) { s.key = bob_.signing_key; }, "the served key is not the listed one"},
        {[](Served& s) { s.kind = ServedKey::Kind::signing; }, "the served key is not the listed one"},
        {[](Served& s) { s.lookup.reset(); }, "no answer from the log"},
        {[](Served& s) { s.list.reset(), s.lookup.reset(); }, "no answer from the log"},
        {[](Served& s) { s.lookup->formatVersion = 2; }, "format version"},
        {[](Served& s) { s.lookup->epoch.id = 0; }, "the epoch's id is not one a log gives"},
        {[](Served& s) { s.lookup->epoch.id = 2'147'483'648; }, "the epoch's id is not one a log gives"},
        {[](Served& s) { s.lookup->epoch.issuanceTime = "1969-12-31T23:59:59Z"; },
         "the epoch's issuance time"},
        {[](Served& s) { s.lookup->epoch.issuanceTime = "today"; }, "the epoch's issuance time"},
        {[](Served& s) { s.lookup->epoch.rootHash += "00"; }, "root"},
        {[](Served& s) { s.lookup->vrfProof += "0"; }, "vrf proof"},
        {[&](Served& s) { s.lookup = log_.look_up("ann", true); },
         "the VRF proof does not belong to this label"},
        {[&](Served& s) { s = served(false_bob_); }, "the log holds another list"},
        {[&](Served& s) { s = served(false_bob_), s.lookup->newest->value = s.list->data; },
         "revision 0 is not in the tree"},
        {[](Served& s) { s.list.reset(); }, "the log holds a list the server did not hand out"},
        // These change the log, each after the one before.
        {[&](Served& s) { log_.mark_gone("bob"), s = served(bob_); }, "the log marks the keys gone"},
        {[&](Served& s) { log_.revisions.erase("bob"), s = served(bob_); }, "the label is not in the log"},
        {[](Served& s) { s.list.reset(), s.lookup->pending = true; },
         "the log holds a list the server did not hand out"},
    };
    for (const auto& [change, reason] : rows) {
        auto answer = served(bob_);
        change(answer);
        expect_refusal(answer, reason);
    }
    // With no list handed out and the label absent from the log there is nothing to compare the
    // key with, so even this text ends as "unlisted".
    EXPECT_EQ(check({"anything", {}, log_.look_up("bob")}), "unlisted");
    EXPECT_EQ(this->rows("kt_"), "kt_epoch:ann=4");
}

TEST_F(KeyLookups, TakeNoProofWithOneDigitChanged) {
    auto answer = served(bob_);
    auto& lookup = *answer.lookup;
    std::vector texts{&lookup.vrfProof, &lookup.epoch.rootHash};
    for (auto* path : {&lookup.newest->coPath, &lookup.nextAbsence}) {
        texts.push_back(&path->bitmap);
        for (auto& sibling : path->siblings)
            texts.push_back(&sibling);
    }
    for (auto* text : texts)
        for (std::size_t i = 0; i < text->size(); i += 2) {
            // A 0 becomes 1 and another digit becomes 0, so the text does change. The old digit is
            // put back for the next round, and the last check shows that the answer is whole
            // again.
            const char digit = std::exchange((*text)[i], (*text)[i] == '0' ? '1' : '0');
            EXPECT_EQ(check(answer), not_confirmed);
            (*text)[i] = digit;
        }
    EXPECT_EQ(rows("kt_"), "");
    EXPECT_EQ(check(answer), "confirmed");
}

TEST_F(KeyLookups, TakeAnEpochFromADayAgoToFiveMinutesAhead) {
    for (const auto& [age, is_recent] :
         {std::pair{86'400, true}, {86'401, false}, {-300, true}, {-301, false}}) {
        // Both limits are inclusive: 86'400 seconds old and 300 ahead pass, one second more does
        // not. The time has to be set before served asks the log for its answer.
        log_.issued_at = clock_.seconds - age;
        if (is_recent)
            EXPECT_EQ(check(served(bob_)), "confirmed") << age;
        else
            expect_refusal(served(bob_),
                           age < 0 ? "this computer's clock is behind the log's" : "the epoch is not recent",
                           age < 0 ? lookup::clock_behind : not_confirmed);
    }
    clock_.seconds = -1;
    EXPECT_EQ(check(served(bob_)), "The system clock is before 1970");
}

TEST_F(KeyLookups, WantACertificateOfALogWithADomain) {
    trust_.cloud_logs[0].domain = "kt.example";
    auto answer = served(bob_);
    expect_refusal(answer, "the epoch has no certificate");
    // An empty certificate is enough to get past the first refusal. Then "00" is too short for a
    // hash, while 64 zeros decode but do not fit the chain hash, which is compared before the
    // certificate is parsed.
    answer.lookup->epoch.certificate = "";
    answer.lookup->epoch.previousChainHash = "00";
    expect_refusal(answer, "the epoch's hashes");
    answer.lookup->epoch.previousChainHash = std::string(64, '0');
    expect_refusal(answer, "epoch 3: the chain hash is not the previous one's with this root");
}

TEST_F(KeyLookups, DoNotLetTheLogTakeBackWhatItHasShown) {
    const auto first = served(bob_);
    log_.publish("bob", false_bob_.list);
    EXPECT_EQ(check(served(false_bob_)), "confirmed");
    // The epoch is kept per account, the revision and its list's hash per person. The steps below
    // go against these in turn: an older epoch, then a lower revision, then another list under the
    // same revision 1.
    EXPECT_EQ(rows("kt_"), "kt_epoch:ann=4\nkt_seen:ann:bob=1:" + hash_of(false_bob_));
    expect_refusal(first, "the epoch is older than one taken before");
    log_.revisions["bob"].pop_back();
    expect_refusal(served(bob_), "revision 0 is older than revision 1, seen before");
    log_.publish("bob", bob_.list);
    expect_refusal(served(bob_), "the log changed a revision used before");

    // A record without its hash gets one.
    set_row("kt_seen:ann:bob", "+01");
    // "+01" reads as revision 1, and the check writes it back in plain form with the hash.
    EXPECT_EQ(check(served(bob_)), "confirmed");
    EXPECT_EQ(rows("kt_seen"), "kt_seen:ann:bob=1:" + hash_of(bob_));
}

TEST_F(KeyLookups, KeepTheFirstPromiseOfAListUntilTheLogHoldsIt) {
    const auto promise = "kt_promise:ann:bob:" + hash_of(false_bob_) + "=1:3:1800000000";
    EXPECT_EQ(check(served(false_bob_, true)), "pending");
    clock_.seconds += 60;
    EXPECT_EQ(check(served(false_bob_, true)), "pending");
    // The second check, a minute later, leaves the row as the first one wrote it, so repeating a
    // promise does not renew it.
    EXPECT_EQ(rows("kt_"), "kt_epoch:ann=3\n" + promise);
    EXPECT_EQ(check(served(bob_, true)), "confirmed");
    // Confirming the list that the log holds does not settle the promise of the other one; that
    // row goes when the promised list itself is confirmed.
    EXPECT_EQ(rows("kt_promise"), promise);
    log_.publish("bob", false_bob_.list);
    EXPECT_EQ(check(served(false_bob_)), "confirmed");
    EXPECT_EQ(rows("kt_promise"), "");
}

TEST_F(KeyLookups, FailWhenTheDeviceCannotRemember) {
    const std::string failed = "Cache operation failed.";
    for (const char* prefix : {"kt_seen", "kt_promise", "kt_epoch"}) {
        break_writes_of(prefix);
        // A confirmed answer writes kt_seen and a pending one kt_promise, so the answer is picked
        // to reach the broken write. A verdict that cannot be recorded must fail, or a later step
        // back by the log would go unnoticed.
        EXPECT_EQ(check(prefix == std::string("kt_seen") ? served(bob_) : served(false_bob_, true)), failed)
            << prefix;
        run_sql("DROP TRIGGER broken");
    }
    // 4294967296 is 2^32, one more than 32 bits hold, and 62 digits are two short of a SHA-256 in
    // hex.
    const std::pair<const char*, std::string> damaged[] = {
        {"kt_epoch:ann", ""},
        {"kt_epoch:ann", "+"},
        {"kt_epoch:ann", "-0"},
        {"kt_epoch:ann", "1 "},
        {"kt_seen:ann:bob", "4294967296"},
        {"kt_seen:ann:bob", "0:" + std::string(62, 'a')},
    };
    for (const auto& [key, value] : damaged) {
        run_sql("DELETE FROM cache_metadata WHERE key GLOB 'kt_*'");
        set_row(key, value);
        EXPECT_EQ(check(served(bob_)), failed) << value;
        // The damaged row stays as it was; replacing it would forget what the log had shown
        // before.
        EXPECT_EQ(rows("kt_"), key + ("=" + value));
    }
}

TEST_F(KeyLookups, HoldAVerifiedPersonToTheComparedKeyWhateverTheLogSays) {
    set_row("kt_verified:ann:bob", "1:" + bob_.signing_key + ":5");
    EXPECT_EQ(check(served(bob_)), "confirmed");
    log_.publish("bob", false_bob_.list);
    const std::pair<Served, std::string> rows[] = {
        {served(false_bob_), "the signing key changed"},
        {{bob_.x25519.public_key}, "no list"},
        {{ann_.x25519.public_key, ann_.list}, "list"},
        {{false_bob_.x25519.public_key, bob_.list}, "the served key is not the listed one"},
    };
    // The compared key binds on a server without a log as well.
    for (const char* server : {cloud, "https://without-a-log.example"}) {
        record(ann_, {server, "cloud"});
        for (const auto& [answer, reason] : rows) {
            const support::WrittenLog written;
            EXPECT_TRUE(check(answer).starts_with("You verified this person's safety number, and the key"))
                << reason;
            EXPECT_EQ(written.count("bob, whose safety number was verified: " + reason + "\n"), 1u) << reason;
        }
    }
    EXPECT_EQ(this->rows("kt_seen"), "kt_seen:ann:bob=0:" + hash_of(bob_));
    for (const std::string& no_mark :
         {std::string("0::6"), "1:" + bob_.signing_key + ":5:", std::string("true::1")}) {
        set_row("kt_verified:ann:bob", no_mark);
        // The loop above left ann on the server without a log, so once the mark does not count the
        // verdict is "no log".
        EXPECT_EQ(check(served(false_bob_)), "no log") << no_mark;
    }
}

} // namespace
} // namespace velith::kt
