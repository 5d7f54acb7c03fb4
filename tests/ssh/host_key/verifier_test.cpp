/*
 * Runs HostKeyVerifier against an app without windows, its host manager and a temporary folder for
 * the known hosts. The verifier emits a question as an event, the fixture's listener logs it and
 * calls answer_, and the answer goes back through the ConnectionManager attempt that verify() has
 * open. What is remembered afterwards is checked in the known hosts on this device and in the
 * host's record, besides the log of events. Tests that call verify() more than once build on what
 * the earlier calls left behind. The last two tests drive ConnectionManager by itself.
 */
#include "hosts/manager.h"
#include "ssh/host_key/verifier.h"
#include "support/keys.h"
#include "support/temporary_folder.h"
#include "utils/files.h"

#include <gtest/gtest.h>
#include <thread>

namespace velith::ssh {
namespace {

using namespace std::chrono_literals;
using known_hosts::KnownHosts;
using known_hosts::KnownHostsAccess;

const std::string key_line =
    "ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIAABAgMEBQYHCAkKCwwNDg8QERITFBUWFxgZGhscHR4f";
// The fingerprint that the verifier has to work out from key_line, so the two change only
// together.
const std::string shown = "SHA256:ZkAslGjFiUHdGf/WUL8rQvkib4PTvQatUV0OUQSncCA";
const std::string old = "SHA256:old";

class Verifier : public testing::Test {
  protected:
    Verifier() {
        keys_.lock()->set_session(test::data_key(), "u1", 1);
        for (const char* event : {"ssh-fingerprint-question-c1", "ssh-fingerprint-mismatch-c1"})
            subscriptions_.push_back(app_.listen(event, [this, event](const std::string& payload) {
                // Logged before the answer, which lets the verifier go on to emit more: the
                // question stays ahead of the notice in events_.
                events_.push_back(event + (" " + payload));
                answer_();
            }));
        for (const char* event : {"ssh-fingerprint-saved-h1", "ssh-fingerprint-updated-h1"})
            subscriptions_.push_back(app_.listen(event, [this, event](const std::string& payload) {
                events_.push_back(event + (" " + payload));
            }));
        load_host({});
    }

    // Sets the key both in the host's record and in host_, the context given to the verifier. The
    // address goes into the record only, so a different one makes the two disagree. The loaded
    // record has no team, which is why a test for a team's host sets teamId again afterwards.
    void load_host(std::optional<std::string> synced, const std::string& address = "web") {
        host_.synced_fingerprint = synced;
        const auto hosts = hosts_.lock();
        ASSERT_TRUE(hosts->load_host_for_owner(
            hosts->owner_epoch(), "h1",
            {.name = "Web 1", .host = address, .port = 2222, .serverFingerprint = synced}));
    }

    // Takes the epoch of whoever is signed in at the moment of the call, so an access made earlier
    // stays with the account of that time.
    KnownHostsAccess access() {
        const auto epoch = keys_.lock()->owner_epoch();
        return KnownHostsAccess::for_connection(keys_, device_keys_, folder_.path(), epoch).value();
    }

    KnownHosts known() { return access().current().value(); }

    // "trusted", or why not.
    std::string verify(HostKeyPolicy::Choice policy = HostKeyPolicy::ask_before_password,
                       std::map<std::string, std::string> as = {}, std::chrono::seconds timeout = 60s) {
        // Each call registers c1 afresh. The attempt is declared before the verifier, which has a
        // pointer to it, and so outlives it.
        const auto attempt = attempts_.register_connection("c1");
        const HostKeyVerifier verifier(app_, access(), {{.jumpOverrideIdentityIds = {std::move(as)}}},
                                       {policy}, &attempt, timeout);
        const auto result = verifier(host_, key_line, attempt.stop_token());
        return result ? "trusted" : result.error();
    }

    std::vector<std::string> take_events() { return std::exchange(events_, {}); }

    void answer(bool accept, const std::string& host_id = "h1") {
        const auto answered = attempts_.confirm_fingerprint("c1", host_id, accept);
        EXPECT_TRUE(answered) << answered.error();
    }

