#pragma once

#include "cache/connection/database.h"
#include "cache/encryption/device_keys.h"
#include "error/cache_error.h"
#include "utils/guarded.h"
#include "utils/result.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

namespace velith::cache {

using encryption::CacheKey;

// Opens the encrypted file, or makes an empty one. CacheError::Corruption means that the key doesn't open it.
Result<Database, CacheError> open_with_key(const std::filesystem::path& file, const CacheKey& key);

// Like open_with_key, but the file must exist, and its settings stay as they are.
Result<Database, CacheError> open_existing_with_key(const std::filesystem::path& file, const CacheKey& key);

// Opens a file that nothing else opens: it has lost its end, or has a bad place in the list of its tables.
// SQLite then knows only the tables that stand before that place. Any other file is a failure.
Result<Database, CacheError> open_damaged(const std::filesystem::path& file, const CacheKey& key);

// This file beside the cache says that a part of it couldn't be read. The next opening looks into that.
std::filesystem::path damage_mark(const std::filesystem::path& file);

// The one open database of the program. Its users take turns.
class CacheConnection {
  public:
    explicit CacheConnection(Database database);

    // Runs work(Database&), which gives a Result<…, CacheError>, while nobody else uses the database. All
    // that belongs together goes into one call: between two of them others may write. Never wait inside for a
    // server or a person.
    template <class Work>
    std::invoke_result_t<Work, Database&> with_connection(Work&& work) const {
        auto state = state_->lock();
        if (state->is_poisoned)
            return Fail(refuse_poisoned());
        try {
            auto result = std::forward<Work>(work)(state->database);
            if (state->database.is_damaged())
                note_damage(*state);
            return result;
        } catch (...) {
            // The work may have left the database half changed, so the connection refuses all further use.
            state->is_poisoned = true;
            leave_clean(state->database);
            throw;
        }
    }

  private:
    struct State {
        Database database;
        bool is_poisoned = false;
        bool has_noted_damage = false;
    };

    static CacheError refuse_poisoned();
    static void leave_clean(Database& database);
    static void note_damage(State& state);

    std::unique_ptr<Guarded<State>> state_;
};

// How the cache was opened.
struct CacheOpenReport {
    bool replaced = false;             // the file didn't open with this key: another took its place
    bool rebuilt = false;              // the file was of an older schema, and was written anew
    std::vector<std::string> left_out; // groups of rows that couldn't be taken from old files; "*" for all

    bool operator==(const CacheOpenReport&) const = default;
};

struct OpenCache {
    CacheConnection connection;
    CacheOpenReport report;
};

// Holds the cache while it is open. Take the read lock for as long as you use the cache; only opening and
// wiping take the write lock.
class CacheSlot : public SharedGuarded<std::optional<OpenCache>> {
  public:
    CacheSlot() : SharedGuarded(Rank::cache_slot) {}
};

// Held by whoever opens the cache's files or removes them.
class CacheOpenLock : public Guarded<std::monostate> {
  public:
    CacheOpenLock() : Guarded(Rank::cache_opening) {}
};

// The same as with_connection, for commands: a failure is its text for the page.
template <class Work>
auto with_cache(CacheSlot& slot, Work&& work)
    -> Result<typename std::invoke_result_t<Work, Database&>::value_type, std::string> {
    const auto cache = slot.read();
    if (!*cache)
        return Fail(std::string("Cache not initialized"));
    auto result = (*cache)->connection.with_connection(std::forward<Work>(work));
    if (!result)
        return Fail(result.error().user_message());
    if constexpr (std::is_void_v<typename decltype(result)::value_type>)
        return {};
    else
        return *std::move(result);
}

} // namespace velith::cache
