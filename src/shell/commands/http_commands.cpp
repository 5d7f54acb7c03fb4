/*
 * Carries out HTTP requests for a page in steps. `fetch` builds a request and returns its number,
 * `fetch_send` yields the status, address and headers, and `fetch_read_body` hands out the body
 * piece by piece. The steps share nothing but that number, under which PageRequests knows the
 * request. Bodies travel as Base64 both ways, since JSON text can't hold arbitrary bytes.
 */
#include "shell/commands.h"
#include "shell/page_requests.h"
#include "shell/shell_commands.h"
#include "utils/base64.h"

namespace velith::shell {

BOOST_DESCRIBE_STRUCT(PageRequests::Sent, (), (status, url, headers))

namespace {

// Applies when the page sets no limit. A limit of 0 from the page counts as one and is passed on.
constexpr unsigned most_redirects = 10;

Result<std::uint32_t, std::string> fetch(PageRequests& requests, const Window& caller,
                                         const std::string& method, const std::string& url,
                                         const std::vector<std::array<std::string, 2>>& headers,
                                         const std::optional<std::string>& body,
                                         const std::optional<std::uint32_t>& maxRedirections) {
    // An address that can't be parsed ends the command here, before PageRequests hears of it.
    http::Request request{.method = method, .url = TRY(Url::parse(url))};
    for (const auto& [name, value] : headers)
        request.headers.emplace_back(name, value);
    if (body) {
        auto bytes = base64::decode(*body);
        if (!bytes)
            return Fail(std::string("the body is no Base64"));
        request.body.assign(bytes->begin(), bytes->end());
    }
    return requests.add(std::move(request), maxRedirections.value_or(most_redirects), caller.page_end());
}

Result<PageRequests::Sent, std::string> send(PageRequests& requests, std::uint32_t request) {
    return requests.send(request);
}

Result<std::optional<std::string>, std::string> read_body(PageRequests& requests, std::uint32_t request) {
    auto piece = TRY(requests.read(request));
    // Null instead of a text tells the page that there is no further piece. A piece with the two
    // bytes "Hi" arrives as "SGk=".
    return piece ? std::optional(base64::encode(*piece)) : std::nullopt;
}

Result<void, std::string> cancel(PageRequests& requests, std::uint32_t request) {
    requests.cancel(request);
    return {};
}

} // namespace

void register_http_commands(Commands& commands) {
    commands.add("plugin:http|fetch", {"method", "url", "headers", "body", "maxRedirections"}, fetch);
    commands.add("plugin:http|fetch_send", {"request"}, send);
    commands.add("plugin:http|fetch_read_body", {"request"}, read_body);
    // Both names lead to the same function: giving up the body gives up the whole request.
    commands.add("plugin:http|fetch_cancel", {"request"}, cancel, Mode::in_place);
    commands.add("plugin:http|fetch_cancel_body", {"request"}, cancel, Mode::in_place);
}

} // namespace velith::shell
