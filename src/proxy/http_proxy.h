#pragma once

#include "proxy/proxy_response.h"
#include "shell/app.h"
#include "utils/http.h"

#include <optional>
#include <string>
#include <vector>

// Which self-hosted server a request may reach. The rules for the cloud are in keychain/origins.h.
namespace velith::http_proxy {

// One for the whole run, so that connections are used again.
const http::Client& get_client();

// The only server at which an account has a session, unless that is the cloud.
std::optional<std::string> single_selfhosted_issuer(std::vector<std::string> issuers,
                                                    std::string_view application_identifier);

// The self-hosted server that requests may reach. The settings name it until somebody is signed in. From then
// on it is the account's own server, so that the page can't send the account's requests elsewhere by changing
// the settings. While these can't be read, it is that of the account that was active last. May wait for the
// cache to open.
std::optional<std::string> trusted_selfhosted_url(const shell::App& app,
                                                  const std::optional<std::string>& signed_in);

// False also when `server_url` is no valid address.
bool is_at_server(const Url& target, const std::optional<std::string>& server_url);

enum class Target : std::uint8_t {
    backend,
    health_probe, // of any server; no credentials are sent or kept
};

// The method is in upper case.
Result<Target, std::string> classify_selfhosted_target(std::string_view url,
                                                       const std::optional<std::string>& trusted_url,
                                                       std::string_view method,
                                                       const cloud_proxy::Headers& headers, bool has_body);

} // namespace velith::http_proxy
