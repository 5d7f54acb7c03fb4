/*
 * Compares the policy header and the document text that policy_for_document makes from a page, a
 * configured policy and script digests. Digests end up in script-src, while placeholders in the
 * text become nonces that the matching directive lists. The first test reads the program's real
 * configuration, so a change there needs a change in the header expected here.
 */
#include "config/app.json.h"
#include "shell/config.h"
#include "shell/security_policy.h"

#include <gtest/gtest.h>
#include <regex>

namespace velith::shell {
namespace {

constexpr std::string_view digests[] = {"'sha256-a'", "'sha256-b'"};

std::string marked(std::string_view placeholder) {
    return "<x nonce=" + std::string(placeholder) + ">";
}

TEST(SecurityPolicy, AllowsTheProgramsOwnScripts) {
    const auto configured = AppConfig::parse(config::app_json).value().contentSecurityPolicy;
    const auto document = policy_for_document("<html>", configured, digests);
    EXPECT_EQ(document.text, "<html>");
    EXPECT_EQ(document.header,
              "base-uri 'none'; connect-src ipc: http://ipc.localhost https://api.velith.invalid; "
              "default-src 'self'; font-src 'self' data:; form-action 'self'; "
              "frame-ancestors 'none'; img-src 'self' data: blob: https://api.velith.invalid; "
              "object-src 'none'; script-src 'self' 'wasm-unsafe-eval' 'sha256-a' 'sha256-b'; "
              "style-src 'self' 'unsafe-inline'");
}

// The groups follow the document: 1 and 3 are the style elements and go to style-src in that
// order, 2 is the script and goes to script-src. The values differ from element to element, so the
// header is built from what the text holds.
TEST(SecurityPolicy, GivesEveryMarkedElementANonce) {
    const auto style = marked(style_nonce_placeholder);
    const auto document = policy_for_document(style + marked(script_nonce_placeholder) + style,
                                              {{"style-src", "'self' 'unsafe-inline'"}}, digests);
    std::smatch nonces;
    ASSERT_TRUE(std::regex_match(document.text, nonces,
                                 std::regex("<x nonce=(\\d+)><x nonce=(\\d+)><x nonce=(\\d+)>")));
    EXPECT_NE(nonces[1], nonces[3]);
    EXPECT_EQ(document.header, "script-src 'self' 'nonce-" + nonces.str(2) +
                                   "' 'sha256-a' 'sha256-b'; style-src 'self' 'unsafe-inline' 'nonce-" +
                                   nonces.str(1) + "' 'nonce-" + nonces.str(3) + "'");
}

TEST(SecurityPolicy, AddsOnlyWhatIsMissing) {
    const auto header = [](CspPolicy policy, std::span<const std::string_view> allowed) {
        return policy_for_document("", std::move(policy), allowed).header;
    };
    EXPECT_EQ(header({}, {}), "");
    EXPECT_EQ(header({}, digests), "script-src 'self' 'sha256-a' 'sha256-b'");
    EXPECT_EQ(header({{"script-src", "https://x"}}, {}), "script-src https://x");
    EXPECT_EQ(header({{"script-src", "https://x"}}, digests),
              "script-src https://x 'self' 'sha256-a' 'sha256-b'");
}

// A locked style-src keeps even its placeholder in the text, and a locked script-src isn't created
// for the digests.
TEST(SecurityPolicy, LeavesLockedDirectivesAlone) {
    const auto text = marked(style_nonce_placeholder);
    const auto document =
        policy_for_document(text, {{"style-src", "'none'"}}, digests, {"style-src", "script-src"});
    EXPECT_EQ(document.text, text);
    EXPECT_EQ(document.header, "style-src 'none'");
}

} // namespace
} // namespace velith::shell
