/*
 * Replaces the tokens, variables and leading "~" of configuration values by what they stand for.
 * Each public function decides which tokens its kind of line may use and whether "${NAME}" counts,
 * and expand does the shared work in one pass from left to right. Inserted values are not expanded
 * again, so a "%" in a user name stays as it is. A fault in the text ends the expansion with a
 * reason instead of a partial result.
 */
#include "ssh/config_import/tokens.h"

#include "utils/text.h"

#include <fmt/format.h>
#include <span>

namespace velith::ssh::config_import {

namespace {

struct Token {
    char letter;
    std::string_view value;
};

// Takes a token such as "%h" off the text and gives its value.
Result<std::string_view, std::string> take_token(std::string_view& rest, std::span<const Token> tokens) {
    // Keeps the start of the token so that an error can quote it: for "%zfoo" 5 bytes were there
    // and 3 are left, so the first 2, "%z", are shown.
    const auto token = rest;
    rest.remove_prefix(1);
    // A "%" at the very end gives 0, which matches no token, and so fails like an unknown letter.
    const char32_t letter = rest.empty() ? 0 : text::take(rest);
    for (const auto& known : tokens)
        if (letter == static_cast<char32_t>(known.letter))
            return known.value;
    return Fail(
        fmt::format("velith does not know what {} stands for", token.substr(0, token.size() - rest.size())));
}

// Takes "${NAME}" off the text and gives the variable's value.
Result<std::string, std::string> take_variable(std::string_view& rest, const Environment& environment) {
    const auto end = rest.find('}');
    if (end == rest.npos)
        return Fail("a ${ is not closed");
    // In "${HOME}/x" the brace is at 6, so the name is the 4 bytes from 2 on, and "/x" remains.
    const std::string name(rest.substr(2, end - 2));
    rest.remove_prefix(end + 1);
    if (auto value = environment(name))
        return std::move(*value);
    return Fail(fmt::format("the variable {} is not set", name));
}

// The size is tested before a piece is added, so the result can pass the limit by one piece: with
// a limit of 10, a text of 10 bytes still takes a value of 50. Without an environment, "${" is
// ordinary text.
Result<std::string, std::string> expand(std::string_view rest, std::span<const Token> tokens,
                                        const Environment* environment, std::size_t limit) {
    std::string expanded;
    // Behind the limit nothing is added, but the text is still checked for faults.
    const auto add = [&](std::string_view piece) { expanded += expanded.size() > limit ? "" : piece; };
    while (!rest.empty())
        if (rest[0] == '%') {
            add(TRY(take_token(rest, tokens)));
        } else if (environment && rest.starts_with("${")) {
            add(TRY(take_variable(rest, *environment)));
        } else {
            add(rest.substr(0, 1));
            rest.remove_prefix(1);
        }
    return expanded;
}

// What follows "~/", or all of a text that doesn't begin with "~".
Result<std::string_view, std::string> behind_tilde(std::string_view path) {
    if (!path.starts_with('~'))
        return path;
    if (path != "~" && !path.starts_with("~/"))
        return Fail("velith does not look into the home folders of other users");
    // Drops all slashes behind the "~", so "~//x" gives "x". A slash left in front would make the
    // rest absolute, and joining it to a folder would discard that folder. A lone "~" gives an
    // empty text.
    return path.substr(std::min(path.find_first_not_of('/', 1), path.size()));
}

} // namespace

std::optional<std::string> local_user(const Environment& environment) {
    // The first variable that is set decides, even when it is blank: then there is no user, and
    // the later ones are not asked.
    for (const char* variable : {"USER", "LOGNAME", "USERNAME"})
        if (auto name = environment(variable))
            return text::trim(*name).empty() ? std::nullopt : name;
    return std::nullopt;
}

Result<std::string, std::string> expand_hostname(std::string_view text, std::string_view alias,
                                                 std::size_t limit) {
    const Token tokens[] = {{'%', "%"}, {'h', alias}};
    return expand(text, tokens, nullptr, limit);
}

Result<std::string, std::string> expand_identity_file(std::string_view text, const HostTokens& host,
                                                      const ScanContext& context, std::size_t limit) {
    const auto& home = context.home.native();
    const Token tokens[] = {{'%', "%"},
                            {'d', home},
                            {'h', host.hostname},
                            {'n', host.name},
                            {'p', host.port},
                            {'r', host.user},
                            {'u', context.local_user ? *context.local_user : std::string_view()}};
    // The "~" is taken off before tokens are expanded, so one that comes out of a token's value
    // has no special meaning. The limit doesn't count the home folder that may be put in front
    // below.
    auto path = TRY(expand(TRY(behind_tilde(text)), tokens, &context.environment, limit));
    // ssh takes a relative path from the folder in which it is started, which for a new terminal is home.
    if (text.starts_with('~') || !path.starts_with('/'))
        path.insert(0, home.ends_with('/') ? home : home + '/');
    return path;
}

Result<std::string, std::string> expand_proxy_jump(std::string_view text, const HostTokens& host,
                                                   std::size_t limit) {
    const Token tokens[] = {
        {'%', "%"}, {'h', host.hostname}, {'n', host.name}, {'p', host.port}, {'r', host.user}};
    return expand(text, tokens, nullptr, limit);
}

Result<std::filesystem::path, std::string> expand_include(std::string_view text, const ScanContext& context) {
    return (text.starts_with('~') ? context.home : context.home / ".ssh") / TRY(behind_tilde(text));
}

} // namespace velith::ssh::config_import
