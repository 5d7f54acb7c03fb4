#include "ssh/os_detect/probes.h"

#include "utils/text.h"

#include <algorithm>

namespace velith::ssh {

namespace {

using hosts::DetectedOs;

// A system that is recognised by its kernel's name, or by the start of that name.
struct Kernel {
    std::string_view name;
    const char* id;
    const char* system;
    bool is_prefix = false;
};

constexpr Kernel kernels[] = {
    {"Linux", "linux", "Linux"},
    {"Darwin", "macos", "macOS"},
    {"FreeBSD", "freebsd", "FreeBSD"},
    {"OpenBSD", "openbsd", "OpenBSD"},
    {"NetBSD", "netbsd", "NetBSD"},
    {"DragonFly", "dragonfly", "DragonFly BSD"},
    {"SunOS", "illumos", "illumos"},
    {"Haiku", "haiku", "Haiku"},
    {"AIX", "aix", "AIX"},
    {"CYGWIN_NT", "windows", "Windows", true},
    {"MINGW", "windows", "Windows", true},
    {"MSYS_NT", "windows", "Windows", true},
};

struct Appliance {
    std::string_view mark; // in the release of its kernel
    const char* id;
    const char* name;
};

constexpr Appliance appliances[] = {
    {"-pve", "proxmox", "Proxmox VE"},
    {"truenas", "truenas", "TrueNAS"},
    {"unraid", "unraid", "Unraid"},
};

DetectedOs named(const char* id, const char* name) {
    return {.id = id, .name = name, .prettyName = name};
}

// Some systems name in their os-release file only the system that they were built from, so they are
// recognised by their kernel's release.
std::optional<DetectedOs> appliance_from_kernel(std::string_view release, const DetectedOs& base) {
    const auto lower = text::ascii_lower(release);
    const auto found =
        std::ranges::find_if(appliances, [&](const Appliance& one) { return lower.contains(one.mark); });
    if (found == std::end(appliances))
        return std::nullopt;
    auto os = named(found->id, found->name);
    os.idLike = base.id;
    const auto& base_name = base.prettyName ? base.prettyName : base.name;
    if (base.id != "linux" && base_name)
        *os.prettyName += " (" + *base_name + ")";
    return os;
}

std::string unquoted(std::string_view value) {
    const auto is_in = [&](char quote) {
        return value.size() >= 2 && value.front() == quote && value.back() == quote;
    };
    const bool is_escaped = is_in('"');
    if (is_escaped || is_in('\''))
        value = value.substr(1, value.size() - 2);
    std::string text;
    for (std::size_t i = 0; i < value.size(); ++i) {
        if (is_escaped && value[i] == '\\' && i + 1 < value.size() &&
            std::string_view("\"$\\`").contains(value[i + 1]))
            ++i;
        text += value[i];
    }
    return text;
}

// The first value of a key in an os-release file.
std::optional<std::string> find_value(std::string_view os_release, std::string_view key) {
    for (auto line : text::split(os_release, '\n')) {
        line = text::trim(line);
        if (line.starts_with(key) && line.substr(key.size()).starts_with('='))
            return unquoted(text::trim(line.substr(key.size() + 1)));
    }
    return std::nullopt;
}

std::optional<DetectedOs> from_kernel(std::string_view name, std::string_view release) {
    const auto kernel = std::ranges::find_if(kernels, [&](const Kernel& one) {
        return one.is_prefix ? name.starts_with(one.name) : name == one.name;
    });
    if (kernel == std::end(kernels))
        return std::nullopt;
    auto os = named(kernel->id, kernel->system);
    if (os.id == "linux")
        os = appliance_from_kernel(release, os).value_or(os);
    if (os.id != "linux")
        os.version = std::string(release);
    return os;
}

} // namespace

std::optional<DetectedOs> parse_unix_probe(std::string_view output) {
    constexpr std::string_view mark = "__VELITH_UNAME__";
    const auto at = output.find(mark);
    const auto os_release = output.substr(0, at);
    auto kernel = at == output.npos ? "" : text::trim(output.substr(at + mark.size()));
    kernel = text::trim(kernel.substr(0, kernel.find('\n')));
    const auto words = text::split_words(kernel);
    const auto name = words.empty() ? "" : words[0];
    const auto release = text::trim(kernel.substr(name.size()));

    const auto value = [&](std::string_view key) { return find_value(os_release, key); };
    const auto id = hosts::clean_os_id(value("ID").value_or(""));
    if (!id) {
        const auto os = from_kernel(name, release);
        return os ? DetectedOs::cleaned(*os) : std::nullopt;
    }
    const auto os = DetectedOs::cleaned(
        {*id, value("ID_LIKE"), value("NAME"), value("VERSION_ID"), value("PRETTY_NAME")});
    return DetectedOs::cleaned(appliance_from_kernel(release, *os).value_or(*os));
}

std::optional<DetectedOs> parse_windows_probe(std::string_view output) {
    for (auto line : text::split(output, '\n')) {
        line = text::trim(line);
        if (!line.starts_with("Microsoft Windows"))
            continue;
        auto os = named("windows", "Windows");
        constexpr std::string_view mark = "[Version ";
        const auto start = line.find(mark);
        const auto end = line.find(']', start);
        if (start != line.npos && end != line.npos)
            os.version = hosts::clean_os_text(line.substr(start + mark.size(), end - start - mark.size()));
        if (os.version)
            *os.prettyName += " " + *os.version;
        return DetectedOs::cleaned(os);
    }
    return std::nullopt;
}

} // namespace velith::ssh
