#pragma once

#include "cache/account_registry/registry.h"
#include "error/refusal.h"
#include "shell/app.h"

#include <boost/describe/class.hpp>
#include <optional>
#include <string>
#include <vector>

// Fetches the account's data key from its server, wrapped under the current password. Every failure to get it
// has the same text for the page.
namespace velith::accounts {

struct ServerDekWrap {
    std::string encryptedDek; // in Base64, as is the next
    std::string dekNonce;
};
BOOST_DESCRIBE_STRUCT(ServerDekWrap, (), (encryptedDek, dekNonce))

Result<ServerDekWrap, Refusal> parse_server_dek_wrap(std::string_view body);

// The URL to fetch the wrapped key from. The session issuers are the servers at which the account has a
// session.
Result<std::string, Refusal> wrap_endpoint(const cache::RecordedServer& server,
                                           const std::optional<std::string>& auth_origin,
                                           const std::vector<std::string>& session_issuers,
                                           const std::optional<std::string>& selfhosted_url);

// Call it without any lock held: it waits for the server.
Result<ServerDekWrap, Refusal> fetch_server_dek_wrap(const shell::App& app, const std::string& user_id);

} // namespace velith::accounts
