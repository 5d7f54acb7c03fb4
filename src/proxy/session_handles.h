#pragma once

#include "proxy/proxy_response.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <optional>
#include <string>
#include <string_view>

// The page never holds a session token. Where an answer names one, the page gets a handle in its place:
// "velith-session:" and 32 hexadecimal digits, good for this run alone and only for revoking that session.
namespace velith::cloud_proxy {

// Replaces every "token" beside a "user" or "userId", at any depth. True when there was one.
bool replace_session_tokens(json::Value& value, const std::string& origin);

// Removes the headers that may carry credentials, and puts handles in place of tokens.
void strip_session_credentials(ParsedResponse& answer, const std::string& origin);

// The body to send. Only a request that revokes a session gets the token back in place of its handle.
Result<std::optional<WipedString>, std::string>
resolve_session_handle(std::string_view url, const std::string& origin, std::optional<WipedString> body);

} // namespace velith::cloud_proxy
