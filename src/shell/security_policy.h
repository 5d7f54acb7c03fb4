#pragma once

#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The Content Security Policy (W3C, level 3) of the front end's documents.
namespace velith::shell {

// The sources of each directive, separated by blanks.
using CspPolicy = std::map<std::string, std::string>;

// A document carries these wherever a nonce belongs.
inline constexpr std::string_view script_nonce_placeholder = "__VELITH_SCRIPT_NONCE__";
inline constexpr std::string_view style_nonce_placeholder = "__VELITH_STYLE_NONCE__";

struct GuardedDocument {
    std::string text;
    std::string header; // Content-Security-Policy
};

// Fits the configured policy to one document: its placeholders become nonces, and the scripts' digests are
// allowed. Locked directives stay as configured, and their placeholders stay in the document.
GuardedDocument policy_for_document(std::string document, CspPolicy policy,
                                    std::span<const std::string_view> script_digests,
                                    const std::vector<std::string>& locked_directives = {});

} // namespace velith::shell
