/*
 * Runs sealed records through the loaders and checks both the answers and what the vault holds
 * afterwards. A load opens the records, registers the keys that need parsing, parses them in
 * parallel without holding the vault, and then files the results if the account and the entries
 * are still the same. The tests replace the parse function, the parallel runner or the clock in
 * parsing_ to step in at a chosen moment. Others cover the limits on costly keys, waiting for a
 * parse under way, and many threads at once.
 */
#include "keyrings.h"
#include "vault/entries/loading.h"

#include <atomic>
#include <latch>
#include <mutex>
#include <thread>

namespace velith::vault {
namespace {

using ssh::keys::TeamPreparseLedger;
using Texts = std::vector<std::string>;

const std::string stale =
    "The signed-in account changed while this operation was running; its result was discarded";

// Time moves only when a test sets it, so the limits over minutes can be checked without waiting.
struct SetClock : Clock {
    std::chrono::steady_clock::time_point now{std::chrono::hours(1)};

    std::chrono::steady_clock::time_point monotonic() const override { return now; }
};

class LoadingKeys : public KeyringsTest {
  protected:
    // Each with its error, if any.
    Texts load(const std::vector<EncryptedRecord>& records) {
        // A failure of the whole call makes value() throw, so the texts hold only errors of single
        // records, in the order in which the loader answers.
        Texts texts;
        for (const auto& result : load_key_entries(keyrings_, records, false, parsing_).value())
            texts.push_back(result.entryId + (result.error ? ": " + *result.error : ""));
        return texts;
    }

    bool is_parsed(const std::string& id) { return vault_.lock()->get_parsed_key(id).has_value(); }

