#pragma once

#include "keychain/account_slot.h"
#include "proxy/proxy_response.h"
#include "shell/app.h"
#include "utils/http.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Which requests carry an account's session token, and which sessions of an answer are kept in the keyring.
namespace velith::cloud_proxy {

using UserId = std::optional<std::string>;

bool has_authorization(const Headers& headers);
Result<void, std::string> refuse_caller_authorization(const Headers& headers);

enum class Bearer : std::uint8_t { anonymous, stored_token };

// Before a vault is unlocked, only the routes that lead to unlocking it can be used for its account.
Result<Bearer, std::string> bearer_use(const UserId& signed_in, const UserId& requested,
                                       std::string_view url);

http::Headers build_auth_headers(const Headers& headers, const std::optional<SecureString>& token);

// The request that an answer belongs to. It decides which sessions of the answer are kept.
struct SentRequest {
    std::string url;
    std::string origin;
    UserId requested;
    UserId signed_in; // when the request began
    bool bearer_sent = false;
    bool persist_body_token = false;
};

struct MintedSession {
    std::string user_id;
    SecureString token;
};

// The sessions in the "set-auth-token" header and the body's "sessionToken", which is always removed.
std::vector<MintedSession> take_minted_sessions(ParsedResponse& answer, const SentRequest& request);
void drop_body_session_token(ParsedResponse& answer);

// Whether the request to this URL signs in to an account that the device has no record of. The account then
// belongs to the server that the request went to.
bool settles_issuer(const keychain::AccountServer& server, const UserId& signed_in, std::string_view url);

// These two only log their failures: the page gets the answer all the same.
void persist_minted_session(const shell::App& app, ParsedResponse& answer, const SentRequest& request);
void record_offline_permit_key(const ParsedResponse& answer, const SentRequest& request);

} // namespace velith::cloud_proxy
