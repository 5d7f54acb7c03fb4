/*
 * Turns JSON straight into C++ values, guided by their types. read() sets up a Reader and calls
 * read_value(), which picks the ReadAs of the type; those of containers and records call
 * read_value() again for what they hold. They share the one Reader, whose cursor moves on with
 * each value and whose first error ends the reading. The members of records come from
 * Boost.Describe, so a newly described member is read without further code, provided that its type
 * has a ReadAs.
 */
#pragma once

#include "utils/json_text.h"
#include "utils/json_value.h"
#include "utils/result.h"

#include <algorithm>
#include <bit>
#include <boost/describe/members.hpp>
#include <boost/mp11/algorithm.hpp>
#include <concepts>
#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

namespace velith::json {

// Reads a JSON text (RFC 8259) in one pass, without building a tree, so that passwords are copied only to
// where they belong. After the first failure everything returns false, and error() tells why.
class Reader {
  public:
    // Holds pointers into the text and no copy, so the text must outlive the reader, its copies
    // and the views that skip() gives.
    explicit Reader(std::string_view text) : begin_(text.data()), at_(begin_), end_(begin_ + text.size()) {}

    enum class Kind { null, boolean, number, text, array, object, none };
    Kind next();

    bool read_null();
    bool read_boolean(bool& value);

    using Number = std::variant<std::int64_t, std::uint64_t, double>;
    // Gives int64 where the number fits, uint64 only above that, and double for a fraction, an
    // exponent or a whole number beyond 64 bits.
    bool read_number(Number& value);

    template <class Text>
    bool read_text(Text& text) {
        std::size_t most = 0;
        if (!measure_text(most))
            return false;
        Text decoded; // gets its room at once, so that no part of a secret stays behind in a smaller block
        decoded.resize(most);
        decoded.resize(decode_text(decoded.data()));
        // The length is 0 for an empty text as well as after a failure, so failed() decides.
        // `text` keeps its old content when reading fails.
        if (failed())
            return false;
        text = std::move(decoded);
        return true;
    }

    // After begin_…, read one element or member each time that next_… says that there is one.
    bool begin_array();
    // False means the end or a failure: ask failed() after the loop.
    bool next_element();
    bool begin_object();
    bool next_member(std::string& key);

    // Passes over one value and gives its text.
    bool skip(std::string_view* text = nullptr);
    // Ends the reading: fails unless only white space is left.
    bool finish();

    // Returns false so that callers can pass it on. The message must not be empty, as an empty one
    // counts as no failure.
    bool fail(std::string error);
    // "invalid type: FOUND, expected WANTED"
    bool wrong_type(std::string_view wanted);

    const std::string& error() const { return error_; }

    bool failed() const { return !error_.empty(); }

    std::string take_error() { return std::move(error_); }

  private:
    void skip_space();
    bool syntax_error();
    bool literal(std::string_view word);
    bool measure_text(std::size_t& most);
    std::size_t decode_text(char* out);
    bool enter();

    const char* begin_;
    const char* at_;
    const char* end_;
    std::string error_;
    int depth_ = 0;
    bool first_ = false; // the next element or member is the first one
};

std::string quoted_choices(std::span<const std::string_view> words);

template <class T>
concept Described = boost::describe::has_describe_members<T>::value;

// Members of the record and of those it inherits from, in declared order.
template <class T>
using MembersOf =
    boost::describe::describe_members<T, boost::describe::mod_public | boost::describe::mod_inherited>;

// A key that is a C++ keyword has a member with a trailing underscore: private_.
constexpr std::string_view key_of(std::string_view member) {
    return member.substr(0, member.size() - member.ends_with('_'));
}

template <class T>
struct ReadAs; // read(Reader&, T&); specialise for types that are written in a way of their own

template <class T>
bool read_value(Reader& reader, T& value) {
    return ReadAs<T>::read(reader, value);
}

// Types that read_members() lets go without a key; the member then keeps the value it had. This is
// about an absent key, not about null: OmittedWhenEmpty and Defaulted hand a null on to the type
// inside.
template <class T>
inline constexpr bool may_be_missing = false;
template <class T>
inline constexpr bool may_be_missing<std::optional<T>> = true;
template <class T>
inline constexpr bool may_be_missing<Omitted<T>> = true;
template <class T>
inline constexpr bool may_be_missing<OmittedWhenEmpty<T>> = true;
template <class T>
inline constexpr bool may_be_missing<Defaulted<T>> = true;

template <class T>
constexpr std::string_view integer_name() {
    constexpr std::string_view names[] = {"i8", "i16", "i32", "i64", "u8", "u16", "u32", "u64"};
    // The trailing zeros of the size give the place: an unsigned type of 4 bytes has 2 of them,
    // and 4 + 2 is u32.
    return names[(std::is_unsigned_v<T> ? 4 : 0) + std::countr_zero(sizeof(T))];
}

bool read_integer(Reader& reader, std::int64_t least, std::uint64_t most, std::string_view name,
                  Reader::Number& out);

// bool is an integral type as well; this full specialisation goes before the constrained one
// below.
template <>
struct ReadAs<bool> {
    static bool read(Reader& reader, bool& value) { return reader.read_boolean(value); }
};

template <class T>
    requires std::is_integral_v<T>
struct ReadAs<T> {
    static bool read(Reader& reader, T& value) {
        Reader::Number number;
        // One bound is signed and the other unsigned, so that the pair can hold the least i64 and
        // the most u64. 300 for a u8 fails here with: invalid value: integer `300`, expected u8.
        if (!read_integer(reader, std::numeric_limits<T>::min(), std::numeric_limits<T>::max(),
                          integer_name<T>(), number))
            return false;
        std::visit([&](auto found) { value = static_cast<T>(found); }, number);
        return true;
    }
};

// A length or count. It is a type of its own since errors name it differently from other 64-bit numbers.
struct Length {
    std::size_t value = 0;

