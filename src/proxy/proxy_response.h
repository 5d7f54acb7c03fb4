#pragma once

#include "utils/json_value.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <map>
#include <string>

namespace velith::cloud_proxy {

using Headers = std::map<std::string, std::string>;

// A server's answer as the page gets it.
struct ProxyResponse {
    std::uint16_t status = 0;
    Headers headers; // their names in lower case
    std::string body;
};
BOOST_DESCRIBE_STRUCT(ProxyResponse, (), (status, headers, body))

// An answer while credentials are taken out of it. The answer with all records of an account has megabytes,
// so a body is parsed once, and written anew only when something in it has changed.
struct ParsedResponse {
    explicit ParsedResponse(ProxyResponse received)
        : response(std::move(received)), json(json::parse(response.body).value_or(nullptr)) {}

    ProxyResponse finish() && {
        if (changed) {
            json.sort();
            response.body = json::write(json);
        }
        return std::move(response);
    }

    ProxyResponse response;
    json::Value json; // null when the body is no JSON
    bool changed = false;
};

} // namespace velith::cloud_proxy
