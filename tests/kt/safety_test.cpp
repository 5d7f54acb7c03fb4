/*
 * Runs the safety number commands through their JSON interface and checks both the answers and the
 * kt_verified rows they leave. The fixture joins alice and bob with fixed keys, signs alice in and
 * wraps the common calls in helpers. The steps of a test share one log, one store of marks and one
 * clock, so what verify or adopt writes is what later calls of shown and marks report, and the
 * steps can't be reordered freely.
 */
#include "kt/marks.h"
#include "kt/safety.h"
#include "support/bytes.h"
#include "support/people_commands.h"

namespace velith::kt::safety {
namespace {

using namespace test;

// Holds only for the ids and fixed keys of alice_ and bob_ below; another seed for either needs
// another number here.
constexpr char number[] = "333409184758558485946722830274541498762500658115594563449487";

class SafetyNumbers : public PeopleCommandsTest {
  protected:
    SafetyNumbers() {
        join_cloud(alice_);
        join_cloud(bob_);
        sign_in(alice_);
    }

    json::Value request(const Person& person) {
        return as_json(SafetyNumberRequest{person.id, person.list, log_.look_up(person.id)});
    }

    SafetyNumberReady shown(const Person& person, const std::string& user_id = "alice") {
        const auto answers =
            ask("km_safety_numbers", {{"userId", user_id}, {"people", json::Array{request(person)}}});
        // Both at(0) and std::get throw if the answer is absent or not a ready one, which fails
        // the test at once.
        return std::get<SafetyNumberReady>(answers.as<std::vector<SafetyNumberAnswer>>().at(0));
    }

    Reply verify(const Person& person, const std::string& compared = number) {
        return ask("km_safety_number_verify",
                   {{"userId", "alice"}, {"person", request(person)}, {"safetyNumber", compared}});
    }

    std::string adopt(const std::vector<SafetyMark>& marks, const std::string& user_id = "alice") {
        return ask("km_safety_adopt_marks", {{"userId", user_id}, {"marks", as_json(marks)}}).text;
    }

    std::string marks(const std::string& user_id = "alice") {
        return ask("km_safety_marks", {{"userId", user_id}}).text;
    }

    // The first two keys of RFC 8032.
    const Person alice_{"alice", crypto::SecureBytes(from_hex(
                                     "9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60"))};
    const Person bob_{"bob", crypto::SecureBytes(from_hex(
                                 "4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb"))};
    const std::uint64_t now_ = clock_.seconds * 1000;
};

TEST_F(SafetyNumbers, AreTheSameOnBothSidesAndShowAChange) {
    EXPECT_EQ(shown(bob_).safetyNumber, number);
    EXPECT_EQ(shown(bob_).status, SafetyStatus::unverified);
    EXPECT_EQ(verify(bob_).text, fmt::format(R"({{"state":"ready","userId":"bob","safetyNumber":"{}",)"
                                             R"("signingKey":"{}","status":"verified"}})",
                                             number, bob_.signing_key));
    EXPECT_EQ(rows("kt_verified"), "kt_verified:alice:bob=1:" + bob_.signing_key + ":1800000000000");
    EXPECT_EQ(shown(bob_).status, SafetyStatus::verified);

    // This person has bob's id but another key. Once its list is published, the old number no
    // longer fits it, and bob_'s own list no longer agrees with the log, hence the two different
    // refusals.
    const Person false_bob("bob");
    log_.publish("bob", false_bob.list);
    EXPECT_EQ(shown(false_bob).status, SafetyStatus::changed);
    EXPECT_EQ(verify(false_bob).refusal(),
              "The safety number changed while it was shown. Compare the new number before marking it.");
    EXPECT_EQ(verify(bob_).refusal(), "velith could not confirm this person's keys, so nothing was marked.");

    sign_in(bob_);
    EXPECT_EQ(shown(alice_, "bob").safetyNumber, number);
    EXPECT_EQ(marks("bob"), "[]");
}

TEST_F(SafetyNumbers, AnswerForEachPersonInOrder) {
    // Each request misses a number for another reason: the account itself, a person without a
    // list, bob's list under dee's id, and a key for bob that the log doesn't hold. None of them
    // stops the others.
    const json::Array people{request(alice_), json::Object{{"userId", "cy"}},
                             as_json(SafetyNumberRequest{"dee", bob_.list}), request(Person("bob"))};
    EXPECT_EQ(ask("km_safety_numbers", {{"userId", "alice"}, {"people", people}}).text,
              R"([{"state":"refused","userId":"alice","reason":"A safety number is between two accounts"},)"
              R"({"state":"noList","userId":"cy"},)"
              R"({"state":"refused","userId":"dee","reason":"The person's signed key list is not valid."},)"
              R"({"state":"refused","userId":"bob","reason":")" +
                  not_confirmed + R"("}])");
    EXPECT_EQ(safety_number({""}, {"bob"}).error(), "A safety number needs both accounts' ids");
}