    // expected and identity are pasted in as raw JSON, so callers pass null or a string with its
    // quotes. The kind "changed" has an event name of its own.
    std::string question(const std::string& kind, const std::string& expected, const std::string& identity) {
        return (kind == "changed" ? "ssh-fingerprint-mismatch-c1 " : "ssh-fingerprint-question-c1 ") +
               (R"({"connectionId":"c1","hostId":"h1","hostName":"Web 1","hostname":"web","port":2222,)"
                R"("hop":{"index":1,"count":2},"keyType":"ssh-ed25519","fingerprint":")" +
                shown + R"(","expected":)" + expected + R"(,"kind":")" + kind + R"(","identityId":)" +
                identity + "}");
    }

    // Begins with the host id, so that it completes an event name such as ssh-fingerprint-saved-
    // and carries on with the payload.
    const std::string trusted_ =
        R"(h1 {"hostId":"h1","hostname":"web","port":2222,"keyType":"ssh-ed25519","fingerprint":")" + shown +
        R"("})";

    support::TemporaryFolder folder_;
    shell::App app_ = shell::App::without_windows();
    key_manager::AccountScope scope_;
    key_manager::KeyManagerState keys_{scope_};
    cache::encryption::DeviceKeySlot device_keys_{[] { return test::counting_key(); }};
    hosts::HostManagerState& hosts_ = app_.manage<hosts::HostManagerState>();
    ConnectionManager attempts_;
    // With a password, the default policy asks about an unconfirmed key; tests of silent saving
    // turn this off.
    HostKeyContext host_{.host_id = "h1",
                         .host_name = "Web 1",
                         .hostname = "web",
                         .port = 2222,
                         .sends_password = true,
                         .hop = HopPosition{1, 2}};
    std::function<void()> answer_ = [this] { answer(true); };
    std::vector<std::string> events_;
    // Declared last and so destroyed first, because the listeners reach into the members above.
    std::vector<shell::Subscription> subscriptions_;
};

TEST_F(Verifier, AsksOnceAndRemembersTheAnswer) {
    EXPECT_EQ(verify(), "trusted");
    EXPECT_EQ(take_events(),
              (std::vector{question("firstUse", "null", "null"), "ssh-fingerprint-saved-" + trusted_}));
    EXPECT_EQ(known().pins,
              (std::map<std::string, known_hosts::Pin>{{"web:2222", {shown, true, "ssh-ed25519"}}}));
    EXPECT_EQ(hosts_.lock()->find("h1")->serverFingerprint, shown);
    for (const auto policy : {HostKeyPolicy::ask_before_password, HostKeyPolicy::always_ask})
        EXPECT_EQ(verify(policy), "trusted");
    EXPECT_EQ(take_events(), std::vector<std::string>());

    // The key is confirmed, but i1 isn't approved for h1 yet, so only the credential question
    // comes, with the key itself as the expected one. The next call finds the approval and asks
    // nothing.
    EXPECT_EQ(verify({}, {{"h1", "i1"}}), "trusted");
    EXPECT_EQ(take_events(), std::vector{question("credential", '"' + shown + '"', R"("i1")")});
    EXPECT_EQ(known().approvals, (std::vector<known_hosts::Approval>{{"h1", "i1", "web:2222", shown}}));
    EXPECT_EQ(verify({}, {{"h1", "i1"}}), "trusted");
    EXPECT_EQ(take_events(), std::vector<std::string>());
}

TEST_F(Verifier, WarnsOfAChangedKey) {
    load_host(old);
    answer_ = [this] { answer(false); };
    const std::string rejected = "Fingerprint verification failed: User rejected the new fingerprint";
    EXPECT_EQ(verify(), rejected);
    EXPECT_EQ(take_events(), std::vector{question("changed", '"' + old + '"', "null")});
    // A no leaves both the known hosts and the record as they were, so the next call warns again.
    EXPECT_EQ(known(), KnownHosts());
    EXPECT_EQ(hosts_.lock()->find("h1")->serverFingerprint, old);

    answer_ = [this] { answer(true); };
    EXPECT_EQ(verify(), "trusted");
    EXPECT_EQ(take_events().back(), "ssh-fingerprint-updated-" + trusted_);
}

