#pragma once

#include "utils/http.h"
#include "utils/secret.h"

#include <optional>
#include <string>

// How the back end's own requests reach an account's server.
namespace velith::cloud_proxy {

inline constexpr http::Limits client_limits{.connecting = std::chrono::seconds(15),
                                            .silence = std::chrono::seconds(120)};

// One for the whole run, so that connections are used again.
const http::Client& get_client();

// Nothing when the account has no session at this server, or the keyring can't be read.
std::optional<SecureString> load_session_token_for(const std::optional<std::string>& user_id,
                                                   const std::string& session_origin);

} // namespace velith::cloud_proxy
