/*
 * Gives pages access to named stores of keys and JSON values. The functions keep no state of their
 * own: they pass the call to Stores and shape what comes back, and an error from there becomes the
 * error of the command. The local `add` puts the name of the store in front of the other arguments
 * and has the commands run in order.
 */
#include "shell/commands.h"
#include "shell/shell_commands.h"
#include "shell/stores.h"

namespace velith::shell {

namespace {

// Makes a command out of a function that turns one entry into one element of a list. For a store
// with "a" = 1, the three uses below give ["a"], [1] and [["a", 1]].
template <class Read>
auto of_content(Read read) {
    return [read](Stores& stores, const std::string& store) -> Result<json::Value, std::string> {
        auto content = TRY(stores.content(store));
        json::Array list;
        for (const auto& [key, value] : content)
            list.push_back(read(key, value));
        return json::Value(std::move(list));
    };
}

// True when the store is open, else null.
Result<json::Value, std::string> get_store(Stores& stores, const std::string& store) {
    return stores.is_open(store) ? json::Value(true) : json::Value();
}

// A key that isn't there yields an empty optional and not an error.
Result<std::optional<json::Value>, std::string> get(Stores& stores, const std::string& store,
                                                    const std::string& key) {
    return stores.get(store, key);
}

// Goes by whether `get` yields a value at all, and not by what that value is: a key set to false
// is there.
Result<bool, std::string> has(Stores& stores, const std::string& store, const std::string& key) {
    return TRY(stores.get(store, key)).has_value();
}

Result<std::size_t, std::string> length(Stores& stores, const std::string& store) {
    return TRY(stores.content(store)).size();
}

// The member function of Stores is a template argument, so that each use is an ordinary function
// with the parameters that `add` expects.
template <auto change>
Result<void, std::string> apply(Stores& stores, const std::string& store) {
    return (stores.*change)(store);
}

} // namespace

void register_store_commands(Commands& commands) {
    // These commands run in order: a page doesn't wait for one change before it makes the next, and the value
    // that it sets last must stay.
    auto add = [&](const char* name, std::vector<std::string> keys, auto function) {
        // The functions take the store's name right after Stores, so its key must come first:
        // "set" with {"key", "value"} is registered with {"store", "key", "value"}.
        keys.insert(keys.begin(), "store");
        // The order covers reading as well as changing, so a `get` that a page sends after a `set`
        // runs after it.
        commands.add("plugin:store|" + std::string(name), keys, function, Mode::in_order);
    };
    add("get_store", {}, get_store);
    add("get", {"key"}, get);
    add("has", {"key"}, has);
    add("set", {"key", "value"},
        [](Stores& stores, const std::string& store, const std::string& key, const json::Value& value) {
            return stores.set(store, key, value);
        });
    add("delete", {"key"}, [](Stores& stores, const std::string& store, const std::string& key) {
        return stores.erase(store, key);
    });
    add("keys", {}, of_content([](const std::string& key, const json::Value&) { return json::Value(key); }));
    add("values", {}, of_content([](const std::string&, const json::Value& value) { return value; }));
    add("entries", {}, of_content([](const std::string& key, const json::Value& value) {
            return json::Value(json::Array{key, value});
        }));
    add("length", {}, length);
    add("clear", {}, apply<&Stores::clear>);
    add("reset", {}, apply<&Stores::clear>); // no store has defaults of its own
    add("reload", {}, apply<&Stores::reload>);
    add("save", {}, apply<&Stores::save>);
}

} // namespace velith::shell
