#include "shell/page_requests.h"

#include "utils/base64.h"
#include "utils/text.h"

namespace velith::shell {

namespace {

constexpr std::size_t largest_piece = 64 * 1024;

bool is_redirect(int status) {
    return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

void drop(http::Headers& headers, std::initializer_list<std::string_view> names) {
    std::erase_if(headers, [&](const auto& header) {
        return std::ranges::any_of(
            names, [&](auto name) { return text::equal_ignoring_ascii_case(header.first, name); });
    });
}

// What browsers send after a redirect.
void redirect(http::Request& request, int status, Url target) {
    const bool becomes_get =
        status == 303 ? request.method != "HEAD" : status < 303 && request.method == "POST";
    if (becomes_get) {
        request.method = "GET";
        request.body = {};
        drop(request.headers, {"Content-Type", "Content-Length", "Content-Encoding", "Content-Language"});
    }
    if (target.origin() != request.url.origin())
        drop(request.headers, {"Authorization", "Cookie"});
    request.url = std::move(target);
}

} // namespace

template <class Work>
auto PageRequests::use(std::uint32_t number, Work work) -> decltype(work(std::declval<Entry&>())) {
    std::shared_ptr<Entry> entry;
    {
        auto table = table_.lock();
        auto found = table->entries.find(number);
        if (found == table->entries.end() || found->second->is_busy)
            return Fail("there is no request " + std::to_string(number));
        entry = found->second;
        entry->is_busy = true;
    }
    auto result = work(*entry);
    auto table = table_.lock();
    entry->is_busy = false;
    if (!result || !entry->response)
        table->entries.erase(number);
    return result;
}

Result<void, std::string> PageRequests::admit(const Url& url) const {
    if (url.scheme != "http" && url.scheme != "https")
        return Fail("scheme " + url.scheme + " not supported");
    return access_.check_request(url);
}

Result<std::uint32_t, std::string> PageRequests::add(http::Request request, unsigned most_redirects) {
    TRY(admit(request.url));
    auto entry = std::make_shared<Entry>();
    entry->request = std::move(request);
    entry->redirects_left = most_redirects;
    auto table = table_.lock();
    table->entries.emplace(++table->last_number, std::move(entry));
    return table->last_number;
}

Result<PageRequests::Sent, std::string> PageRequests::send(std::uint32_t number) {
    return use(number, [&](Entry& entry) { return send(entry); });
}

Result<PageRequests::Sent, std::string> PageRequests::send(Entry& entry) {
    for (;;) {
        auto response = TRY(client_.send(entry.request, entry.stop.get_token()));
        auto location = http::find(response.headers, "Location");
        if (!is_redirect(response.status) || !location) {
            Sent sent{response.status, entry.request.url.text(), {}};
            for (const auto& [name, value] : response.headers)
                sent.headers.push_back({name, value});
            entry.response = std::move(response);
            return sent;
        }
        if (entry.redirects_left == 0)
            return Fail(std::string("too many redirects"));
        --entry.redirects_left;
        auto target = TRY(entry.request.url.join(*location));
        TRY(admit(target));
        redirect(entry.request, response.status, std::move(target));
    }
}

Result<std::optional<Bytes>, std::string> PageRequests::read(std::uint32_t number) {
    return use(number, [&](Entry& entry) -> Result<std::optional<Bytes>, std::string> {
        if (!entry.response)
            return Fail("request " + std::to_string(number) + " has no answer yet");
        Bytes piece(largest_piece);
        piece.resize(TRY(entry.response->read(piece, entry.stop.get_token())));
        if (!piece.empty())
            return piece;
        entry.response.reset();
        return std::nullopt;
    });
}

void PageRequests::cancel(std::uint32_t number) {
    std::shared_ptr<Entry> entry; // closed after the lock is given back
    auto table = table_.lock();
    auto found = table->entries.find(number);
    if (found == table->entries.end())
        return;
    entry = found->second;
    entry->stop.request_stop();
    if (!entry->is_busy)
        table->entries.erase(found);
    table.unlock();
}

} // namespace velith::shell
