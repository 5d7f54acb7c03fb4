#include "utils/text.h"

#include "utils/utf8.h"

#include <cstdint>
#include <cstring>
#include <unicode/ucasemap.h>
#include <unicode/uchar.h>
#include <unicode/uidna.h>
#include <unicode/uspoof.h>

namespace velith::text {

namespace {

std::size_t ascii_prefix(std::string_view text) {
    std::size_t length = 0;
    for (std::uint64_t eight; length + 8 <= text.size(); length += 8) {
        std::memcpy(&eight, text.data() + length, 8);
        if (eight & 0x8080808080808080)
            break;
    }
    while (length < text.size() && static_cast<std::uint8_t>(text[length]) < 0x80)
        ++length;
    return length;
}

// Calls one of ICU's functions, which say how much room they need when the first guess was too small.
template <class Call>
std::optional<std::string> call_icu(std::size_t guess, Call call) {
    std::string result(guess, '\0');
    for (;;) {
        UErrorCode fault = U_ZERO_ERROR;
        const auto length = call(result.data(), static_cast<std::int32_t>(result.size()), &fault);
        if (U_FAILURE(fault) && fault != U_BUFFER_OVERFLOW_ERROR)
            return std::nullopt;
        result.resize(static_cast<std::size_t>(length));
        if (U_SUCCESS(fault))
            return result;
    }
}

char ascii_lower(char symbol) {
    return symbol >= 'A' && symbol <= 'Z' ? static_cast<char>(symbol + 32) : symbol;
}

} // namespace

char32_t take(std::string_view& rest) {
    const auto [code_point, length] = first_code_point(rest);
    rest.remove_prefix(length);
    return code_point == invalid_utf8 ? 0xfffd : code_point;
}

void append(std::string& text, char32_t code_point) {
    if (code_point > 0x10ffff || (code_point >= 0xd800 && code_point <= 0xdfff))
        code_point = 0xfffd;
    char bytes[4];
    text.append(bytes, put_utf8(bytes, code_point));
}

bool is_white_space(char32_t c) {
    return (c >= 0x09 && c <= 0x0d) || c == 0x20 || c == 0x85 || c == 0xa0 || c == 0x1680 ||
           (c >= 0x2000 && c <= 0x200a) || c == 0x2028 || c == 0x2029 || c == 0x202f || c == 0x205f ||
           c == 0x3000;
}

bool is_alphanumeric(char32_t c) {
    return u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_ALPHABETIC) ||
           (U_GET_GC_MASK(static_cast<UChar32>(c)) & (U_GC_ND_MASK | U_GC_NL_MASK | U_GC_NO_MASK));
}

bool is_control(char32_t c) {
    return c < 0x20 || (c >= 0x7f && c < 0xa0);
}

std::string_view trim_start(std::string_view text) {
    for (auto rest = text; !text.empty() && is_white_space(take(rest));)
        text = rest;
    return text;
}

std::string_view trim_end(std::string_view text) {
    while (!text.empty()) {
        // No white space takes more than three bytes.
        std::size_t start = text.size() - 1;
        while (start > 0 && text.size() - start < 3 && (text[start] & 0xc0) == 0x80)
            --start;
        const auto [code_point, length] = first_code_point(text.substr(start));
        if (length != text.size() - start || !is_white_space(code_point))
            break;
        text.remove_suffix(length);
    }
    return text;
}

std::string_view trim(std::string_view text) {
    return trim_end(trim_start(text));
}

std::vector<std::string_view> split_words(std::string_view text) {
    std::vector<std::string_view> words;
    while (!(text = trim_start(text)).empty()) {
        auto rest = text;
        while (!rest.empty()) {
            auto next = rest;
            if (is_white_space(take(next)))
                break;
            rest = next;
        }
        words.push_back(text.substr(0, text.size() - rest.size()));
        text = rest;
    }
    return words;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    for (;;) {
        const auto end = text.find(separator);
        pieces.push_back(text.substr(0, end));
        if (end == text.npos)
            return pieces;
        text.remove_prefix(end + 1);
    }
}

std::string ascii_lower(std::string_view text) {
    std::string lowered(text);
    for (char& symbol : lowered)
        symbol = ascii_lower(symbol);
    return lowered;
}

