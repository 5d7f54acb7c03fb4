#include "shell/security_policy.h"

#include "utils/random.h"

#include <algorithm>
#include <bit>
#include <cstdint>

namespace velith::shell {

static std::vector<std::string> insert_nonces(std::string& document, std::string_view placeholder) {
    std::vector<std::string> sources;
    for (auto at = document.find(placeholder); at != document.npos; at = document.find(placeholder, at)) {
        auto nonce = std::to_string(std::bit_cast<std::uint64_t>(random::os_random<8>()));
        document.replace(at, placeholder.size(), nonce);
        at += nonce.size();
        sources.push_back("'nonce-" + nonce + "'");
    }
    return sources;
}

static bool has_source(std::string_view sources, std::string_view wanted) {
    return (' ' + std::string(sources) + ' ').contains(' ' + std::string(wanted) + ' ');
}

static void append(std::string& sources, std::string_view source) {
    if (!sources.empty())
        sources += ' ';
    sources += source;
}

GuardedDocument policy_for_document(std::string document, CspPolicy policy,
                                    std::span<const std::string_view> script_digests,
                                    const std::vector<std::string>& locked_directives) {
    auto amend = [&](const std::string& directive, std::string_view placeholder,
                     std::span<const std::string_view> digests) {
        if (std::ranges::find(locked_directives, directive) != locked_directives.end())
            return;
        auto nonces = insert_nonces(document, placeholder);
        if (nonces.empty() && digests.empty())
            return;
        std::string& sources = policy[directive];
        if (!has_source(sources, "'self'"))
            append(sources, "'self'");
        for (const auto& nonce : nonces)
            append(sources, nonce);
        for (auto digest : digests)
            append(sources, digest);
    };
    amend("script-src", script_nonce_placeholder, script_digests);
    amend("style-src", style_nonce_placeholder, {});

    std::string header;
    for (const auto& [directive, sources] : policy)
        header += (header.empty() ? "" : "; ") + directive + ' ' + sources;
    return {std::move(document), std::move(header)};
}

} // namespace velith::shell