    // clock_ comes first because ledger_ and parsing_ are built from it, and ledger_ comes before
    // parsing_ for the same reason.
    SetClock clock_;
    Guarded<TeamPreparseLedger> ledger_{Rank::team_preparse, clock_};
    KeyParsing parsing_{KeyParsing::usual().parse, tasks::parallel, ledger_, clock_};
};

TEST_F(LoadingKeys, GiveOneAnswerForEachRecord) {
    const std::string on_security_key =
        R"({"type":"ssh-key","keyType":"sk-ed25519","keyHandle":"h","label":"L","publicKey":"P","createdAt":1})";
    // The record was sealed under another id, so changing the id afterwards makes it impossible to
    // open.
    auto damaged = test::seal_own("damaged", "ssh-key", key_payload());
    damaged.id = "other";
    const std::vector records{
        test::seal_own("broken", "ssh-key", key_payload("no key")),
        test::seal_own("parsed", "ssh-key", key_payload()),
        damaged,
        test::seal_for_team("t1", "team", "ssh-key", key_payload()),
        test::seal_for_team("t2", "lost", "ssh-key", key_payload()),
        test::seal_own("security key", "ssh-key", on_security_key),
    };
    const std::string refused = ": Vault encryption operation failed.";
    // Records that are refused or have nothing to parse are answered first, then those that went
    // through parsing, each group in the order given. "broken" has no error: its entry opened
    // well, and only the parsed key is absent.
    EXPECT_EQ(load(records),
              (Texts{"other" + refused, "lost" + refused, "security key", "broken", "parsed", "team"}));
    EXPECT_FALSE(is_parsed("broken"));
    EXPECT_TRUE(is_parsed("parsed"));
    EXPECT_TRUE(is_parsed("team"));

    // From here on a parse would throw, so the second load passes only if it uses the keys that
    // are already parsed.
    parsing_.parse = [](auto, auto) -> Result<ssh::keys::ParsedKey, std::string> {
        throw std::runtime_error("must not be parsed again");
    };
    EXPECT_EQ(load({records[1], records[3]}), (Texts{"parsed", "team"}));
    EXPECT_TRUE(is_parsed("parsed"));

    // Without a session the cached entries are no longer given out. The user's own record then
    // asks for a login, while the team's fails for want of a key.
    account_.lock()->clear_session_keeping({});
    EXPECT_EQ(load({records[1], records[3]}), (Texts{"parsed: Not logged in", "team" + refused}));
    EXPECT_EQ(load_key_entry(keyrings_, records[1]).error().user_message(), "Please log in first.");
    EXPECT_EQ(load_identity_entry(keyrings_, test::seal_own("i", "identity", identity_payload))
                  .error()
                  .user_message(),
              "Please log in first.");
}

TEST_F(LoadingKeys, OpenNothingTwice) {
    // The second round runs after the account's key is wiped, so its answers can come only from
    // entries cached in the first.
    const std::vector keys{test::seal_own("k", "ssh-key", key_payload())};
    const std::vector identities{test::seal_own("i", "identity", identity_payload)};
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(load(keys), Texts{"k"});
        EXPECT_TRUE(load_key_entry(keyrings_, keys[0]));
        EXPECT_TRUE(load_identity_entries(keyrings_, identities)[0].success);
        account_.lock()->wipe(); // the second time there is no key to open them with
    }
}

TEST_F(LoadingKeys, FileAMovedEntryUnderItsNewVault) {
    // Each id is first filed as the user's own and then comes again sealed for the team "t1". A
    // cached entry must not answer for it with the old vault, or host_credential would refuse it
    // to the team's hosts. The three ids cover the three ways in: keys in bulk, a single key and
    // identities.
    load({test::seal_own("bulk", "ssh-key", key_payload()),
          test::seal_own("single", "ssh-key", key_payload())});
    load_identity_entries(keyrings_, {test::seal_own("identity", "identity", identity_payload)});
    load({test::seal_for_team("t1", "bulk", "ssh-key", key_payload())});
    EXPECT_TRUE(load_key_entry(keyrings_, test::seal_for_team("t1", "single", "ssh-key", key_payload())));
    load_identity_entries(keyrings_, {test::seal_for_team("t1", "identity", "identity", identity_payload)});
    for (const std::string id : {"bulk", "single", "identity"})
        EXPECT_TRUE(vault_.lock()->host_credential(id, "t1")) << id;
}

TEST_F(LoadingKeys, TakeOverWhatAnotherDeviceChanged) {
    const auto old = test::seal_own("k", "ssh-key", key_payload());
    load({old});
    // The changed record keeps its id but carries another key pair, so only the fingerprint tells
    // which key the vault holds.
    const auto next = ssh::keys::generate_keypair("ed25519", {}, {}).value();
    const auto changed = test::seal_own("k", "ssh-key", key_payload(next.privateKey.view(), next.publicKey));
    // Pages drop an entry that changed, or only forget to.
    vault_.lock()->unload_entry("k");
    EXPECT_EQ(load({changed}), Texts{"k"});
    EXPECT_EQ(vault_.lock()->get_parsed_key("k")->public_key().fingerprint(), next.fingerprint);
}

TEST_F(LoadingKeys, BringBackNothingThatWentWhileTheyWereParsed) {
    const auto next = ssh::keys::generate_keypair("ed25519", {}, {}).value();
    const auto changed =
        test::seal_own("changed", "ssh-key", key_payload(next.privateKey.view(), next.publicKey));
    // Once the parsing is done, but before the load can file its results, both entries are dropped
    // and a newer "changed" is loaded by another call.
    parsing_.parallel = [&](auto count, const auto& work) {
        tasks::parallel(count, work);
        for (const char* id : {"changed", "deleted"})
            vault_.lock()->unload_entry(id);
        ASSERT_TRUE(load_key_entry(keyrings_, changed));
    };
    // Both records are still answered without an error, although their parsed keys are no longer
    // wanted.
    EXPECT_EQ(load({test::seal_own("changed", "ssh-key", key_payload()),
                    test::seal_own("deleted", "ssh-key", key_payload())}),
              (Texts{"changed", "deleted"}));
    // The newer entry stays as it is and does not receive the parsed key of the old one, which
    // would pair an entry with a foreign key. The deleted entry stays away entirely.
    const auto manager = vault_.lock();
    EXPECT_EQ(std::get<SshKey>(manager->find("changed")->entry).public_key, next.publicKey);
    EXPECT_FALSE(manager->get_parsed_key("changed"));
    EXPECT_FALSE(manager->find("deleted"));
    EXPECT_FALSE(manager->get_parsed_key("deleted"));
}

TEST_F(LoadingKeys, LeaveNothingOfTheAccountThatLeft) {
    for (const auto& record : {test::seal_own("k", "ssh-key", key_payload()),
                               test::seal_for_team("t1", "k", "ssh-key", key_payload())}) {
        // The round before ended with "u2" signed in, so the first user has to return for the
        // team's record.
        sign_in("u1");
        // The account changes in the middle of the parse, after the record was opened with the
        // first user's key and before the result is filed.
        parsing_.parse = [&](auto key, auto passphrase) {
            sign_in("u2");
            return KeyParsing::usual().parse(key, passphrase);
        };
        EXPECT_EQ(load({record}), Texts{"k: " + stale});
        EXPECT_FALSE(vault_.lock()->find("k"));
        EXPECT_FALSE(is_parsed("k"));
    }
}

TEST_F(LoadingKeys, LetOthersWaitForTheParseUnderWay) {
    constexpr int callers = 10;
    // Holds the parse back until all ten threads have subscribed; otherwise it might finish first
    // and leave them nothing to wait for.
    std::latch all_wait{callers};
    std::atomic<int> parses = 0;
    std::atomic<int> found = 0;
    std::vector<std::jthread> threads;
    parsing_.parse = [&](auto key, auto passphrase) {
        ++parses;
        for (int i = 0; i < callers; ++i)
            threads.emplace_back([&] {
                // There is an event only while the parse is registered, so a null here would mean
                // that the load began parsing without announcing it.
                const bool is_registered = vault_.lock()->subscribe_parsing("k") != nullptr;
                all_wait.count_down();
                found += is_registered && wait_for_parsed_key(vault_, "k", {}).has_value();
            });
        all_wait.wait();
        return KeyParsing::usual().parse(key, passphrase);
    };
    load({test::seal_own("k", "ssh-key", key_payload())});
    // Clearing the vector joins the threads, so the counts below are final.
    threads.clear();
    EXPECT_EQ(found, callers);
    EXPECT_EQ(parses, 1);
    // With no parse under way for the id, the wait returns without a key.
    EXPECT_FALSE(wait_for_parsed_key(vault_, "unknown", {}));
}

TEST_F(LoadingKeys, LetNobodyWaitForAParseThatFailed) {
    const Texts others{"other"};
    // "other" is registered as if a different load were parsing it, and this load must not end a
    // registration that is not its own.
    vault_.lock()->register_parsing(others);
    std::shared_ptr<const tasks::Event> own;
    parsing_.parallel = [&](auto, auto&) {
        // The event has to be fetched during the call, because the registration of "k" is gone
        // once the call has failed.
        own = vault_.lock()->subscribe_parsing("k");
        throw std::runtime_error("no thread");
    };
    const auto failed = load_key_entries(
        keyrings_,
        {test::seal_own("k", "ssh-key", key_payload()), test::seal_own("other", "ssh-key", key_payload())},
        false, parsing_);
    EXPECT_EQ(failed.error(), "Parallel parsing task failed: no thread");
    // Whoever waits for "k" is woken despite the failure and would otherwise hang. Nothing of the
    // failed load is filed, and "other" can still be waited for.
    EXPECT_TRUE(own->is_set());
    EXPECT_FALSE(vault_.lock()->subscribe_parsing("k"));
    EXPECT_TRUE(vault_.lock()->subscribe_parsing("other"));
    EXPECT_FALSE(vault_.lock()->find("k"));
}

// Each of these keys asks for as much work as a quarter of what one call may spend.
TEST_F(LoadingKeys, SpendNoMoreOnKeysThanTheyMay) {
    const std::string costly =
        "PuTTY-User-Key-File-3: ssh-ed25519\nArgon2-Memory: 1048576\nArgon2-Passes: 4\n";
    std::mutex mutex;
    std::size_t parses = 0;
    // Costs nothing, as it returns an ordinary key whatever it is given; only the header in the
    // text claims the work. The mutex is needed because the parallel runner may call it from
    // several threads.
    parsing_.parse = [&](std::string_view, auto) -> Result<ssh::keys::ParsedKey, std::string> {
        const std::lock_guard lock(mutex);
        ++parses;
        return KeyParsing::usual().parse(some_key().privateKey.view(), std::nullopt);
    };
    int next = 0;
    const auto parses_of = [&](int count, bool in_team, const std::optional<std::string>& passphrase) {
        std::vector<EncryptedRecord> records;
        for (int i = 0; i < count; ++i) {
            // The number runs on through all calls, so no id comes twice and no cached entry hides
            // a parse.
            const auto id = "k" + std::to_string(next++);
            const auto payload = key_payload(costly + id, some_key().publicKey, passphrase);
            records.push_back(in_team ? test::seal_for_team("t1", id, "ssh-key", payload)
                                      : test::seal_own(id, "ssh-key", payload));
        }
        parses = 0;
        // Keys that exceed the limit are still answered, just not parsed.
        EXPECT_EQ(load(records).size(), count);
        return parses;
    };
    EXPECT_EQ(parses_of(5, true, "pw"), 4);
    EXPECT_EQ(parses_of(5, false, "pw"), 4); // the user's own may have come with somebody's backup
    EXPECT_EQ(parses_of(5, false, "pw"), 0); // a vault comes in many calls
    // Without a passphrase the header does not count towards the limit, so all five are parsed.
    EXPECT_EQ(parses_of(5, false, {}), 5);
    // Clearing the vault also gives the user's own keys their allowance back.
    vault_.lock()->clear_all();
    EXPECT_EQ(parses_of(5, false, "pw"), 4);
    // The team's limit runs over ten minutes. Four keys were parsed at 0 seconds and four more go
    // through at 599, after which the next call gets none. At 600 the first four fall out of the
    // window and make room for four again.
    clock_.now += std::chrono::seconds(599);
    EXPECT_EQ(parses_of(5, true, "pw"), 4);
    EXPECT_EQ(parses_of(5, true, "pw"), 0);
    EXPECT_EQ(parses_of(5, true, {}), 5);
    clock_.now += std::chrono::seconds(1);
    EXPECT_EQ(parses_of(5, true, "pw"), 4);
}

// A wrong passphrase is no error of the load, so both kinds answer with the plain id. The team's
// key is parsed once in two loads, the user's own in each, which makes 1 and then 1 + 2 = 3.
TEST_F(LoadingKeys, TryATeamsKeyThatFailsOnlyOnce) {
    const auto pair = ssh::keys::generate_keypair("ed25519", {}, "pw").value();
    const auto wrong = key_payload(pair.privateKey.view(), pair.publicKey, "wrong");
    std::atomic<int> parses = 0;
    parsing_.parse = [&](auto key, auto passphrase) {
        ++parses;
        return KeyParsing::usual().parse(key, passphrase);
    };
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(load({test::seal_for_team("t1", "k", "ssh-key", wrong)}), Texts{"k"});
    EXPECT_EQ(parses, 1);
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(load({test::seal_own("own", "ssh-key", wrong)}), Texts{"own"});
    EXPECT_EQ(parses, 3);
}

// For the thread sanitizer: loads, readers and account changes, all at once.
TEST_F(LoadingKeys, GoOnSideBySide) {
    std::vector<EncryptedRecord> records;
    for (int i = 0; i < 8; ++i) {
        records.push_back(test::seal_own("own" + std::to_string(i), "ssh-key", key_payload()));
        records.push_back(test::seal_for_team("t1", "team" + std::to_string(i), "ssh-key", key_payload()));
    }
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            // Only the number of answers is certain here, since an account change may turn any of
            // them into an error.
            for (int round = 0; round < 5; ++round)
                EXPECT_EQ(load(records).size(), records.size());
        });
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 50; ++round) {
                wait_for_parsed_key(vault_, "own1", {});
                // The pointer leads into the manager, so the lock is held for as long as the entry
                // is read.
                if (const auto manager = vault_.lock(); const auto* cached = manager->find("team1"))
                    EXPECT_EQ(label_of(cached->entry), "L");
                vault_.lock()->unload_entry("own1");
            }
        });
    // The last round is number 9, which is odd, so "u1" is signed in for the final load.
    for (int round = 0; round < 10; ++round)
        sign_in(round % 2 ? "u1" : "u2");
    threads.clear();
    // With the other threads joined, this load fills in whatever the changes of account and the
    // unloading removed.
    EXPECT_EQ(load(records).size(), records.size());
    EXPECT_TRUE(is_parsed("own7") && is_parsed("team7"));
}

} // namespace
} // namespace velith::vault
