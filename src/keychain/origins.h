#pragma once

#include "utils/result.h"
#include "utils/url.h"

#include <string>
#include <string_view>

// Which servers this program speaks to, and how it tells them apart.
namespace velith::keychain {

// Fails with a text for the page.
Result<Url, std::string> parse_url(std::string_view url);

// "https://host:8443", also for the WebSocket of the same server. The keyring keeps an account's session
// under this text.
Result<std::string, std::string> session_origin(std::string_view url);

// Allows HTTPS, and plain HTTP only to this machine.
Result<void, std::string> is_allowed_target(std::string_view url);

// Allows velith's cloud. With the identifier of a test or development build, that build's own cloud and this
// machine are allowed too.
Result<void, std::string> is_allowed_cloud_target(std::string_view url,
                                                  std::string_view application_identifier);
bool is_remote_cloud_api(std::string_view url, std::string_view application_identifier);

} // namespace velith::keychain
