/*
 * Writes texts, numbers and free values as compact JSON, and lays compact JSON out over several
 * lines. write_free takes care of objects itself and gives every other kind to write_value, which
 * comes back to write_free for the elements of an array. The layout works on the finished text
 * alone and knows nothing of the values.
 */
#include "utils/json_writer.h"

#include "utils/json_plain.h"
#include "utils/utf8.h"

#include <charconv>
#include <cmath>

namespace velith::json {

template <class Out>
void write_text(Out& out, std::string_view text) {
    constexpr char digits[] = "0123456789abcdef";
    out += '"';
    std::size_t plain = 0; // from here on the text is still to be copied as it is
    auto flush = [&](std::size_t until) { out.append(text.data() + plain, until - plain); };
    // The bytes that plain_length skips are copied later in one piece. For a"b, the quote flushes
    // a, plain moves past it, and the last flush copies b.
    for (std::size_t i = 0; (i += plain_length(text.substr(i))) < text.size();) {
        auto c = static_cast<unsigned char>(text[i]);
        if (c >= 0x80) {
            const auto [code_point, length] = first_code_point(text.substr(i));
            if (code_point == invalid_utf8) {
                flush(i);
                out += "\xEF\xBF\xBD";
                plain = i + length;
            }
            // A valid character stays in the pending piece, so plain doesn't move.
            i += length;
            continue;
        }
        flush(i);
        plain = ++i;
        out += '\\';
        switch (c) {
        case '"':
        case '\\': out += static_cast<char>(c); break;
        case '\b': out += 'b'; break;
        case '\f': out += 'f'; break;
        case '\n': out += 'n'; break;
        case '\r': out += 'r'; break;
        case '\t': out += 't'; break;
        default:
            out += "u00";
            out += digits[c >> 4];
            out += digits[c & 15];
        }
    }
    flush(text.size());
    out += '"';
}

template void write_text(std::string&, std::string_view);
template void write_text(WipedString&, std::string_view);

std::string number_text(double value) {
    // JSON has no infinity and no NaN.
    if (!std::isfinite(value))
        return "null";
    // The shortest form of a double takes at most 24 characters, so to_chars can't run out of
    // room.
    char buffer[32];
    auto [end, problem] = std::to_chars(buffer, buffer + sizeof buffer, value);
    std::string text(buffer, end);
    // Keeps a whole double apart from an integer: 3 becomes 3.0, while 1e+30 stays.
    if (text.find_first_of(".e") == text.npos)
        text += ".0";
    return text;
}

std::string indented(std::string_view compact) {
    std::string out;
    std::size_t depth = 0;
    const auto new_line = [&] { out.append(1, '\n').append(2 * depth, ' '); };
    for (std::size_t i = 0; i < compact.size(); ++i) {
        const char c = compact[i];
        if (c == '"') {
            const auto start = i++;
            // Brackets and commas inside a text must not change the layout. A backslash takes the
            // next byte with it, so an escaped quote doesn't end the text.
            while (i < compact.size() && compact[i] != '"')
                i += compact[i] == '\\' ? 2 : 1;
            out += compact.substr(start, i + 1 - start);
        } else if (const auto pair = compact.substr(i, 2); pair == "{}" || pair == "[]") {
            out += pair;
            ++i;
        } else if (c == '}' || c == ']') {
            // depth has no sign, so the brackets must be balanced.
            --depth;
            new_line();
            out += c;
        } else {
            out += c;
            depth += c == '{' || c == '[';
            if (c == ':')
                out += ' ';
            else if (c == '{' || c == '[' || c == ',')
                new_line();
        }
    }
    return out;
}

template <class Out>
void write_free(Out& out, const Value& value) {
    std::visit(
        [&](const auto& data) {
            if constexpr (std::is_same_v<std::remove_cvref_t<decltype(data)>, Object>) {
                out += '{';
                bool first = true;
                for (const auto& [key, member] : data) {
                    if (!std::exchange(first, false))
                        out += ',';
                    write_text(out, key);
                    out += ':';
                    write_free(out, member);
                }
                out += '}';
            } else {
                write_value(out, data);
            }
        },
        value.data());
}

template void write_free(std::string&, const Value&);
template void write_free(WipedString&, const Value&);

} // namespace velith::json