TEST_F(Verifier, RecordsAKeyThatWasKnownFromAnotherHostOfTheAddress) {
    hosts_.lock()->find("h1")->teamId = host_.team_id = "t1";
    EXPECT_EQ(verify(), "trusted");
    take_events();
    EXPECT_EQ(verify(), "trusted");
    EXPECT_EQ(take_events(), std::vector<std::string>()) << "each member would write the team's record";
    load_host(old);
    hosts_.lock()->find("h1")->teamId = "t1";
    // The confirmed key wins over the old one in the record. The single event is the credential
    // question, so the record of a team's host was left alone.
    EXPECT_EQ(verify({}, {{"h1", "i1"}}), "trusted");
    EXPECT_EQ(take_events().size(), 1u) << "a new sign-in would write it too";

    load_host({});
    host_.team_id.reset();
    EXPECT_EQ(verify(), "trusted");
    EXPECT_EQ(take_events(),
              (std::vector{question("firstUse", "null", "null"), "ssh-fingerprint-saved-" + trusted_}))
        << "a key that was confirmed for a teammate's host counts for one's own";
    // Empties the record but not the known hosts: the key goes back into the record without a
    // question, and as updated, although the record held none.
    load_host({});
    EXPECT_EQ(verify(), "trusted");
    EXPECT_EQ(take_events(), std::vector{"ssh-fingerprint-updated-" + trusted_})
        << "a new device would know nothing of this host's key";
    EXPECT_EQ(verify(), "trusted");
    EXPECT_EQ(take_events(), std::vector<std::string>());
}

// As all hosts of a team behind a jump host, whose keys an older file knows by their addresses alone.
TEST_F(Verifier, WarnsOfAChangedKeyAlsoWhereItCountedFromElsewhere) {
    ASSERT_TRUE(access().update([](KnownHosts& known) { known.confirm({"web:2222"}, shown); }));
    hosts_.lock()->find("h1")->teamId = host_.team_id = "t1";
    host_.way = {"gate:22"};
    host_.sends_password = false;
    EXPECT_EQ(verify(), "trusted");
    EXPECT_EQ(take_events(), std::vector<std::string>());
    EXPECT_EQ(judge(known(), host_, {}, {}, "SHA256:another"),
              (Judgement{Decision::ask, shown, HostKeyQuestionKind::changed}));

    ASSERT_TRUE(access().update([](KnownHosts& known) { known.confirm({"web:2222"}, "SHA256:another"); }));
    // Without a password, a key that is merely noted would pass and hide whether the confirmation
    // still counts.
    host_.sends_password = true;
    EXPECT_EQ(judge(known(), host_, {}, {}, shown).decision, Decision::ask)
        << "it still counts here, though the person has trusted another one where it came from";
}

// A server is set up anew because somebody has its old key. That one counted for it by all ways.
TEST_F(Verifier, EndsTheOldKeyByAllWaysWhenTheNewOneIsTrusted) {
    ASSERT_TRUE(access().update([](KnownHosts& known) { known.confirm({"web:2222"}, old); }));
    load_host(old);
    host_.way = {"gate:22"};
    EXPECT_EQ(judge(known(), host_, {}, {}, old).decision, Decision::trust);
    EXPECT_EQ(verify(), "trusted");
    const Judgement changed{Decision::ask, shown, HostKeyQuestionKind::changed};
    EXPECT_EQ(judge(known(), host_, {}, {}, old), changed);
    host_.way = {};
    EXPECT_EQ(judge(known(), host_, {}, {}, old).decision, Decision::ask);
}

// Somebody edits the address of their jump host. Agents can't even answer a question.
TEST_F(Verifier, KnowsOnesOwnHostBehindAnEditedJumpHost) {
    host_.way = {"gate:22"};
    EXPECT_EQ(verify(), "trusted");
    take_events();
    // By a new way, an own confirmation counts only if the record has the key, so it is put there
    // first.
    load_host(shown);
    host_.way = {"new-gate:22"};
    // No attempt is passed, so there is nobody to ask and success means that no question was
    // needed.
    EXPECT_TRUE(HostKeyVerifier(app_, access(), {}, {})(host_, key_line, {}));
    EXPECT_EQ(verify(HostKeyPolicy::always_ask), "trusted");
    EXPECT_EQ(take_events(), std::vector<std::string>());
    EXPECT_TRUE(known().noted(host_.place())) << "another key there must not look like a new server";
    EXPECT_EQ(judge(known(), host_, {}, {}, "SHA256:another").question, HostKeyQuestionKind::changed);
}

