#pragma once

#include "utils/json_reader.h"

#include <string_view>
#include <vector>

// Describes the JSON of a type, for tools that write the type down in another language.
namespace velith::json {

struct Type {
    enum class Kind : std::uint8_t {
        null,
        boolean,
        number,
        text,
        anything,
        bytes,     // Uint8Array, of events that carry no JSON
        list,      // this and the next four have one part: the type inside
        map,       // with texts as keys
        nullable,  // may be absent from what is read
        omitted,   // absent instead of null
        defaulted, // may be absent from what is read, is never null
        words,     // one of a closed set
        record,
        tagged, // one of the parts, told apart by a word under the key `name`
        channel,
    };
    // A function, since records may be recursive.
    using Ref = const Type& (*)();

    struct Member {
        std::string_view name;
        Ref type;
    };

    Kind kind;
    std::string_view name = {};
    std::vector<Ref> parts = {};
    std::vector<Member> members = {};
    std::vector<std::string_view> words = {};
};

// Specialise it for a type with a reader or writer of its own.
template <class T>
inline constexpr Type::Kind kind_of = Type::Kind::null;
template <>
inline constexpr Type::Kind kind_of<Length> = Type::Kind::number;

template <class T>
const Type& type_of();

namespace detail {

// A pointer in a record serves recursion only: its JSON is that of what it points to.
template <class T>
struct RefOf {
    static constexpr Type::Ref ref = &type_of<T>;
};

template <class T>
struct RefOf<std::unique_ptr<T>> : RefOf<T> {};

template <class T>
struct TypeOf {
    static Type make() {
        using enum Type::Kind;
        if constexpr (kind_of<T> != null) {
            return {kind_of<T>};
        } else if constexpr (std::is_void_v<T> || std::is_same_v<T, std::monostate>) {
            return {null};
        } else if constexpr (std::is_same_v<T, bool>) {
            return {boolean};
        } else if constexpr (std::is_arithmetic_v<T>) {
            return {number};
        } else if constexpr (std::is_same_v<T, std::string> || std::is_same_v<T, std::string_view> ||
                             std::is_same_v<T, WipedString> || std::is_same_v<T, SecureString>) {
            return {text};
        } else if constexpr (std::is_same_v<T, Value> || std::is_same_v<T, JsonText>) {
            return {anything};
        } else if constexpr (std::is_enum_v<T>) {
            Type type{words};
            for (const auto& word : json::words<T>)
                type.words.push_back(word.text);
            return type;
        } else {
            static_assert(Described<T>, "say what this type is in JSON: json::kind_of");
            Type type{record, type_name<T>()};
            boost::mp11::mp_for_each<MembersOf<T>>([&](auto member) {
                using Member = std::remove_cvref_t<decltype(std::declval<T>().*member.pointer)>;
                type.members.push_back({key_of(member.name), RefOf<Member>::ref});
            });
            return type;
        }
    }
};

template <Type::Kind kind, class Part>
struct TypeWithPart {
    static Type make() { return {kind, {}, {RefOf<Part>::ref}}; }
};

template <class T>
struct TypeOf<std::optional<T>> : TypeWithPart<Type::Kind::nullable, T> {};

template <class T>
struct TypeOf<Omitted<T>> : TypeWithPart<Type::Kind::omitted, T> {};

template <class T>
struct TypeOf<OmittedWhenEmpty<T>> : TypeWithPart<Type::Kind::omitted, T> {};

template <class T>
struct TypeOf<Defaulted<T>> : TypeWithPart<Type::Kind::defaulted, T> {};

template <class T>
struct TypeOf<std::vector<T>> : TypeWithPart<Type::Kind::list, T> {};

template <class T, std::size_t Size>
struct TypeOf<std::array<T, Size>> : TypeWithPart<Type::Kind::list, T> {};

template <class T>
struct TypeOf<std::map<std::string, T>> : TypeWithPart<Type::Kind::map, T> {};

template <class... Records>
struct TypeOf<std::variant<Records...>> {
    static Type make() {
        constexpr auto& choice = tags<std::variant<Records...>>;
        return {Type::Kind::tagged,
                choice.key,
                {&type_of<Records>...},
                {},
                {choice.words.begin(), choice.words.end()}};
    }
};

} // namespace detail

template <class T>
const Type& type_of() {
    static const Type type = detail::TypeOf<T>::make();
    return type;
}

} // namespace velith::json
