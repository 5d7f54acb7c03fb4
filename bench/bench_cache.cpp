// 10,000 hosts of about 1 KB into the cache and out of it, through the commands that pages call, against
// SQLite alone.
#include "accounts/commands/commands.h"
#include "cache/commands/commands.h"
#include "cache/files/device_cache.h"
#include "cache/schema/schema.h"
#include "key_manager/key_manager.h"
#include "support/temporary_folder.h"
#include "utils/log.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fmt/format.h>
#include <vector>

using namespace velith;

namespace {

// Compares the cache's commands with plain use of SQLite by writing and reading the same 10,000
// rows in each round. Commands takes the whole way through JSON and the command table, while Bare
// uses one prepared statement, once on a database opened with a key and once on one without. Each
// round applies a full sync, writes by batch, reads in turns and then empties all three databases,
// so that the next round starts alike. Measure gathers the times, and what is printed are ratios
// of medians.
constexpr int rounds = 11;
// With 11 rounds this makes 55 timed readings per way, but only 11 timed writings.
constexpr int readings_per_round = 5;
constexpr int hosts = 10'000;
constexpr std::string_view insert =
    "INSERT INTO cache_encrypted_host (id, cacheOwnerUserId, source, userId, encryptedCek, cekNonce, "
    "encryptedPayload, payloadNonce, payloadAad, createdAt, updatedAt) "
    "VALUES (?1, 'u1', 'cloud', 'u1', ?2, ?3, ?4, ?5, ?6, 1, 1)";
constexpr std::string_view select_all = "SELECT * FROM cache_encrypted_host";
constexpr std::string_view remove_all = "DELETE FROM cache_encrypted_host";
// The bound texts of a row add up to 64 + 16 + 700 + 16 + 100 = 896 characters, as the nonce is
// used twice; with the id and the fixed columns that is about 1 KB.
const std::string cek(64, 'c');
const std::string nonce(16, 'n');
const std::string payload(700, 'p');
const std::string aad(100, 'a');

// Ends the program with status 1 at the first failure, so that no median is printed from work that
// was not done.
void check(bool done, std::string_view what) {
    if (done)
        return;
    std::fprintf(stderr, "bench_cache: %s\n", std::string(what).c_str());
    std::exit(1);
}

class Measure {
  public:
    template <class Work>
    void take(Work&& work) {
        const auto start = std::chrono::steady_clock::now();
        work();
        times_.push_back(
            std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }

    // Works on a copy, because nth_element reorders what it is given and the method is const. It
    // needs at least one time. With 11 times it takes index 5, the true middle; for an even number
    // it would take the upper of the two middle ones.
    double median() const {
        auto times = times_;
        std::ranges::nth_element(times, times.begin() + times.size() / 2);
        return times[times.size() / 2];
    }

  private:
    std::vector<double> times_;
};

// The commands, with JSON in and out.
class Commands {
  public:
    // The order matters: cache_init_device can only be called once its command is registered and
    // the states are in the app. The session's user is u1, the same that the inserted rows and the
    // snapshot name.
    Commands() {
        app_.manage<key_manager::KeyManagerState>(scope_).lock()->set_session(crypto::SecureBytes(32), "u1",
                                                                              1);
        app_.manage<cache::DeviceCache>([] { return crypto::SecureBytes(32); }, folder_.path());
        cache::register_commands(commands_);
        accounts::register_commands(commands_);
        call("cache_init_device", "{}");
    }

    void call(const std::string& name, const std::string& arguments) {
        const auto answer = commands_.run(*commands_.find(name), name, app_, window_, arguments);
        check(answer.ok, answer.text.view());
    }

  private:
    // The folder and the scope are declared before app_, so they are destroyed after it and
    // outlive the states that were given them.
    support::TemporaryFolder folder_;
    key_manager::AccountScope scope_;
    shell::App app_ = shell::App::without_windows();
    shell::Window window_{nullptr};
    shell::Commands commands_;
};

// The SQL goes into the JSON unescaped, so it must hold no double quotes or backslashes. The
// statements above keep to single quotes.
std::string single(std::string_view sql, std::string_view method) {
    return fmt::format(R"({{"sql":"{}","params":[],"method":"{}"}})", sql, method);
}

// Each of the 10,000 statements repeats the full SQL text, as a page would send it. The parameters
// follow ?1 to ?6: id, key, nonce, payload, nonce again, additional data.
std::string batch() {
    std::string statements;
    for (int i = 0; i < hosts; ++i)
        statements +=
            fmt::format(R"({}{{"sql":"{}","params":["host-{}","{}","{}","{}","{}","{}"],"method":"run"}})",
                        i ? "," : "", insert, i, cek, nonce, payload, nonce, aad);
    return R"({"statements":[)" + statements + "]}";
}

// Holds the same ids and texts as batch, so that a full sync and a batch store comparable rows.
// The other lists are empty and add next to nothing.
std::string snapshot() {
    std::string entries;
    for (int i = 0; i < hosts; ++i)
        entries +=
            fmt::format(R"({}{{"id":"host-{}","userId":"u1","encryptedCek":"{}","cekNonce":"{}",)"
                        R"("encryptedPayload":"{}","payloadNonce":"{}","payloadAad":"{}","cekVersion":1,)"
                        R"("dekVersion":1,"schemaVersion":1,"createdAt":1,"updatedAt":1}})",
                        i ? "," : "", i, cek, nonce, payload, nonce, aad);
    return R"({"snapshot":{"userId":"u1","syncTimestamp":1,"vaultKeys":[],"identities":[],"hosts":[)" +
           entries + R"(],"folders":[],"fingerprints":[],"teamKeys":[]}})";
}

// SQLite alone, with one prepared statement.
class Bare {
  public:
    explicit Bare(cache::Database database) : database_(std::move(database)) {
        check(cache::initialize_schema(database_).has_value(), "no schema");
    }

