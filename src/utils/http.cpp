#include "utils/http.h"

#include "utils/fatal.h"
#include "utils/guarded.h"
#include "utils/text.h"
#include "utils/tls.h"

#include <algorithm>
#include <array>
#include <curl/curl.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <netinet/tcp.h>

namespace velith::http {

namespace {

using Clock = std::chrono::steady_clock;

struct CloseMulti {
    void operator()(CURLM* multi) const { curl_multi_cleanup(multi); }
};

struct CloseEasy {
    void operator()(CURL* easy) const { curl_easy_cleanup(easy); }
};

struct FreeList {
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};

// Carries one transfer at a time, and keeps the connections that earlier ones left open.
struct Line {
    std::unique_ptr<CURLM, CloseMulti> multi;
    std::string origin;
    bool is_open = false;    // an earlier transfer has left a connection to the origin
    Clock::time_point since; // when it was taken, or given back
};

// After a laptop has slept or changed its network, an open connection leads nowhere, and the system would
// send into it for a quarter of an hour. If a reused connection breaks before any answer, the library takes a
// new one.
int give_up_dead_line(void*, curl_socket_t socket, curlsocktype) {
    constexpr unsigned longest_without_receipt = 20'000; // ms
    ::setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &longest_without_receipt,
                 sizeof longest_without_receipt);
    return CURL_SOCKOPT_OK;
}

std::string seconds(std::chrono::milliseconds time) {
    return fmt::format("{:g} seconds", std::chrono::duration<double>(time).count());
}

} // namespace

std::optional<std::string_view> find(const Headers& headers, std::string_view name) {
    for (const auto& [found, value] : headers)
        if (text::equal_ignoring_ascii_case(found, name))
            return value;
    return std::nullopt;
}

bool is_token(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return text::is_letter(c) || text::is_digit(c) || std::string_view("!#$%&'*+-.^_`|~").contains(c);
    });
}

class Client::Connections {
  public:
    // Gives a line, if possible one with an open connection to this origin.
    Line take(const std::string& origin) {
        auto idle = idle_.lock();
        auto found = std::ranges::find(*idle, origin, &Line::origin);
        if (found == idle->end() && idle->size() < most_idle) {
            tls::install_crypto_provider();
            static const auto ready = curl_global_init(CURL_GLOBAL_DEFAULT);
            Line line{.multi = std::unique_ptr<CURLM, CloseMulti>(curl_multi_init()),
                      .origin = origin,
                      .since = Clock::now()};
            if (ready != CURLE_OK || !line.multi)
                fatal("the HTTP client could not be built");
            return line;
        }
        if (found == idle->end())
            found = idle->begin();
        Line line = std::move(*found);
        idle->erase(found);
        line.is_open = line.is_open && line.origin == origin;
        line.origin = origin;
        line.since = Clock::now();
        return line;
    }

    // If its connection had broken, those that were idle all the while lead nowhere either, and each would
    // hold up another request.
    void give_back(Line line, bool had_broken) {
        std::vector<Line> broken; // closed after the lock is released
        auto idle = idle_.lock();
        if (had_broken) {
            const auto as_old = std::ranges::partition(
                *idle, [&](const Line& one) { return one.origin != line.origin || one.since > line.since; });
            std::ranges::move(as_old, std::back_inserter(broken));
            idle->erase(as_old.begin(), as_old.end());
        }
        line.since = Clock::now();
        if (idle->size() < most_idle)
            idle->push_back(std::move(line));
    }

  private:
    static constexpr std::size_t most_idle = 8;

    Guarded<std::vector<Line>> idle_{Rank::http_connections};
};

struct Response::Transfer {
    Transfer(Request asked, const Client& client)
        : request(std::move(asked)), limits(client.limits_), connections(client.connections_),
          line(connections->take(request.url.origin().value_or(""))), easy(curl_easy_init()) {
        if (!easy)
            fatal("the HTTP client could not be built");
    }

    ~Transfer() { end(); }

