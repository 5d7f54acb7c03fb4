#include "agents/terminal/terminal_codes.h"

#include "utils/text.h"
#include "utils/utf8.h"

namespace velith::agents {

namespace {

constexpr char escape = 0x1B;
constexpr char bell = 0x07;

// Whether the output ends before its first character does.
bool is_cut_off(std::string_view rest) {
    if (rest.empty())
        return true;
    if (const auto lead = static_cast<unsigned char>(rest[0]); lead < 0xC2 || lead > 0xF4)
        return false;
    const auto step = first_code_point(rest);
    return step.code_point == invalid_utf8 && step.length == rest.size();
}

// The functions below go by bytes: all that they look for is ASCII, which is never part of another character.
// Each gives the end of what it skips, or null when the output ends first.
const char* skip_character(const char* at, const char* end) {
    std::string_view rest(at, end);
    if (is_cut_off(rest))
        return nullptr;
    text::take(rest);
    return end - rest.size();
}

const char* skip_control_sequence(const char* at, const char* end) {
    for (; at != end; ++at)
        if (*at >= 0x40 && *at <= 0x7E)
            return at + 1;
    return nullptr;
}

const char* skip_string(const char* at, const char* end) {
    while (at != end)
        if (const char c = *at++; c == bell || (c == escape && at != end && *at++ == '\\'))
            return at;
    return nullptr;
}

// Skips an escape sequence from behind its escape character.
const char* skip_sequence(const char* at, const char* end) {
    if (at == end)
        return nullptr;
    if (*at == '[')
        return skip_control_sequence(at + 1, end);
    if (std::string_view("]PX^_").contains(*at))
        return skip_string(at + 1, end);
    return skip_character(std::string_view("#%()*+-./").contains(*at) ? at + 1 : at, end);
}

// Whether a sequence is what a terminal reports, such as its colours or a click. The others are keys, such as
// the arrows, and the marks around a paste.
bool is_report(std::string_view sequence) {
    constexpr std::string_view ends_of_keys = "ABCDFH~";
    return sequence.starts_with("\x1B]") || sequence.starts_with("\x1BP") ||
           (sequence.starts_with("\x1B[") && !ends_of_keys.contains(sequence.back()));
}

} // namespace

std::string strip_terminal_codes(std::string_view output) {
    // It is stripped in place: what is kept is never longer than what was read.
    auto text = text::to_utf8(output);
    auto* kept = text.data();
    for (const char *at = kept, *end = at + text.size(); at && at != end;) {
        const auto byte = static_cast<unsigned char>(*at++);
        if (byte == escape)
            at = skip_sequence(at, end);
        else if (byte == 0xC2 && static_cast<unsigned char>(*at) <= 0x9F) // U+0080 to U+009F
            ++at;
        else if ((byte >= ' ' && byte != 0x7F) || byte == '\t' || byte == '\n')
            *kept++ = static_cast<char>(byte);
    }
    text.resize(kept - text.data());
    return text;
}

std::size_t finished_length(std::string_view output) {
    std::size_t plain = 0; // where the last sequence ends
    for (std::size_t at; (at = output.find(escape, plain)) != output.npos;) {
        const auto* behind = skip_sequence(output.data() + at + 1, output.data() + output.size());
        if (!behind)
            return at;
        plain = behind - output.data();
    }
    constexpr std::size_t longest_cut_off = 3;
    for (auto at = output.size() - std::min(output.size() - plain, longest_cut_off); at < output.size(); ++at)
        if (is_cut_off(output.substr(at)))
            return at;
    return output.size();
}

std::optional<bool> leaves_line_unfinished(std::string_view sent) {
    constexpr std::string_view line_ends = "\r\n\x03\x15"; // Enter, Ctrl-J, Ctrl-C and Ctrl-U
    // Ctrl-D deletes a character, or ends the input if the line is empty. Ctrl-L clears the screen around it.
    constexpr std::string_view keeps_line = "\x04\x0C";
    std::optional<bool> is_unfinished;
    while (!sent.empty()) {
        const auto* end = sent.data() + 1;
        if (sent[0] == escape)
            end = skip_sequence(end, sent.data() + sent.size());
        const auto key = sent.substr(0, end ? end - sent.data() : sent.size());
        // The last key tells. After a paste that is its end mark: a shell takes the Enters in it for text.
        if (!keeps_line.contains(key) && !is_report(key))
            is_unfinished = !line_ends.contains(key);
        sent.remove_prefix(key.size());
    }
    return is_unfinished;
}

} // namespace velith::agents
