/*
 * Holds the HTTP client shared by the whole run and looks up the session token of an account at a
 * server.
 */
#include "proxy/cloud_proxy.h"

#include "keychain/account_secrets.h"
#include "utils/log.h"

namespace velith::cloud_proxy {

const http::Client& get_client() {
    static const auto* client = new http::Client(client_limits); // outlives every thread
    return *client;
}

std::optional<SecureString> load_session_token_for(const std::optional<std::string>& user_id,
                                                   const std::string& session_origin) {
    if (!user_id)
        return std::nullopt;
    auto token = keychain::load_session_token(*user_id, session_origin);
    // A failure is logged, while an absent token passes silently as an empty inner value; callers
    // see nothing in both cases.
    if (!token) {
        log::warn("[cloud_proxy] failed to read token from vault: {}", token.error());
        return std::nullopt;
    }
    return std::move(*token);
}

} // namespace velith::cloud_proxy
