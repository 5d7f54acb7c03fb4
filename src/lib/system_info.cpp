/*
 * Works out a label for the operating system, preferring the name in os-release and falling back
 * on what uname says. The label is computed at the first request and then kept. Parsing and
 * formatting are separate functions that work only on their arguments.
 */
#include "lib/system_info.h"

#include "utils/files.h"
#include "utils/text.h"

#include <ranges>
#include <sys/utsname.h>

namespace velith::lib {

namespace {

// The first file that can be read and is valid UTF-8 decides, even if it holds no name; the second
// is then not tried.
std::optional<std::string> read_pretty_name() {
    for (const char* path : {"/etc/os-release", "/usr/lib/os-release"})
        if (auto text = read_file(path); text && text::is_utf8(*text))
            return os_release_pretty_name(*text);
    return std::nullopt;
}

std::string compute_label() {
    utsname system{};
    // If uname fails, the version stays empty and the type is "Linux", so the label can still be
    // made.
    const bool known = uname(&system) == 0;
    // The release of the kernel goes on after its numbers: "6.1.0-13-amd64".
    std::string_view version = known ? system.release : "";
    // Cuts at the first character that is neither digit nor dot: "6.1.0-13-amd64" becomes "6.1.0".
    version = version.substr(0, version.find_first_not_of("0123456789."));
    return os_label(known ? system.sysname : "Linux", version, read_pretty_name());
}

// Drops each escaping backslash and keeps the character after it, so two backslashes give one. A
// lone backslash at the end is left out.
std::string unescaped(std::string_view value) {
    std::string text;
    for (std::size_t i = 0; i < value.size(); ++i) {
        if (value[i] == '\\' && ++i == value.size())
            break;
        text += value[i];
    }
    return text;
}

} // namespace

std::optional<std::string> os_release_pretty_name(std::string_view os_release) {
    constexpr std::string_view key = "PRETTY_NAME=";
    // The last PRETTY_NAME counts, as it does for a shell that reads the file.
    for (auto line : text::split(os_release, '\n') | std::views::reverse) {
        line = text::trim(line);
        if (!line.starts_with(key))
            continue;
        auto value = text::trim(line.substr(key.size()));
        // The length check keeps a single quote character from being taken for both its opening
        // and its closing one.
        if (value.size() >= 2 && value.front() == value.back() && (value[0] == '"' || value[0] == '\''))
            value = value.substr(1, value.size() - 2);
        const std::string name = unescaped(value);
        const auto trimmed = text::trim(name);
        // An empty last entry gives no name at all; earlier entries aren't consulted.
        return trimmed.empty() ? std::nullopt : std::optional<std::string>(trimmed);
    }
    return std::nullopt;
}

std::string os_label(std::string_view type, std::string_view version,
                     const std::optional<std::string>& pretty_name) {
    if (pretty_name)
        return *pretty_name;
    if (version.empty())
        return std::string(type);
    // Only a third part of zero is dropped: "6.1.0" becomes "6.1", while "6.1.10" and "6.0" stay.
    if (text::split(version, '.').size() == 3 && version.ends_with(".0"))
        version.remove_suffix(2);
    return std::string(type) + ' ' + std::string(version);
}

Result<std::string, std::string> system_os_label() {
    // Initialised once, even if several threads ask at the same time.
    static const std::string label = compute_label();
    return label;
}

} // namespace velith::lib
