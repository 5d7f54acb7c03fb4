#pragma once

#include "utils/guarded.h"
#include "utils/secret.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace velith::shell {

// Identifies one load of a window's page. The page picks it at random; 0 means no page.
using LoadId = std::uint64_t;

// The content of an event, written for the page once, however many windows it goes to.
struct Payload {
    std::string literal; // a JavaScript text without its quotes
    bool is_bytes = false;
};

std::shared_ptr<const Payload> json_payload(std::string_view json);
std::shared_ptr<const Payload> byte_payload(std::span<const std::uint8_t> bytes);

// One handler of the page and the subscription it serves.
struct Listener {
    std::uint32_t handler = 0;
    std::uint32_t subscription = 0;
};

// Everything that waits to go to one window's page, answers and events alike, in the order in which it was
// posted. Any thread fills it; the main thread takes scripts out of it and runs them in the page.
class Outbox {
  public:
    // The limit for bytes that were sent to the page and not yet confirmed, so that calls get through a flood
    // of events.
    static constexpr std::size_t most_under_way = 512 * 1024;
    static constexpr std::size_t most_in_a_script = 256 * 1024;
    // The page confirms only when it has run this many bytes, so up to that much can stay unconfirmed for
    // ever.
    static constexpr std::size_t least_confirmed = 64 * 1024;

    // wake is called, from any thread and without a lock, whenever next_script has something to give again.
    explicit Outbox(std::function<void()> wake);

    // A new page has loaded: what waited for the old one is dropped, and later posts for it are ignored.
    void begin_load(LoadId load);
    bool is_current(LoadId load);
    // The token is asked to stop when that page is gone.
    std::stop_token page_end(LoadId load);

    void post_answer(LoadId load, std::uint64_t call, bool ok, std::string_view json);
    void post_event(LoadId load, std::string_view name, std::span<const Listener> listeners,
                    std::shared_ptr<const Payload> payload);
    void post_message(LoadId load, std::uint32_t handler, std::string_view json);

    // The next script for the page. It ends after the first answer in it: the caller's promise then goes on
    // before the page sees anything that was posted later. Returns nothing when nothing can be sent now;
    // `wake` is called when it can.
    std::optional<WipedString> next_script();
    // The page has run scripts of that many bytes.
    void confirm(LoadId load, std::size_t bytes);

  private:
    struct Item {
        WipedString text; // a whole answer, which may be secret, or else what stands before the payload
        std::shared_ptr<const Payload> payload;

        std::size_t size() const { return text.size() + (payload ? payload->literal.size() : 0); }
    };

    struct State {
        LoadId load = 0;
        std::stop_source page;
        std::deque<Item> items;
        std::size_t under_way = 0;
        bool awake = false;

        bool can_send() const;
    };

    void post(LoadId load, Item item);
    void wake_if_needed(Guarded<State>::Lock state);

    std::function<void()> wake_;
    Guarded<State> state_{Rank::outbox};
};

} // namespace velith::shell
