#pragma once

#include "utils/json_text.h"
#include "utils/result.h"

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace velith::json {

class Value;
using Array = std::vector<Value>;
using Member = std::pair<std::string, Value>;

// Members in their order. Setting a key that is there keeps its place.
class Object {
  public:
    Object();
    Object(std::initializer_list<Member> members);
    static Object of_distinct(std::vector<Member> members); // no key may stand twice
    Object(const Object&);
    Object(Object&&) noexcept;
    Object& operator=(const Object&);
    Object& operator=(Object&&) noexcept;
    ~Object();

    const Value* find(std::string_view key) const;
    Value* find(std::string_view key);
    Value& operator[](std::string_view key);
    bool erase(std::string_view key);
    std::size_t size() const;
    bool empty() const;
    const Member* begin() const;
    const Member* end() const;
    Member* begin();
    Member* end();
    // Members sorted by the bytes of their keys, at every depth.
    void sort();

    friend bool operator==(const Object&, const Object&);

  private:
    std::vector<Member> members_;
};

// Any JSON value. Of the three kinds of number, the unsigned one is only for values that don't fit the signed
// one.
class Value {
  public:
    Value() = default;

    Value(std::nullptr_t) {}

    Value(bool value) : data_(value) {}

    template <std::integral T>
    Value(T value) {
        if constexpr (std::is_unsigned_v<T>)
            if (value > static_cast<std::uint64_t>(INT64_MAX)) {
                data_ = static_cast<std::uint64_t>(value);
                return;
            }
        data_ = static_cast<std::int64_t>(value);
    }

    Value(double value) : data_(value) {}

    Value(WipedString text) : data_(std::move(text)) {}

    Value(const std::string& text) : data_(WipedString(text)) {}

    Value(std::string_view text) : data_(WipedString(text)) {}

    Value(const char* text) : data_(WipedString(text)) {}

    Value(Array items) : data_(std::move(items)) {}

    Value(Object members) : data_(std::move(members)) {}

    bool is_null() const { return data_.index() == 0; }

    // Nothing when the value is of another kind.
    std::optional<bool> boolean() const;
    std::optional<std::int64_t> integer() const;
    std::optional<std::uint64_t> whole() const;
    std::optional<double> number() const;

    const WipedString* text() const { return std::get_if<WipedString>(&data_); }

    const Array* array() const { return std::get_if<Array>(&data_); }

    Array* array() { return std::get_if<Array>(&data_); }

    const Object* object() const { return std::get_if<Object>(&data_); }

    Object* object() { return std::get_if<Object>(&data_); }

    // The member of an object; nothing when there is none or this is no object.
    const Value* find(std::string_view key) const { return object() ? object()->find(key) : nullptr; }

    using Data =
        std::variant<std::monostate, bool, std::int64_t, std::uint64_t, double, WipedString, Array, Object>;

    const Data& data() const { return data_; }

    void sort();

    friend bool operator==(const Value&, const Value&);

  private:
    Data data_;
};

enum class Doubled { refused, last_wins };

// Of two members with one key the last one holds, unless they are refused.
Result<Value, std::string> parse(std::string_view text, Doubled doubled = Doubled::last_wins);
// Writes compact JSON.
std::string write(const Value& value);
WipedString write_secret(const Value& value);

} // namespace velith::json
