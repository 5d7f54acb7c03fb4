#include "proxy/window_routes.h"

#include "utils/log.h"
#include "utils/text.h"
#include "utils/url.h"

#include <fmt/format.h>

namespace velith::cloud_proxy {

namespace {

enum class Allowed : std::uint8_t { nothing, get, everything };

// The first row that a route falls under decides. All other routes may be read with GET and HEAD.
constexpr std::pair<std::string_view, Allowed> rules[] = {
    {"/api/auth/get-session", Allowed::get},
    {"/api/auth", Allowed::nothing},
    {"/api/account", Allowed::nothing},
    {"/api/oauth", Allowed::nothing},
    {"/api/2fa", Allowed::nothing},
    {"/api/encryption", Allowed::get},
    {"/api/teams", Allowed::get},
    {"/api/sync", Allowed::get},
    {"/api/personal-workspaces", Allowed::get},
    {"/api/shares", Allowed::get},
    {"/api/hosts", Allowed::everything},
    {"/api/folders", Allowed::everything},
    {"/api/fingerprints", Allowed::everything},
    {"/api/vault", Allowed::everything},
    {"/api/trash", Allowed::everything},
};

bool is_allowed_route(std::string_view route, std::string_view method) {
    for (const auto& [prefix, allowed] : rules)
        if (route.starts_with(prefix) && (route.size() == prefix.size() || route[prefix.size()] == '/'))
            return allowed == Allowed::everything || (allowed == Allowed::get && method == "get");
    return method == "get" || method == "head";
}

// A server may live below a path, so every "api" in the path may be where its routes begin. A path that
// servers could read in different ways is refused.
bool is_allowed_path(std::string_view path, std::string_view method) {
    if (!path.starts_with('/') || path.contains('%'))
        return false;
    const auto segments = text::split(path.substr(1), '/');
    bool has_route = false;
    for (std::size_t i = 0, at = 0; i < segments.size(); at += 1 + segments[i++].size()) {
        if (segments[i].empty() || segments[i] == "." || segments[i] == "..")
            return false;
        if (segments[i] != "api" || (i + 1 < segments.size() && segments[i + 1] == "api"))
            continue;
        if (!is_allowed_route(path.substr(at), method))
            return false;
        has_route = true;
    }
    return has_route;
}

} // namespace

Result<void, std::string> check_window_route(std::string_view label, std::string_view method,
                                             std::string_view url) {
    if (!label.starts_with("detached-"))
        return {};
    if (const auto target = Url::parse(url);
        target && is_allowed_path(target->path, text::ascii_lower(method)))
        return {};
    log::warn("[cloud_proxy] refusing {} {} from window {}", method, url, label);
    return Fail(fmt::format("Not available in a detached window: {} {}", method, url));
}

} // namespace velith::cloud_proxy
