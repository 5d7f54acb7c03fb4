#pragma once

#include "cache/account_registry/registry.h"
#include "error/refusal.h"
#include "shell/app.h"

#include <boost/describe/class.hpp>
#include <optional>
#include <string>
#include <vector>

// The account's data key as its server has it now, sealed under the current password: only who knows that can
// open it. Every failure to get it has one text for the page.
namespace velith::account_scope {

struct ServerDekWrap {
    std::string encryptedDek; // in Base64, as is the next
    std::string dekNonce;
};
BOOST_DESCRIBE_STRUCT(ServerDekWrap, (), (encryptedDek, dekNonce))

Result<ServerDekWrap, Refusal> parse_server_dek_wrap(std::string_view body);

// Where to ask. The session issuers are the servers at which the account has a session.
Result<std::string, Refusal> wrap_endpoint(const cache::RecordedServer& server,
                                           const std::optional<std::string>& auth_origin,
                                           const std::vector<std::string>& session_issuers,
                                           const std::optional<std::string>& selfhosted_url);

// Waits for the server, so nobody comes here with a lock held.
Result<ServerDekWrap, Refusal> fetch_server_dek_wrap(const shell::App& app, const std::string& user_id);

} // namespace velith::account_scope
