/*
 * Swaps session tokens in JSON answers for keyed handles, and swaps a handle back when a request
 * to revoke that session goes out. Both directions share one locked table that maps a handle to
 * its origin and token. A handle can therefore be resolved only after an answer that named its
 * session has passed through here, and only for the origin of that answer.
 */
#include "proxy/session_handles.h"

#include "crypto/primitives.h"
#include "keychain/origins.h"
#include "utils/guarded.h"

namespace velith::cloud_proxy {

namespace {

constexpr std::string_view handle_prefix = "velith-session:";
constexpr std::size_t most_handles = 512;

struct Session {
    std::string origin;
    SecureString token;
};

struct Handles {
    crypto::SecureBytes key = crypto::random_key();
    std::map<std::string, Session, std::less<>> sessions;
};

Guarded<Handles>& session_handles() {
    static auto* handles = new Guarded<Handles>(Rank::session_handles); // outlives every thread
    return *handles;
}

std::string session_handle(const std::string& origin, std::string_view token) {
    // The zero byte marks where the origin ends. Without it, origin "ab" with token "c" and origin
    // "a" with token "bc" would give the same handle.
    SecureString message(origin);
    message.push_back('\0');
    message.append(token);
    const auto handles = session_handles().lock();
    const auto mac = crypto::hmac_sha256(handles->key, as_bytes(message.view()));
    const auto handle = std::string(handle_prefix) + to_hex(ByteView(mac).first(16));
    // A full table is emptied as a whole: the 513th distinct handle becomes its only entry. Older
    // handles then stop resolving until an answer names their sessions again, which yields the
    // same handles because the key stays.
    if (handles->sessions.size() >= most_handles && !handles->sessions.contains(handle))
        handles->sessions.clear();
    handles->sessions.try_emplace(handle, origin, SecureString(token));
    return handle;
}

} // namespace

bool replace_session_tokens(json::Value& value, const std::string& origin) {
    bool changed = false;
    if (auto* items = value.array())
        for (auto& item : *items)
            changed |= replace_session_tokens(item, origin);
    auto* object = value.object();
    if (!object)
        return changed;
    for (auto& [key, member] : *object)
        changed |= replace_session_tokens(member, origin);
    auto* token = object->find("token");
    // A token that already has the prefix is left alone, so a second pass over the same JSON
    // changes nothing.
    if (!token || !token->text() || token->text()->empty() || token->text()->starts_with(handle_prefix) ||
        !(object->find("userId") || object->find("user")))
        return changed;
    *token = session_handle(origin, token->text()->view());
    return true;
}

void strip_session_credentials(ParsedResponse& answer, const std::string& origin) {
    for (const char* name : {"set-auth-token", "set-cookie", "location"})
        answer.response.headers.erase(name);
    answer.changed |= replace_session_tokens(answer.json, origin);
}

Result<std::optional<WipedString>, std::string>
resolve_session_handle(std::string_view url, const std::string& origin, std::optional<WipedString> body) {
    if (TRY(keychain::parse_url(url)).path != "/api/auth/revoke-session" || !body)
        return body;
    auto request = json::parse(body->view()).value_or(nullptr);
    auto* token = request.object() ? request.object()->find("token") : nullptr;
    if (!token || !token->text())
        return body;
    const auto handles = session_handles().lock();
    const auto session = handles->sessions.find(token->text()->view());
    // A raw token fails here too, since the table has only handles as its keys.
    if (session == handles->sessions.end() || session->second.origin != origin)
        return Fail(std::string("Unknown session"));
    *token = session->second.token.view();
    request.sort();
    return json::write_secret(request);
}

} // namespace velith::cloud_proxy
