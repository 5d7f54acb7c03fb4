/*
 * Parses server URLs, reduces them to origins and checks them against the hosts a build may speak
 * to. The is_allowed functions return the reason for a refusal, while is_remote_cloud_api gives a
 * plain yes or no. Both cloud checks share is_cloud_api, where the application identifier decides
 * if the staging or development host counts.
 */
#include "keychain/origins.h"

namespace velith::keychain {

namespace {

constexpr std::string_view test_build = "com.morbask.velith.test";
constexpr std::string_view development_build = "com.morbask.velith.dev";

bool is_this_machine(const Url& url) {
    return url.host == "localhost" || url.host == "127.0.0.1";
}

bool is_cloud_api(const Url& url, std::string_view identifier) {
    // Compares the hosts alone; the scheme is checked below. An origin that doesn't parse matches
    // nothing.
    const auto is_host_of = [&](std::string_view origin) {
        const auto api = Url::parse(origin);
        return api && api->host == url.host;
    };
    return url.scheme == "https" &&
           (is_host_of(VELITH_API_ORIGIN) ||
            (identifier == test_build && is_host_of(VELITH_STAGING_API_ORIGIN)) ||
            (identifier == development_build && is_host_of(VELITH_DEVELOPMENT_API_ORIGIN)));
}

} // namespace

Result<Url, std::string> parse_url(std::string_view text) {
    auto url = Url::parse(text);
    if (!url)
        return Fail("Invalid URL: " + url.error());
    return url;
}

Result<std::string, std::string> session_origin(std::string_view text) {
    auto url = TRY(parse_url(text));
    // Replacing the first two letters serves both schemes: "ws" becomes "http", and "wss" keeps
    // its last letter and becomes "https".
    if (url.scheme == "ws" || url.scheme == "wss")
        url.scheme.replace(0, 2, "http");
    auto origin = url.origin();
    if (!origin)
        return Fail(std::string("URL has no origin"));
    return std::move(*origin);
}

Result<void, std::string> is_allowed_target(std::string_view text) {
    const auto url = TRY(parse_url(text));
    if (url.scheme == "https" || (url.scheme == "http" && is_this_machine(url)))
        return {};
    return Fail(std::string("URL must use HTTPS, or HTTP with localhost/127.0.0.1 only"));
}

Result<void, std::string> is_allowed_cloud_target(std::string_view text, std::string_view identifier) {
    const auto url = TRY(parse_url(text));
    const bool may_be_local = identifier == test_build || identifier == development_build;
    const bool is_web = url.scheme == "http" || url.scheme == "https";
    if (may_be_local && is_this_machine(url) ? is_web : is_cloud_api(url, identifier))
        return {};
    return Fail(
        std::string("URL not allowed: cloud requests must target an velith API host (HTTPS) or localhost"));
}

// This machine is ruled out first, so it never counts as remote, whatever host the build's API
// origin names. Text that doesn't parse gives false.
bool is_remote_cloud_api(std::string_view text, std::string_view identifier) {
    const auto url = Url::parse(text);
    return url && !is_this_machine(*url) && is_cloud_api(*url, identifier);
}

} // namespace velith::keychain
