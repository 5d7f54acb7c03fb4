#pragma once

#include "shell/assets.h"
#include "shell/security_policy.h"

#include <optional>
#include <string>
#include <string_view>

namespace velith::shell {

// The front end's address. The web view keeps its storage by it: never change it.
inline constexpr std::string_view asset_scheme = "velith-app";
inline constexpr std::string_view asset_origin = "velith-app://localhost";

struct AssetAnswer {
    int status = 200;
    std::string content_type;
    std::optional<std::string> security_policy; // for documents only
    std::string body;
};

// What a page gets for an address. A path without an asset is a route of the front end and gets the document.
AssetAnswer answer_asset_request(const AssetTable& assets, const std::optional<CspPolicy>& policy,
                                 std::string_view uri);

} // namespace velith::shell
