/*
 * Decides whether a proxied request goes out with an account's stored token, and which sessions in
 * its answer are kept. bearer_use settles the first question from the two accounts and the URL.
 * SentRequest then carries the facts of the request over to its answer, where take_minted_sessions
 * collects the tokens and persist checks each one against the account's recorded server before it
 * reaches the keyring. These steps have to run before strip_session_credentials, which removes the
 * header that one of the tokens is read from.
 */
#include "proxy/sessions.h"

#include "cache/account_registry/registry.h"
#include "cache/store/store.h"
#include "crypto/decode_exact.h"
#include "crypto/ed25519.h"
#include "keychain/account_secrets.h"
#include "keychain/origins.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::cloud_proxy {

namespace {

// While nobody is signed in, these get the stored token of the account that the request names. A
// route in neither this list nor the next is refused for that account.
constexpr std::string_view pre_unlock_session_routes[] = {
    "/api/auth/sign-out",
    "/api/auth/get-session",
    "/api/auth/opaque/has-credential",
    "/api/auth/opaque/register/change/start",
    "/api/auth/opaque/register/change/finish",
    "/api/auth/opaque/stepup/verify",
    "/api/encryption/data",
    "/api/encryption/status",
    "/api/encryption/recovery-data",
    "/api/encryption/needs-recovery",
    "/api/encryption/complete-setup",
    "/api/encryption/delete-vault",
    "/api/encryption/recovery-challenge",
    "/api/encryption/complete-recovery",
    "/api/account",
    "/api/account/terms",
    "/api/account/export",
};

// These go out without a token while nobody is signed in, even when the request names an account.
// An answer to one of them may also settle which server a new account belongs to.
constexpr std::string_view sign_in_routes[] = {
    "/api/auth/opaque/login/start",
    "/api/auth/opaque/login/finish",
    "/api/auth/opaque/register/start",
    "/api/auth/opaque/register/finish",
    "/api/auth/opaque/register/reset/start",
    "/api/auth/opaque/register/reset/finish",
    "/api/auth/email-otp/send-verification-otp",
    "/api/auth/email-otp/verify-email",
    "/api/oauth/exchange",
    "/api/2fa/verify",
};

// Paths are compared whole, so "/api/account" doesn't cover "/api/account/terms", which needs its
// own row.
bool is_one_of(std::span<const std::string_view> routes, std::string_view path) {
    return std::ranges::find(routes, path) != routes.end();
}

bool is_sign_in(std::string_view url) {
    const auto target = Url::parse(url);
    return target && is_one_of(sign_in_routes, target->path);
}

std::optional<std::string_view> text_member(const json::Value* object, std::string_view key) {
    return json::text_of<std::string_view>(object ? object->find(key) : nullptr);
}

UserId body_user_id(const json::Value& body) {
    return UserId(text_member(body.find("user"), "id"));
}

// The id in the body comes first. The account that the request named takes its place only when a
// bearer was sent, because the answer then belongs to that account. With neither, the token has no
// owner and isn't kept.
std::optional<MintedSession> header_session(const ParsedResponse& answer, const SentRequest& request) {
    const auto header = answer.response.headers.find("set-auth-token");
    if (header == answer.response.headers.end())
        return std::nullopt;
    auto user_id = body_user_id(answer.json);
    if (!user_id && request.bearer_sent)
        user_id = request.requested;
    if (!user_id)
        return std::nullopt;
    // With user A signed in, a token for user B is dropped, so that an answer can't add a session
    // for another account.
    if (request.signed_in && request.signed_in != user_id) {
        log::warn("[cloud_proxy] not storing a session token of user {} while user {} is signed in", *user_id,
                  *request.signed_in);
        return std::nullopt;
    }
    // This point is reached with different ids only while nobody is signed in. If the request
    // named A and the body names B, the token is stored for B.
    if (request.requested && request.requested != user_id)
        log::warn("[cloud_proxy] stale active user: request named {}, response body names {} — storing under "
                  "the body's id",
                  *request.requested, *user_id);
    return MintedSession{*user_id, SecureString(header->second)};
}

// Needs the request's consent in persist_body_token and both members at the top level of the body.
// Unlike header_session, it doesn't fall back on the account that the request named.
std::optional<MintedSession> body_session(const ParsedResponse& answer, const SentRequest& request) {
    const auto token = text_member(&answer.json, "sessionToken");
    const auto user_id = text_member(&answer.json, "userId");
    if (!request.persist_body_token || !token || !user_id)
        return std::nullopt;
    if (request.signed_in && request.signed_in != user_id) {
        log::warn("[cloud_proxy] not storing a body session token of user {} while another user is signed in",
                  *user_id);
        return std::nullopt;
    }
    return MintedSession{std::string(*user_id), SecureString(*token)};
}

// An account's recorded server alone may give it a session: another one could claim to have the same account.
bool may_store(const keychain::AccountServer& server, const std::string& user_id,
               const SentRequest& request) {
    // An account without a record accepts any origin, since its first sign-in has nothing to be
    // compared with.
    if (!server)
        return true;
    // An owner without an origin gives no server to compare, so the session is taken only if this
    // very account was signed in when the request began.
    return server->origin ? server->origin == request.origin : request.signed_in == user_id;
}

void persist(const shell::App& app, const MintedSession& session, const SentRequest& request) {
    const auto& user_id = session.user_id;
    const auto server =
        cache::with_store(*app.state<cache::DeviceCache>(),
                          [&](cache::Database& database, const cache::CachedDeviceKeys& keys) {
                              return cache::account_server(database, keys, user_id);
                          });
    // A registry that can't be read must not pass for an account without a record, from which
    // may_store would accept any origin. The error therefore ends in the refusal below.
    if (!server)
        log::warn("[cloud_proxy] account registry unavailable; not storing the session of user {}: {}",
                  user_id, server.error());
    if (!server || !may_store(*server, user_id, request))
        return log::warn("[cloud_proxy] not storing a session of user {} from {}: not this account's server",
                         user_id, request.origin);
    // Storing comes before other sessions are ended, so a failed write returns with those sessions
    // untouched.
    if (const auto stored = keychain::store_session_token(user_id, session.token, request.origin); !stored)
        return log::warn("[cloud_proxy] Failed to persist session token: {}", stored.error());

    // A local vault that moves to a server can only be recorded there while it has no session at another one.
    // An abandoned move may have left such a session, which is ended here.
    const bool is_upgrade = *server == keychain::SlotOwner::Local() && is_sign_in(request.url);
    // A new token for an account whose server is already recorded stops here, and its other
    // sessions stay.
    if (!is_upgrade && !settles_issuer(*server, request.signed_in, request.url))
        return;
    const auto is_cloud = [&](const std::string& origin) {
        return keychain::is_remote_cloud_api(origin, app.paths().identifier);
    };
    // The origin just used is spared in every case. An upgrade or a sign-in to the cloud ends the
    // sessions at all other origins. A sign-in to a self-hosted server ends those at other
    // self-hosted servers but leaves one at the cloud.
    const auto ended = keychain::end_sessions_elsewhere(user_id, [&](const std::string& origin) {
        return origin != request.origin && (is_upgrade || is_cloud(request.origin) || !is_cloud(origin));
    });
    if (!ended)
        log::warn("[cloud_proxy] failed to end the other sessions of user {}: {}", user_id, ended.error());
}

} // namespace

