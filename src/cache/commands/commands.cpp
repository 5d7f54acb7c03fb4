#include "cache/commands/commands.h"

#include "cache/files/device_cache.h"
#include "cache/gate/sql_gate.h"
#include "cache/gate/webview_sql.h"
#include "cache/store/page_answer.h"
#include "utils/text.h"

namespace velith::cache {

namespace {

// The status as JSON inside the answer's text: the page parses it once more.
Result<std::string, std::string> open_device_cache(DeviceCache& device) {
    return json::to_text(TRY(cache_init_device(device)));
}

Result<std::string, std::string> cache_begin_anew(DeviceCache& device) {
    begin_anew(device);
    return open_device_cache(device);
}

// The cache belongs to the device: whoever signs in finds the same one.
Result<std::string, std::string> cache_init(DeviceCache& device, const std::string& user_id) {
    log::info("[CacheCommands] Initializing device-scoped cache (user context: {})", user_id);
    return open_device_cache(device);
}

// Never waits, since it runs on the main thread. While the cache is being wiped, the answer is no.
Result<bool, std::string> cache_is_initialized(DeviceCache& device) {
    const auto cache = device.slot.try_read();
    return cache && **cache;
}

// The first 100 bytes of a statement, for the log. No character is cut in two.
std::string_view beginning_of(std::string_view sql) {
    std::size_t end = std::min<std::size_t>(sql.size(), 100);
    while (!text::is_utf8(sql.substr(0, end)))
        --end;
    return sql.substr(0, end);
}

Result<SqlResult, std::string> cache_execute_sql(DeviceCache& device, const std::string& sql,
                                                 const std::vector<JsonParam>& params,
                                                 const std::string& method) {
    // A statement that is refused anyway doesn't have to wait for the cache.
    if (const auto valid = validate_sql(sql); !valid) {
        log::warn("[CacheCommands] cache_execute_sql: SQL validation failed: {}",
                  valid.error().user_message());
        return Fail(valid.error().user_message());
    }
    log::debug("[CacheCommands] cache_execute_sql: method={}, sql={}", method, beginning_of(sql));
    return run_cache_command("SQL execution error", device.slot, [&](Database& database) {
        return run_webview_sql(database, sql, params, method);
    });
}

Result<std::vector<SqlResult>, std::string>
cache_execute_sql_batch(DeviceCache& device, const std::vector<SqlBatchStatement>& statements) {
    log::debug("[CacheCommands] cache_execute_sql_batch: {} statement(s)", statements.size());
    return run_cache_command("SQL batch error", device.slot,
                             [&](Database& database) { return run_webview_sql_batch(database, statements); });
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("cache_init_device", open_device_cache);
    commands.add("cache_begin_anew", cache_begin_anew);
    commands.add("cache_init", cache_init);
    commands.add("cache_is_initialized", cache_is_initialized);
    commands.add("cache_execute_sql", cache_execute_sql);
    commands.add("cache_execute_sql_batch", cache_execute_sql_batch);
    register_account_commands(commands);
}

} // namespace velith::cache
