#pragma once

#include "shell/outbox.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace velith::shell {

// Who listens for which event: the pages of the windows, and the back end itself.
class Events {
  public:
    using Handler = std::function<void(const std::string& payload)>;

    // One load of a window's page.
    struct Page {
        std::shared_ptr<Outbox> outbox;
        LoadId load = 0;

        friend bool operator==(const Page&, const Page&) = default;
    };

    struct PageListeners {
        Page page;
        std::vector<Listener> listeners;
    };

    struct Audience {
        std::vector<PageListeners> pages;
        std::vector<std::shared_ptr<const Handler>> back_end;

        bool empty() const { return pages.empty() && back_end.empty(); }
    };

    // Subscribes a page's handler to an event, whether it is sent to all windows or only to the one with that
    // label. Returns the subscription's number.
    std::uint32_t listen(const Page& page, std::string_view event, std::string_view label,
                         std::uint32_t handler);
    void unlisten(const Page& page, std::string_view event, std::uint32_t subscription);
    // Ends all subscriptions that a window's page has made.
    void forget(const Outbox& outbox);

    std::uint32_t listen(std::string_view event, Handler handler);
    void unlisten(std::string_view event, std::uint32_t subscription);

    // Who hears an event that is sent to the window of that label, or without a label to all windows.
    Audience audience(std::string_view event, std::optional<std::string_view> label);

  private:
    struct PageSubscription {
        Page page;
        std::string label;
        Listener listener;
    };

    struct BackEndSubscription {
        std::uint32_t number;
        std::shared_ptr<const Handler> handler;
    };

    struct Subscriptions {
        std::vector<PageSubscription> pages;
        std::vector<BackEndSubscription> back_end;
    };

    struct State {
        std::map<std::string, Subscriptions, std::less<>> by_event;
        std::uint32_t last_number = 0;

        void tidy(std::string_view event);
    };

    Guarded<State> state_{Rank::subscriptions};
};

} // namespace velith::shell
