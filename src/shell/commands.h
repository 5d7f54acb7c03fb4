#pragma once

#include "error/refusal.h"
#include "shell/app.h"
#include "shell/channel.h"
#include "utils/json.h"
#include "utils/json_type.h"
#include "utils/result.h"

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

namespace velith::shell {

// What a command's function may return in place of a plain answer, when something must stay locked until the
// answer is in the window's outbox.
template <class T>
struct Held {
    T answer;
    std::shared_ptr<void> guard;
};

struct Answer {
    bool ok = false;
    WipedString text; // JSON; for a failure its text as a JSON string
    std::shared_ptr<void> guard;

    static Answer failure(std::string_view error);
};

struct Key {
    std::string name;
    bool is_optional = false;

    bool operator==(const Key&) const = default;
};

// The arguments of one call, by key, as they stand in the page's text.
class Arguments {
  public:
    Arguments(std::string_view command, std::string_view text);

    // The text of the argument, nothing when it is absent. A failure is the whole text for the caller.
    Result<std::optional<std::string_view>, std::string> find(const Key& key) const;
    std::string refuse(const Key& key, std::string_view reason) const;

    std::string_view command() const { return command_; }

  private:
    std::string_view command_;
    std::vector<std::pair<std::string, std::string_view>> members_;
    std::string malformed_;
};

struct Call {
    App& app;
    Window& window;
    const Arguments& arguments;
    const std::vector<Key>& keys;
};

// Where a command's function runs.
enum class Mode : std::uint8_t {
    in_place, // on the main thread, in order of arrival: it must not wait
    task,     // on a thread of its own
    in_order, // off the main thread, after all earlier calls of this mode have answered
};

struct Command {
    Mode mode = Mode::task;
    std::vector<Key> keys;                  // in the order of the function's parameters
    std::vector<json::Type::Ref> arguments; // the types of those parameters
    json::Type::Ref answer;
    std::function<Answer(const Call&)> body;
};

namespace detail {

template <class T>
inline constexpr bool is_channel = false;
template <class T>
inline constexpr bool is_channel<Channel<T>> = true;

// Whether the program supplies the parameter: the app, the calling window or a shared object. Such a
// parameter has no key in the page's arguments.
template <class Parameter>
inline constexpr bool is_supplied =
    std::is_same_v<std::remove_cvref_t<Parameter>, App> ||
    std::is_same_v<std::remove_cvref_t<Parameter>, Window> ||
    (std::is_lvalue_reference_v<Parameter> && !std::is_const_v<std::remove_reference_t<Parameter>>);

template <class Parameter>
struct ArgumentOf {
    using Value = std::remove_cvref_t<Parameter>;

    static Result<Value, std::string> read(const Call& call, const Key& key) {
        auto text = TRY(call.arguments.find(key));
        if constexpr (is_channel<Value>) {
            auto reference = read_text<std::string>(call, key, text);
            constexpr std::string_view prefix = "__CHANNEL__:";
            if (!reference)
                return Fail(reference.error());
            if (!reference->starts_with(prefix))
                return Fail(call.arguments.refuse(key, "invalid channel reference"));
            auto handler = json::read<std::uint32_t>(std::string_view(*reference).substr(prefix.size()));
            if (!handler)
                return Fail(call.arguments.refuse(key, "invalid channel reference"));
            return Value(ChannelReference{call.window, *handler});
        } else {
            return read_text<Value>(call, key, text);
        }
    }

    template <class T>
    static Result<T, std::string> read_text(const Call& call, const Key& key,
                                            const std::optional<std::string_view>& text) {
        if (!text) {
            if constexpr (json::may_be_missing<T>)
                return T{};
            return Fail(call.arguments.refuse(key, "command " + std::string(call.arguments.command()) +
                                                       " missing required key " + key.name));
        }
        auto value = json::read<T>(*text);
        if (!value)
            return Fail(call.arguments.refuse(key, value.error()));
        return std::move(*value);
    }
};

// Holds a parameter's value while the command's function runs.
template <class Parameter>
struct Slot {
    using Value = std::remove_cvref_t<Parameter>;
    std::conditional_t<is_supplied<Parameter>, Value*, std::optional<Value>> value;

