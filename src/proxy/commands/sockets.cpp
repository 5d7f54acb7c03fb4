/*
 * Opens WebSocket connections for the page and passes their events on through a channel.
 * ws_proxy_open checks account and URL, connects, sends the token as the first message, registers
 * the socket under a number and starts a background task that reads it. The registry is the shared
 * state: sending and closing find a socket by its number, and the task takes the number out when
 * the socket ends. The owner epoch is read before the slow steps and handed to the registry after
 * them, so that a change of account in between is noticed.
 */
#include "key_manager/stale_owner.h"
#include "keychain/account_secrets.h"
#include "keychain/origins.h"
#include "proxy/commands/commands.h"
#include "proxy/http_proxy.h"
#include "proxy/ws_registry.h"
#include "utils/tasks.h"

#include <fmt/format.h>

// The page's live connection. It is opened and authenticated here, so that the token never reaches the page.
namespace velith::web_socket {

BOOST_DESCRIBE_STRUCT(Message, (), (data))
BOOST_DESCRIBE_STRUCT(Closed, (), (code, reason))
BOOST_DESCRIBE_STRUCT(Failed, (), (message))

struct Opened {};
BOOST_DESCRIBE_STRUCT(Opened, (), ())

using WsEvent = std::variant<Opened, Message, Closed, Failed>;

} // namespace velith::web_socket

// The names follow the order of the variant's types: the first, Opened, is "open", and the last,
// Failed, is "error". Reordering one list alone would label events wrongly.
template <>
inline constexpr velith::json::Tags<4> velith::json::tags<velith::web_socket::WsEvent> = {
    "WsEvent", "type", {"open", "message", "closed", "error"}};

namespace velith::cloud_proxy {

namespace {

using key_manager::KeyManagerState;
using web_socket::WsEvent;
using ws_proxy::Registry;

Result<Url, std::string> parse_ws_url(std::string_view text) {
    auto url = TRY(keychain::parse_url(text));
    // check_ws_target counts on this: it replaces the first two letters of the scheme without
    // looking at them.
    if (url.scheme != "ws" && url.scheme != "wss")
        return Fail(std::string("Sync socket URL must use ws:// or wss://"));
    return url;
}

// Sockets may reach the same servers as the page's requests.
Result<void, std::string> check_ws_target(Url url, std::string_view application_identifier,
                                          const std::optional<std::string>& selfhosted_url) {
    // "ws" becomes "http" and "wss" becomes "https", so the rules for ordinary requests can be
    // applied. The URL is a copy, and the caller connects with the original scheme.
    url.scheme.replace(0, 2, "http");
    if (keychain::is_allowed_cloud_target(url.text(), application_identifier))
        return {};
    // Being at the configured server isn't enough; the URL must also pass the general rules for
    // targets.
    if (http_proxy::is_at_server(url, selfhosted_url))
        return keychain::is_allowed_target(url.text());
    return Fail(std::string(
        "URL not allowed: sync socket must target an velith API host or the configured self-hosted backend"));
}

Result<SecureString, std::string> resolve_token(const std::string& user_id, const std::string& origin) {
    auto token = keychain::load_session_token(user_id, origin);
    if (!token)
        return Fail("failed to read session token from vault: " + token.error());
    // An empty token counts as none. Otherwise the socket would be opened and fail only at the
    // server.
    if (!*token || (*token)->empty())
        return Fail(fmt::format("no session token in vault for user {} at {}", user_id, origin));
    return std::move(**token);
}

WipedString build_auth_message(const SecureString& token) {
    // The message holds the token, so it is built as text that is wiped, not as an ordinary
    // string.
    return json::write_secret(json::Object{{"type", "auth"}, {"token", token.view()}});
}

void run_in_background(Registry& registry, std::uint32_t id, std::shared_ptr<web_socket::Socket> socket,
                       shell::Channel<WsEvent> channel, std::stop_token page_end) {
    // The task shares ownership of the socket, which thus lives until run returns, even if the
    // registry lets go of it earlier. The registry is held by reference and must outlive the task.
    tasks::spawn(
        [&registry, id, socket = std::move(socket), channel, page_end = std::move(page_end)]() mutable {
            // If the page has already gone, the callback runs at once, so a page that left during
            // the connecting doesn't leave its socket open.
            const std::stop_callback at_page_end(page_end, [&registry, id] { registry.close(id); });
            socket->run(
                [&](web_socket::Event event) {
                    // Every event but a message is the end of the socket. The number is taken out
                    // first, so when the page hears of the end, it is no longer registered.
                    if (!std::holds_alternative<web_socket::Message>(event))
                        registry.unregister(id);
                    // The result is ignored: the page may be gone, and the socket still has to be
                    // read to its end.
                    std::visit([&](auto& kind) { (void)channel.send(WsEvent(std::move(kind))); }, event);
                },
                tasks::program_end());
        });
}

Result<std::uint32_t, std::string> ws_proxy_open(const shell::App& app, const shell::Window& caller,
                                                 KeyManagerState& keys, Registry& registry,
                                                 const std::string& url_text,
                                                 const std::optional<std::string>& user_id,
                                                 shell::Channel<WsEvent> channel) {
    if (!user_id)
        return Fail(std::string("no user_id: cannot open a sync socket"));
    // The lock covers only the check and the epoch. Held any longer, it would block other users of
    // the key manager while a server is slow to connect.
    auto manager = keys.lock();
    TRY(manager->require_user(*user_id));
    const auto epoch = manager->owner_epoch();
    manager.unlock();

    const auto url = TRY(parse_ws_url(url_text));
    TRY(check_ws_target(url, app.paths().identifier, http_proxy::trusted_selfhosted_url(app, user_id)));
    const auto token = TRY(resolve_token(*user_id, TRY(keychain::session_origin(url_text))));
    const auto socket = web_socket::Socket::connect(url, registry.connect_timeout, tasks::program_end());
    if (!socket)
        return Fail("WebSocket connect failed: " + socket.error());
    // Sent before the page learns the number, so no message of the page can come ahead of the
    // token.
    if (const auto sent = (*socket)->send_first(build_auth_message(token)); !sent)
        return Fail("failed to send auth message: " + sent.error());

    // A server may close the socket at once. So the socket is read only after it is registered and the page
    // has heard "open": "closed" must come later. A socket that the registry refuses runs too, to send its
    // close frame.
    const auto id = registry.next_id();
    const bool is_registered = registry.add(id, {*user_id, *socket}, epoch);
    if (is_registered)
        (void)channel.send(web_socket::Opened());
    run_in_background(registry, id, *socket, std::move(channel), caller.page_end());
    // The page gets the error in place of a number, and no "open" was sent for this socket.
    if (!is_registered)
        return Fail(std::string(key_manager::StaleOwner()));
    return id;
}

Result<void, std::string> ws_proxy_send(KeyManagerState& keys, Registry& registry, std::uint32_t id,
                                        WipedString data) {
    // The account is read anew for each message, so the registry is told who is signed in now and
    // not who opened the socket.
    return registry.send(id, signed_in_now(keys), std::move(data));
}

Result<void, std::string> ws_proxy_close(Registry& registry, std::uint32_t id) {
    // The page isn't told whether there was such a socket; closing one twice gives the same
    // answer.
    registry.close(id);
    return {};
}

} // namespace

void register_socket_commands(shell::Commands& commands) {
    commands.add("ws_proxy_open", ws_proxy_open);
    commands.add("ws_proxy_send", ws_proxy_send);
    commands.add("ws_proxy_close", ws_proxy_close);
}

} // namespace velith::cloud_proxy