// Its gateway now leads to a teammate's machine, and the record has lost the key.
TEST_F(Verifier, WarnsWhenATeamsHostHasAnotherKeyByAnotherWay) {
    hosts_.lock()->find("h1")->teamId = host_.team_id = "t1";
    host_.way = {"gate:22"};
    EXPECT_EQ(verify(), "trusted");
    host_.way = {"mallorys:22"};
    EXPECT_EQ(judge(known(), host_, {}, {}, "SHA256:another"),
              (Judgement{Decision::ask, shown, HostKeyQuestionKind::changed}));
    // The confirmation serves to notice a different key on the new way, but not to trust the same
    // one there.
    EXPECT_EQ(judge(known(), host_, {}, {}, shown).question, HostKeyQuestionKind::first_use);
    host_.hostname = "other";
    EXPECT_EQ(judge(known(), host_, {}, {}, "SHA256:another").question, HostKeyQuestionKind::first_use);
}

TEST_F(Verifier, GivesTheKeyToNoOtherMachineThatTheHostMeansByNow) {
    // The record moves to another address while the question is open. The answer is still about
    // web:2222, so the key is pinned there, while the record, now about other, keeps its own and
    // no saved notice comes.
    answer_ = [this] {
        load_host(old, "other");
        answer(true);
    };
    EXPECT_EQ(verify(), "trusted");
    EXPECT_EQ(known().pins,
              (std::map<std::string, known_hosts::Pin>{{"web:2222", {shown, true, "ssh-ed25519"}}}));
    EXPECT_EQ(hosts_.lock()->find("h1")->serverFingerprint, old);
    EXPECT_EQ(take_events().size(), 1u);
}

TEST_F(Verifier, SavesAndRefusesWithoutAQuestion) {
    host_.sends_password = false;
    EXPECT_TRUE(verify(HostKeyPolicy::refuse_unknown).starts_with("Not connected: "));
    EXPECT_EQ(take_events(), std::vector<std::string>());
    EXPECT_EQ(verify(), "trusted");
    EXPECT_EQ(take_events(), std::vector{"ssh-fingerprint-saved-" + trusted_});
    // Saved without a question means pinned but unconfirmed, which is why the unattended call
    // below passes only as long as no password is sent.
    EXPECT_FALSE(known().confirmed({"web:2222"}, shown));

    const HostKeyVerifier unattended(app_, access(), {}, {});
    EXPECT_TRUE(unattended(host_, key_line, {}));
    host_.sends_password = true;
    EXPECT_TRUE(unattended(host_, key_line, {}).error().starts_with("A password goes to"));
}

TEST_F(Verifier, TellsWhichKeysWereSeenWhoeverConnects) {
    // This event has no host id in its name, so one is added to fit trusted_.
    subscriptions_.push_back(app_.listen("ssh-fingerprint-seen", [this](const std::string& payload) {
        events_.push_back("seen h1 " + payload);
    }));
    const HostKeyVerifier verify_unattended(app_, access(), {}, {});
    // Refused, so the key isn't announced as seen; the same call succeeds and announces it once
    // the user has said yes.
    EXPECT_FALSE(verify_unattended(host_, key_line, {}));
    EXPECT_EQ(take_events(), std::vector<std::string>());
    EXPECT_EQ(verify(), "trusted");
    EXPECT_EQ(take_events().back(), "seen " + trusted_);
    EXPECT_TRUE(verify_unattended(host_, key_line, {}));
    EXPECT_EQ(take_events(), std::vector{"seen " + trusted_});
}

TEST_F(Verifier, EndsWithoutAnAnswer) {
    answer_ = [] {};
    EXPECT_EQ(verify({}, {}, 0s), "Fingerprint verification timeout: No user response within 0 seconds");

    const std::string closed = "Fingerprint verification failed: Internal error (channel closed)";
    // Cancelling from within the listener ends the wait while the question is open, first for this
    // one connection and then for all.
    answer_ = [this] { EXPECT_TRUE(attempts_.cancel_connection("c1")); };
    EXPECT_EQ(verify(), closed);
    answer_ = [this] { attempts_.cancel_all(); };
    EXPECT_EQ(verify(), closed);
    EXPECT_EQ(known(), KnownHosts());
}

TEST_F(Verifier, LetsPeopleInWhenNothingCanBeRemembered) {
    // With this file in the way nothing can be stored, so the second round has to ask the same
    // again, and neither round reports a saved key.
    ASSERT_TRUE(replace_file(folder_ / "known-hosts", std::string("in the way")));
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(verify(), "trusted");
        EXPECT_EQ(take_events(), std::vector{question("firstUse", "null", "null")});
    }
}