// Names are trimmed and compared without case, so " AUTHORIZATION " counts as well.
bool has_authorization(const Headers& headers) {
    return std::ranges::any_of(headers, [](const auto& header) {
        return text::equal_ignoring_ascii_case(text::trim(header.first), "authorization");
    });
}

Result<void, std::string> refuse_caller_authorization(const Headers& headers) {
    if (has_authorization(headers))
        return Fail(std::string("A proxied request does not take a caller-supplied Authorization header"));
    return {};
}

// The URL matters only while nobody is signed in. With A signed in, a request for A gets the token
// and one for B fails, whatever the route. A request that names no account is anonymous even then.
Result<Bearer, std::string> bearer_use(const UserId& signed_in, const UserId& requested,
                                       std::string_view url) {
    if (!requested)
        return Bearer::anonymous;
    if (signed_in == requested)
        return Bearer::stored_token;
    if (signed_in) {
        log::warn("[cloud_proxy] refusing a request for user {} while user {} is signed in", *requested,
                  *signed_in);
        return Fail(fmt::format("Account mismatch: the request is for user {} but user {} is signed in",
                                *requested, *signed_in));
    }
    const auto path = TRY(keychain::parse_url(url)).path;
    if (is_one_of(pre_unlock_session_routes, path))
        return Bearer::stored_token;
    if (is_one_of(sign_in_routes, path))
        return Bearer::anonymous;
    log::warn("[cloud_proxy] refusing {} for user {}: nobody is signed in", path, *requested);
    return Fail(fmt::format("Not signed in: {} is not available before the vault of user {} is unlocked",
                            path, *requested));
}