TEST_F(SafetyNumbers, MarkNothingForAnAccountThatHasLeft) {
    // The account changes while the first verify is under way, so that call is refused late, with
    // nothing written. By the second call alice's id is refused as a mismatch.
    switch_account_during_next_check(bob_);
    EXPECT_EQ(verify(bob_).refusal(), stale_owner);
    EXPECT_EQ(rows("kt_verified"), "");
    EXPECT_TRUE(verify(bob_).refusal().starts_with("Account mismatch"));
}

TEST_F(SafetyNumbers, TakeTheUsersWordOverAMarkFromAClockThatRunsAhead) {
    const auto ahead = now_ + 23 * 3'600'000;
    EXPECT_EQ(adopt({{"bob", bob_.signing_key, true, ahead}}), "1");
    EXPECT_EQ(ask("km_safety_number_clear", {{"userId", "alice"}, {"person", "bob"}}).text, "null");
    // The adopted mark is 23 hours ahead of the clock, so a clearing dated now_ would be older and
    // lose to it. It gets the mark's time plus one millisecond instead.
    EXPECT_EQ(
        marks(),
        fmt::format(R"([{{"person":"bob","signingKey":null,"verified":false,"updatedAt":{}}}])", ahead + 1));
    EXPECT_EQ(verify(bob_).refusal(), passed);
    EXPECT_EQ(shown(bob_).status, SafetyStatus::verified);
}

TEST_F(SafetyNumbers, AdoptOnlyNewerMarksOfAGoodForm) {
    const auto& key = bob_.signing_key;
    // The rows build on each other. After the mark of time 5, another of time 5 is not newer and
    // is refused, while 6 is adopted. Those of time 7 would be newer, so it is their form that
    // counts against them: no key, a cut key, no person, or the account itself. A time may lie
    // 86'400'000 ms ahead, which is a day, but not one more.
    const std::pair<SafetyMark, const char*> rows[] = {
        {{"bob", key, true, 5}, "1"},
        {{"bob", {}, false, 5}, "0"},
        {{"bob", {}, false, 6}, "1"},
        {{"bob", {}, true, 7}, "0"},
        {{"bob", key.substr(4), true, 7}, "0"},
        {{"", key, true, 7}, "0"},
        {{"alice", key, true, 7}, "0"},
        {{"b", {}, false, now_ + 86'400'001}, "0"},
        {{"b", {}, false, now_ + 86'400'000}, "1"},
    };
    for (const auto& [mark, adopted] : rows)
        EXPECT_EQ(adopt({mark}), adopted) << json::to_text(mark);
    // This row lacks the time of the 1:key:time form that verify writes, and the list leaves it
    // out.
    set_row("kt_verified:alice:cy", "1:x");
    EXPECT_EQ(marks(), R"([{"person":"b","signingKey":null,"verified":false,"updatedAt":1800086400000},)"
                       R"({"person":"bob","signingKey":null,"verified":false,"updatedAt":6}])");
}

TEST_F(SafetyNumbers, ListTheMarksOfAnAccountWithAnAccentInItsId) {
    sign_in(Person("zoé"));
    EXPECT_EQ(adopt({{"bob", {}, false, 1}}, "zoé"), "1");
    EXPECT_EQ(marks("zoé"), R"([{"person":"bob","signingKey":null,"verified":false,"updatedAt":1}])");
}

} // namespace
} // namespace velith::kt::safety
