/*
 * Moves one cursor over the text and leaves it behind each value that was read. Arrays and objects
 * are entered first and then walked by repeated calls. A failure keeps its message and puts the
 * cursor at the end, so that loops stop by themselves. The free functions build on this: they
 * check ranges, word the errors and look ahead for a tag.
 */
#include "utils/json_reader.h"

#include "utils/json_plain.h"
#include "utils/json_writer.h"
#include "utils/text.h"
#include "utils/utf8.h"

#include <charconv>
#include <cstring>

namespace velith::json {

namespace {

// Arrays and objects may lie 128 deep, and the 129th is refused. Nested values are read by
// recursion, so the limit also bounds the stack.
constexpr int deepest = 128;

std::string describe(const Reader::Number& number) {
    if (auto* real = std::get_if<double>(&number))
        return "floating point `" + number_text(*real) + "`";
    return "integer `" + std::visit([](auto value) { return std::to_string(value); }, number) + "`";
}

std::string describe(const WipedString& text) {
    std::string out = "string ";
    write_text(out, text.view());
    return out;
}

// A whole number stays exact where it fits into 64 bits. Nothing when the number is too large.
std::optional<Reader::Number> number_in(std::string_view text, bool is_real) {
    const char* const end = text.data() + text.size();
    // Signed comes first, which leaves the unsigned form to numbers above its range.
    // 9223372036854775808 is one too large for int64 and becomes uint64; 18446744073709551616 fits
    // neither and becomes a double.
    std::int64_t integer = 0;
    if (!is_real && std::from_chars(text.data(), end, integer).ec == std::errc())
        return integer;
    std::uint64_t large = 0;
    if (!is_real && text[0] != '-' && std::from_chars(text.data(), end, large).ec == std::errc())
        return large;
    double number = 0;
    if (std::from_chars(text.data(), end, number).ec != std::errc()) {
        // A number too small for a double becomes zero.
        number = std::strtod(std::string(text).c_str(), nullptr);
        // from_chars has the same error for too large and too small. strtod tells them apart:
        // 1e400 gives infinity and is refused, 1e-400 gives about 0 and stays.
        if (std::abs(number) > 1)
            return std::nullopt;
    }
    return number;
}

// Reads what follows a backslash in a text, and moves `at` on.
bool read_escape(const char*& at, const char* end, std::uint32_t& code) {
    const auto hex = [&](std::uint32_t& unit) {
        if (end - at < 4)
            return false;
        // from_chars is content with fewer digits, so the end is compared as well: in 12x4 it
        // stops behind the 2.
        const auto [last, problem] = std::from_chars(at, at + 4, unit, 16);
        if (problem != std::errc() || last != at + 4)
            return false;
        at += 4;
        return true;
    };
    // There is a character here: measure_text() steps over a backslash together with what follows,
    // and found the closing quote after both.
    const char escape = *at++;
    constexpr std::string_view names = "\"\\/bfnrt";
    constexpr std::string_view meanings = "\"\\/\b\f\n\r\t";
    if (const auto index = names.find(escape); index != names.npos) {
        code = static_cast<unsigned char>(meanings[index]);
        return true;
    }
    if (escape != 'u' || !hex(code))
        return false;
    // Outside the surrogates a unit is a character by itself. Inside, a high half must come first,
    // and a second escape with the low half must follow.
    if (code < 0xD800 || code >= 0xE000)
        return true;
    std::uint32_t low = 0;
    if (code >= 0xDC00 || end - at < 6 || at[0] != '\\' || at[1] != 'u')
        return false;
    at += 2;
    if (!hex(low) || low < 0xDC00 || low > 0xDFFF)
        return false;
    // D83D and DE00, for example, give 10000 + F400 + 200 = 1F600, all in hex.
    code = 0x10000 + ((code - 0xD800) << 10) + (low - 0xDC00);
    return true;
}

} // namespace

void Reader::skip_space() {
    while (at_ < end_ && (*at_ == ' ' || *at_ == '\n' || *at_ == '\t' || *at_ == '\r'))
        ++at_;
}

// Keeps the first message, as later ones follow from it. With the cursor at the end, next() gives
// none and further reads fail too.
bool Reader::fail(std::string error) {
    if (error_.empty())
        error_ = std::move(error);
    at_ = end_;
    return false;
}

bool Reader::syntax_error() {
    if (at_ >= end_)
        return fail("unexpected end of the JSON text");
    return fail("malformed JSON at byte " + std::to_string(at_ - begin_));
}

// Judges by one character: `nul` counts as null here, and read_null() refuses it. The cursor stays
// before the value, so the question may be repeated.
Reader::Kind Reader::next() {
    skip_space();
    if (at_ >= end_)
        return Kind::none;
    switch (*at_) {
    case 'n': return Kind::null;
    case 't':
    case 'f': return Kind::boolean;
    case '"': return Kind::text;
    case '[': return Kind::array;
    case '{': return Kind::object;
    default: return *at_ == '-' || text::is_digit(*at_) ? Kind::number : Kind::none;
    }
}

bool Reader::literal(std::string_view word) {
    if (std::string_view(at_, end_).substr(0, word.size()) != word)
        return syntax_error();
    at_ += word.size();
    return true;
}

bool Reader::read_null() {
    skip_space();
    return literal("null");
}

bool Reader::read_boolean(bool& value) {
    if (next() != Kind::boolean)
        return wrong_type("a boolean");
    value = *at_ == 't';
    return literal(value ? "true" : "false");
}

bool Reader::read_number(Number& value) {
    skip_space();
    const char* start = at_;
    const char* at = at_;
    auto digits = [&] {
        const char* first = at;
        while (at < end_ && text::is_digit(*at))
            ++at;
        return at > first;
    };
    if (at < end_ && *at == '-')
        ++at;
    const char* whole = at;
    if (!digits() || (*whole == '0' && at - whole > 1))
        return syntax_error();
    bool real = false;
    if (at < end_ && *at == '.') {
        real = true;
        ++at;
        if (!digits())
            return syntax_error();
    }
    if (at < end_ && (*at == 'e' || *at == 'E')) {
        real = true;
        ++at;
        if (at < end_ && (*at == '+' || *at == '-'))
            ++at;
        if (!digits())
            return syntax_error();
    }
    at_ = at;
    const auto number = number_in({start, at}, real);
    if (!number)
        return fail("number out of range");
    value = *number;
    return true;
}

bool Reader::measure_text(std::size_t& most) {
    skip_space();
    if (at_ >= end_ || *at_ != '"')
        return syntax_error();
    const char* at = at_ + 1;
    while (at < end_ && *at != '"') {
        const std::size_t plain = plain_length({at, end_});
        at += plain ? plain : *at == '\\' ? 2 : 1;
    }
    if (at >= end_)
        return fail("unexpected end of the JSON text");
    most = at - at_ - 1;
    return true;
}

// Needs measure_text() before it: the loop relies on a closing quote and on room for the measured
// length at `out`. Returns 0 on failure as for an empty text, so the caller has to ask failed().
std::size_t Reader::decode_text(char* out) {
    char* start = out;
    ++at_;
    while (*at_ != '"') {
        if (*at_ != '\\') {
            const std::string_view rest(at_, end_);
            const std::size_t plain = plain_length(rest);
            const std::size_t length = plain ? plain : utf8_length(rest);
            // No length means that the bytes aren't UTF-8. Control characters are refused too, as
            // JSON has them in escapes only.
            if (!length || static_cast<unsigned char>(*at_) < 0x20)
                return syntax_error(), 0;
            std::memcpy(out, at_, length);
            out += length;
            at_ += length;
            continue;
        }
        ++at_;
        std::uint32_t code = 0;
        if (!read_escape(at_, end_, code))
            return syntax_error(), 0;
        out = put_utf8(out, code);
    }
    ++at_;
    return out - start;
}

bool Reader::enter() {
    ++at_;
    // One flag serves all depths: the first next_element() or next_member() takes it back before a
    // nested value can set it.
    first_ = true;
    return ++depth_ <= deepest || fail("recursion limit exceeded");
}

bool Reader::begin_array() {
    if (next() != Kind::array)
        return wrong_type("a sequence");
    return enter();
}

bool Reader::next_element() {
    skip_space();
    if (at_ >= end_)
        return syntax_error();
    // Taken back before the bracket is looked at. Otherwise the empty array in `[[] 1]` would
    // leave it set, and the outer one would miss the lacking comma.
    bool first = std::exchange(first_, false);
    if (*at_ == ']') {
        ++at_;
        --depth_;
        return false;
    }
    if (first)
        return true;
    if (*at_ != ',')
        return syntax_error();
    ++at_;
    return next() != Kind::none || syntax_error();
}

bool Reader::begin_object() {
    if (next() != Kind::object)
        return wrong_type("a map");
    return enter();
}

bool Reader::next_member(std::string& key) {
    skip_space();
    if (at_ >= end_)
        return syntax_error();
    bool first = std::exchange(first_, false);
    if (*at_ == '}') {
        ++at_;
        --depth_;
        return false;
    }
    if (!first) {
        if (*at_ != ',')
            return syntax_error();
        ++at_;
    }
    // Demands a quote, so `{"a":1,}` fails here. Repeated keys are handed out as they come.
    if (!read_text(key))
        return false;
    skip_space();
    if (at_ >= end_ || *at_ != ':')
        return syntax_error();
    ++at_;
    return next() != Kind::none || syntax_error();
}

bool Reader::skip(std::string_view* text) {
    Kind kind = next();
    const char* start = at_;
    bool ok = true;
    switch (kind) {
    case Kind::null: ok = read_null(); break;
    // The value lands in `ok` too, but the result is assigned later and counts.
    case Kind::boolean: ok = read_boolean(ok); break;
    case Kind::number: {
        Number number;
        ok = read_number(number);
        break;
    }
    case Kind::text: {
        // ASCII without escapes is passed over at once: there is nothing to check or to decode.
        const char* behind = at_ + 1 + plain_length({at_ + 1, end_});
        if (behind < end_ && *behind == '"') {
            at_ = behind + 1;
            break;
        }
        WipedString passed;
        ok = read_text(passed);
        break;
    }
    case Kind::array:
        ok = begin_array();
        while (ok && next_element())
            ok = skip();
        break;
    case Kind::object:
        ok = begin_object();
        for (std::string key; ok && next_member(key);)
            ok = skip();
        break;
    case Kind::none: return syntax_error();
    }
    // next_element() and next_member() return false at a syntax error as at the end, with `ok`
    // still true, so failed() is asked as well.
    if (!ok || failed())
        return false;
    if (text)
        *text = std::string_view(start, at_);
    return true;
}

bool Reader::finish() {
    if (failed())
        return false;
    skip_space();
    return at_ == end_ || fail("trailing characters behind the JSON text");
}

// Must be called with the cursor before the offending value, since it reads numbers and texts to
// describe them. The number 5 in place of a string gives: invalid type: integer `5`, expected a
// string.
bool Reader::wrong_type(std::string_view wanted) {
    if (failed())
        return false;
    std::string found;
    switch (next()) {
    case Kind::null: found = "null"; break;
    case Kind::boolean: found = *at_ == 't' ? "boolean `true`" : "boolean `false`"; break;
    case Kind::number: {
        Number number;
        if (!read_number(number))
            return false;
        found = describe(number);
        break;
    }
    case Kind::text: {
        WipedString text;
        if (!read_text(text))
            return false;
        found = describe(text);
        break;
    }
    case Kind::array: found = "sequence"; break;
    case Kind::object: found = "map"; break;
    case Kind::none: return syntax_error();
    }
    return fail("invalid type: " + found + ", expected " + std::string(wanted));
}

std::string quoted_choices(std::span<const std::string_view> words) {
    auto quoted = [](std::string_view word) { return "`" + std::string(word) + "`"; };
    if (words.size() == 1)
        return quoted(words[0]);
    if (words.size() == 2)
        return quoted(words[0]) + " or " + quoted(words[1]);
    std::string all = "one of ";
    for (std::size_t i = 0; i < words.size(); ++i)
        all += (i ? ", " : "") + quoted(words[i]);
    return all;
}

bool read_integer(Reader& reader, std::int64_t least, std::uint64_t most, std::string_view name,
                  Reader::Number& number) {
    if (reader.next() != Reader::Kind::number)
        return reader.wrong_type(name);
    if (!reader.read_number(number))
        return false;
    if (std::holds_alternative<double>(number))
        return reader.fail("invalid type: " + describe(number) + ", expected " + std::string(name));
    // The cmp functions compare by value across signs; with plain operators -1 would turn into a
    // huge unsigned number. They take no double, so the number first goes into a variant without
    // one.
    bool fits = std::visit(
        [&](auto value) { return std::cmp_greater_equal(value, least) && std::cmp_less_equal(value, most); },
        std::holds_alternative<std::int64_t>(number)
            ? std::variant<std::int64_t, std::uint64_t>(std::get<0>(number))
            : std::variant<std::int64_t, std::uint64_t>(std::get<1>(number)));
    return fits || reader.fail("invalid value: " + describe(number) + ", expected " + std::string(name));
}

bool ReadAs<Length>::read(Reader& reader, Length& length) {
    Reader::Number number;
    if (!read_integer(reader, 0, std::numeric_limits<std::size_t>::max(), "usize", number))
        return false;
    std::visit([&](auto value) { length.value = static_cast<std::size_t>(value); }, number);
    return true;
}

// Whole numbers are taken too: 3 gives 3.0, and beyond 2^53 the nearest double.
bool ReadAs<double>::read(Reader& reader, double& value) {
    if (reader.next() != Reader::Kind::number)
        return reader.wrong_type("f64");
    Reader::Number number;
    if (!reader.read_number(number))
        return false;
    std::visit([&](auto found) { value = static_cast<double>(found); }, number);
    return true;
}

// Works on a copy of the reader, so the caller's cursor stays before the object. It walks on after
// the tag was found, to notice a second one; a syntax error anywhere in the object thus shows here
// first.
bool peek_tag(Reader reader, std::string_view key, std::string& tag, std::string& error) {
    bool found = false;
    reader.begin_object();
    for (std::string name; reader.next_member(name);) {
        if (name != key) {
            reader.skip();
        } else if (std::exchange(found, true)) {
            reader.fail("duplicate field `" + name + "`");
        } else if (reader.next() != Reader::Kind::text) {
            reader.wrong_type("a string");
        } else {
            reader.read_text(tag);
        }
    }
    if (!found)
        reader.fail("missing field `" + std::string(key) + "`");
    error = reader.take_error();
    return error.empty();
}

} // namespace velith::json
