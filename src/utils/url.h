#pragma once

#include "utils/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace velith {

// A URL of the WHATWG URL Standard (https://url.spec.whatwg.org), which is followed in full for http, https,
// ws and wss. Scheme and host are in lower case, the default port is dropped, dot segments are resolved and
// the rest is percent-encoded where it must be. So two addresses are the same when their parts are.
struct Url {
    std::string scheme;
    std::string username;
    std::string password;
    std::optional<std::string> host; // an IPv6 address with its brackets
    std::optional<std::uint16_t> port;
    std::string path;
    std::optional<std::string> query;    // without "?"
    std::optional<std::string> fragment; // without "#"

    static Result<Url, std::string> parse(std::string_view text);
    // The address that a reference on this page leads to, such as the "location" of a redirect.
    Result<Url, std::string> join(std::string_view reference) const;

    std::string text() const;
    // "https://host:8443"; nothing for schemes that have none, such as "file".
    std::optional<std::string> origin() const;
    // The written port or else the scheme's own.
    std::optional<std::uint16_t> effective_port() const;

    bool operator==(const Url&) const = default;
};

namespace url {

// Everything but letters, digits and "-._~" becomes %XX, for one segment of a path or one value of a query.
std::string encode(std::string_view text);
std::string decode(std::string_view text);

// Queries as forms write them, "+" for a blank.
using Pairs = std::vector<std::pair<std::string, std::string>>;
std::string write_query(const Pairs& pairs);
Pairs read_query(std::string_view query);

} // namespace url
} // namespace velith
