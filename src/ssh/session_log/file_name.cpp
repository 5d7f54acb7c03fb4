/*
 * Builds the beginning of a log's file name from the host's name and the local time. safe_name()
 * replaces unsuitable characters, trims and shortens the name and defuses device names, and
 * file_stem() appends the time.
 */
#include "ssh/session_log/file_name.h"

#include "utils/text.h"

#include <algorithm>
#include <ctime>

namespace velith::ssh::session_log {

namespace {

constexpr std::size_t most_bytes = 80;

// Windows takes "con.txt" for a device, and people copy logs to Windows.
bool is_device_name(std::string_view name) {
    const auto is = [&](std::string_view device) { return text::equal_ignoring_ascii_case(name, device); };
    if (is("CON") || is("PRN") || is("AUX") || is("NUL"))
        return true;
    if (name.size() != 4 || !text::is_digit(name.back()))
        return false;
    name.remove_suffix(1);
    return is("COM") || is("LPT");
}

// A run of other characters becomes one underscore: "db (eu)!" gives "db_eu_", whose end
// safe_name() trims.
std::string with_safe_characters(std::string_view rest) {
    std::string name;
    while (!rest.empty()) {
        const char32_t character = text::take(rest);
        if (text::is_alphanumeric(character) || character == '-' || character == '.')
            text::append(name, character);
        else if (!name.ends_with('_'))
            name += '_';
    }
    return name;
}

// Cuts between characters, never inside one: after 79 bytes, a letter of two bytes would make 81,
// so 79 remain.
std::string_view whole_characters(std::string_view name, std::size_t most) {
    auto rest = name;
    while (!rest.empty()) {
        const auto taken = name.size() - rest.size();
        text::take(rest);
        if (name.size() - rest.size() > most)
            return name.substr(0, taken);
    }
    return name;
}

} // namespace

std::string safe_name(std::string_view host_name) {
    std::string name = with_safe_characters(text::compose(host_name));
    name.erase(0, name.find_first_not_of("-._"));
    name.resize(whole_characters(name, most_bytes).size());
    // Trimmed after the cut, which may leave a dot at the end. If nothing else is left, npos + 1
    // is 0 and the name becomes empty.
    name.resize(name.find_last_not_of("_.") + 1);
    if (name.empty())
        return "session";
    // "con.example" becomes "con_example". A bare "con" needs no change, as file_stem() goes on
    // with an underscore.
    if (const auto stop = name.find('.');
        stop != std::string::npos && is_device_name(std::string_view(name).substr(0, stop)))
        name[stop] = '_';
    return name;
}

std::string file_stem(std::string_view host_name, const Clock& clock) {
    const std::time_t now = clock.utc_ms() / 1000;
    std::tm local{};
    localtime_r(&now, &local);
    char time[32];
    const auto size = std::strftime(time, sizeof time, "_%Y-%m-%d_%H%M%S", &local);
    return safe_name(host_name).append(time, size);
}

} // namespace velith::ssh::session_log
