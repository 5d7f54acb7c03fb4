/*
 * Carries out requests for pages in steps: add admits one and numbers it, send gets the answer's
 * headers, and read gives the body piece by piece until nothing is left. The entries are in a
 * table behind a lock, but the network is used without it: use marks an entry as busy instead,
 * which keeps a second send or read away. A cancel can come in between; a busy entry is only told
 * to stop, and use removes it afterwards.
 */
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

// Turns a request into the one that browsers send after a redirect with that status.
void redirect(http::Request& request, int status, Url target) {
    // 303 turns every method but HEAD into GET, 301 and 302 turn only POST, and 307 and 308 keep
    // method and body. The headers about the body go with it.
    const bool becomes_get =
        status == 303 ? request.method != "HEAD" : status < 303 && request.method == "POST";
    if (becomes_get) {
        request.method = "GET";
        request.body = {};
        drop(request.headers, {"Content-Type", "Content-Length", "Content-Encoding", "Content-Language"});
    }
    // Compared before the new address is put in. Credentials for one origin must not reach
    // another.
    if (target.origin() != request.url.origin())
        drop(request.headers, {"Authorization", "Cookie"});
    request.url = std::move(target);
}

// What a "data:" address holds: a type and a content.
Result<std::pair<std::string, Bytes>, std::string> read_data(Url url) {
    url.fragment.reset();
    const std::string text = url.text();
    const auto comma = text.find(',');
    if (comma == text.npos)
        return Fail(std::string("the data URL has no content"));
    // The 5 skips "data:". So "data:text/plain;base64,SGk=" gives the type "text/plain" and the
    // content "Hi", and "data:,a%20b" gives "text/plain;charset=US-ASCII" and "a b".
    std::string type = text.substr(5, comma - 5);
    const std::string content = url::decode(std::string_view(text).substr(comma + 1));
    Bytes bytes(content.begin(), content.end());
    if (text::ascii_lower(type).ends_with(";base64")) {
        type.resize(type.size() - 7);
        auto decoded = base64::decode(content);
        if (!decoded)
            return Fail(std::string("the data URL is no Base64"));
        bytes = std::move(*decoded);
    }
    if (type.empty())
        type = ";charset=US-ASCII";
    return std::pair((type.starts_with(';') ? "text/plain" : "") + type, std::move(bytes));
}

} // namespace

template <class Work>
auto PageRequests::use(std::uint32_t number, Work work) -> decltype(work(std::declval<Entry&>())) {
    // Declared before the lock below, so it is released after it: destroying an entry can wait for
    // a running cancel, which needs that lock.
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
    // An entry goes when its work failed, when read has used up the answer, or when cancel came in
    // the meantime.
    if (!result || !entry->is_answered() || entry->stop.stop_requested())
        table->entries.erase(number);
    return result;
}

Result<std::uint32_t, std::string> PageRequests::add(http::Request request, unsigned most_redirects,
                                                     const std::stop_token& page_end) {
    const auto& scheme = request.url.scheme;
    if (scheme != "http" && scheme != "https" && scheme != "data")
        return Fail("scheme " + scheme + " not supported");
    if (scheme != "data")
        TRY(access_.check_request(request.url));
    auto entry = std::make_shared<Entry>();
    entry->request = std::move(request);
    entry->redirects_left = most_redirects;
    auto table = table_.lock();
    const auto number = ++table->last_number;
    table->entries.emplace(number, entry);
    table.unlock(); // if the page has gone already, the next line cancels at once
    // If cancel runs within this line, it erases the entry from the table, the local pointer keeps
    // the entry alive, and send later finds no such number.
    entry->at_page_end.emplace(page_end, [this, number] { cancel(number); });
    return number;
}

Result<PageRequests::Sent, std::string> PageRequests::send(std::uint32_t number) {
    return use(number, [&](Entry& entry) { return send(entry); });
}

Result<PageRequests::Sent, std::string> PageRequests::send(Entry& entry) {
    if (entry.request.url.scheme == "data") {
        auto [type, content] = TRY(read_data(entry.request.url));
        entry.content = std::move(content);
        return Sent{200, entry.request.url.text(), {{"Content-Type", type}}};
    }
    for (;;) {
        auto response = TRY(client_.send(entry.request, entry.stop.get_token()));
        auto location = http::find(response.headers, "Location");
        // A redirect without a Location counts as the answer.
        if (!is_redirect(response.status) || !location) {
            Sent sent{response.status, entry.request.url.text(), {}};
            for (const auto& [name, value] : response.headers)
                sent.headers.push_back({name, value});
            entry.response = std::move(response);
            return sent;
        }
        // With most_redirects at 0 the first redirect fails; at 1 one is followed and the second
        // fails.
        if (entry.redirects_left == 0)
            return Fail(std::string("too many redirects"));
        --entry.redirects_left;
        auto target = TRY(entry.request.url.join(*location));
        // Each new address is checked before the request is changed to it, since a permitted one
        // may lead anywhere.
        TRY(access_.check_request(target));
        redirect(entry.request, response.status, std::move(target));
    }
}

Result<std::optional<Bytes>, std::string> PageRequests::read(std::uint32_t number) {
    return use(number, [&](Entry& entry) -> Result<std::optional<Bytes>, std::string> {
        if (!entry.is_answered())
            return Fail("request " + std::to_string(number) + " has no answer yet");
        if (entry.content) {
            // The content goes out whole in the first read and leaves an empty one behind, at
            // which the next read ends.
            if (!entry.content->empty())
                return std::exchange(*entry.content, {});
            entry.content.reset();
            return std::nullopt;
        }
        Bytes piece(largest_piece);
        piece.resize(TRY(entry.response->read(piece, entry.stop.get_token())));
        if (!piece.empty())
            return piece;
        // With neither response nor content left, the entry counts as unanswered and use erases
        // it.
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
