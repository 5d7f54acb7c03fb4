/*
 * Runs the self-audit and promise audit commands against a log that the tests fill revision by
 * revision. A test publishes a history, hands the log's answer to a command as JSON, and compares
 * the verdict's text. The commands keep their progress in rows whose keys begin with kt_, so the
 * order of audits within a test matters, and several tests read those rows back. Time is a shared
 * clock that moves only when a test moves it, usually together with the log's issuance time.
 */
#include "kt/progress.h"
#include "support/keys.h"
#include "support/people_commands.h"

namespace velith::kt {
namespace {

using namespace test;

constexpr std::int64_t three_days = 259'200;

// The whole answer as text, so a comparison also fails on an additional or missing field.
std::string unproven(const std::string& reason) {
    return R"({"outcome":"unproven","reason":")" + reason + R"("})";
}

// Ann is recorded and signed in before each test, and the audits are made for her account.
class Audits : public PeopleCommandsTest {
  protected:
    Audits() {
        record(ann_, {cloud, "cloud"});
        sign_in(ann_);
    }

    // Passes the encrypted private key of ann_, or of another owner when a test wants a key that
    // the signed-in account cannot open.
    std::string audit(const json::Value& answer, const Person* owner = nullptr) {
        const auto& key = (owner ? *owner : ann_).x25519;
        return ask("km_kt_self_audit", {{"userId", "ann"},
                                        {"encryptedX25519PrivateKey", key.encrypted_private_key},
                                        {"x25519PrivateKeyNonce", key.private_key_nonce},
                                        {"answer", answer}})
            .text;
    }

    // As the page does it.
    std::string audit_now(bool pending = false) {
        // Asks first which revision to start from, as later audits go on from earlier ones. An
        // answer that is no whole number counts as 0, the whole history.
        const auto from = ask("km_kt_self_audit_from", {{"userId", "ann"}}).value().whole().value_or(0);
        auto answer = log_.history("ann", from);
        answer.pending = pending;
        return audit(as_json(answer));
    }

    // A letter for each revision: the account's Own list, a False one, one with a false X25519 key, its own
    // at the Same time as the one before, one without a signature (?), and Gone.
    void publish(std::string_view history) {
        for (const char letter : history) {
            // A copy, so that the false key for X does not stay in ann_.
            Person publisher = letter == 'F' ? stranger_ : ann_;
            if (letter == 'X')
                publisher.x25519 = stranger_.x25519;
            // Each published letter except S moves the creation time on by one second. Starting
            // from 1'700'000'000, "OSX" gives lists at 001, 001 and 002 past it. G publishes no
            // list and leaves the time alone.
            if (letter == 'G')
                log_.mark_gone("ann");
            else
                log_.publish("ann", publisher.list_at(created_ += letter != 'S'));
            // Removed after publishing, so the log does hold this list, but unsigned.
            if (letter == '?')
                log_.revisions["ann"].back().signature.reset();
        }
    }

    // Forgets the log and the stored progress together. A remaining epoch row would make the new
    // log, back at epoch 1, look older than one taken before. GLOB is used because LIKE would read
    // the underscore as a wildcard.
    void start_anew() {
        log_.revisions.clear();
        log_.epoch_id = 1;
        run_sql("DELETE FROM cache_metadata WHERE key GLOB 'kt_*'");
    }

    // Moves the clock and then sets the log's issuance time to the same moment, so the log's next
    // answer is fresh. Answers fetched earlier keep their old time.
    void pass(std::int64_t seconds) { log_.issued_at = clock_.seconds += seconds; }

    // Has the person's list checked for ann with a lookup that leaves it on promise. The promise
    // is stored, and promises() shows it until an audit finds it kept.
    void use_on_promise(const Person& person) {
        const std::optional list = person.list;
        const std::optional lookup = log_.look_up(person.id, true);
        lookup::check_for_account(transparency_, "ann",
                                  {person.id, {ServedKey::Kind::signing, person.signing_key}, list, lookup})
            .value();
    }

    std::string promises() { return ask("km_kt_promises", {{"userId", "ann"}}).text; }

    std::string audit_promises(const json::Value& answer) {
        return ask("km_kt_promise_audit", {{"userId", "ann"}, {"person", "bob"}, {"answer", answer}}).text;
    }

