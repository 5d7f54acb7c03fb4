#include "utils/url.h"

#include "utils/number.h"
#include "utils/text.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <fmt/format.h>

namespace velith {

namespace {

struct Scheme {
    std::string_view name;
    std::uint16_t port;
};

constexpr Scheme schemes[] = {{"http", 80}, {"https", 443}, {"ws", 80}, {"wss", 443}, {"ftp", 21}};

const Scheme* find_scheme(std::string_view name) {
    const auto* found = std::ranges::find(schemes, name, &Scheme::name);
    return found == std::end(schemes) ? nullptr : found;
}

// What each part must percent-encode, besides controls and what isn't ASCII.
constexpr std::string_view in_fragment = " \"<>`";
constexpr std::string_view in_query = " \"#<>'";
constexpr std::string_view in_path = " \"#<>?^`{}";
constexpr std::string_view in_user = " \"#<>?^`{}/:;=@[\\]|";

int hex_value(char c) {
    return text::is_digit(c)      ? c - '0'
           : c >= 'a' && c <= 'f' ? c - 'a' + 10
           : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                  : -1;
}

void append_encoded(std::string& text, char byte) {
    fmt::format_to(std::back_inserter(text), "%{:02X}", static_cast<std::uint8_t>(byte));
}

std::string encode_part(std::string_view part, std::string_view special) {
    std::string encoded;
    for (const char c : part)
        if (c < 0x20 || c == 0x7f || special.contains(c)) // a plain char is negative beyond ASCII
            append_encoded(encoded, c);
        else
            encoded += c;
    return encoded;
}

// Cuts the text at the first separator and answers what follows it.
std::optional<std::string_view> cut(std::string_view& text, char separator) {
    const auto place = text.find(separator);
    if (place == text.npos)
        return std::nullopt;
    const auto rest = text.substr(place + 1);
    text = text.substr(0, place);
    return rest;
}

// In hexadecimal throughout, the first of the longest runs of zeros left out.
std::string write_ipv6(const in6_addr& address) {
    std::array<int, 8> groups;
    for (std::size_t i = 0; i < 8; ++i)
        groups[i] = address.s6_addr[2 * i] << 8 | address.s6_addr[2 * i + 1];
    std::size_t gap = 8, gap_length = 1;
    for (std::size_t i = 0; i < 8; ++i) {
        std::size_t end = i;
        while (end < 8 && groups[end] == 0)
            ++end;
        if (end - i > gap_length) {
            gap = i;
            gap_length = end - i;
        }
    }
    std::string text = "[";
    for (std::size_t i = 0; i < 8; ++i) {
        if (i == gap) {
            text += i == 0 ? "::" : ":";
            i += gap_length - 1;
            continue;
        }
        text += fmt::format("{:x}", groups[i]);
        if (i < 7)
            text += ':';
    }
    return text + "]";
}

// Decimal, octal after "0", or hexadecimal after "0x". What is too large for an address gives 2^32.
std::optional<std::uint64_t> read_ipv4_number(std::string_view text) {
    if (text.empty())
        return std::nullopt;
    const int base = text.starts_with("0x") ? 16 : text.starts_with('0') ? 8 : 10;
    std::uint64_t number = 0;
    for (const char c : text.substr(base == 16 ? 2 : 0)) {
        const int digit = hex_value(c);
        if (digit < 0 || digit >= base)
            return std::nullopt;
        number = std::min<std::uint64_t>(number * base + digit, 1ULL << 32);
    }
    return number;
}

// A name that ends in a number is an address. Its last number fills all bytes that are left: "127.1".
Result<std::string, std::string> read_name_or_ipv4(std::string host) {
    auto parts = text::split(host, '.');
    if (parts.size() > 1 && parts.back().empty())
        parts.pop_back();
    const auto last = parts.empty() ? "" : parts.back();
    if (last.empty() || !(std::ranges::all_of(last, text::is_digit) || read_ipv4_number(last)))
        return host;
    if (parts.size() > 4)
        return Fail("invalid IPv4 address");
    std::uint64_t address = 0;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const auto bits = i + 1 < parts.size() ? 8 : 32 - 8 * i;
        const auto number = read_ipv4_number(parts[i]);
        if (!number || *number >> bits)
            return Fail("invalid IPv4 address");
        address = address << bits | *number;
    }
    return fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255);
}

