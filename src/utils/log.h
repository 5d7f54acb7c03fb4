#pragma once

#include "error/io_error.h"
#include "utils/result.h"

#include <cstdint>
#include <fmt/core.h>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

namespace velith {

class SecureString;
class WipedString;

} // namespace velith

// The one way into the log: log::info("[Setup] Opened {}", name). Lines go to standard output and, once it is
// open, to the log file. They are queued, so that no caller waits for the disk.
namespace velith::log {

enum class Level : std::uint8_t { error, warn, info, debug, trace };

void set_level(Level most);
Result<void, IoError> open_file(const std::string& path);
// Waits until everything is written, but no longer than this.
void flush(int seconds = 1);

bool is_on(Level level);
void write(Level level, std::string_view text);
void write(Level level, fmt::string_view text, fmt::format_args arguments);

// A value that may be absent, as log lines show it: None or Some("t1").
std::string shown(std::optional<std::string_view> text);

template <class Number>
    requires std::is_integral_v<Number> || std::is_same_v<Number, __int128>
std::string shown(std::optional<Number> number) {
    return number ? fmt::format("Some({})", *number) : "None";
}

template <class T>
concept Secret = std::is_base_of_v<SecureString, T> || std::is_base_of_v<WipedString, T>;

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
