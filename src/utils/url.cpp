#include "utils/url.h"

#include "utils/text.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <charconv>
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

Result<std::string, std::string> read_host(std::string_view text) {
    if (text.starts_with('[')) {
        in6_addr address;
        if (!text.ends_with(']') ||
            inet_pton(AF_INET6, std::string(text.substr(1, text.size() - 2)).c_str(), &address) != 1)
            return Fail("invalid IPv6 address");
        return write_ipv6(address);
    }
    auto host = text::domain_to_ascii(text);
    if (!host)
        return Fail("invalid international domain name");
    if (std::ranges::any_of(*host, [](char c) {
            return c <= 0x20 || c == 0x7f || std::string_view("#%/:<>?@[\\]^|").contains(c);
        }))
        return Fail("invalid domain character");
    // A name that ends in a number is an address.
    std::string_view last = *host;
    if (last.ends_with('.'))
        last.remove_suffix(1);
    last.remove_prefix(last.rfind('.') + 1);
    in_addr address;
    if ((std::ranges::all_of(last, text::is_digit) && !last.empty()) || last.starts_with("0x"))
        if (inet_pton(AF_INET, host->c_str(), &address) != 1)
            return Fail("invalid IPv4 address");
    return *host;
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
        const auto digits = text.substr(colon + 1);
        std::uint16_t port = 0;
        const auto [end, fault] = std::from_chars(digits.begin(), digits.end(), port);
        if (fault != std::errc() || end != digits.end())
            return Fail("invalid port number");
        if (!scheme || port != scheme->port)
            url.port = port;
    }
    url.host = TRY(read_host(text.substr(0, colon)));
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

std::string_view trim_outside(std::string_view text) {
    const auto is_outside = [](char c) { return c >= 0 && c <= ' '; };
    while (!text.empty() && is_outside(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && is_outside(text.back()))
        text.remove_suffix(1);
    return text;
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

Result<Url, std::string> Url::parse(std::string_view text) {
    text = trim_outside(text);
    if (std::ranges::any_of(text, [](char c) { return c == '\t' || c == '\n' || c == '\r'; }))
        return Fail("line breaks and tabs are not allowed");

    const auto name = scheme_of(text);
    if (name.empty())
        return Fail("relative URL without a base");

    Url url;
    url.scheme = text::ascii_lower(name);
    text.remove_prefix(name.size() + 1);
    const bool is_web = find_scheme(url.scheme);
    if (const auto fragment = cut(text, '#'))
        url.fragment = encode_part(*fragment, in_fragment);
    if (const auto query = cut(text, '?'))
        url.query = encode_part(*query, is_web ? in_query : in_query.substr(0, 5));
    if ((is_web || url.scheme == "file") && text.contains('\\'))
        return Fail("backslashes are not allowed");

    if (text.starts_with("//")) {
        text.remove_prefix(2);
        const auto slash = std::min(text.find('/'), text.size());
        TRY(read_authority(url, text.substr(0, slash)));
        text.remove_prefix(slash);
        if (text.empty() && is_web)
            text = "/";
    } else if (is_web) {
        return Fail("\"//\" is missing after the scheme");
    }
    url.path = text.starts_with('/') ? resolve_dots(text) : encode_part(text, "");
    if (!url.host && url.path.starts_with("//"))
        return Fail("a path without a host can't begin with \"//\"");
    return url;
}

Result<Url, std::string> Url::join(std::string_view reference) const {
    reference = trim_outside(reference);
    if (!scheme_of(reference).empty())
        return parse(reference);
    if (reference.starts_with("//"))
        return parse(scheme + ":" + std::string(reference));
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