    Result<void, std::string> start() {
        if (!is_token(request.method))
            return Fail(fmt::format("invalid method {}", request.method));
        for (const auto& [name, value] : request.headers) {
            if (!is_token(name) || value.find_first_of(std::string_view("\r\n\0", 3)) != value.npos)
                return Fail(fmt::format("invalid header {}", name));
            // The library takes a header without a value for one to leave out, unless it ends in a semicolon.
            add_header(value.empty() ? name + ";" : name + ": " + value);
        }
        // Keeps the library from adding a Content-Type that nobody gave, and an Expect that delays larger
        // bodies.
        for (const std::string name : {"Content-Type", "Expect"})
            if (!find(request.headers, name))
                add_header(name + ":");

        set(CURLOPT_URL, request.url.text().c_str());
        set(CURLOPT_PROTOCOLS_STR, "http,https");
        set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
        if (request.url.scheme == "https") {
            const auto trust = tls::trust_store();
            set(CURLOPT_CAINFO, trust.file ? trust.file->c_str() : nullptr);
            set(CURLOPT_CAPATH, trust.folder.c_str());
        } else {
            // The library would send even a request for this machine to $http_proxy, credentials and all.
            set(CURLOPT_PROXY, "");
        }
        if (request.method == "HEAD") {
            set(CURLOPT_NOBODY, 1L);
        } else {
            if (!request.body.empty() || request.method == "POST" || request.method == "PUT" ||
                request.method == "PATCH") {
                set(CURLOPT_POST, 1L);
                set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
                set(CURLOPT_POSTFIELDS, request.body.data());
            }
            set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
        }
        set(CURLOPT_HTTPHEADER, headers.get());
        set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
        set(CURLOPT_HEADERFUNCTION, take_header);
        set(CURLOPT_HEADERDATA, this);
        set(CURLOPT_WRITEFUNCTION, take_body);
        set(CURLOPT_WRITEDATA, this);
        set(CURLOPT_ERRORBUFFER, error.data());
        set(CURLOPT_SOCKOPTFUNCTION, give_up_dead_line);
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_QUICK_EXIT, 1L); // else a silent name server holds up whoever cancels
        if (limits.connecting)
            set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(limits.connecting->count()));
        if (const auto whole = request.timeout ? request.timeout : limits.whole)
            set(CURLOPT_TIMEOUT_MS, static_cast<long>(whole->count()));
        if (refused_option != CURLE_OK)
            return Fail(std::string(curl_easy_strerror(refused_option)));
        curl_multi_add_handle(line.multi.get(), easy.get());
        return {};
    }

    // Lets the transfer go on until `ready` says so or it ends.
    template <class Ready>
    Result<void, std::string> run_until(const std::stop_token& stop, Ready ready) {
        if (!failure.empty())
            return Fail(failure);
        auto outcome = drive(stop, ready);
        if (!outcome)
            failure = outcome.error();
        if (!outcome || (ended && result == CURLE_OK))
            end();
        return outcome;
    }

    Headers read_headers() const {
        Headers read;
        curl_header* header = nullptr;
        while ((header = curl_easy_nextheader(easy.get(), CURLH_HEADER, -1, header)))
            read.emplace_back(header->name, text::trim(header->value)); // an empty value comes as "\r"
        return read;
    }

    // Gives the connection back, so that a later request can use it if it still works.
    void end() {
        if (!line.multi)
            return;
        long new_connections = 0;
        curl_easy_getinfo(easy.get(), CURLINFO_NUM_CONNECTS, &new_connections);
        const bool had_broken = line.is_open && (new_connections > 0 || !failure.empty());
        line.is_open = ended && failure.empty();
        curl_multi_remove_handle(line.multi.get(), easy.get());
        connections->give_back(std::move(line), had_broken);
    }

    Request request;
    Limits limits;
    std::shared_ptr<Client::Connections> connections;
    Line line;
    std::unique_ptr<CURL, CloseEasy> easy;
    std::unique_ptr<curl_slist, FreeList> headers;
    std::array<char, CURL_ERROR_SIZE> error{};

    CURLcode refused_option = CURLE_OK; // why the library refused an option, such as a URL that is too long
    bool has_headers = false;
    bool ended = false;
    CURLcode result = CURLE_OK;
    std::string failure;

    Bytes waiting; // the last piece of the body that came; `taken` counts its bytes that were read
    std::size_t taken = 0;
    bool paused = false;

  private:
    template <class Ready>
    Result<void, std::string> drive(const std::stop_token& stop, Ready ready) {
        auto* multi = line.multi.get();
        std::stop_callback wake(stop, [&] { curl_multi_wakeup(multi); });
        auto last_sign = Clock::now();
        auto seen = signs_of_life();
        while (!ready() && !ended) {
            if (stop.stop_requested())
                return Fail("cancelled");
            int running = 0;
            curl_multi_perform(multi, &running);
            while (const auto* message = curl_multi_info_read(multi, &running)) {
                ended = true;
                result = message->data.result;
            }
            if (ready() || ended)
                break;
            const auto now = Clock::now();
            if (const auto signs = signs_of_life(); std::exchange(seen, signs) != signs)
                last_sign = now;
            std::chrono::milliseconds timeout = std::chrono::minutes(1);
            if (limits.silence && seen.front() > 0) {
                timeout = std::chrono::ceil<std::chrono::milliseconds>(last_sign + *limits.silence - now);
                if (timeout.count() <= 0)
                    return Fail(fmt::format("no answer within {}", seconds(*limits.silence)));
            }
            curl_multi_poll(multi, nullptr, 0, static_cast<int>(timeout.count()), nullptr);
        }
        if (ended && result != CURLE_OK && !ready()) {
            const std::string text = error[0] ? error.data() : curl_easy_strerror(result);
            // "wrong version number" is what OpenSSL says of an answer that isn't encrypted.
            return Fail(text.contains("wrong version number") ? "that port doesn't speak HTTPS" : text);
        }
        return {};
    }

    // When the connection was set up, and how many bytes went each way. Uploads count, so that a long one
    // isn't taken for silence.
    std::array<curl_off_t, 4> signs_of_life() const {
        std::array<curl_off_t, 4> signs{};
        long headers_size = 0;
        curl_easy_getinfo(easy.get(), CURLINFO_PRETRANSFER_TIME_T, &signs[0]);
        curl_easy_getinfo(easy.get(), CURLINFO_SIZE_UPLOAD_T, &signs[1]);
        curl_easy_getinfo(easy.get(), CURLINFO_SIZE_DOWNLOAD_T, &signs[2]);
        curl_easy_getinfo(easy.get(), CURLINFO_HEADER_SIZE, &headers_size);
        signs[3] = headers_size;
        return signs;
    }

    template <class Value>
    void set(CURLoption option, Value value) {
        if (refused_option == CURLE_OK)
            refused_option = curl_easy_setopt(easy.get(), option, value);
    }

    void add_header(const std::string& line) {
        auto* longer = curl_slist_append(headers.get(), line.c_str());
        if (!longer)
            throw std::bad_alloc();
        static_cast<void>(headers.release());
        headers.reset(longer);
    }

    static std::size_t take_header(char* text, std::size_t, std::size_t size, void* self) {
        auto& transfer = *static_cast<Transfer*>(self);
        long status = 0;
        curl_easy_getinfo(transfer.easy.get(), CURLINFO_RESPONSE_CODE, &status);
        if (text[0] == '\r' || text[0] == '\n')
            transfer.has_headers = transfer.has_headers || status >= 200;
        return size;
    }

    static std::size_t take_body(char* bytes, std::size_t, std::size_t size, void* self) {
        auto& transfer = *static_cast<Transfer*>(self);
        if (transfer.taken < transfer.waiting.size()) {
            transfer.paused = true;
            return CURL_WRITEFUNC_PAUSE;
        }
        const auto piece = as_bytes({bytes, size}); // in the vector's own type, to be copied as one block
        transfer.waiting.assign(piece.data(), piece.data() + size);
        transfer.taken = 0;
        return size;
    }
};

