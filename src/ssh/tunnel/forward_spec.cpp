#include "ssh/tunnel/forward_spec.h"

#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::ssh::tunnel {

namespace {

constexpr std::size_t longest_name = 80;

bool is_name(std::string_view name) {
    return text::count_code_points(name) <= longest_name && text::without_controls(name) == name;
}

bool is_address(std::string_view host) {
    return !host.empty() && host.size() <= 253 && std::ranges::all_of(host, [](char c) {
        return text::is_letter(c) || text::is_digit(c) || std::string_view(".:-_").contains(c);
    });
}

std::optional<std::string> text_of(const json::Value& rule, std::string_view key) {
    const auto* value = rule.find(key);
    const auto* text = value ? value->text() : nullptr;
    return text ? std::optional(text->reveal()) : std::nullopt;
}

// The rule's value as a port, or 0, which no forward accepts, when it can't be one.
std::uint16_t port_of(const json::Value& rule, std::string_view key) {
    const auto* value = rule.find(key);
    const auto port = value ? value->whole().value_or(0) : 0;
    return port <= UINT16_MAX ? static_cast<std::uint16_t>(port) : 0;
}

} // namespace

Result<void, std::string> ForwardSpec::check() const {
    if (id.empty() || id.size() > 64 || !text::is_url_safe(id))
        return Fail("A forward has an id velith does not accept.");
    if (localPort == 0)
        return Fail("The local port must be between 1 and 65535.");
    if (targetPort == 0)
        return Fail("The destination port must be between 1 and 65535.");
    if (!is_address(targetHost))
        return Fail("The destination must be a host name or an IP address, without spaces.");
    if (name && !is_name(*name))
        return Fail(
            fmt::format("A forward's name may have at most {} characters and no line breaks.", longest_name));
    return {};
}

std::string ForwardSpec::destination() const {
    return targetHost.contains(':') ? fmt::format("[{}]:{}", targetHost, targetPort)
                                    : fmt::format("{}:{}", targetHost, targetPort);
}

Result<void, std::string> check_request(std::span<const ForwardSpec> forwards) {
    if (forwards.size() > MAX_HOST_FORWARDS)
        return Fail(fmt::format("A host can forward at most {} ports at once.", MAX_HOST_FORWARDS));
    for (std::size_t i = 0; i < forwards.size(); ++i) {
        const auto& forward = forwards[i];
        const auto earlier = forwards.first(i);
        TRY(forward.check());
        if (std::ranges::find(earlier, forward.id, &ForwardSpec::id) != earlier.end())
            return Fail("Two forwards have the same id.");
        if (std::ranges::find(earlier, forward.localPort, &ForwardSpec::localPort) != earlier.end())
            return Fail(fmt::format("Local port {} is listed twice. Each forward needs a port of its own.",
                                    forward.localPort));
    }
    return {};
}

std::optional<ForwardSpec> local_rule(const json::Value& rule) {
    if (rule.find("kind") && text_of(rule, "kind") != "local")
        return std::nullopt;
    const auto id = text_of(rule, "id");
    const auto target = text_of(rule, "targetHost");
    if (!id || !target)
        return std::nullopt;
    ForwardSpec forward{*id, std::nullopt, port_of(rule, "localPort"), std::string(text::trim(*target)),
                        port_of(rule, "targetPort")};
    if (const auto name = text_of(rule, "name"))
        if (const auto trimmed = text::trim(*name); !trimmed.empty() && is_name(trimmed))
            forward.name = trimmed;
    return forward.check() ? std::optional(std::move(forward)) : std::nullopt;
}

} // namespace velith::ssh::tunnel