    // The stranger has Ann's id but keys of its own, so its lists claim to be hers without being
    // so.
    const Person ann_{"ann"}, stranger_{"ann"}, bob_{"bob"};
    // The clock starts at 1'800'000'000, so these lists are more than three years old unless a
    // test sets another time.
    std::int64_t created_ = 1'700'000'000;
    const std::string deferred_ = R"({"outcome":"deferred"})";
};

TEST_F(Audits, FindEveryListThatIsNotTheAccounts) {
    // The epoch starts at 1 and grows by one with each letter, so "OFO" ends at 4. Lists before G
    // may come from other keys at a first audit, but they still have to verify in order, and one
    // of the account's own there is foreign. A history that ends in G is foreign at the mark
    // itself, unless the account's list is pending.
    const std::tuple<const char*, bool, std::string> rows[] = {
        {"", true, R"({"outcome":"clean","epochId":1,"newest":null})"},
        {"", false, unproven("this account's list is not in the log")},
        {"OO", false, R"({"outcome":"clean","epochId":3,"newest":1})"},
        {"OFO", false, R"({"outcome":"foreign","epochId":4,"revisions":[1]})"},
        {"OSX?", false, R"({"outcome":"foreign","epochId":5,"revisions":[1,2,3]})"},
        {"FFGO", false, R"({"outcome":"clean","epochId":5,"newest":3})"},
        {"OFGO", false, R"({"outcome":"foreign","epochId":5,"revisions":[0]})"},
        {"F?GO", false, unproven("a list in the history does not verify")},
        {"FSGO", false, unproven("a list in the history does not verify")},
        {"FG", false, R"({"outcome":"foreign","epochId":3,"revisions":[1]})"},
        {"FG", true, R"({"outcome":"clean","epochId":3,"newest":1})"},
    };
    for (const auto& [history, pending, outcome] : rows) {
        // Every row must be a first audit: progress from the row before would change the verdict.
        start_anew();
        publish(history);
        EXPECT_EQ(audit_now(pending), outcome) << history;
    }
}

TEST_F(Audits, GoOnFromTheLastCleanRevision) {
    publish("OO");
    EXPECT_EQ(audit_now(), R"({"outcome":"clean","epochId":3,"newest":1})");
    // The next term is three days after the audit: 1'800'000'000 + 259'200.
    EXPECT_EQ(rows("kt_"), "kt_audited:ann=1\nkt_epoch:ann=3\nkt_self_due:ann=1800259200");
    EXPECT_EQ(audit(as_json(log_.history("ann", 0))),
              unproven("the revisions start before the one asked from"));
    // Kept from epoch 3, to be played back once epoch 6 has been taken.
    const auto earlier = log_.history("ann", 1);

    // A mark that the keys are gone hides nothing from a device that has audited before.
    publish("FGO");
    // The foreign verdict moves the epoch to 6 and the term on by the 10 seconds, but the audited
    // revision stays at 1, so the next audit covers the false list again.
    pass(10);
    EXPECT_EQ(audit_now(), R"({"outcome":"foreign","epochId":6,"revisions":[2]})");
    EXPECT_EQ(rows("kt_audited") + rows("kt_epoch") + rows("kt_self_due"),
              "kt_audited:ann=1kt_epoch:ann=6kt_self_due:ann=1800259210");
    EXPECT_EQ(audit(as_json(earlier)), unproven("the epoch is older than one taken before"));
    // Even a pending list does not excuse a log that has lost a revision this device has already
    // audited.
    log_.revisions.clear();
    EXPECT_EQ(audit_now(true), unproven("revision 0 is older than revision 1, seen before"));
}

TEST_F(Audits, RememberAListThatTheLogHasTakenBack) {
    for (const std::string_view later : {"", "O", "F"}) {
        start_anew();
        publish("O");
        audit_now();
        publish("F");
        EXPECT_TRUE(audit_now().contains(R"("revisions":[1])"));
        // The log drops the false list, and then shows nothing, an own list or another false one
        // in its place. The verdict must name revision 1 each time, pending or not.
        log_.revisions["ann"].pop_back();
        publish(later);
        EXPECT_TRUE(audit_now().contains(R"("revisions":[1])")) << later;
        EXPECT_TRUE(audit_now(true).contains(R"("revisions":[1])")) << later;
    }
    start_anew();
    publish("F");
    EXPECT_TRUE(audit_now().contains("foreign"));
    // With no audit before it, an empty log and a pending list would be clean. The foreign list
    // seen here earlier makes it unproven.
    log_.revisions.clear();
    EXPECT_EQ(audit_now(true), unproven("this account's list is not in the log"));
}

TEST_F(Audits, WantTheWholeHistoryProven) {
    publish("OFO");
    const std::string missing = "revisions are missing that the tree still holds";
    // Each row damages one valid answer and names the reason expected. The first also spoils the
    // epoch, which shows that the format version is checked before it.
    const std::pair<void (*)(SelfAnswer&), std::string> rows[] = {
        {[](SelfAnswer& a) { a.formatVersion = 2, a.epoch.id = 0; }, "format version"},
        {[](SelfAnswer& a) { a.epoch.issuanceTime = "today"; }, "the epoch's issuance time"},
        {[](SelfAnswer& a) { a.vrfPublicKey = std::string(64, 'a'); }, "the answer is another log's"},
        {[](SelfAnswer& a) { a.label = "uid:bob"; }, "the answer is another account's"},
        {[](SelfAnswer& a) { a.vrfProof = "x"; }, "root or VRF proof"},
        {[](SelfAnswer& a) { a.revisions.erase(a.revisions.begin() + 1); },
         "the revisions are not contiguous"},
        {[](SelfAnswer& a) { a.revisions.resize(1); }, "a newer revision than the one shown is in the tree"},
        {[](SelfAnswer& a) { a.revisions[1].value = a.revisions[0].value; }, "a revision is not in the tree"},
        {[](SelfAnswer& a) { a.revisions = {a.revisions[2]}; }, missing},
        {[](SelfAnswer& a) { a.previousAbsence = a.revisions[1].coPath, a.revisions = {a.revisions[2]}; },
         missing},
    };
    for (const auto& [change, reason] : rows) {
        auto answer = log_.history("ann");
        change(answer);
        EXPECT_EQ(audit(as_json(answer)), unproven(reason));
    }
    // The local table hides the fixture's rows(), hence this->. None of the refused answers may
    // leave progress behind.
    EXPECT_EQ(this->rows("kt_"), "");
}

TEST_F(Audits, LetARevisionGoWhenTheNextIsNinetyDaysOld) {
    // publish() adds one second per list, so O is 7'775'399 seconds old at the first audit and
    // 7'775'400 after pass(1). That limit is ten minutes short of ninety days.
    created_ = clock_.seconds - 7'775'400 - 1;
    publish("FO");
    log_.drop_first("ann");
    EXPECT_EQ(audit_now(), unproven("revisions left the tree before the next one was 90 days old"));
    pass(1);
    EXPECT_EQ(audit_now(), R"({"outcome":"clean","epochId":4,"newest":1})");
}

TEST_F(Audits, MissNoListThatCameAndWentSinceTheLastOne) {
    // The log hides it behind the account's own old list, or also behind a mark that the keys are gone.
    for (const std::string_view later : {"FS", "FGS"}) {
        start_anew();
        publish("O");
        EXPECT_TRUE(audit_now().contains("clean"));
        publish(later);
        // Drops the account's first list and the false one, so that only what came after them can
        // be shown. By its own creation time that remaining list is years old, yet the audit
        // refuses it: the date in a list does not tell when it entered the log. Once the limit has
        // passed on the clock as well, the verdict is clean.
        log_.drop_first("ann");
        log_.drop_first("ann");
        EXPECT_EQ(audit_now(), unproven("revisions left the tree before the next one was 90 days old"));
        pass(7'775'400);
        EXPECT_TRUE(audit_now().contains("clean"));
    }
}

TEST_F(Audits, GiveASilentLogThreeDays) {
    publish("O");
    // Fetched before the clock moves, so it is 86'401 seconds old when used, one more than is
    // accepted.
    const auto answer = as_json(log_.history("ann"));
    pass(86'401);
    for (const json::Value& none : json::Array{nullptr, "nonsense", answer})
        EXPECT_EQ(audit(none), deferred_);
    EXPECT_EQ(audit(as_json(log_.history("ann")), &stranger_), deferred_); // its key doesn't open
    // The three days run from the first audit without a usable answer, not from the publishing.
    // One second before they end the verdict is still deferred.
    pass(three_days - 1);
    EXPECT_EQ(audit(nullptr), deferred_);
    pass(1);
    EXPECT_EQ(audit(nullptr), unproven("the log has not answered for three days"));

    // Exactly one day old is still accepted. This audit also starts the three days anew, so the
    // silence after it is deferred again.
    log_.issued_at -= 86'400;
    EXPECT_TRUE(audit_now().contains("clean"));
    EXPECT_EQ(audit(nullptr), deferred_);
}

TEST_F(Audits, StoreNothingForAnAccountThatHasLeft) {
    publish("O");
    for (const json::Value& answer : json::Array{nullptr, as_json(log_.history("ann"))}) {
        // Needed in each round, since the switch below leaves the other account signed in. Both
        // the silent and the valid answer must end without a stored row.
        sign_in(ann_);
        switch_account_during_next_check(bob_);
        EXPECT_EQ(audit(answer), json::to_text(stale_owner));
        EXPECT_EQ(rows("kt_"), "");
    }
}

TEST_F(Audits, CarryTheirProgressToTheAccountsOtherDevices) {
    const auto adopt = [&](const std::string& token) {
        return ask("km_kt_adopt_audited", {{"userId", "ann"}, {"token", token}}).text;
    };
    EXPECT_EQ(ask("km_kt_audit_progress", {{"userId", "ann"}}).text, "null");
    // Sealed for another id, sealed with another account's key, twelve bytes that make no token,
    // and no Base64 at all: each is turned down with null and without an error.
    for (const auto& token :
         {progress::seal(ann_.dek, "bob", 9).value(), progress::seal(bob_.dek, "ann", 9).value(),
          base64::encode(Bytes(12)), std::string("?")})
        EXPECT_EQ(adopt(token), "null");
    // 258 takes two bytes, so a wrong byte order would show.
    EXPECT_EQ(adopt(progress::seal(ann_.dek, "ann", 258).value()), "258");
    // A lower revision is returned as read, but the stored progress does not go back: the token
    // made next still carries 258.
    EXPECT_EQ(adopt(progress::seal(ann_.dek, "ann", 7).value()), "7");
    const auto own = ask("km_kt_audit_progress", {{"userId", "ann"}});
    EXPECT_EQ(own["revision"], 258);
    EXPECT_EQ(adopt(own["token"].text()->reveal()), "258");
    // A fixed token must keep opening. A change of format made in both seal and open would pass
    // the checks above and fail here.
    EXPECT_EQ(progress::open(counting_key(), "ann", "AwMDAwMDAwMDAwMDFzAAqrrb927TdrdM7mhP0UKshvw="), 258u);
}

TEST_F(Audits, CallAPromiseBrokenAfterThreeDaysUntilTheLogKeepsIt) {
    // Two lists with other keys come first, so the promise for bob_ starts at revision 1, the
    // newest then. Nothing is in the log for al, whose promise starts at 0.
    log_.publish("bob", Person("bob").list);
    log_.publish("bob", Person("bob").list);
    use_on_promise(bob_);
    use_on_promise(Person("al"));
    EXPECT_EQ(promises(), R"([{"person":"al","fromRevision":0},{"person":"bob","fromRevision":1}])");
    // A clock set back to before the promise must not break it.
    pass(-5);
    EXPECT_EQ(audit_promises(nullptr), R"([{"outcome":"waiting"}])");
    // Brings the clock to one second before the three days are over. After the next second the
    // promise is broken, dated from when it was made, not from when it ran out.
    pass(5 + three_days - 1);
    EXPECT_EQ(audit_promises(as_json(log_.history("bob", 1))), R"([{"outcome":"waiting"}])");
    pass(1);

    // The list itself, but without a proof that the tree holds it.
    auto claimed = log_.history("bob", 1);
    claimed.revisions.push_back({{2, Revision::key_list, bob_.list.data}});
    for (const json::Value& answer : json::Array{nullptr, 7, as_json(claimed)})
        EXPECT_EQ(audit_promises(answer), R"([{"outcome":"broken","since":1800000000}])");

    // The list arrives late, as revision 2, and a mark follows it as revision 3. The promise still
    // counts as kept, with the epoch at 5.
    log_.publish("bob", bob_.list);
    log_.mark_gone("bob");
    const auto kept = as_json(log_.history("bob", 1));
    // The account changes during the check, so the audit stores nothing, and the promise is still
    // there to be kept after signing in again.
    switch_account_during_next_check(bob_);
    EXPECT_EQ(audit_promises(kept), json::to_text(stale_owner));
    sign_in(ann_);
    EXPECT_EQ(audit_promises(kept), R"([{"outcome":"kept","epochId":5,"revision":2}])");
    EXPECT_EQ(rows("kt_seen"), "kt_seen:ann:bob=2:" + to_hex(crypto::sha256(as_bytes(bob_.list.data))));
    EXPECT_EQ(rows("kt_epoch"), "kt_epoch:ann=5");
    EXPECT_EQ(promises(), R"([{"person":"al","fromRevision":0}])");
    EXPECT_EQ(audit_promises(kept), "[]");

    // A row that cannot be read fails the whole command, so no promise drops out unnoticed.
    set_row("kt_promise:ann:cy", "0:1:1");
    EXPECT_EQ(promises(), R"("Cache operation failed.")");
}

TEST_F(Audits, CountNoRevisionFromBeforeThePromise) {
    // A second Bob with keys of his own, so the two lists differ and each gets a promise.
    const Person later("bob");
    log_.publish("bob", bob_.list);
    use_on_promise(later);
    log_.publish("bob", later.list);
    // This list stands in the log already, at revision 0, but its promise dates from revision 1
    // and only a revision from there on can keep it. The audit therefore finds the other list kept
    // at 1 and this one waiting. Until then promises() names Bob once, with the lower start.
    use_on_promise(bob_);
    EXPECT_EQ(promises(), R"([{"person":"bob","fromRevision":0}])");
    const auto verdicts = audit_promises(as_json(log_.history("bob")));
    EXPECT_TRUE(verdicts.contains(R"("revision":1)") && verdicts.contains("waiting")) << verdicts;
    EXPECT_EQ(promises(), R"([{"person":"bob","fromRevision":1}])");
}

} // namespace
} // namespace velith::kt
