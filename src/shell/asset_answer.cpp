#include "shell/asset_answer.h"

#include "utils/log.h"
#include "utils/text.h"
#include "utils/url.h"

#include <array>
#include <utility>

namespace velith::shell {

using TypeTable = std::pair<std::string_view, std::string_view>[];

static constexpr TypeTable types_by_extension = {
    {"css", "text/css"},          {"less", "text/css"},
    {"sass", "text/css"},         {"styl", "text/css"},
    {"csv", "text/csv"},          {"html", "text/html"},
    {"js", "text/javascript"},    {"mjs", "text/javascript"},
    {"json", "application/json"}, {"jsonld", "application/ld+json"},
    {"svg", "image/svg+xml"},     {"txt", "text/plain"},
};

static constexpr TypeTable types_by_first_bytes = {
    {"wOFF", "application/font-woff"},
    {"wOF2", "application/font-woff"},
    {"\x89PNG\r\n\x1a\n", "image/png"},
    {"\xff\xd8\xff", "image/jpeg"},
    {"GIF8", "image/gif"},
    {"%PDF-", "application/pdf"},
    {{"\0asm", 4}, "application/wasm"},
};

static constexpr TypeTable types_of_unknown_content = {
    {"bin", "application/octet-stream"},
    {"ico", "image/vnd.microsoft.icon"},
    {"mp4", "video/mp4"},
    {"rtf", "application/rtf"},
};

static std::string_view content_type(std::string_view key, std::string_view content) {
    const std::string extension = text::ascii_lower(key.substr(key.rfind('.') + 1));
    for (auto [name, type] : types_by_extension)
        if (name == extension)
            return type;
    for (auto [start, type] : types_by_first_bytes)
        if (content.starts_with(start))
            return type;
    if (content.starts_with("RIFF") && content.substr(0, 12).ends_with("WEBP"))
        return "image/webp";
    for (auto [name, type] : types_of_unknown_content)
        if (name == extension)
            return type;
    return "text/html";
}

static std::string requested_path(std::string_view uri) {
    uri = uri.substr(0, uri.find_first_of("?#"));
    if (!uri.starts_with(asset_origin))
        return "/index.html";
    uri.remove_prefix(asset_origin.size());
    if (uri.ends_with('/'))
        uri.remove_suffix(1);
    std::string path = text::to_utf8(url::decode(uri));
    if (path.empty())
        return "/index.html";
    return path.starts_with('/') ? path : '/' + path;
}

AssetAnswer answer_asset_request(const AssetTable& assets, const std::optional<CspPolicy>& policy,
                                 std::string_view uri) {
    const std::string path = requested_path(uri);
    std::string key = path;
    auto content = assets.find(key);
    for (const std::string& fallback : {path + ".html", path + "/index.html", std::string("/index.html")}) {
        if (content)
            break;
        log::debug("Asset `{}` not found; fallback to {}", path,
                   fallback == "/index.html" ? "index.html" : fallback);
        key = fallback;
        content = assets.find(key);
    }
    if (!content)
        return {500, "text/plain", std::nullopt, "asset not found: " + path};

    AssetAnswer answer{200, std::string(content_type(key, *content)), std::nullopt, std::move(*content)};
    if (key.ends_with(".html") && policy) {
        auto document = policy_for_document(text::to_utf8(answer.body), *policy, assets.script_digests());
        answer.body = std::move(document.text);
        answer.security_policy = std::move(document.header);
    }
    return answer;
}

} // namespace velith::shell
