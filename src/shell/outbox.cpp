/*
 * Queues what a page is to receive and turns it into calls of the page's receive function. The
 * post functions write an item as a JavaScript array whose last string is still open, post queues
 * it if its load is the current one, and next_script closes the arrays and joins them. Bytes that
 * were taken count as under way until confirm subtracts them, which limits how much is sent ahead.
 * One lock guards this state, and wake_ runs outside it.
 */
#include "shell/outbox.h"

#include "utils/base64.h"

#include <utility>

namespace velith::shell {

// Writes JSON as a JavaScript string, which the page parses. As an object in the script it would be slower,
// and a member named "__proto__" would be lost.
template <class Text>
static void write_literal(Text& out, std::string_view text) {
    out.reserve(out.size() + text.size() + text.size() / 8);
    for (std::size_t from = 0; from < text.size();) {
        // The length is given because the list holds a NUL, which would end it otherwise. With no
        // special character left, append copies the rest, since it cuts the count at the end of
        // the text.
        auto special = text.find_first_of(std::string_view("\\'\n\r\0", 5), from);
        out.append(text, from, special - from);
        if (special == std::string_view::npos)
            break;
        switch (text[special]) {
        case '\n': out += "\\n"; break;
        case '\r': out += "\\r"; break;
        // Not "\0", which before a digit would be read as an octal escape.
        case '\0': out += "\\x00"; break;
        default: out += {'\\', text[special]};
        }
        from = special + 1;
    }
}

std::shared_ptr<const Payload> json_payload(std::string_view json) {
    auto payload = std::make_shared<Payload>();
    write_literal(payload->literal, json);
    return payload;
}

std::shared_ptr<const Payload> byte_payload(std::span<const std::uint8_t> bytes) {
    return std::make_shared<Payload>(Payload{base64::encode(bytes), true});
}

Outbox::Outbox(std::function<void()> wake) : wake_(std::move(wake)) {}

bool Outbox::State::can_send() const {
    // Below 64 KiB anything may go, however large, because the page may never confirm that little.
    // With 100 KiB under way, an item of 412 KiB still fits and a larger one waits.
    return !items.empty() &&
           (under_way < least_confirmed || under_way + items.front().size() <= most_under_way);
}

void Outbox::begin_load(LoadId load) {
    std::deque<Item> dropped;
    auto state = state_.lock();
    state->load = load;
    state->items.swap(dropped);
    state->under_way = 0;
    auto gone = std::exchange(state->page, {});
    state.unlock();
    gone.request_stop();
}

bool Outbox::is_current(LoadId load) {
    return state_.lock()->load == load;
}

std::stop_token Outbox::page_end(LoadId load) {
    if (const auto state = state_.lock(); state->load == load)
        return state->page.get_token();
    std::stop_source gone;
    gone.request_stop();
    return gone.get_token();
}

void Outbox::post_answer(LoadId load, std::uint64_t call, bool ok, std::string_view json) {
    WipedString text("[0," + std::to_string(call) + (ok ? ",1,'" : ",0,'"));
    write_literal(text, json);
    post(load, {std::move(text), nullptr});
}

void Outbox::post_event(LoadId load, std::string_view name, std::span<const Listener> listeners,
                        std::shared_ptr<const Payload> payload) {
    WipedString text(payload->is_bytes ? "[2,'" : "[1,'");
    write_literal(text, name);
    text += "',[";
    // The listeners 3,7 and 4,9 give [3,7,4,9,]; JavaScript ignores the last comma.
    for (auto [handler, subscription] : listeners)
        text += std::to_string(handler) + ',' + std::to_string(subscription) + ',';
    text += "],'";
    post(load, {std::move(text), std::move(payload)});
}

void Outbox::post_message(LoadId load, std::uint32_t handler, std::string_view json) {
    post(load, {WipedString("[3," + std::to_string(handler) + ",'"), json_payload(json)});
}

void Outbox::post(LoadId load, Item item) {
    auto state = state_.lock();
    if (load == 0 || state->load != load)
        return;
    state->items.push_back(std::move(item));
    wake_if_needed(std::move(state));
}

void Outbox::confirm(LoadId load, std::size_t bytes) {
    auto state = state_.lock();
    if (state->load != load)
        return;
    // A count above what is under way would wrap the unsigned number round, so it is cut to that.
    state->under_way -= std::min(bytes, state->under_way);
    wake_if_needed(std::move(state));
}

void Outbox::wake_if_needed(Guarded<State>::Lock state) {
    if (state->awake || !state->can_send())
        return;
    state->awake = true;
    state.unlock();
    wake_();
}

std::optional<WipedString> Outbox::next_script() {
    std::vector<Item> taken;
    std::size_t size = 0;
    auto state = state_.lock();
    // The first item is taken whatever its size, or one above 256 KiB would never leave.
    while (state->can_send() && (taken.empty() || size + state->items.front().size() <= most_in_a_script)) {
        taken.push_back(std::move(state->items.front()));
        state->items.pop_front();
        size += taken.back().size();
        state->under_way += taken.back().size();
        if (!taken.back().payload)
            break; // an answer to a call: the next script begins after it
    }
    LoadId load = state->load;
    // After a script the flag stays set and no wake comes, so the caller has to ask again until it
    // gets nothing.
    state->awake = !taken.empty();
    state.unlock();
    if (taken.empty())
        return std::nullopt;

    WipedString script("window.__VELITH_RECEIVE__?.(" + std::to_string(load) + ',' + std::to_string(size));
    // Each item adds a comma and the two characters "']", and the end adds two more.
    script.reserve(script.size() + size + 3 * taken.size() + 2);
    for (const Item& item : taken) {
        script += ',';
        script += item.text;
        if (item.payload)
            script += item.payload->literal;
        script += "']";
    }
    script += ");";
    return script;
}

} // namespace velith::shell
