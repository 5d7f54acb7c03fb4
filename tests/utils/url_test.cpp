/*
 * Checks URL parsing, writing, reference joining and query coding against tables of inputs and
 * exact outputs. Rows go through Url::parse; a parsed value is compared by its text, origin or
 * fields, a refused one by its fault text. The written form is parsed again and must equal the
 * first value, so writing may lose nothing. The tests share no state and can run in any order.
 */
#include "utils/url.h"

#include <gtest/gtest.h>

using namespace velith;

namespace {

TEST(Url, IsWrittenInOneForm) {
    const struct {
        // An empty origin stands for a URL that has none, as with file, about, mailto and the
        // velith scheme.
        std::string text, written, origin;
    } rows[] = {
        {"https://example.com", "https://example.com/", "https://example.com"},
        {" HTTPS://Example.COM:443/A%2fb/../c/./?Q=1#F ", "https://example.com/c/?Q=1#F",
         "https://example.com"},
        {"wss://H:8443/ws", "wss://h:8443/ws", "wss://h:8443"},
        {"http://localhost:80", "http://localhost/", "http://localhost"},
        {"http://h:/x", "http://h/x", "http://h"},
        {"http://[2001:DB8:0:0:1:0:0:1]:81/", "http://[2001:db8::1:0:0:1]:81/",
         "http://[2001:db8::1:0:0:1]:81"},
        {"http://[::ffff:1.2.3.4]", "http://[::ffff:102:304]/", "http://[::ffff:102:304]"},
        {"http://[::]", "http://[::]/", "http://[::]"},
        {"http://[1:0::]", "http://[1::]/", "http://[1::]"},
        {"https://u@ser:p@ss:w@h/", "https://u%40ser:p%40ss%3Aw@h/", "https://h"},
        {"https://b\u00fccher.example/\u00fc d'?a b'c", "https://xn--bcher-kva.example/%C3%BC%20d'?a%20b%27c",
         "https://xn--bcher-kva.example"},
        {"https://h/a/%2E%2e/b", "https://h/b", "https://h"},
        {"https://h/../..", "https://h/", "https://h"},
        {"https:example.com", "https://example.com/", "https://example.com"},
        {"https:/\\//h//a\\b?\\#\\", "https://h//a/b?\\#\\", "https://h"},
        {"https://good.example\\@bad.example/", "https://good.example/@bad.example/", "https://good.example"},
        {"ht\ttps://exa\nmple:8\r1/", "https://example:81/", "https://example:81"},
        {"https://ex%41mple.com/", "https://example.com/", "https://example.com"},
        {"http://127.1/", "http://127.0.0.1/", "http://127.0.0.1"},
        {"http://0X7f.010.0x.1./", "http://127.8.0.1/", "http://127.8.0.1"},
        {"http://2130706433/", "http://127.0.0.1/", "http://127.0.0.1"},
        {"ws://a.0xg", "ws://a.0xg/", "ws://a.0xg"},
        {"velith://callback?x=1", "velith://callback?x=1", ""},
        {"file:///etc/passwd", "file:///etc/passwd", ""},
        {"about:blank", "about:blank", ""},
        {"mailto:a@b", "mailto:a@b", ""},
    };

    // In the second row the outer spaces go, scheme and host become lower case, and port 443 is
    // dropped as the default of https. "A%2fb" counts as one segment because its slash is escaped,
    // so ".." removes it whole and "/c/" remains.
    for (const auto& row : rows) {
        const auto url = Url::parse(row.text);
        // The streamed error() is evaluated only when the assertion fails, so it is not asked of a
        // result that holds a URL.
        ASSERT_TRUE(url) << row.text << ": " << url.error();
        // Numeric hosts come out as four decimal parts: 0X7f is 127, 010 is octal 8, a bare 0x is
        // 0, which makes 127.8.0.1. The single number 2130706433 is 127 * 2^24 + 1, thus
        // 127.0.0.1.
        EXPECT_EQ(url->text(), row.written);
        EXPECT_EQ(url->origin().value_or(""), row.origin);
        EXPECT_EQ(Url::parse(row.written), url);
    }
    const auto url = *Url::parse("https://u:p@h/a?b=c#d");
    // Query and fragment are held without their "?" and "#", and the port stays empty when the
    // text names none; effective_port() then supplies the scheme's default.
    EXPECT_EQ(url, (Url{"https", "u", "p", "h", {}, "/a", "b=c", "d"}));
    EXPECT_EQ(url.effective_port(), 443);
    EXPECT_EQ(Url::parse("about:blank")->host, std::nullopt);
}

TEST(Url, RefusesWhatOnlyLooksLikeOne) {
    const struct {
        std::string text, fault;
    } rows[] = {{"", "relative URL without a base"},
                {"/a:b", "relative URL without a base"},
                {"localhost", "relative URL without a base"},
                {"https://", "empty host"},
                {"https://u@/x", "empty host"},
                {"https://h:65536/", "invalid port number"},
                {"https://h:8a/", "invalid port number"},
                {"https://h:-1/", "invalid port number"},
                {"https://a b/", "invalid domain character"},
                {"https://a%2Fb.com/", "invalid domain character"},
                {"http://256.1/", "invalid IPv4 address"},
                {"http://a.09/", "invalid IPv4 address"},
                {"http://4294967296/", "invalid IPv4 address"},
                {"http://1.2.3.4.5/", "invalid IPv4 address"},
                {"http://[::1/", "invalid IPv6 address"},
                {"http://[::1]x/", "invalid IPv6 address"},
                {"http://[fe80::1%25eth0]/", "invalid IPv6 address"},
                {"https://\u00ad/", "empty host"},
                {"https://a\u2100b/", "invalid domain character"}};

    // The numbers sit just past their limits: 65536 does not fit a 16-bit port, and 4294967296 is
    // 2^32, one more than the highest IPv4 address. The soft hyphen maps to nothing and leaves an
    // empty host, while U+2100 maps to "a/c" and so brings in a forbidden slash.
    for (const auto& row : rows) {
        const auto url = Url::parse(row.text);
        ASSERT_FALSE(url) << row.text << " gave " << url->text();
        EXPECT_EQ(url.error(), row.fault) << row.text;
    }
}

TEST(Url, FollowsReferences) {
    const auto base = *Url::parse("https://h:8443/a/b?q#f");
    const std::pair<std::string, std::string> rows[] = {
        {"", "https://h:8443/a/b?q"},     {"c", "https://h:8443/a/c"},    {"../c?d", "https://h:8443/c?d"},
        {"/c/./d", "https://h:8443/c/d"}, {"?x", "https://h:8443/a/b?x"}, {"#y", "https://h:8443/a/b?q#y"},
        {"//o/p", "https://o/p"},         {"http://o", "http://o/"},      {"https:c", "https://h:8443/a/c"},
        {"http:o", "http://o/"},          {"\\/o\\p", "https://o/p"},
    };
    // "https:c" repeats the base's scheme without slashes and counts as relative, giving /a/c, but
    // "http:o" has another scheme and makes o the host. The empty reference keeps path and query
    // and loses the fragment.
    for (const auto& [reference, target] : rows)
        EXPECT_EQ(base.join(reference)->text(), target) << reference;
    EXPECT_FALSE(base.join("http://a b/"));
}

TEST(Url, ReadsAndWritesQueries) {
    // The name "a b" occurs twice because order and duplicates have to survive the round trip.
    const url::Pairs pairs = {{"a b", "1+1=2"}, {"\u00fc", ""}, {"a b", "&"}};
    EXPECT_EQ(url::write_query(pairs), "a+b=1%2B1%3D2&%C3%BC=&a+b=%26");
    EXPECT_EQ(url::read_query(url::write_query(pairs)), pairs);
    // Empty parts between "&" are skipped, a name without "=" gets an empty value, and broken
    // escapes such as %zz and %4 stay as they are.
    EXPECT_EQ(url::read_query("&x&%zz=%4&"), (url::Pairs{{"x", ""}, {"%zz", "%4"}}));
    EXPECT_EQ(url::encode("a/b~\u00fc"), "a%2Fb~%C3%BC");
    EXPECT_EQ(url::decode("a%2fb+%C3%BC%"), "a/b+\u00fc%");
}

} // namespace