TEST_F(Verifier, WritesNothingForAnotherAccount) {
    answer_ = [this] {
        // The yes comes first and the account changes after it, so the verifier has its answer,
        // but its access belongs to u1, and it must give up before writing to the record.
        answer(true);
        keys_.lock()->set_session(test::data_key(), "u2", 1);
    };
    EXPECT_EQ(verify(), "The signed-in account changed; connection abandoned");
    EXPECT_EQ(hosts_.lock()->find("h1")->serverFingerprint, std::nullopt);
}

// Ten terminals behind one new jump host.
TEST_F(Verifier, AsksOneQuestionForManyConnections) {
    std::atomic<int> questions = 0;
    std::vector<std::jthread> connections;
    for (int i = 0; i < 10; ++i) {
        const auto id = "many" + std::to_string(i);
        subscriptions_.push_back(app_.listen("ssh-fingerprint-question-" + id, [&, id](const std::string&) {
            ++questions;
            EXPECT_TRUE(attempts_.confirm_fingerprint(id, "h1", true));
        }));
        connections.emplace_back([&, id] {
            const auto attempt = attempts_.register_connection(id);
            const HostKeyVerifier verifier(app_, access(), {}, {}, &attempt);
            EXPECT_TRUE(verifier(host_, key_line, attempt.stop_token()));
        });
    }
    // Joins the threads, so that questions is final before it is read. Nine of the ten got through
    // with no question of their own.
    connections.clear();
    EXPECT_EQ(questions, 1);
}

TEST(ConnectionManager, TakesOneAnswerForAQuestion) {
    ConnectionManager manager;
    const auto confirm = [&](const std::optional<std::string>& host_id) {
        const auto answered = manager.confirm_fingerprint("c1", host_id, true);
        return answered ? "sent" : answered.error();
    };
    const std::string unavailable = "Fingerprint confirmation already sent or not available";
    EXPECT_EQ(confirm({}), "Connection not found: c1");
    EXPECT_EQ(manager.cancel_connection("c1").error(), "Connection not found: c1");
    {
        const auto attempt = manager.register_connection("c1");
        EXPECT_EQ(confirm("h1"), unavailable);
        const auto first = attempt.arm_fingerprint_prompt("h1").value();
        // Arming h2 closes the question for h1, so the wait for the first returns at once instead
        // of after an hour.
        const auto second = attempt.arm_fingerprint_prompt("h2").value();
        EXPECT_EQ(attempt.wait_for_answer(first, 1h), Answer::closed);
        EXPECT_EQ(confirm("h1"), "The fingerprint question for this host is no longer open");
        EXPECT_EQ(confirm({}), "sent");
        EXPECT_EQ(confirm({}), unavailable);
        // The answer was sent before anybody waited, and is kept for the wait.
        EXPECT_EQ(attempt.wait_for_answer(second, 1h), Answer::yes);

        const auto late = attempt.arm_fingerprint_prompt("h1").value();
        // After the timeout the question can still be answered once, which fails, and that try
        // uses it up.
        EXPECT_EQ(attempt.wait_for_answer(late, 0s), Answer::none_in_time);
        EXPECT_EQ(confirm("h1"), "Failed to send fingerprint confirmation: receiver dropped");
        EXPECT_EQ(confirm("h1"), unavailable);
    }
    EXPECT_EQ(confirm("h1"), "Connection not found: c1");
}

TEST(ConnectionManager, KeepsTheNewerOfTwoAttemptsWithOneId) {
    ConnectionManager manager;
    // An optional, so that the older attempt can be ended while the newer one goes on.
    std::optional<ConnectionManager::Attempt> first(std::in_place, manager, "c1");
    const auto question = first->arm_fingerprint_prompt("h1").value();
    const auto second = manager.register_connection("c1");
    EXPECT_TRUE(first->stop_token().stop_requested());
    EXPECT_EQ(first->wait_for_answer(question, 1h), Answer::closed);
    EXPECT_FALSE(first->arm_fingerprint_prompt("h1"));
    // Ending the older attempt must not remove the newer one, which has the same id: c1 can still
    // be cancelled below.
    first.reset();
    EXPECT_FALSE(second.stop_token().stop_requested());
    EXPECT_TRUE(manager.cancel_connection("c1"));
    EXPECT_TRUE(second.stop_token().stop_requested());
}

} // namespace
} // namespace velith::ssh
