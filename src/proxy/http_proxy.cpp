/*
 * Finds the self-hosted server that an account may use and judges whether a URL leads to it.
 * trusted_selfhosted_url asks the account registry first and, depending on what is recorded there,
 * the local settings or the sessions in the vault. classify_selfhosted_target compares a request
 * with that server and lets only a bare health check go to other hosts. If the server can't be
 * determined the answer is nothing, and then only health checks pass.
 */
#include "proxy/http_proxy.h"

#include "cache/account_registry/registry.h"
#include "cache/secure_state/device_state.h"
#include "cache/store/store.h"
#include "keychain/keychain.h"
#include "keychain/origins.h"
#include "proxy/cloud_proxy.h"
#include "settings/local_settings.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::http_proxy {

namespace {

// "/api/health", below at most two short folders.
bool is_health_path(std::string_view path) {
    constexpr std::string_view health = "/api/health";
    if (!path.starts_with('/') || !path.ends_with(health))
        return false;
    path.remove_suffix(health.size());
    if (path.empty())
        return true;
    // What is left begins with a slash, which is cut off. "/a/b/api/health" leaves the folders "a"
    // and "b" and passes; a third folder would fail, as would a name of 33 characters.
    const auto folders = text::split(path.substr(1), '/');
    return folders.size() <= 2 && std::ranges::all_of(folders, [](std::string_view folder) {
               return !folder.empty() && folder.size() <= 32 && text::is_url_safe(folder);
           });
}

// The account that velith opens at its next start.
std::optional<std::string> active_account(const shell::App& app) {
    const auto state = cache::with_store(*app.state<cache::DeviceCache>(), cache::load_device_state);
    // A store that can't be read counts as having no active account.
    return state ? state->activeUserId : std::nullopt;
}

} // namespace

const http::Client& get_client() {
    static const auto* client = new http::Client(cloud_proxy::client_limits); // outlives every thread
    return *client;
}

std::optional<std::string> single_selfhosted_issuer(std::vector<std::string> issuers,
                                                    std::string_view application_identifier) {
    // With two issuers there is no telling which one is meant, so neither is trusted. A single one
    // that is the cloud isn't a self-hosted server.
    if (issuers.size() != 1 || keychain::is_remote_cloud_api(issuers.front(), application_identifier))
        return std::nullopt;
    return std::move(issuers.front());
}

std::optional<std::string> trusted_selfhosted_url(const shell::App& app,
                                                  const std::optional<std::string>& signed_in) {
    if (!signed_in) {
        // The active account is asked for only if the settings can't be read. The call to this
        // function then has an account, so it goes no deeper than once.
        const auto active = local_settings::can_be_read(app) ? std::nullopt : active_account(app);
        return active ? trusted_selfhosted_url(app, active)
                      : local_settings::read_configured_selfhosted_url(app);
    }
    const auto server =
        cache::with_store(*app.state<cache::DeviceCache>(),
                          [&](cache::Database& database, const cache::CachedDeviceKeys& keys) {
                              return cache::recorded_server(database, keys, *signed_in);
                          });
    // An unreadable registry ends the search. Falling back to the settings here could trust a
    // server that isn't the account's.
    if (!server) {
        log::warn("[HttpProxy] account registry unavailable; no self-hosted backend: {}", server.error());
        return std::nullopt;
    }
    using enum cache::RecordedServer::Kind;
    switch (server->kind) {
    case self_hosted: return server->self_hosted_url;
    case cloud: return std::nullopt;
    case local_vault: return local_settings::read_configured_selfhosted_url(app); // the vault can move there
    case unrecorded: break;
    }
    // Without a record, the stored sessions are the remaining evidence. A vault that can't be read
    // gives nothing.
    const auto vault = keychain::read_vault();
    return vault ? single_selfhosted_issuer(vault->session_issuers(*signed_in), app.paths().identifier)
                 : std::nullopt;
}

bool is_at_server(const Url& target, const std::optional<std::string>& server_url) {
    if (!server_url)
        return false;
    const auto server = Url::parse(*server_url);
    // The middle condition matters: two URLs without an origin would otherwise count as equal.
    // Scheme, host and port decide; the path plays no part.
    return server && server->origin() && server->origin() == target.origin();
}

Result<Target, std::string> classify_selfhosted_target(std::string_view url,
                                                       const std::optional<std::string>& trusted_url,
                                                       std::string_view method,
                                                       const cloud_proxy::Headers& headers, bool has_body) {
    TRY(keychain::is_allowed_target(url));
    const auto target = TRY(keychain::parse_url(url));
    if (target.host.value_or("").empty())
        return Fail(std::string("URL not allowed: missing host"));
    if (is_at_server(target, trusted_url))
        return Target::backend;
    // The host is free here, so the request must carry nothing: a header, body, query or fragment
    // makes it fail. The method has to be in capitals already.
    if ((method == "GET" || method == "HEAD") && headers.empty() && !has_body && !target.query &&
        !target.fragment && is_health_path(target.path))
        return Target::health_probe;
    return Fail(std::string("URL not allowed: self-hosted requests must target the configured backend"));
}

} // namespace velith::http_proxy
