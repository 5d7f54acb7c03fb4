/*
 * Checks how server URLs are reduced to an origin and which URLs a session or a cloud request may
 * go to. The cases are tables run in a loop, and a failed check prints its URL. The cloud rules
 * also depend on the application identifier, so each URL is tried with the production, test and
 * development ones.
 */
#include "keychain/origins.h"

#include <gtest/gtest.h>

namespace velith::keychain {
namespace {

// Folds value and error into one text, so a table can hold both kinds of result in the same
// column.
std::string outcome(const Result<std::string, std::string>& result) {
    return result ? *result : result.error();
}

TEST(Origins, NameAServerInOneWay) {
    const std::pair<const char*, const char*> rows[] = {
        {"wss://H:443/ws", "https://h"},  {"ws://localhost:8080/ws", "http://localhost:8080"},
        {"https://h:443/x", "https://h"}, {"https://user@h:8443/x?y#z", "https://h:8443"},
        {"ws://h:443", "http://h:443"},   {"file:///tmp/x", "URL has no origin"},
        {"data:x", "URL has no origin"},  {"x", "Invalid URL: relative URL without a base"},
    };
    for (const auto& [url, expected] : rows)
        EXPECT_EQ(outcome(session_origin(url)), expected) << url;
}

TEST(Origins, PlainTextStaysOnThisMachine) {
    for (const char* url : {"https://any:1/", "http://localhost:3000/api", "http://127.0.0.1/api"})
        EXPECT_TRUE(is_allowed_target(url)) << url;
    for (const char* url : {"http://127.0.0.2/", "http://[::1]/", "http://any/", "http://localhost.any/",
                            "wss://any/", "file:///localhost"})
        EXPECT_EQ(is_allowed_target(url).error(), "URL must use HTTPS, or HTTP with localhost/127.0.0.1 only")
            << url;
    EXPECT_EQ(is_allowed_target("").error(), "Invalid URL: relative URL without a base");
}

TEST(Origins, EachBuildHasItsCloud) {
    struct Build {
        bool production, test, development;

        bool operator==(const Build&) const = default;
    };

    // In the order of Build's fields, which ask() fills by position.
    constexpr const char* identifiers[] = {"com.morbask.velith", "com.morbask.velith.test",
                                           "com.morbask.velith.dev"};
    // Applies one rule to all three identifiers, so a whole row is compared at once.
    const auto ask = [&](auto rule) {
        return Build{rule(identifiers[0]), rule(identifiers[1]), rule(identifiers[2])};
    };

    // Empty braces mean false for all three builds. A local server is allowed in the test and
    // development builds but is never a remote API, hence the rows whose two columns differ.
    const struct {
        const char* url;
        Build allowed, remote;
    } rows[] = {
        {"https://api.velith.invalid:8443/api", {true, true, true}, {true, true, true}},
        {"https://api.staging.velith.invalid/", {false, true, false}, {false, true, false}},
        {"https://api.development.velith.invalid/", {false, false, true}, {false, false, true}},
        {"http://api.velith.invalid/", {}, {}},
        {"wss://api.velith.invalid/", {}, {}},
        {"https://x.api.velith.invalid/", {}, {}},
        {"http://localhost:3000/api/x", {false, true, true}, {}},
        {"https://127.0.0.1/", {false, true, true}, {}},
        {"ftp://localhost/", {}, {}},
        {"no URL", {}, {}},
    };

    for (const auto& [url, allowed, remote] : rows) {
        EXPECT_EQ(ask([&](auto id) { return is_allowed_cloud_target(url, id).has_value(); }), allowed) << url;
        EXPECT_EQ(ask([&](auto id) { return is_remote_cloud_api(url, id); }), remote) << url;
    }
    EXPECT_EQ(is_allowed_cloud_target("https://any", "").error(),
              "URL not allowed: cloud requests must target an velith API host (HTTPS) or localhost");
}

} // namespace
} // namespace velith::keychain
