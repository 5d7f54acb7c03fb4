#pragma once

#include "shell/access.h"
#include "utils/guarded.h"
#include "utils/http.h"

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <stop_token>

namespace velith::shell {

// HTTP requests that pages make through the shell. Their addresses are checked, those of redirects too.
class PageRequests {
  public:
    explicit PageRequests(const AccessAuthority& access) : access_(access) {}

    struct Sent {
        int status = 200;
        std::string url;                                 // where the last redirect led
        std::vector<std::array<std::string, 2>> headers; // names and values
    };

    // Admits a request and gives its number. The request is cancelled when its page has gone.
    Result<std::uint32_t, std::string> add(http::Request request, unsigned most_redirects,
                                           const std::stop_token& page_end = {});
    // Sends the request, and returns once the answer's headers are there.
    Result<Sent, std::string> send(std::uint32_t number);
    // The next piece of the answer's body, nothing at its end.
    Result<std::optional<Bytes>, std::string> read(std::uint32_t number);
    void cancel(std::uint32_t number);

  private:
    struct Entry {
        http::Request request;
        unsigned redirects_left = 0;
        std::optional<http::Response> response;
        std::optional<Bytes> content; // the body of a data: URL, which needs no request
        std::stop_source stop;
        bool is_busy = false;
        std::optional<std::stop_callback<std::function<void()>>> at_page_end;

        bool is_answered() const { return response || content; }
    };

    struct Table {
        std::map<std::uint32_t, std::shared_ptr<Entry>> entries;
        std::uint32_t last_number = 0;
    };

    // Runs the work with exclusive access to a request.
    template <class Work>
    auto use(std::uint32_t number, Work work) -> decltype(work(std::declval<Entry&>()));

    Result<Sent, std::string> send(Entry& entry);

    const AccessAuthority& access_;
    http::Client client_;
    Guarded<Table> table_{Rank::page_requests};
};

} // namespace velith::shell