Result<std::string, std::string> read_host(std::string_view text, bool is_web) {
    if (text.starts_with('[')) {
        in6_addr address;
        if (!text.ends_with(']') || text.contains('\0') ||
            inet_pton(AF_INET6, std::string(text.substr(1, text.size() - 2)).c_str(), &address) != 1)
            return Fail("invalid IPv6 address");
        return write_ipv6(address);
    }
    auto host = text::domain_to_ascii(is_web ? url::decode(text) : std::string(text));
    if (!host)
        return Fail("invalid international domain name");
    if (std::ranges::any_of(*host, [](char c) {
            return c <= 0x20 || c == 0x7f || std::string_view("#%/:<>?@[\\]^|").contains(c);
        }))
        return Fail("invalid domain character");
    return is_web ? read_name_or_ipv4(*host) : *host;
}

Result<void, std::string> read_authority(Url& url, std::string_view text) {
    if (const auto at = text.rfind('@'); at != text.npos) {
        auto user = text.substr(0, at);
        const auto password = cut(user, ':');
        url.username = encode_part(user, in_user);
        url.password = encode_part(password.value_or(""), in_user);
        text.remove_prefix(at + 1);
    }
    const auto colon = text.find(':', text.starts_with('[') ? text.find(']') : 0);
    const auto* scheme = find_scheme(url.scheme);
    if (colon != text.npos && colon + 1 < text.size()) {
        const auto port = text::read_number<std::uint16_t>(text.substr(colon + 1));
        if (!port)
            return Fail("invalid port number");
        if (!scheme || port != scheme->port)
            url.port = port;
    }
    url.host = TRY(read_host(text.substr(0, colon), scheme != nullptr));
    if (url.host->empty() && (scheme || url.port || !url.username.empty() || !url.password.empty()))
        return Fail("empty host");
    return {};
}

std::string resolve_dots(std::string_view path) {
    std::vector<std::string> kept;
    const auto segments = text::split(path.substr(1), '/');
    for (std::size_t i = 0; i < segments.size(); ++i) {
        auto plain = text::ascii_lower(segments[i]);
        for (auto dot = plain.find("%2e"); dot != plain.npos; dot = plain.find("%2e"))
            plain.replace(dot, 3, ".");
        const bool is_last = i + 1 == segments.size();
        if (plain == ".." && !kept.empty())
            kept.pop_back();
        if (plain != "." && plain != "..")
            kept.push_back(encode_part(segments[i], in_path));
        else if (is_last)
            kept.emplace_back();
    }
    std::string resolved;
    for (const auto& segment : kept)
        resolved.append("/").append(segment);
    return resolved;
}

