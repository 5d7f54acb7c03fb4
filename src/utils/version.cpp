/*
 * Takes a version text apart from its end: build metadata is checked and dropped, pre-release
 * identifiers are stored, and what is left must be exactly three numbers. The comparison looks at
 * the numbers first and at the identifiers only when those tie. It relies on parse() having
 * refused leading zeros.
 */
#include "utils/version.h"

#include "utils/text.h"

#include <algorithm>
#include <charconv>
#include <string_view>

namespace velith {
namespace {

// Empty text is no number, though all_of alone would accept it.
bool is_number(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, text::is_digit);
}

bool has_leading_zero(std::string_view text) {
    return text.size() > 1 && text[0] == '0';
}

std::optional<std::vector<std::string>> identifiers(std::string_view text) {
    std::vector<std::string> found;
    for (auto identifier : text::split(text, '.')) {
        if (identifier.empty() || !std::ranges::all_of(identifier, [](char c) {
                return text::is_letter(c) || text::is_digit(c) || c == '-';
            }))
            return std::nullopt;
        found.emplace_back(identifier);
    }
    return found;
}

// A number comes before a word. For "2" and "15" the sizes 1 and 2 decide, where comparing the
// characters would put "15" first. Nothing is converted, so no length can overflow.
std::weak_ordering compare_identifiers(std::string_view a, std::string_view b) {
    bool numbers[] = {is_number(a), is_number(b)};
    if (numbers[0] != numbers[1])
        return numbers[0] ? std::weak_ordering::less : std::weak_ordering::greater;
    // Without leading zeros the longer number is the greater one, however long.
    if (numbers[0] && a.size() != b.size())
        return a.size() <=> b.size();
    return a <=> b;
}

} // namespace

std::optional<Version> Version::parse(std::string_view text) {
    Version version;
    version.text_ = text;
    // The plus sign goes first because build metadata may hold hyphens: in "1.0.0+a-b" the hyphen
    // starts no pre-release.
    if (auto plus = text.find('+'); plus != text.npos) {
        if (!identifiers(text.substr(plus + 1)))
            return std::nullopt;
        text = text.substr(0, plus);
    }
    if (auto hyphen = text.find('-'); hyphen != text.npos) {
        auto pre_release = identifiers(text.substr(hyphen + 1));
        if (!pre_release || std::ranges::any_of(*pre_release, [](const std::string& identifier) {
                return is_number(identifier) && has_leading_zero(identifier);
            }))
            return std::nullopt;
        version.pre_release_ = std::move(*pre_release);
        text = text.substr(0, hyphen);
    }
    for (int i = 0; i < 3; ++i) {
        auto end = i < 2 ? text.find('.') : text.size();
        if (end == text.npos)
            return std::nullopt;
        auto number = text.substr(0, end);
        // The digits are checked already, so from_chars can fail only on a number beyond 64 bits.
        if (!is_number(number) || has_leading_zero(number) ||
            std::from_chars(number.data(), number.data() + number.size(), version.numbers_[i]).ec !=
                std::errc())
            return std::nullopt;
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return version;
}

std::weak_ordering operator<=>(const Version& a, const Version& b) {
    for (int i = 0; i < 3; ++i)
        if (auto order = a.numbers_[i] <=> b.numbers_[i]; order != 0)
            return order;
    if (a.pre_release_.empty() != b.pre_release_.empty())
        return a.pre_release_.empty() ? std::weak_ordering::greater : std::weak_ordering::less;
    // When one list begins with the whole other, the shorter is less: alpha < alpha.1.
    return std::lexicographical_compare_three_way(a.pre_release_.begin(), a.pre_release_.end(),
                                                  b.pre_release_.begin(), b.pre_release_.end(),
                                                  compare_identifiers);
}

} // namespace velith
