#pragma once

#include "shell/window.h"
#include "utils/json.h"
#include "utils/json_type.h"

#include <cstdint>
#include <memory>
#include <string>

namespace velith::shell {

// The page's end of a channel: the window that called, and the number of the handler it registered.
struct ChannelReference {
    Window window;
    std::uint32_t handler;
};

// Sends the page's handler a message, as JSON text. It arrives in order with everything else that is posted
// to the window.
Result<void, std::string> post_to_handler(const ChannelReference& channel, std::string message);

// A one-way stream to the page that passed it with its call. Cheap to copy; the page sees its end when the
// last copy goes. For one sender at a time.
template <class T>
class Channel {
  public:
    explicit Channel(ChannelReference reference) : state_(std::make_shared<State>(std::move(reference))) {}

    Result<void, std::string> send(const T& message) {
        std::string text = "{\"index\":" + std::to_string(state_->next++) + ",\"message\":";
        json::write_value(text, message);
        text += '}';
        return post_to_handler(state_->reference, std::move(text));
    }

  private:
    struct State {
        explicit State(ChannelReference reference) : reference(std::move(reference)) {}

        ~State() {
            (void)post_to_handler(reference, "{\"index\":" + std::to_string(next) + ",\"end\":true}");
        }

        ChannelReference reference;
        std::uint64_t next = 0;
    };

    std::shared_ptr<State> state_;
};

} // namespace velith::shell

template <class T>
struct velith::json::detail::TypeOf<velith::shell::Channel<T>> : TypeWithPart<Type::Kind::channel, T> {};