    // Gives the failure's text, or an empty one.
    std::string fill(const Call& call, std::size_t& next_key) {
        if constexpr (std::is_same_v<Value, App>) {
            value = &call.app;
        } else if constexpr (std::is_same_v<Value, Window>) {
            value = &call.window;
        } else if constexpr (is_supplied<Parameter>) {
            value = call.app.state<Value>();
            if (!value)
                return "state not ready for key " + std::string(json::type_name<Value>()) + " of command " +
                       std::string(call.arguments.command());
        } else {
            auto read = ArgumentOf<Parameter>::read(call, call.keys[next_key++]);
            if (!read)
                return read.error();
            value.emplace(std::move(*read));
        }
        return {};
    }

    Parameter get() { return static_cast<Parameter>(*value); }
};

template <class Parameter>
    requires(!std::is_reference_v<Parameter>)
Parameter pass(Slot<Parameter>& slot) {
    if constexpr (is_supplied<Parameter>)
        return *slot.value;
    else
        return std::move(*slot.value);
}

template <class Parameter>
    requires(std::is_reference_v<Parameter>)
Parameter pass(Slot<Parameter>& slot) {
    return static_cast<Parameter>(*slot.value);
}

template <class T>
struct AnswerType {
    using Type = T;
};

template <class T>
struct AnswerType<Held<T>> : AnswerType<T> {};

// The error is a text, or of a type that has a text for people.
template <class T, class Error>
Answer answer_of(Result<T, Error> result) {
    if (!result)
        return Answer::failure(Refusal(std::move(result).error()).user_message());
    Answer answer{.ok = true, .text = {}, .guard = {}};
    if constexpr (std::is_void_v<T>)
        answer.text = "null";
    else
        json::write_value(answer.text, *result);
    return answer;
}

template <class T, class Error>
Answer answer_of(Result<Held<T>, Error> result) {
    if (!result)
        return answer_of<T>(Result<T, Error>(Fail(std::move(result).error())));
    Answer answer = answer_of<T>(Result<T, Error>(std::move(result->answer)));
    answer.guard = std::move(result->guard);
    return answer;
}

template <class Return, class... Parameters>
Command make_command(std::function<Return(Parameters...)> function) {
    Command command;
    auto declare = [&]<class Parameter>(std::type_identity<Parameter>) {
        if constexpr (!is_supplied<Parameter>) {
            using Value = std::remove_cvref_t<Parameter>;
            command.keys.push_back({"", json::may_be_missing<Value>});
            command.arguments.push_back(&json::type_of<Value>);
        }
    };
    (declare(std::type_identity<Parameters>()), ...);
    command.answer = &json::type_of<typename AnswerType<typename Return::value_type>::Type>;
    command.body = [function = std::move(function)](const Call& call) -> Answer {
        std::tuple<Slot<Parameters>...> slots;
        std::size_t next_key = 0;
        std::string error;
        auto fill = [&](auto&... slot) { return (... && (error = slot.fill(call, next_key)).empty()); };
        if (!std::apply(fill, slots))
            return Answer::failure(error);
        return answer_of(std::apply([&](auto&... slot) { return function(pass(slot)...); }, slots));
    };
    return command;
}

} // namespace detail

// What a page can call and hear. The argument keys of the program's own commands stand in
// config/commands.tsv; those of the shell's ("plugin:store|get") are given with the function.
class Commands {
  public:
    template <class Function>
    void add(std::string name, Function function) {
        insert(std::move(name), detail::make_command(std::function(std::move(function))));
    }

    template <class Function>
    void add(std::string name, const std::vector<std::string>& keys, Function function,
             Mode mode = Mode::task) {
        insert(std::move(name), detail::make_command(std::function(std::move(function))), keys, mode);
    }

    // Declares the type of an event's payload. {} stands for the part of a name that differs: "ssh-data-{}".
    template <class Payload>
    void declare_event(std::string name) {
        events_.emplace(std::move(name), &json::type_of<Payload>);
    }

    // For events that carry raw bytes.
    void declare_byte_event(std::string name);

    const Command* find(std::string_view name) const;

    const std::map<std::string, Command, std::less<>>& all() const { return commands_; }

    const std::map<std::string, json::Type::Ref>& events() const { return events_; }

    // Reads the arguments, runs the command's function on this thread and gives its answer. An exception
    // counts as a failure.
    Answer run(const Command& command, std::string_view name, App& app, Window& window,
               std::string_view arguments) const;

  private:
    void insert(std::string name, Command command);
    void insert(std::string name, Command command, const std::vector<std::string>& keys, Mode mode);

    std::map<std::string, Command, std::less<>> commands_;
    std::map<std::string, json::Type::Ref> events_;
};

} // namespace velith::shell
