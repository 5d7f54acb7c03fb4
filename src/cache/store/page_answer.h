#pragma once

#include "cache/connection/connection.h"
#include "utils/log.h"

#include <exception>

// How commands answer when the cache fails: the log gets the reason, the page the user message.
namespace velith::cache {

template <class T>
Result<T, std::string> to_command_result(std::string_view log_text, Result<T, CacheError> result) {
    if (!result) {
        log::error("[CacheCommands] {}: {}", log_text, result.error().display());
        return Fail(result.error().user_message());
    }
    if constexpr (std::is_void_v<T>)
        return {};
    else
        return std::move(*result);
}

// Runs work(Database&) on the cache, which must be open.
template <class Work>
auto run_cache_command(std::string_view log_text, CacheSlot& slot, Work&& work)
    -> Result<typename std::invoke_result_t<Work, Database&>::value_type, std::string> {
    const auto cache = slot.read();
    if (!*cache) {
        log::error("[CacheCommands] Cache not initialized");
        return to_command_result(
            log_text, std::invoke_result_t<Work, Database&>(
                          Fail(CacheError::InvalidState("Cache not initialized. Call cache_init first."))));
    }
    try {
        return to_command_result(log_text, (*cache)->connection.with_connection(std::forward<Work>(work)));
    } catch (const std::exception& fault) {
        log::error("[CacheCommands] {}: {}", log_text, fault.what());
        return Fail(std::string("Task execution error: ") + fault.what());
    }
}

} // namespace velith::cache
