#include "ssh/config_import/config_line.h"

#include "utils/number.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::ssh::config_import {

namespace {

constexpr std::string_view blanks = " \t";
constexpr std::string_view blanks_at_ends = " \t\r\f";

// Keywords whose value is a command line. Its quotes are for the shell, so it is kept whole.
constexpr std::string_view commands[] = {"proxycommand", "localcommand", "remotecommand",
                                         "knownhostscommand"};

// The keywords whose meaning the import relies on. Others may have any number of arguments.
constexpr struct Arity {
    std::string_view key;
    std::size_t fewest;
    std::size_t most;
} arities[] = {
    {"hostname", 1, 1},        {"user", 1, 1},      {"port", 1, 1},         {"identityfile", 1, 1},
    {"certificatefile", 1, 1}, {"proxyjump", 1, 1}, {"localforward", 2, 2}, {"remoteforward", 1, 2},
    {"dynamicforward", 1, 1},
};

std::string_view skip(std::string_view text, std::string_view characters) {
    return text.substr(std::min(text.find_first_not_of(characters), text.size()));
}

std::string_view trim(std::string_view text) {
    text = skip(text, blanks_at_ends);
    return text.substr(0, text.find_last_not_of(blanks_at_ends) + 1);
}

// Takes one argument off the text. Nothing when a quote stays open.
std::optional<std::string> take_argument(std::string_view& rest) {
    std::string argument;
    char quote = 0;
    for (; !rest.empty() && (quote || !blanks.contains(rest[0])); rest.remove_prefix(1)) {
        const std::string_view escapable = quote ? R"('"\)" : R"('"\ )";
        if (rest[0] == '\\' && rest.size() > 1 && escapable.contains(rest[1])) {
            rest.remove_prefix(1);
            argument += rest[0];
        } else if (!quote && (rest[0] == '"' || rest[0] == '\'')) {
            quote = rest[0];
        } else if (quote && rest[0] == quote) {
            quote = 0;
        } else {
            argument += rest[0];
        }
    }
    return quote ? std::nullopt : std::optional(std::move(argument));
}

// False when a quote stays open.
bool split_arguments(ConfigLine& line) {
    if (std::ranges::find(commands, line.key) != std::end(commands)) {
        line.arguments.emplace_back(line.rest);
        return true;
    }
    auto rest = line.rest;
    for (; !rest.empty() && rest[0] != '#'; rest = skip(rest, blanks)) {
        auto argument = take_argument(rest);
        if (!argument)
            return false;
        line.arguments.push_back(std::move(*argument));
    }
    line.rest = trim(line.rest.substr(0, line.rest.size() - rest.size()));
    return true;
}

std::string fault_of_arguments(const ConfigLine& line) {
    const auto& arguments = line.arguments;
    const auto* arity = std::ranges::find(arities, line.key, &Arity::key);
    const bool is_known = arity != std::end(arities);
    if (arguments.size() < (is_known ? arity->fewest : 1) ||
        std::ranges::any_of(arguments, &std::string::empty))
        return "an argument is missing";
    if (is_known && arguments.size() > arity->most)
        return "it has too many arguments";
    if (line.key != "port")
        return "";
    const auto port = read_port(arguments[0]);
    return port ? "" : port.error();
}

} // namespace

std::optional<ConfigLine> split_line(std::string_view text) {
    text = trim(text);
    if (text.empty() || text[0] == '#')
        return std::nullopt;
    ConfigLine line;
    const auto keyword = text.substr(0, text.find_first_of(" \t="));
    std::ranges::remove_copy(keyword, std::back_inserter(line.keyword), '"');
    line.key = text::ascii_lower(line.keyword);
    line.rest = skip(text.substr(keyword.size()), blanks);
    if (line.rest.starts_with('='))
        line.rest = skip(line.rest.substr(1), blanks);

    if (std::ranges::count(keyword, '"') % 2 != 0 || !split_arguments(line))
        line.fault = "a quote is not closed";
    else if (line.key.empty())
        line.fault = "it has no keyword";
    else
        line.fault = fault_of_arguments(line);
    return line;
}

Result<std::uint16_t, std::string> read_port(std::string_view text) {
    // ssh takes the name of any service too. Only its own makes sense here.
    const auto port = text::read_number<std::uint16_t>(text).value_or(text == "ssh" ? 22 : 0);
    if (port == 0)
        return Fail("a port is a number from 1 to 65535");
    return port;
}

Result<Jump, std::string> read_jump(std::string_view text) {
    Jump jump;
    constexpr std::string_view scheme = "ssh://";
    if (text::equal_ignoring_ascii_case(text.substr(0, scheme.size()), scheme)) {
        text.remove_prefix(scheme.size());
        text = text.substr(0, text.find('/'));
    }
    if (const auto at = text.rfind('@'); at != text.npos) {
        jump.user = text.substr(0, at);
        text.remove_prefix(at + 1);
    }
    const auto bracket = text.starts_with('[') ? text.find(']') : text.npos;
    const auto colon = text.find(':', bracket == text.npos ? 0 : bracket);
    // ssh takes a colon without a port too.
    if (colon != text.npos && colon + 1 < text.size())
        jump.port = TRY(read_port(text.substr(colon + 1)));
    jump.name = bracket == text.npos ? text.substr(0, colon) : text.substr(1, bracket - 1);
    if (jump.name.empty())
        return Fail("a jump host has no name");
    return jump;
}

} // namespace velith::ssh::config_import
