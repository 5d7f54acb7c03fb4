#pragma once

#include "error/io_error.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <chrono>
#include <concepts>
#include <filesystem>
#include <fmt/core.h>
#include <string_view>

// The one way into the log: log::info("[Setup] Opened {}", name). Lines go to standard output and, once it is
// open, to the log file. They are queued, so that no caller waits for the disk.
namespace velith::log {

enum class Level : std::uint8_t { error, warn, info, debug, trace };

void set_level(Level most);
Result<void, IoError> open_file(const std::filesystem::path& file);
// Waits until everything is written, but no longer than this.
void flush(std::chrono::steady_clock::duration patience = std::chrono::seconds(1));

bool is_on(Level level);
void write(Level level, std::string_view text);
void write(Level level, fmt::string_view text, fmt::format_args arguments);

template <class T>
concept Secret = std::derived_from<T, SecureString> || std::derived_from<T, WipedString>;

template <Level level>
struct Writer {
    template <class... Arguments>
    void operator()(fmt::format_string<Arguments...> text, Arguments&&... arguments) const {
        static_assert(!(Secret<std::remove_cvref_t<Arguments>> || ...), "secrets never reach the log");
        if (is_on(level))
            write(level, text, fmt::make_format_args(arguments...));
    }
};

inline constexpr Writer<Level::error> error;
inline constexpr Writer<Level::warn> warn;
inline constexpr Writer<Level::info> info;
inline constexpr Writer<Level::debug> debug;
inline constexpr Writer<Level::trace> trace;

} // namespace velith::log