    // One transaction around all the rows makes SQLite commit once and not 10,000 times. IMMEDIATE
    // takes the write lock at the start rather than at the first insert.
    void write() {
        check(database_.run_batch("BEGIN IMMEDIATE").has_value(), "no transaction");
        auto statement = database_.prepare(insert).value();
        for (int i = 0; i < hosts; ++i)
            check(statement.run("host-" + std::to_string(i), cek, nonce, payload, nonce, aad).has_value(),
                  "row refused");
        check(database_.run_batch("COMMIT").has_value(), "not stored");
    }

    // Steps through the rows without fetching a column, so it measures SQLite's own work and no
    // conversion. The count must be exact, which also shows rows left over from an earlier round.
    void read() {
        auto statement = database_.prepare(select_all).value();
        check(statement.bind({}).has_value(), "query refused");
        int rows = 0;
        while (statement.step().value())
            ++rows;
        check(rows == hosts, "rows are missing");
    }

    void clear() { check(database_.execute(remove_all).has_value(), "not cleared"); }

  private:
    cache::Database database_;
};

// Opens a database without encryption. In WAL mode, FULL syncs the log at each commit, so the
// writing time includes the disk; secure_delete overwrites deleted content with zeros.
cache::Database open_plain(const std::filesystem::path& file) {
    auto database = cache::Database::open(file, cache::Database::Opening::create_if_missing).value();
    check(
        database.run_batch("PRAGMA secure_delete = ON; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;")
            .has_value(),
        "settings refused");
    return database;
}

// A ratio above 1 means that ours is slower: 300 ms against 150 ms gives 2.00. The limit is only
// printed beside it; nothing compares the two.
void print(std::string_view name, const Measure& ours, const Measure& peer, std::string_view most) {
    fmt::print("{:<44}{:>6.2f}   {:<12}{:.0f} ms : {:.0f} ms\n", name, ours.median() / peer.median(), most,
               ours.median(), peer.median());
}

} // namespace

int main() {
    log::set_level(log::Level::error);
    const support::TemporaryFolder folder;
    Commands commands;
    // Both databases get the same schema and the same statements, so the two differ in the key and
    // in how they were opened.
    Bare bare(cache::open_with_key(folder / "sealed.db", crypto::SecureBytes(32)).value());
    Bare plain(open_plain(folder / "plain.db"));
    // Both texts are built once, before any clock runs, so making the JSON is not part of what is
    // measured.
    const std::string batch_text = batch();
    const std::string snapshot_text = snapshot();

    Measure writing, reading, applying, bare_writing, bare_reading, plain_writing, plain_reading;
    for (int i = 0; i < rounds; ++i) {
        applying.take([&] { commands.call("cache_apply_full_sync_snapshot", snapshot_text); });
        // The snapshot has filled the table with the ids that the batch is about to insert, so it
        // is emptied first. The batch then starts without rows, as the two bare writings do.
        commands.call("cache_execute_sql", single(remove_all, "run"));
        writing.take([&] { commands.call("cache_execute_sql_batch", batch_text); });
        bare_writing.take([&] { bare.write(); });
        plain_writing.take([&] { plain.write(); });
        // The first reading after so much writing pays for the memory that it gets.
        const auto read = [&] { commands.call("cache_execute_sql", single(select_all, "all")); };
        read();
        bare.read();
        // Short and in turns, so that whatever else the machine does falls on both alike.
        for (int turn = 0; turn < readings_per_round; ++turn) {
            reading.take(read);
            bare_reading.take([&] { bare.read(); });
            plain_reading.take([&] { plain.read(); });
        }
        commands.call("cache_execute_sql", single(remove_all, "run"));
        bare.clear();
        plain.clear();
    }
    print("10,000 rows written by the page's SQL", writing, bare_writing, "at most 3");
    print("10,000 rows read by the page's SQL", reading, bare_reading, "at most 1.8");
    // The peer here is the page's batch and not bare SQLite, so this tells what a sync costs
    // beyond the same rows sent as SQL.
    print("10,000 rows written by a full sync", applying, writing, "at most 1.5");
    // The last two lines set the database with a key against the one without; they have no limit
    // to show.
    print("encryption, writing", bare_writing, plain_writing, "");
    print("encryption, reading", bare_reading, plain_reading, "");
}
