/*
 * Keeps the subscriptions of pages and of the back end by event name, and works out who is to hear
 * an event. One lock guards them all. audience copies the listeners out under it, so the caller
 * can reach them after the lock is given back.
 */
#include "shell/events.h"

#include <algorithm>

namespace velith::shell {

std::uint32_t Events::listen(const Page& page, std::string_view event, std::string_view label,
                             std::uint32_t handler) {
    auto state = state_.lock();
    // Pages and back end draw from one counter, so the first subscription of either kind gets 1
    // and the next one 2.
    std::uint32_t number = ++state->last_number;
    state->by_event[std::string(event)].pages.push_back({page, std::string(label), {handler, number}});
    return number;
}

void Events::unlisten(const Page& page, std::string_view event, std::uint32_t subscription) {
    auto state = state_.lock();
    auto found = state->by_event.find(event);
    if (found == state->by_event.end())
        return;
    // The number alone is not enough: the page must match in outbox and load, so a page cannot end
    // what another page or an earlier load subscribed.
    std::erase_if(found->second.pages, [&](const PageSubscription& entry) {
        return entry.listener.subscription == subscription && entry.page == page;
    });
    state->tidy(event);
}

// Compares the outbox alone and not the load, so subscriptions from all loads of that window's
// page go.
void Events::forget(const Outbox& outbox) {
    auto state = state_.lock();
    for (auto& [event, subscriptions] : state->by_event)
        std::erase_if(subscriptions.pages,
                      [&](const PageSubscription& entry) { return entry.page.outbox.get() == &outbox; });
    std::erase_if(state->by_event, [](const auto& entry) {
        return entry.second.pages.empty() && entry.second.back_end.empty();
    });
}

std::uint32_t Events::listen(std::string_view event, Handler handler) {
    auto shared = std::make_shared<const Handler>(std::move(handler));
    auto state = state_.lock();
    std::uint32_t number = ++state->last_number;
    state->by_event[std::string(event)].back_end.push_back({number, std::move(shared)});
    return number;
}

void Events::unlisten(std::string_view event, std::uint32_t subscription) {
    // The handler is destroyed after the lock is given back: what it holds may take locks of its own then.
    std::shared_ptr<const Handler> ended;
    // Locals are destroyed in reverse order, so `ended` must stay declared before the lock to
    // outlive it.
    auto state = state_.lock();
    auto found = state->by_event.find(event);
    if (found == state->by_event.end())
        return;
    std::erase_if(found->second.back_end, [&](BackEndSubscription& entry) {
        if (entry.number != subscription)
            return false;
        ended = std::move(entry.handler);
        return true;
    });
    state->tidy(event);
}

// The caller holds the lock and has just found the event, so the result of find is used unchecked.
void Events::State::tidy(std::string_view event) {
    auto found = by_event.find(event);
    if (found->second.pages.empty() && found->second.back_end.empty())
        by_event.erase(found);
}

// With a label only page subscriptions under that label count, and the back end is left out.
// Without one everybody who listens for the event is included.
Events::Audience Events::audience(std::string_view event, std::optional<std::string_view> label) {
    Audience audience;
    auto state = state_.lock();
    auto found = state->by_event.find(event);
    if (found == state->by_event.end())
        return audience;
    for (const auto& entry : found->second.pages) {
        if (label && entry.label != *label)
            continue;
        // Groups by page: two handlers of one page give one entry with two listeners, in the order
        // they subscribed.
        auto place = std::ranges::find(audience.pages, entry.page, &PageListeners::page);
        if (place == audience.pages.end())
            place = audience.pages.insert(place, {entry.page, {}});
        place->listeners.push_back(entry.listener);
    }
    if (!label) {
        for (const auto& entry : found->second.back_end)
            audience.back_end.push_back(entry.handler);
    }
    return audience;
}

} // namespace velith::shell