std::string lower(std::string_view text) {
    if (ascii_prefix(text) == text.size())
        return ascii_lower(text);
    static const UCaseMap* map = [] {
        UErrorCode fault = U_ZERO_ERROR;
        return ucasemap_open("", 0, &fault);
    }();
    const auto lowered = call_icu(text.size() + 16, [&](char* result, std::int32_t size, UErrorCode* fault) {
        return ucasemap_utf8ToLower(map, result, size, text.data(), static_cast<std::int32_t>(text.size()),
                                    fault);
    });
    return lowered.value_or(std::string(text));
}

std::string look(std::string_view text) {
    static const USpoofChecker* checker = [] {
        UErrorCode fault = U_ZERO_ERROR;
        return uspoof_open(&fault);
    }();
    const auto skeleton = call_icu(text.size() + 16, [&](char* result, std::int32_t size, UErrorCode* fault) {
        return uspoof_getSkeletonUTF8(checker, 0, text.data(), static_cast<std::int32_t>(text.size()), result,
                                      size, fault);
    });
    return lower(skeleton.value_or(std::string(text)));
}

std::optional<std::string> domain_to_ascii(std::string_view name) {
    if (ascii_prefix(name) == name.size())
        return ascii_lower(name);
    static const UIDNA* rules = [] {
        UErrorCode fault = U_ZERO_ERROR;
        return uidna_openUTS46(UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ | UIDNA_NONTRANSITIONAL_TO_ASCII,
                               &fault);
    }();
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    auto ascii = call_icu(256, [&](char* result, std::int32_t size, UErrorCode* fault) {
        info = UIDNA_INFO_INITIALIZER;
        return uidna_nameToASCII_UTF8(rules, name.data(), static_cast<std::int32_t>(name.size()), result,
                                      size, &info, fault);
    });
    // Browsers let long names and odd hyphens pass.
    constexpr std::uint32_t harmless = UIDNA_ERROR_EMPTY_LABEL | UIDNA_ERROR_LABEL_TOO_LONG |
                                       UIDNA_ERROR_DOMAIN_NAME_TOO_LONG | UIDNA_ERROR_LEADING_HYPHEN |
                                       UIDNA_ERROR_TRAILING_HYPHEN | UIDNA_ERROR_HYPHEN_3_4;
    return info.errors & ~harmless ? std::nullopt : ascii;
}

bool equal_ignoring_ascii_case(std::string_view a, std::string_view b) {
    if (a.size() != b.size())
        return false;
    for (std::size_t i = 0; i < a.size(); ++i)
        if (ascii_lower(a[i]) != ascii_lower(b[i]))
            return false;
    return true;
}

bool is_utf8(std::string_view text) {
    return check_utf8(text).has_value();
}

Result<void, std::string> check_utf8(std::string_view text) {
    for (auto rest = text;;) {
        rest.remove_prefix(ascii_prefix(rest));
        if (rest.empty())
            return {};
        const auto [code_point, length] = first_code_point(rest);
        if (code_point == invalid_utf8)
            return Fail("invalid UTF-8 at byte " + std::to_string(text.size() - rest.size()));
        rest.remove_prefix(length);
    }
}

std::string to_utf8(std::string_view bytes) {
    std::string text;
    text.reserve(bytes.size());
    while (!bytes.empty()) {
        const auto plain = ascii_prefix(bytes);
        text += bytes.substr(0, plain);
        bytes.remove_prefix(plain);
        if (!bytes.empty())
            append(text, take(bytes));
    }
    return text;
}

std::size_t count_code_points(std::string_view text) {
    std::size_t count = 0;
    for (; !text.empty(); ++count)
        take(text);
    return count;
}

std::size_t count_lines(std::string_view text) {
    return std::ranges::count(text, '\n') + (!text.empty() && !text.ends_with('\n'));
}

std::string without_controls(std::string_view text, std::size_t most) {
    std::string kept;
    while (!text.empty() && most > 0) {
        const auto code_point = take(text);
        if (is_control(code_point))
            continue;
        append(kept, code_point);
        --most;
    }
    return kept;
}

} // namespace velith::text