    operator std::size_t() const { return value; }
};

template <>
struct ReadAs<Length> {
    static bool read(Reader& reader, Length& length);
};

template <>
struct ReadAs<double> {
    static bool read(Reader& reader, double& value);
};

template <class T>
    requires std::is_same_v<T, std::string> || std::is_same_v<T, WipedString> ||
             std::is_same_v<T, SecureString>
struct ReadAs<T> {
    static bool read(Reader& reader, T& value) {
        // Without this question read_text() would call a number malformed JSON instead of a wrong
        // type.
        if (reader.next() != Reader::Kind::text)
            return reader.wrong_type("a string");
        return reader.read_text(value);
    }
};

template <>
struct ReadAs<Value> {
    static bool read(Reader& reader, Value& value);
};

template <>
struct ReadAs<JsonText> {
    static bool read(Reader& reader, JsonText& value) {
        std::string_view text;
        if (!reader.skip(&text))
            return false;
        value.text = text;
        return true;
    }
};

template <>
struct ReadAs<std::monostate> {
    static bool read(Reader& reader, std::monostate&) {
        return reader.next() == Reader::Kind::null ? reader.read_null() : reader.wrong_type("unit");
    }
};

template <class Optional>
    requires std::is_base_of_v<std::optional<typename Optional::value_type>, Optional>
struct ReadAs<Optional> {
    static bool read(Reader& reader, Optional& value) {
        if (reader.next() == Reader::Kind::null) {
            value = std::nullopt;
            return reader.read_null();
        }
        typename Optional::value_type inner{};
        if (!read_value(reader, inner))
            return false;
        value.emplace(std::move(inner));
        return true;
    }
};

template <class T>
struct ReadAs<OmittedWhenEmpty<T>> {
    static bool read(Reader& reader, OmittedWhenEmpty<T>& value) {
        // The cast picks the reader of T. Without it this function would call itself without end.
        return read_value(reader, static_cast<T&>(value));
    }
};

template <class T>
struct ReadAs<Defaulted<T>> {
    static bool read(Reader& reader, Defaulted<T>& value) { return read_value(reader, value.value); }
};

template <class T>
struct ReadAs<std::unique_ptr<T>> {
    static bool read(Reader& reader, std::unique_ptr<T>& value) {
        // An object is made in each case: null doesn't give an empty pointer but goes to the
        // reader of T.
        value = std::make_unique<T>();
        return read_value(reader, *value);
    }
};

template <class T>
struct ReadAs<std::vector<T>> {
    static bool read(Reader& reader, std::vector<T>& values) {
        if (reader.next() != Reader::Kind::array)
            return reader.wrong_type("a sequence");
        values.clear();
        if (!reader.begin_array())
            return false;
        while (reader.next_element()) {
            // A fresh one for each element, so that members missing in one don't take over those
            // of the last.
            T value{};
            if (!read_value(reader, value))
                return false;
            values.push_back(std::move(value));
        }
        return !reader.failed();
    }
};

template <class T, std::size_t Size>
struct ReadAs<std::array<T, Size>> {
    static bool read(Reader& reader, std::array<T, Size>& values) {
        // Reads all elements before it compares, so the error gives the true count: `[1,2]` for
        // three gives: invalid length 2, expected an array of length 3.
        std::vector<T> all;
        if (!read_value(reader, all))
            return false;
        if (all.size() != Size)
            return reader.fail("invalid length " + std::to_string(all.size()) +
                               ", expected an array of length " + std::to_string(Size));
        std::ranges::move(all, values.begin());
        return true;
    }
};

template <class T>
struct ReadAs<std::map<std::string, T>> {
    static bool read(Reader& reader, std::map<std::string, T>& values) {
        if (reader.next() != Reader::Kind::object)
            return reader.wrong_type("a map");
        values.clear();
        if (!reader.begin_object())
            return false;
        for (std::string key; reader.next_member(key);) {
            T value{};
            if (!read_value(reader, value))
                return false;
            // A repeated key replaces the earlier value: `{"a":1,"a":2}` leaves 2. Records refuse
            // a repeated member.
            values.insert_or_assign(key, std::move(value));
        }
        return !reader.failed();
    }
};

template <class Enum>
    requires std::is_enum_v<Enum>
struct ReadAs<Enum> {
    static bool read(Reader& reader, Enum& value) {
        static_assert(words<Enum>.size() > 0, "give this set its words");
        if (reader.next() != Reader::Kind::text)
            return reader.wrong_type("string or map");
        std::string text;
        if (!reader.read_text(text))
            return false;
        for (const auto& word : words<Enum>)
            if (word.text == text) {
                value = word.value;
                return true;
            }
        std::array<std::string_view, words<Enum>.size()> choices;
        std::ranges::transform(words<Enum>, choices.begin(), [](const auto& word) { return word.text; });
        return reader.fail("unknown variant `" + text + "`, expected " + quoted_choices(choices));
    }
};

// Reads the members of an object in one pass. `ignored` names a tag that was read before.
template <Described T>
bool read_members(Reader& reader, T& record, std::string_view ignored = {}) {
    using Members = MembersOf<T>;
    constexpr std::size_t count = boost::mp11::mp_size<Members>::value;
    // One more than needed, since an array can't have length 0 and a record may have no members.
    bool seen[count + 1] = {};
    if (!reader.begin_object())
        return false;
    for (std::string key; reader.next_member(key);) {
        std::size_t index = 0;
        bool known = false;
        bool ok = true;
        // mp_for_each can't be left early. So `known` turns the rest into mere counting, and
        // `index` keeps in step with the members.
        boost::mp11::mp_for_each<Members>([&](auto member) {
            if (!known && key == key_of(member.name)) {
                known = true;
                if (seen[index])
                    ok = reader.fail("duplicate field `" + key + "`");
                seen[index] = true;
                if (ok)
                    ok = read_value(reader, record.*member.pointer);
            }
            ++index;
        });
        if (!ok)
            return false;
        if (known)
            continue;
        // A record that refuses unknown keys still lets the tag pass. Otherwise the value is
        // checked and passed over by skip().
        if (refuses_unknown<T> && key != ignored) {
            std::vector<std::string_view> names;
            boost::mp11::mp_for_each<Members>([&](auto member) { names.push_back(key_of(member.name)); });
            return reader.fail("unknown field `" + key + "`, expected " + quoted_choices(names));
        }
        if (!reader.skip())
            return false;
    }
    // next_member() also returns false on a syntax error. In `{"a":1` every field of a record with
    // just `a` was seen, and without this question the function would return true.
    if (reader.failed())
        return false;
    std::size_t index = 0;
    bool complete = true;
    boost::mp11::mp_for_each<Members>([&](auto member) {
        using Type = std::remove_cvref_t<decltype(record.*member.pointer)>;
        // The index is counted in the first condition, as the later ones may not be evaluated.
        if (!seen[index++] && !may_be_missing<Type> && complete)
            complete = reader.fail("missing field `" + std::string(key_of(member.name)) + "`");
    });
    return complete;
}

template <Described T>
    requires(!std::is_enum_v<T>)
struct ReadAs<T> {
    static bool read(Reader& reader, T& record) {
        if (reader.next() != Reader::Kind::object)
            return reader.wrong_type("struct " + std::string(type_name<T>()));
        return read_members(reader, record);
    }
};

// Finds the text under `key` of the object that is next, without moving on.
bool peek_tag(Reader reader, std::string_view key, std::string& tag, std::string& error);

template <class... Records>
struct ReadAs<std::variant<Records...>> {
    using Variant = std::variant<Records...>;

