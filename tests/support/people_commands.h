/*
 * Sets up a device cache, a key log, the trust in that log and a clock that the test controls, and
 * runs commands against them by name with JSON arguments. A test records people and signs one in,
 * asks a command, and reads the answer as a Reply. It can also look at the metadata rows directly,
 * make writes to them fail, or change the account in the middle of a command.
 */
#pragma once

#include "cache/account_registry/registry.h"
#include "cache/local_vault/local_vault.h"
#include "cache/store/metadata.h"
#include "kt/commands/commands.h"
#include "kt/lookup.h"
#include "support/key_log.h"
#include "support/person.h"
#include "support/vault_commands.h"
#include "support/written_log.h"

namespace velith::test {

using support::Person;

inline const std::string passed = "(passed)";
inline const std::string not_confirmed = kt::lookup::not_confirmed;
inline const std::string stale_owner =
    "The signed-in account changed while this operation was running; its result was discarded";

// Goes through text, so the result has the form that a parsed answer has and the two can be
// compared.
template <class T>
json::Value as_json(const T& record) {
    return json::parse(json::to_text(record)).value();
}

// The members of the first, with those of the second in their place or behind them.
inline json::Object with(json::Object members, const json::Object& changes) {
    // Works on a copy. {a: 1, b: 2} with {b: 3, c: 4} gives {a: 1, b: 3, c: 4}.
    for (const auto& [key, value] : changes)
        members[key] = value;
    return members;
}

// A command's answer as a page gets it.
struct Reply {
    // JSON in both cases: the result of the command, or its error as a JSON string.
    std::string text;
    bool ok;

    json::Value value() const {
        // A test that counts on success then fails with the words of the refusal, not with a
        // puzzling parse error.
        if (!ok)
            throw std::runtime_error("refused: " + text);
        return json::parse(text).value();
    }

    // Returns a copy, because the parsed object is gone when the expression ends.
    json::Value operator[](std::string_view key) const { return (*value().object())[key]; }

    template <class T>
    T as() const {
        return json::read<T>(value()).value();
    }

    // Or `passed`.
    std::string refusal() const { return ok ? passed : json::read<std::string>(text).value(); }
};

// Several accounts on one device. Those of the cloud have a log without a domain.
class PeopleCommandsTest : public VaultCommandsTest {
  protected:
    static constexpr char cloud[] = "https://cloud.example";

    PeopleCommandsTest() { kt::register_commands(commands_); }

    void sign_in(const Person& person) { person.sign_in(account_); }

    void record(const Person& person, const cache::ServerConfig& server) {
        cache::with_store(device_, [&](cache::Database& database, const auto& keys) {
            return cache::record_account(database, keys, person.id, server, {}, 1);
        }).value();
    }

    // The person is then known both to the device and to the log. With record alone, the log has
    // no revision for them.
    void join_cloud(const Person& person) {
        record(person, {cloud, "cloud"});
        log_.publish(person.id, person.list);
    }

    void add_local_vault(const Person& person) {
        cache::with_store(device_, [&](cache::Database& database, const auto& keys) {
            return cache::local_vault::insert(database, keys, {.userId = person.id});
        }).value();
    }

    Reply ask(const std::string& name, const json::Object& arguments = {}) {
        // The name must be that of a registered command, as the result of find is used unchecked.
        const auto answer = commands_.run(*commands_.find(name), name, app_, window_, json::write(arguments));
        return {answer.text.reveal(), answer.ok};
    }

    Reply ask_with_input(const std::string& name, const json::Object& input) {
        return ask(name, {{"input", input}});
    }

    // The rows whose keys begin so, as "key=value" on a line each.
    std::string rows(const std::string& prefix) {
        std::string lines;
        for (const auto& [key, value] : with_database(cache::metadata_with_prefix, prefix))
            lines += fmt::format("{}{}={}", lines.empty() ? "" : "\n", key, value);
        return lines;
    }

    void set_row(const std::string& key, const std::string& value) {
        with_database(cache::write_metadata, key, value);
    }

    void run_sql(const std::string& statements) { with_database(&cache::Database::run_batch, statements); }

    // From now on no row whose key begins so can be added.
    void break_writes_of(const std::string& prefix) {
        // A temporary trigger belongs to this connection and is not written to the database file.
        // Its name is fixed, so this works once per connection. The prefix becomes part of the
        // statement and of a GLOB pattern, so it must hold no quotes or wildcards.
        run_sql("CREATE TEMP TRIGGER broken BEFORE INSERT ON main.cache_metadata WHEN NEW.key GLOB '" +
                prefix + "*' BEGIN SELECT RAISE(ABORT, 'the disk is full'); END");
    }

    // The clock is read in the middle of each check, while no lock is held.
    void switch_account_during_next_check(const Person& other) {
        // Keeps a reference, so the other person must live until the clock has been read.
        clock_.on_next_reading = [this, &other] { sign_in(other); };
    }

    struct TestClock : Clock {
        std::int64_t utc_ms() const override {
            // The hook is taken out before it runs, so it acts once, and a reading of the clock
            // inside it does not start it again.
            if (const auto act = std::exchange(on_next_reading, nullptr))
                act();
            return seconds * 1000;
        }

        std::int64_t seconds = 1'800'000'000;
        mutable std::function<void()> on_next_reading;
    } clock_;

    // The order matters from clock_ on: the log takes its time from the clock, the trust takes the
    // log's public key, and transparency_ takes the cache, the trust and the clock.
    support::TemporaryFolder folder_;
    support::KeyLog log_{clock_.seconds};
    kt::Trust trust_{.cloud_logs = {{cloud, to_hex(log_.public_key)}}};
    cache::DeviceCache& device_ =
        app_.manage<cache::DeviceCache>([] { return crypto::SecureBytes(32); }, folder_.path());
    kt::Transparency& transparency_ = app_.manage<kt::Transparency>(device_, &trust_, clock_);

  private:
    // Calls the operation with the open database in front of the arguments and returns what its
    // result holds. std::invoke lets it take free functions such as write_metadata as well as
    // members such as run_batch.
    template <class Operation, class... Arguments>
    auto with_database(Operation operation, const Arguments&... arguments) ->
        typename std::invoke_result_t<Operation, cache::Database&, const Arguments&...>::value_type {
        return cache::with_store(device_,
                                 [&](cache::Database& database, const auto&) {
                                     return cache::explain("{}",
                                                           std::invoke(operation, database, arguments...));
                                 })
            .value();
    }
};

} // namespace velith::test
