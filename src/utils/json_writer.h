/*
 * Turns C++ values into JSON by type: write_value picks the WriteAs of the value's type, and those
 * for containers and records call write_value again for what is inside. All append to one output,
 * a std::string or a WipedString, which to_text and to_secret_text create. Whether a member
 * appears at all is settled in write_members through is_left_out, before its key is written, so a
 * WriteAs always has to produce a value.
 */
#pragma once

#include "utils/json_reader.h"

// Writes JSON (RFC 8259).
namespace velith::json {

// Writes texts that aren't valid UTF-8 with U+FFFD in place of what is broken.
template <class Out>
void write_text(Out& out, std::string_view text);
// The bodies are in json_writer.cpp, so another kind of output has to be instantiated there too,
// or it won't link.
extern template void write_text(std::string&, std::string_view);
extern template void write_text(WipedString&, std::string_view);

std::string number_text(double value);

template <class Out>
void write_free(Out& out, const Value& value);
extern template void write_free(std::string&, const Value&);
extern template void write_free(WipedString&, const Value&);

template <class T>
struct WriteAs; // write(Out&, const T&); specialise for types that are written in a way of their own

template <class Out, class T>
void write_value(Out& out, const T& value) {
    WriteAs<T>::write(out, value);
}

template <class T>
    requires std::is_arithmetic_v<T>
struct WriteAs<T> {
    template <class Out>
    static void write(Out& out, T value) {
        // bool is arithmetic too and has to be caught first, or std::to_string would write 1 and
        // 0.
        if constexpr (std::is_same_v<T, bool>)
            out += value ? "true" : "false";
        else if constexpr (std::is_integral_v<T>)
            out += std::to_string(value);
        else
            out += number_text(value);
    }
};

template <>
struct WriteAs<Length> {
    template <class Out>
    static void write(Out& out, Length length) {
        out += std::to_string(length.value);
    }
};

template <class T>
    requires std::is_same_v<T, std::string> || std::is_same_v<T, WipedString> ||
             std::is_same_v<T, SecureString> || std::is_same_v<T, std::string_view>
struct WriteAs<T> {
    template <class Out>
    static void write(Out& out, const T& text) {
        write_text(out, std::string_view(text.data(), text.size()));
    }
};

template <>
struct WriteAs<Value> {
    template <class Out>
    static void write(Out& out, const Value& value) {
        write_free(out, value);
    }
};

template <>
struct WriteAs<JsonText> {
    template <class Out>
    static void write(Out& out, const JsonText& value) {
        // Nothing is checked or escaped, so the text has to be one whole JSON value; an empty one
        // would leave a key with nothing after it.
        out.append(value.text.data(), value.text.size());
    }
};

template <>
struct WriteAs<std::monostate> {
    template <class Out>
    static void write(Out& out, std::monostate) {
        out += "null";
    }
};

// Matches std::optional and what derives from it, such as Omitted. An empty Omitted gets here only
// outside a record, say in a list, and is then null.
template <class Optional>
    requires std::is_base_of_v<std::optional<typename Optional::value_type>, Optional>
struct WriteAs<Optional> {
    template <class Out>
    static void write(Out& out, const Optional& value) {
        if (value)
            write_value(out, *value);
        else
            out += "null";
    }
};

template <class T>
struct WriteAs<OmittedWhenEmpty<T>> {
    template <class Out>
    static void write(Out& out, const OmittedWhenEmpty<T>& value) {
        write_value(out, static_cast<const T&>(value));
    }
};

template <class T>
struct WriteAs<Defaulted<T>> {
    template <class Out>
    static void write(Out& out, const Defaulted<T>& value) {
        write_value(out, value.value);
    }
};

template <class T>
struct WriteAs<std::unique_ptr<T>> {
    template <class Out>
    static void write(Out& out, const std::unique_ptr<T>& value) {
        // The pointer is followed without a check, so it must not be null.
        write_value(out, *value);
    }
};

template <class Out, class Range>
void write_array(Out& out, const Range& values) {
    out += '[';
    bool first = true;
    for (const auto& value : values) {
        if (!std::exchange(first, false))
            out += ',';
        write_value(out, value);
    }
    out += ']';
}

template <class T>
struct WriteAs<std::vector<T>> {
    template <class Out>
    static void write(Out& out, const std::vector<T>& values) {
        write_array(out, values);
    }
};

template <class T, std::size_t Size>
struct WriteAs<std::array<T, Size>> {
    template <class Out>
    static void write(Out& out, const std::array<T, Size>& values) {
        write_array(out, values);
    }
};

template <class T>
struct WriteAs<std::map<std::string, T>> {
    template <class Out>
    static void write(Out& out, const std::map<std::string, T>& values) {
        out += '{';
        bool first = true;
        for (const auto& [key, value] : values) {
            if (!std::exchange(first, false))
                out += ',';
            write_text(out, key);
            out += ':';
            write_value(out, value);
        }
        out += '}';
    }
};

template <class Enum>
    requires std::is_enum_v<Enum>
struct WriteAs<Enum> {
    template <class Out>
    static void write(Out& out, Enum value) {
        // A value that words doesn't list comes out as "", since word_of finds nothing.
        write_text(out, word_of(value));
    }
};

// The overloads below are more specialised and win for their types. A plain std::optional ends up
// here, so it is kept and written as null.
template <class T>
bool is_left_out(const T&) {
    return false;
}

template <class T>
bool is_left_out(const Omitted<T>& value) {
    return !value;
}

template <class T>
bool is_left_out(const OmittedWhenEmpty<T>& value) {
    return value.empty();
}

// `first` says whether the next member goes without a comma. It turns false only once a member is
// written, so those left out leave no stray comma.
template <class Out, Described T>
void write_members(Out& out, const T& record, bool first) {
    boost::mp11::mp_for_each<MembersOf<T>>([&](auto member) {
        const auto& value = record.*member.pointer;
        if (is_left_out(value))
            return;
        if (!std::exchange(first, false))
            out += ',';
        // The key is copied unescaped, so it must hold nothing that JSON would escape.
        out += '"';
        out += key_of(member.name);
        out += "\":";
        write_value(out, value);
    });
}

// Enums are kept out, since one that is also Described would match two specialisations.
template <Described T>
    requires(!std::is_enum_v<T>)
struct WriteAs<T> {
    template <class Out>
    static void write(Out& out, const T& record) {
        out += '{';
        write_members(out, record, true);
        out += '}';
    }
};

template <class... Records>
struct WriteAs<std::variant<Records...>> {
    template <class Out>
    static void write(Out& out, const std::variant<Records...>& value) {
        constexpr auto& choice = tags<std::variant<Records...>>;
        out += '{';
        write_text(out, choice.key);
        out += ':';
        // The words must stand in the order of the variant's alternatives.
        write_text(out, choice.words[value.index()]);
        // The tag is already there, so even the first member needs a comma: {"type":"key","id":1}.
        std::visit([&](const auto& record) { write_members(out, record, false); }, value);
        out += '}';
    }
};

template <class T>
std::string to_text(const T& value) {
    std::string out;
    write_value(out, value);
    return out;
}

// Lays out a compact text: one member or element a line, two spaces a level, and no line break at the end.
std::string indented(std::string_view compact);

template <class T>
std::string to_pretty_text(const T& value) {
    return indented(to_text(value));
}

// For records that hold secrets.
template <class T>
WipedString to_secret_text(const T& value) {
    // Grows in a WipedString from the start, so the finished text is never copied out of a
    // std::string.
    WipedString out;
    write_value(out, value);
    return out;
}

} // namespace velith::json