    static bool read(Reader& reader, Variant& value) {
        constexpr auto& choice = tags<Variant>;
        // The words have to be in the order of the Records: a word's place becomes the index of
        // the alternative. The check covers the number, not the order.
        static_assert(choice.words.size() == sizeof...(Records), "give these records their tags");
        if (reader.next() != Reader::Kind::object)
            return reader.wrong_type("internally tagged enum " + std::string(choice.name));
        std::string tag;
        std::string error;
        // The first of two passes over the object: the tag may stand behind other members, yet the
        // record's type must be known before they are read.
        if (!peek_tag(reader, choice.key, tag, error))
            return reader.fail(std::move(error));
        auto found = std::ranges::find(choice.words, tag);
        if (found == choice.words.end())
            return reader.fail("unknown variant `" + tag + "`, expected " + quoted_choices(choice.words));
        bool ok = false;
        // Turns the place into a compile-time constant, which emplace() needs. It must be less
        // than the number of records; the return above sees to that.
        boost::mp11::mp_with_index<sizeof...(Records)>(found - choice.words.begin(), [&](auto index) {
            ok = read_members(reader, value.template emplace<index>(), choice.key);
        });
        return ok;
    }
};

template <class T>
Result<T, std::string> read(std::string_view text) {
    Reader reader(text);
    T value{};
    if (!read_value(reader, value) || !reader.finish())
        return Fail(reader.take_error());
    return value;
}

// Reads a record from JSON that was already parsed into a Value.
template <class T, std::same_as<Value> Free> // a call with any other type must not convert it to a Value
Result<T, std::string> read(const Free& value) {
    // Writes the Value out and reads it again, so the same rules and messages hold as for a text.
    // The written text is a temporary that lives until the call returns, so T must not keep views
    // into it.
    return read<T>(write_secret(value).view());
}

} // namespace velith::json
