/*
 * Takes the page's requests by two commands, each with its own rules for which URL is allowed, and
 * hands both kinds to forward. That function chooses the token, resolves session handles in the
 * body, sends through exchange, and cleans the answer before it goes back. The order matters: a
 * target is judged before any token is loaded, and a new session is stored before the credentials
 * are stripped from the answer. get_for_page runs the same two paths with a higher limit on the
 * answer.
 */
#include "keychain/origins.h"
#include "proxy/cloud_proxy.h"
#include "proxy/commands/commands.h"
#include "proxy/http_proxy.h"
#include "proxy/session_handles.h"
#include "proxy/sessions.h"
#include "proxy/window_routes.h"
#include "utils/log.h"
#include "utils/tasks.h"
#include "utils/text.h"

#include <algorithm>

// The page's requests to an account's server. One command is for velith's cloud, one for self-hosted servers.
namespace velith::cloud_proxy {

namespace {

using key_manager::KeyManagerState;

// How long an answer may be. One that goes to the page is copied several times on its way, and can grow to
// four times its length.
constexpr std::size_t largest_for_page = 128 << 20;
// All records of an account come in one answer, which stays in the back end.
constexpr std::size_t largest_for_back_end = 256 << 20;

// A request whose target was found to be allowed.
struct Fetch {
    std::string url;
    std::string method;
    Headers headers;
    std::optional<WipedString> body;
    // The account that the page names, and below it the one the key manager holds. They can
    // differ, so both are kept for the choice of the token.
    UserId requested;
    UserId signed_in;
    bool persist_body_token;
    Timeout timeout;
    std::size_t largest_answer;
    // Set only for a self-hosted health check. Such a request gets no token, and no session is
    // stored from its answer.
    bool is_health_probe = false;
};

std::string ascii_upper(std::string text) {
    for (char& c : text)
        if (c >= 'a' && c <= 'z')
            c -= 'a' - 'A';
    return text;
}

// On its way to the page each of these grows to seven, and the window stands still meanwhile.
bool is_never_in_json(std::uint8_t byte) {
    return byte < ' ' && byte != '\t' && byte != '\n' && byte != '\r';
}

Result<ProxyResponse, std::string> exchange(const http::Client& client, std::string_view log_tag,
                                            http::Request request, std::size_t largest_answer) {
    auto response = client.send(std::move(request), tasks::program_end());
    if (!response)
        return Fail("Request failed: " + response.error());
    ProxyResponse answer{.status = static_cast<std::uint16_t>(response->status)};
    for (const auto& [given_name, value] : response->headers) {
        // Names are lowered so that they can be looked up in one spelling; if a name comes twice,
        // the last value stays. A value with other bytes than printable ASCII and tabs becomes
        // empty, but the page can still see that the header was there.
        const auto name = text::ascii_lower(given_name);
        const bool is_text =
            std::ranges::all_of(value, [](char c) { return (c >= ' ' && c <= '~') || c == '\t'; });
        if (!is_text)
            log::debug("[{}] dropped non-UTF-8 header value: {}", log_tag, name);
        answer.headers[name] = is_text ? value : "";
    }
    const auto body = response->read_all(largest_answer, tasks::program_end());
    if (!body)
        return Fail("Failed to read response: " + body.error());
    // One such byte, as a zero in an image, is enough to leave the body out. The status and
    // headers are still returned, and this isn't a failure.
    if (std::ranges::none_of(*body, is_never_in_json))
        answer.body = text::to_utf8(as_text(*body));
    return answer;
}

Result<ProxyResponse, std::string> forward(const shell::App& app, const http::Client& client,
                                           std::string_view log_tag, Fetch fetch) {
    const auto origin = TRY(keychain::session_origin(fetch.url));
    std::optional<SecureString> token;
    // The first condition keeps a health check from asking for a token at all. For other requests
    // bearer_use may also refuse, and then nothing is sent.
    if (!fetch.is_health_probe &&
        TRY(bearer_use(fetch.signed_in, fetch.requested, fetch.url)) == Bearer::stored_token)
        token = load_session_token_for(fetch.requested, origin);
    // A token in HTTP's sense has no spaces or line breaks, so the method can't add anything to
    // the request line.
    if (!http::is_token(fetch.method))
        return Fail(std::string("Invalid method: invalid HTTP method"));

    // The members are evaluated in the order they are written. A failure in any of them returns
    // before exchange is called, and a request without a body is sent with an empty one.
    ParsedResponse answer(TRY(exchange(
        client, log_tag,
        {.method = fetch.method,
         .url = TRY(keychain::parse_url(fetch.url)),
         .headers = build_auth_headers(fetch.headers, token),
         .body = TRY(resolve_session_handle(fetch.url, origin, std::move(fetch.body))).value_or(""),
         .timeout = fetch.timeout ? std::optional(std::chrono::milliseconds(*fetch.timeout)) : std::nullopt},
        fetch.largest_answer)));

    // A health check may go to a host that isn't the configured server, so a session in its answer
    // is dropped and not stored.
    if (fetch.is_health_probe) {
        drop_body_session_token(answer);
    } else {
        const SentRequest sent{
            fetch.url, origin, fetch.requested, fetch.signed_in, token.has_value(), fetch.persist_body_token};
        // This must come before strip_session_credentials, which takes out of the answer what is
        // read here.
        persist_minted_session(app, answer, sent);
        record_offline_permit_key(answer, sent);
    }
    strip_session_credentials(answer, origin);
    return std::move(answer).finish();
}

// The limit is a template parameter, so that each limit gives a plain function of the same
// signature, which can be registered as a command as it is.
template <std::size_t largest_answer>
Result<ProxyResponse, std::string>
cloud_fetch(const shell::App& app, const shell::Window& window, KeyManagerState& keys, const std::string& url,
            const std::string& method, const Headers& headers, std::optional<WipedString> body,
            const UserId& user_id, std::optional<bool> persist_body_token, const Timeout& timeout) {
    TRY(keychain::is_allowed_cloud_target(url, app.paths().identifier));
    TRY(check_window_route(window.label(), method, url));
    TRY(refuse_caller_authorization(headers));
    // The members go by position, in the order in which Fetch declares them.
    return forward(app, get_client(), "cloud_proxy",
                   {url, ascii_upper(method), headers, std::move(body), user_id, signed_in_now(keys),
                    persist_body_token.value_or(false), timeout, largest_answer});
}

template <std::size_t largest_answer>
Result<ProxyResponse, std::string>
selfhosted_fetch(const shell::App& app, const shell::Window& window, KeyManagerState& keys,
                 const std::string& url, const std::string& given_method, const Headers& headers,
                 std::optional<WipedString> body, const UserId& user_id,
                 std::optional<bool> persist_body_token, const Timeout& timeout) {
    // Raised first because the classification below compares with "GET" and "HEAD" exactly: "get"
    // would otherwise not pass as a health check.
    const auto method = ascii_upper(given_method);
    TRY(check_window_route(window.label(), method, url));
    // Read once, so that the trusted server and the token are chosen for the same account even if
    // someone signs out meanwhile.
    const auto signed_in = signed_in_now(keys);
    // The trusted server follows from the account that is signed in, not from the one the page
    // names.
    const auto target = TRY(http_proxy::classify_selfhosted_target(
        url, http_proxy::trusted_selfhosted_url(app, signed_in), method, headers, body.has_value()));
    if (has_authorization(headers))
        return Fail(std::string("selfhosted_fetch does not accept a caller-supplied Authorization header"));
    return forward(app, http_proxy::get_client(), "http_proxy",
                   {url, method, headers, std::move(body), user_id, signed_in,
                    persist_body_token.value_or(false), timeout, largest_answer,
                    target == http_proxy::Target::health_probe});
}

} // namespace

Result<ProxyResponse, std::string> get_for_page(const shell::App& app, const shell::Window& window,
                                                KeyManagerState& keys, const std::string& url,
                                                const UserId& user_id, const Timeout& timeout) {
    // A failed cloud check only chooses the other path. That path makes its own checks, so a URL
    // that fits neither is still refused.
    const bool is_cloud = keychain::is_allowed_cloud_target(url, app.paths().identifier).has_value();
    constexpr auto largest = largest_for_back_end;
    // The empty arguments stand for no headers, no body and a body token that isn't to be stored.
    return (is_cloud ? cloud_fetch<largest> : selfhosted_fetch<largest>)(app, window, keys, url, "GET", {},
                                                                         {}, user_id, {}, timeout);
}

void register_fetch_commands(shell::Commands& commands) {
    commands.add("cloud_fetch", cloud_fetch<largest_for_page>);
    commands.add("selfhosted_fetch", selfhosted_fetch<largest_for_page>);
}

} // namespace velith::cloud_proxy
