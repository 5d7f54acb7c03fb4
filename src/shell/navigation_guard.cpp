#include "shell/navigation_guard.h"

#include "shell/asset_answer.h"
#include "utils/log.h"
#include "utils/url.h"

namespace velith::shell {

static bool is_app_navigation(const Url& url) {
    if (url.scheme == asset_scheme)
        return url.host == "localhost";
    return url.scheme == "about" && url.path == "blank";
}

bool may_navigate(std::string_view label, std::string_view uri) {
    auto url = Url::parse(uri);
    if (url && is_app_navigation(*url))
        return true;
    log::warn("[NavGuard] Refused navigation of '{}' to {}://{}", label, url ? url->scheme : "",
              url ? url->host.value_or("") : "");
    return false;
}

bool is_own_blob(std::string_view uri) {
    return uri.starts_with("blob:" + std::string(asset_origin) + '/');
}

} // namespace velith::shell