Response::Response(std::unique_ptr<Transfer> transfer) : transfer_(std::move(transfer)) {}

Response::Response(Response&&) noexcept = default;
Response& Response::operator=(Response&&) noexcept = default;
Response::~Response() = default;

Result<std::size_t, std::string> Response::read(std::span<std::uint8_t> buffer, const std::stop_token& stop) {
    auto& transfer = *transfer_;
    const auto has_bytes = [&] { return transfer.taken < transfer.waiting.size(); };
    if (!has_bytes()) {
        if (std::exchange(transfer.paused, false))
            curl_easy_pause(transfer.easy.get(), CURLPAUSE_CONT);
        TRY(transfer.run_until(stop, has_bytes));
    }
    const auto size = std::min(buffer.size(), transfer.waiting.size() - transfer.taken);
    std::copy_n(transfer.waiting.begin() + static_cast<std::ptrdiff_t>(transfer.taken), size, buffer.begin());
    transfer.taken += size;
    return size;
}

Result<Bytes, std::string> Response::read_all(std::size_t most, const std::stop_token& stop) {
    Bytes body;
    std::array<std::uint8_t, 16 * 1024> piece;
    while (const auto size = TRY(read(piece, stop))) {
        if (size > most - body.size())
            return Fail(fmt::format("the answer is longer than {} bytes", most));
        body.insert(body.end(), piece.begin(), piece.begin() + static_cast<std::ptrdiff_t>(size));
    }
    return body;
}

Client::Client(Limits limits) : limits_(limits), connections_(std::make_shared<Connections>()) {}

Result<Response, std::string> Client::send(Request request, const std::stop_token& stop) const {
    auto transfer = std::make_unique<Response::Transfer>(std::move(request), *this);
    TRY(transfer->start());
    TRY(transfer->run_until(stop, [&] { return transfer->has_headers; }));
    long status = 0;
    curl_easy_getinfo(transfer->easy.get(), CURLINFO_RESPONSE_CODE, &status);
    Response response(std::move(transfer));
    response.status = static_cast<int>(status);
    response.headers = response.transfer_->read_headers();
    return response;
}

} // namespace velith::http
