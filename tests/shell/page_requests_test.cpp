/*
 * Fetches pages through PageRequests from two local servers, one inside the access scope and one
 * outside it. In the fixture, fetch keeps the order that a request needs: add gives a number, send
 * goes out under it and follows redirects, and read brings pieces until there are none left. Both
 * servers echo the request or redirect by path, so a body shows what the last request looked like.
 * The last test brings its own silent server, because it has to stop a request while send still
 * waits.
 */
#include "shell/page_requests.h"
#include "support/http_server.h"

#include <gtest/gtest.h>
#include <semaphore>

namespace velith::shell {
namespace {

using test::HttpServer;

std::string redirect_to(const std::string& place, std::string_view status = "302 Found") {
    return "HTTP/1.1 " + std::string(status) + "\r\nLocation: " + place + "\r\nContent-Length: 0\r\n\r\n";
}

std::string ok(std::string_view body) {
    return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" +
           std::string(body);
}

// Answers with what it was sent, unless the path says where to go next.
bool answer(const std::string& request, const HttpServer::Send& send) {
    // "GET /times/3 HTTP/1.1" gives "/times/3": the method has no slash, so the first one starts
    // the path.
    const std::string path = request.substr(request.find('/'), request.find(" HTTP/") - request.find('/'));
    // The number is how many redirects are left before the end: /times/3 leads to /times/2,
    // /times/1 and then /end, which makes three.
    if (path.starts_with("/times/"))
        send(redirect_to(path == "/times/1" ? "/end"
                                            : "/times/" + std::to_string(std::stoi(path.substr(7)) - 1)));
    else if (path.starts_with("/to/"))
        send(redirect_to(path.substr(4)));
    else if (path == "/other")
        send(redirect_to("/end", "303 See Other"));
    else
        send(ok(request));
    return true;
}

class PageRequestsTest : public testing::Test {
  protected:
    Result<std::string, std::string> fetch(const std::string& url, unsigned most_redirects = 10,
                                           http::Request request = {}) {
        request.url = Url::parse(url).value();
        const auto number = TRY(requests_.add(std::move(request), most_redirects));
        // If send fails, TRY returns first and sent_ keeps the answer of an earlier fetch.
        sent_ = TRY(requests_.send(number));
        std::string body;
        while (const auto piece = TRY(requests_.read(number)))
            body += as_text(*piece);
        // Reading to the end also forgets the number, so one more read is an error.
        EXPECT_EQ(requests_.read(number).error(), "there is no request " + std::to_string(number));
        return body;
    }

    // Members are built in this order: access_ needs the address of allowed_, and requests_ needs
    // access_.
    HttpServer allowed_{answer};
    HttpServer foreign_{answer};
    AccessAuthority access_{{}, {{"http", {{allowed_.url("/**")}, {allowed_.url("/private")}}}}};
    PageRequests requests_{access_};
    PageRequests::Sent sent_;
};

TEST_F(PageRequestsTest, FollowRedirectsInsideTheScopeAlone) {
    const std::string refusal = "url not allowed on the configured scope: ";
    EXPECT_TRUE(fetch(allowed_.url("/end"))->starts_with("GET /end "));
    // Ten redirects just reach the default limit, eleven pass it, and a limit of 0 fails at the
    // first.
    EXPECT_TRUE(fetch(allowed_.url("/times/10")));
    EXPECT_EQ(sent_.url, allowed_.url("/end"));
    EXPECT_EQ(fetch(allowed_.url("/times/11")).error(), "too many redirects");
    EXPECT_EQ(fetch(allowed_.url("/times/1"), 0).error(), "too many redirects");

    EXPECT_EQ(fetch(foreign_.url()).error(), refusal + foreign_.url());
    EXPECT_EQ(fetch(allowed_.url("/to/" + foreign_.url("/x"))).error(), refusal + foreign_.url("/x"));
    // Cutting off "/to/" leaves "/private", a relative place that is resolved against the server
    // and then refused by the second list of the scope.
    EXPECT_EQ(fetch(allowed_.url("/to//private")).error(), refusal + allowed_.url("/private"));
    EXPECT_EQ(fetch(allowed_.url("/to/file:///etc/passwd")).error(), refusal + "file:///etc/passwd");
    // The scope is checked before connecting, for redirects too.
    EXPECT_EQ(foreign_.connections(), 0);

    EXPECT_EQ(fetch("ftp://localhost/x").error(), "scheme ftp not supported");
}

TEST_F(PageRequestsTest, BecomeAGetAfterSeeOther) {
    const auto received =
        fetch(allowed_.url("/other"), 10,
              {.method = "POST", .headers = {{"Content-Type", "text/plain"}, {"X-One", "1"}}, .body = "x"});
    ASSERT_TRUE(received) << received.error();
    EXPECT_TRUE(received->starts_with("GET /end "));
    EXPECT_FALSE(received->contains("Content-"));
    EXPECT_TRUE(received->contains("X-One: 1"));
}

TEST_F(PageRequestsTest, TakeWhatAnAddressHolds) {
    // In the first row %20 is decoded, the query stays and the fragment "#d" is dropped. The image
    // needs its length of 2, since its content starts with a zero byte.
    const struct {
        std::string url, type, content;
    } rows[] = {
        {"data:,a%20b?c#d", "text/plain;charset=US-ASCII", "a b?c"},
        {"data:;charset=utf-8,%C3%BC", "text/plain;charset=utf-8", "ü"},
        {"data:image/png;base64,AP8=", "image/png", {"\0\xff", 2}},
        {"data:text/css,", "text/css", ""},
    };

    for (const auto& [url, type, content] : rows) {
        EXPECT_EQ(fetch(url), content) << url;
        EXPECT_EQ(sent_.status, 200);
        EXPECT_EQ(http::find({{sent_.headers[0][0], sent_.headers[0][1]}}, "content-type"), type);
    }
    // Without a comma there is no content, whereas "data:text/css," has an empty one.
    EXPECT_EQ(fetch("data:text/plain").error(), "the data URL has no content");
    EXPECT_EQ(fetch("data:;base64,?").error(), "the data URL is no Base64");
}

TEST_F(PageRequestsTest, EndWhenThePageCancelsThemOrIsGone) {
    std::binary_semaphore asked(0);
    const HttpServer silent([&](const std::string&, const HttpServer::Send&) {
        asked.release();
        return true;
    });
    const AccessAuthority access({}, {{"http", {{silent.url("/**")}, {}}}});
    PageRequests requests(access);
    std::stop_source page;
    // Cancelling goes first, because a stop requested from the page's source can't be taken back
    // for the next round.
    for (const bool is_gone : {false, true}) {
        const auto number =
            requests.add({.url = Url::parse(silent.url()).value()}, 10, page.get_token()).value();
        std::jthread ending([&] {
            // Waits until the server has the request, so that send is already under way.
            asked.acquire();
            is_gone ? void(page.request_stop()) : requests.cancel(number);
        });
        EXPECT_FALSE(requests.send(number));
        EXPECT_EQ(requests.send(number).error(), "there is no request " + std::to_string(number));
    }
    // A page that is gone still gets a number, but nothing can be sent under it.
    const auto late = requests.add({.url = Url::parse(silent.url()).value()}, 10, page.get_token()).value();
    EXPECT_EQ(requests.send(late).error(), "there is no request " + std::to_string(late));
}

} // namespace
} // namespace velith::shell
