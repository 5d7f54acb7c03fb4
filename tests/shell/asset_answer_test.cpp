/*
 * Checks how a request for an address of the front end becomes an answer with status, type, body
 * and security policy. The fixture builds a small table of Brotli-packed assets, and the tests
 * send addresses through answer_asset_request and compare what comes back. A path that names no
 * usable asset is answered with the main document, and with an error when the table has none.
 */
#include "shell/asset_answer.h"

#include <brotli/encode.h>
#include <gtest/gtest.h>

namespace velith::shell {
namespace {

// The size goes in as the room in the buffer and comes back as the length of the packed stream, so
// the string has to be cut to it afterwards.
std::string packed(std::string_view content) {
    std::string stream(BrotliEncoderMaxCompressedSize(content.size()) + 16, '\0');
    std::size_t size = stream.size();
    EXPECT_TRUE(BrotliEncoderCompress(5, 22, BROTLI_MODE_GENERIC, content.size(),
                                      reinterpret_cast<const std::uint8_t*>(content.data()), &size,
                                      reinterpret_cast<std::uint8_t*>(stream.data())));
    stream.resize(size);
    return stream;
}

constexpr std::string_view digests[] = {"'sha256-a'"};
const CspPolicy policy = {{"default-src", "'self'"}};

class AssetAnswerTest : public testing::Test {
  protected:
    AssetAnswer ask(std::string_view uri) const { return answer_asset_request(assets_, policy, uri); }

    // The last byte is not valid UTF-8, which lets a test see that it reaches the page as U+FFFD.
    const std::string document_ = packed("<html>\xff");
    const std::string other_ = packed("other");
    // Packs down to very little, so unpacking has to cope with a result far larger than its input.
    const std::string large_ = packed(std::string(3'000'000, 'x'));
    const std::string font_ = packed("wOF2font");
    const std::string image_ = packed("RIFF1234WEBPimage");
    // A stream cut off after four bytes can't be unpacked; the request for it gets the main
    // document instead.
    const std::string damaged_ = document_.substr(0, 4);
    // The rows stand in the byte order of their paths, and the array's size has to grow with them.
    // They are initialised from the strings above, so those must be declared first.
    const EmbeddedAsset rows_[11] = {
        {"/a b/\u00fc.TXT", other_},  {"/about.html", other_},  {"/assets/a.woff", font_},
        {"/assets/main.js", large_},  {"/assets/mark", image_}, {"/damaged.js", damaged_},
        {"/docs/index.html", other_}, {"/icon.svg", other_},    {"/index.html", document_},
        {"/notes.bin", other_},       {"/unknown", other_},
    };
    const AssetTable assets_{rows_, digests};
};

TEST_F(AssetAnswerTest, FindsWhatThePageAsksFor) {
    // Query, fragment and a trailing slash are dropped and percent signs decoded before the
    // lookup. "/about" then finds about.html and "/docs" its index.html. "/assets/mark" has no
    // ending, so its type comes from the content.
    const struct {
        const char *path, *type;
        std::string start;
    } rows[] = {
        {"", "text/html", "<html>"},
        {"/", "text/html", "<html>"},
        {"/?x", "text/html", "<html>"},
        {"/index.html#x", "text/html", "<html>"},
        {"/icon.svg", "image/svg+xml", "other"},
        {"/assets/main.js?a/b#c", "text/javascript", "xxx"},
        {"/assets/main.js/", "text/javascript", "xxx"},
        {"/a%20b/%c3%BC.TXT", "text/plain", "other"},
        {"/assets/a.woff", "application/font-woff", "wOF2"},
        {"/assets/mark", "image/webp", "RIFF"},
        {"/notes.bin", "application/octet-stream", "other"},
        {"/unknown", "text/html", "other"},
        // What is no asset is a route.
        {"/about", "text/html", "other"},
        {"/docs", "text/html", "other"},
        {"/hosts", "text/html", "<html>"},
        {"/hosts/1.js", "text/html", "<html>"},
        {"/assets/", "text/html", "<html>"},
        {"/Assets/main.js", "text/html", "<html>"},
        {"//icon.svg", "text/html", "<html>"},
        {"/assets/../icon.svg", "text/html", "<html>"},
        {"/%ff%", "text/html", "<html>"},
        {"/damaged.js", "text/html", "<html>"},
    };

    for (const auto& [path, type, start] : rows) {
        const auto answer = ask(std::string(asset_origin) + path);
        EXPECT_EQ(answer.status, 200) << path;
        EXPECT_EQ(answer.content_type, type) << path;
        EXPECT_EQ(answer.body.substr(0, start.size()), start) << path;
    }
    EXPECT_EQ(ask("velith-app://localhost/assets/main.js").body, std::string(3'000'000, 'x'));
    // The path exists in the table, but the address doesn't start with the asset origin, so the
    // document is sent.
    EXPECT_EQ(ask("other://localhost/icon.svg").body, ask("velith-app://localhost").body);
}

TEST_F(AssetAnswerTest, GuardsDocumentsAlone) {
    const auto document = ask("velith-app://localhost/hosts");
    // The given policy has no script-src. Once one is added, browsers no longer use default-src
    // for scripts, so its sources have to be repeated before the digest.
    EXPECT_EQ(document.security_policy, "default-src 'self'; script-src 'self' 'sha256-a'");
    EXPECT_EQ(document.body, "<html>\ufffd");
    EXPECT_EQ(ask("velith-app://localhost/icon.svg").security_policy, std::nullopt);
    // This one goes out as text/html too, so the type alone doesn't bring a policy.
    EXPECT_EQ(ask("velith-app://localhost/unknown").security_policy, std::nullopt);
    EXPECT_EQ(answer_asset_request(assets_, std::nullopt, "velith-app://localhost").security_policy,
              std::nullopt);
}

TEST_F(AssetAnswerTest, SaysWhenThereIsNoDocument) {
    const AssetTable assets({}, {});
    const auto answer = answer_asset_request(assets, policy, "velith-app://localhost/x/y?z");
    EXPECT_EQ(answer.status, 500);
    EXPECT_EQ(answer.content_type, "text/plain");
    // The message names the path without origin and query.
    EXPECT_EQ(answer.body, "asset not found: /x/y");
    EXPECT_EQ(answer.security_policy, std::nullopt);
}

} // namespace
} // namespace velith::shell