// Without blanks and controls at its ends, and without tabs and line breaks anywhere.
std::string cleaned(std::string_view text) {
    const auto is_outside = [](char c) { return c >= 0 && c <= ' '; };
    while (!text.empty() && is_outside(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && is_outside(text.back()))
        text.remove_suffix(1);
    std::string kept(text);
    std::erase_if(kept, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
    return kept;
}

// In web and file addresses a backslash before the query stands for a slash.
void turn_backslashes(std::string& text, std::string_view scheme) {
    if (find_scheme(scheme) || scheme == "file")
        std::replace(text.begin(), text.begin() + std::min(text.find_first_of("?#"), text.size()), '\\', '/');
}

// The scheme in front of the colon, empty where there is none.
std::string_view scheme_of(std::string_view text) {
    const auto colon = text.find(':');
    const auto name = colon == text.npos ? "" : text.substr(0, colon);
    const auto fits = [](char c) {
        return text::is_letter(c) || text::is_digit(c) || c == '+' || c == '-' || c == '.';
    };
    return !name.empty() && text::is_letter(name[0]) && std::ranges::all_of(name, fits) ? name : "";
}

} // namespace

Result<Url, std::string> Url::parse(std::string_view input) {
    auto whole = cleaned(input);
    Url url;
    url.scheme = text::ascii_lower(scheme_of(whole));
    if (url.scheme.empty())
        return Fail("relative URL without a base");
    turn_backslashes(whole, url.scheme);

    auto text = std::string_view(whole).substr(url.scheme.size() + 1);
    const bool is_web = find_scheme(url.scheme);
    if (const auto fragment = cut(text, '#'))
        url.fragment = encode_part(*fragment, in_fragment);
    if (const auto query = cut(text, '?'))
        url.query = encode_part(*query, is_web ? in_query : in_query.substr(0, 5));

    if (is_web || text.starts_with("//")) {
        // A web address has a host after any number of slashes.
        text.remove_prefix(is_web ? std::min(text.find_first_not_of('/'), text.size()) : 2);
        const auto slash = std::min(text.find('/'), text.size());
        TRY(read_authority(url, text.substr(0, slash)));
        text.remove_prefix(slash);
        if (text.empty() && is_web)
            text = "/";
    }
    url.path = text.starts_with('/') ? resolve_dots(text) : encode_part(text, "");
    if (!url.host && url.path.starts_with("//"))
        return Fail("a path without a host can't begin with \"//\"");
    return url;
}

Result<Url, std::string> Url::join(std::string_view input) const {
    auto reference = cleaned(input);
    if (const auto named = scheme_of(reference); !named.empty()) {
        // On a page of the same web scheme "http:a" means "a".
        if (!find_scheme(scheme) || text::ascii_lower(named) != scheme)
            return parse(reference);
        reference.erase(0, scheme.size() + 1);
    }
    turn_backslashes(reference, scheme);
    if (reference.starts_with("//"))
        return parse(scheme + ":" + reference);
    Url base = *this;
    base.fragment.reset();
    if (reference.empty())
        return base;
    if (reference.starts_with('#'))
        return parse(base.text().append(reference));
    base.query.reset();
    if (!reference.starts_with('?'))
        base.path.resize(reference.starts_with('/') ? 0 : base.path.rfind('/') + 1);
    return parse(base.text().append(reference));
}

std::string Url::text() const {
    std::string text = scheme + ":";
    if (host) {
        text += "//";
        if (!username.empty() || !password.empty())
            text.append(username).append(password.empty() ? "" : ":").append(password).append("@");
        text += *host;
        if (port)
            text.append(":").append(std::to_string(*port));
    }
    text += path;
    if (query)
        text.append("?").append(*query);
    if (fragment)
        text.append("#").append(*fragment);
    return text;
}

std::optional<std::string> Url::origin() const {
    if (!find_scheme(scheme))
        return std::nullopt;
    return scheme + "://" + host.value_or("") + (port ? ":" + std::to_string(*port) : "");
}

std::optional<std::uint16_t> Url::effective_port() const {
    if (port)
        return port;
    const auto* known = find_scheme(scheme);
    return known ? std::optional(known->port) : std::nullopt;
}

namespace url {

std::string encode(std::string_view text) {
    std::string encoded;
    for (const char c : text)
        if (text::is_letter(c) || text::is_digit(c) || std::string_view("-._~").contains(c))
            encoded += c;
        else
            append_encoded(encoded, c);
    return encoded;
}

std::string decode(std::string_view text) {
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && i + 2 < text.size() && hex_value(text[i + 1]) >= 0 &&
            hex_value(text[i + 2]) >= 0) {
            decoded += static_cast<char>(hex_value(text[i + 1]) << 4 | hex_value(text[i + 2]));
            i += 2;
        } else {
            decoded += text[i];
        }
    }
    return decoded;
}

std::string write_query(const Pairs& pairs) {
    std::string query;
    const auto append = [&](std::string_view part) {
        for (const char c : part)
            if (text::is_letter(c) || text::is_digit(c) || std::string_view("*-._").contains(c))
                query += c;
            else if (c == ' ')
                query += '+';
            else
                append_encoded(query, c);
    };
    for (const auto& [name, value] : pairs) {
        if (!query.empty())
            query += '&';
        append(name);
        query += '=';
        append(value);
    }
    return query;
}

Pairs read_query(std::string_view query) {
    Pairs pairs;
    const auto read = [](std::string_view part) {
        std::string plain(part);
        std::ranges::replace(plain, '+', ' ');
        return text::to_utf8(decode(plain));
    };
    for (auto name : text::split(query, '&')) {
        if (name.empty())
            continue;
        const auto value = cut(name, '=').value_or("");
        pairs.emplace_back(read(name), read(value));
    }
    return pairs;
}

} // namespace url
} // namespace velith