// Adds its header without looking for one that is already there, so refuse_caller_authorization
// has to come first or a request could carry two.
http::Headers build_auth_headers(const Headers& headers, const std::optional<SecureString>& token) {
    http::Headers all(headers.begin(), headers.end());
    if (token)
        all.emplace_back("Authorization", "Bearer " + token->reveal());
    return all;
}

// The header's session comes before the body's, so when an answer has both, the body's token is
// persisted last. The member is dropped only after both lookups, because body_session still reads
// it.
std::vector<MintedSession> take_minted_sessions(ParsedResponse& answer, const SentRequest& request) {
    std::vector<MintedSession> sessions;
    for (const auto find : {header_session, body_session})
        if (auto session = find(answer, request))
            sessions.push_back(std::move(*session));
    drop_body_session_token(answer);
    return sessions;
}

void drop_body_session_token(ParsedResponse& answer) {
    // Without the changed flag, finish would hand out the body as it was received, with the token
    // still in it.
    if (text_member(&answer.json, "sessionToken"))
        answer.changed |= answer.json.object()->erase("sessionToken");
}

bool settles_issuer(const keychain::AccountServer& server, const UserId& signed_in, std::string_view url) {
    return !signed_in && !server && is_sign_in(url);
}

// The token leaves the body even when persist then refuses or fails to store the session.
void persist_minted_session(const shell::App& app, ParsedResponse& answer, const SentRequest& request) {
    for (const auto& session : take_minted_sessions(answer, request))
        persist(app, session, request);
}

void record_offline_permit_key(const ParsedResponse& answer, const SentRequest& request) {
    // Integer division accepts 200 to 299: 204 gives 2, while 304 gives 3. Without a bearer, the
    // answer isn't tied to the account that the request named.
    if (!request.requested || !request.bearer_sent || answer.response.status / 100 != 2)
        return;
    const auto* permit = answer.json.find("offlinePermit");
    const auto key_text = text_member(permit, "signingPublicKey");
    // The permit itself must name the requested account, or its key could be recorded for the
    // wrong one.
    if (!key_text || text_member(permit, "userId") != request.requested)
        return;
    const auto key = crypto::decode_exact<crypto::PublicKey>(*key_text);
    if (!key || !crypto::is_valid_public_key(*key))
        return;
    // The key is recorded for this account and origin together, as the text that the server sent.
    // Decoding it above serves only to check it.
    const auto pinned =
        keychain::pin_offline_permit_key(*request.requested, request.origin, std::string(*key_text));
    if (!pinned)
        log::warn("[cloud_proxy] failed to record the offline permit key: {}", pinned.error());
}

} // namespace velith::cloud_proxy
