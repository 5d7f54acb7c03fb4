#pragma once

#include "utils/result.h"
#include "utils/secret.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Text is UTF-8. Where it isn't, each bad sequence counts as one U+FFFD.
namespace velith::text {

// ASCII alone.
constexpr bool is_digit(char c) {
    return c >= '0' && c <= '9';
}

constexpr bool is_letter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// Letters, digits, "-" and "_", as in URL-safe Base64.
constexpr bool is_url_safe(std::string_view text) {
    for (const char c : text)
        if (!is_letter(c) && !is_digit(c) && c != '-' && c != '_')
            return false;
    return true;
}

// White space is Unicode's White_Space.
std::string_view trim(std::string_view text);
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);
// The words between the runs of white space.
std::vector<std::string_view> split_words(std::string_view text);
// The pieces between the separators, empty ones too.
std::vector<std::string_view> split(std::string_view text, char separator);

std::string ascii_lower(std::string_view text);
// By all of Unicode's rules, for any language.
std::string lower(std::string_view text);
// The same for texts that look alike: "PersonaI" with a capital I is "personal", whatever the case.
std::string look(std::string_view text);
bool equal_ignoring_ascii_case(std::string_view a, std::string_view b);

bool is_utf8(std::string_view text);
// Fails with the place where it stops being UTF-8.
Result<void, std::string> check_utf8(std::string_view text);
std::string to_utf8(std::string_view bytes);

std::size_t count_code_points(std::string_view text);
// The last line counts with or without a line break at its end.
std::size_t count_lines(std::string_view text);
// The first characters that aren't control characters, for showing what a server says.
std::string without_controls(std::string_view text, std::size_t most = std::string_view::npos);

// A host name as it is sent: lower case, other letters in their ASCII form. Nothing when it is no name.
std::optional<std::string> domain_to_ascii(std::string_view name);

// Unicode's compatibility decomposition (NFKD), for texts that people copy from anywhere and that must match.
SecureString decompose(std::string_view text);
// The compatibility composition (NFKC): full-width letters become plain ones.
std::string compose(std::string_view text);

// Takes the first code point off a text that isn't empty.
char32_t take(std::string_view& rest);
void append(std::string& text, char32_t code_point);
bool is_white_space(char32_t code_point);
// Letters and digits of all scripts.
bool is_alphanumeric(char32_t code_point);
bool is_control(char32_t code_point);

} // namespace velith::text
