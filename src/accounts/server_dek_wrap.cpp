/*
 * Finds the server that holds an account's wrapped data key and fetches the wrap over HTTP. The
 * fetch reads the account's record from the device store and its session issuers from the
 * keychain, and wrap_endpoint turns them into one URL. That URL must be an allowed target before a
 * session token is loaded and sent to it; the answer is then parsed as JSON.
 */
#include "accounts/server_dek_wrap.h"

#include "cache/store/store.h"
#include "keychain/keychain.h"
#include "keychain/origins.h"
#include "proxy/cloud_proxy.h"
#include "settings/local_settings.h"
#include "utils/json.h"
#include "utils/log.h"
#include "utils/text.h"

namespace velith::accounts {

namespace {

constexpr char not_checked[] =
    "Your password could not be checked. Please try again; confirming it needs the server.";

// The server of an account of which this device has no record: the only one at which the account has a
// session.
Result<std::string, Refusal> only_issuer(const std::vector<std::string>& session_issuers,
                                         const std::optional<std::string>& selfhosted_url) {
    // With no session there is nowhere to ask, and with two or more the right server is ambiguous,
    // so both are refused rather than guessed.
    if (session_issuers.size() != 1)
        return Fail(not_checked);
    // The issuer is only an origin. The configured address may have a path as well, which the request needs.
    if (selfhosted_url && keychain::session_origin(*selfhosted_url) == session_issuers.front())
        return *selfhosted_url;
    return session_issuers.front();
}

} // namespace

Result<ServerDekWrap, Refusal> parse_server_dek_wrap(std::string_view body) {
    auto wrap = json::read<ServerDekWrap>(body);
    if (!wrap)
        return Fail(not_checked);
    return std::move(*wrap);
}

// The recorded kind decides which source is used; session issuers count only for an unrecorded
// account. Trailing slashes are cut before the path is added, so a self-hosted address ending in
// "/base//" gives "/base/api/encryption/data".
Result<std::string, Refusal> wrap_endpoint(const cache::RecordedServer& server,
                                           const std::optional<std::string>& auth_origin,
                                           const std::vector<std::string>& session_issuers,
                                           const std::optional<std::string>& selfhosted_url) {
    using enum cache::RecordedServer::Kind;
    std::string origin;
    switch (server.kind) {
    case self_hosted: origin = server.self_hosted_url; break;
    case cloud:
        // A cloud record is not enough by itself: the address comes from the separately recorded
        // sign-in origin.
        if (!auth_origin)
            return Fail(not_checked);
        origin = *auth_origin;
        break;
    case local_vault: return Fail(not_checked);
    case unrecorded: origin = TRY(only_issuer(session_issuers, selfhosted_url)); break;
    }
    while (origin.ends_with('/'))
        origin.pop_back();
    return origin + "/api/encryption/data";
}

Result<ServerDekWrap, Refusal> fetch_server_dek_wrap(const shell::App& app, const std::string& user_id) {
    using Recorded = std::pair<cache::RecordedServer, std::optional<std::string>>;
    const auto [server, auth_origin] = TRY(cache::with_store(
        *app.state<cache::DeviceCache>(),
        [&](cache::Database& database, const cache::CachedDeviceKeys& keys) -> Result<Recorded, CacheError> {
            auto server = TRY(recorded_server(database, keys, user_id));
            return Recorded(std::move(server), TRY(recorded_auth_origin(database, keys, user_id)));
        }));
    const auto issuers = TRY(keychain::read_vault()).session_issuers(user_id);
    const auto url =
        TRY(wrap_endpoint(server, auth_origin, issuers, local_settings::read_configured_selfhosted_url(app)));
    // The order matters: a refused URL returns before the token is read. The token is looked up by
    // the origin of this same URL, without its path.
    TRY(keychain::is_allowed_target(url));
    const auto token = cloud_proxy::load_session_token_for(user_id, TRY(keychain::session_origin(url)));
    if (!token)
        return Fail(not_checked);

    auto response =
        cloud_proxy::get_client().send({.url = TRY(Url::parse(url)),
                                        .headers = {{"Authorization", "Bearer " + token->reveal()}},
                                        .timeout = std::chrono::seconds(30)});
    if (!response) {
        log::warn("[KeyManager] fetch_server_dek_wrap: request failed: {}", response.error());
        return Fail(not_checked);
    }
    // Only 200 to 299 counts as an answer; a 404, for example, is logged by its status and
    // refused.
    if (response->status < 200 || response->status > 299) {
        log::warn("[KeyManager] fetch_server_dek_wrap: server answered {}", response->status);
        return Fail(not_checked);
    }
    // The read is given a limit of 1 << 20 bytes, which is 1 MiB.
    const auto body = response->read_all(1 << 20);
    if (!body)
        return Fail(not_checked);
    return parse_server_dek_wrap(text::to_utf8(as_text(*body)));
}

} // namespace velith::accounts
