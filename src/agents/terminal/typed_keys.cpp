#include "agents/terminal/typed_keys.h"

#include "agents/policy/visible_text.h"
#include "utils/text.h"

#include <algorithm>
#include <utility>

namespace velith::agents {

// Ctrl-C, D, L and Z. They add nothing to a line, and Enter keeps its meaning after them.
static constexpr std::string_view passing_keys = "\x03\x04\x0C\x1A";

// Whether a shell waits for more behind these lines, and runs them only then. It may be wrong about a quote
// or a bracket that means nothing in its place.
static bool go_on(std::string_view lines) {
    constexpr std::string_view starts[] = {"for", "while", "until", "select", "if", "case"};
    constexpr std::string_view ends[] = {"done", "fi", "esac"};
    const auto count = [&](char sign) { return std::ranges::count(lines, sign); };
    std::ptrdiff_t blocks = 0;
    for (const auto line : text::split(lines, '\r'))
        for (const auto command : text::split(line, ';'))
            if (const auto words = text::split_words(command); !words.empty())
                blocks += std::ranges::count(starts, words.front()) - std::ranges::count(ends, words.front());
    return blocks > 0 || count('\'') % 2 || count('"') % 2 || count('`') % 2 || count('(') > count(')') ||
           count('{') > count('}') || lines.contains("<<") || lines.ends_with("\\\r") ||
           lines.ends_with("|\r") || lines.ends_with("&&\r");
}

void TypedKeys::add(std::string_view keys) {
    count_ += keys.size();
    sizes_.push_back(keys.size());
    ++open_sendings_;
    std::size_t entered = 0;
    for (const char key : keys) {
        keys_ += key;
        // After some control keys, Enter becomes a part of the line or ends a search, and within a paste
        // (xterm's bracketed paste mode) it is text. The line can then still be edited, and run later.
        if (key == '\r') {
            if (!std::exchange(has_control_, false) && !is_pasting_) {
                open_sendings_ = 1;
                entered = keys_.size();
            }
        } else if (static_cast<unsigned char>(key) < ' ' && !passing_keys.contains(key)) {
            has_control_ = true;
        } else if (keys_.ends_with("\x1B[200~")) {
            is_pasting_ = true;
        } else if (keys_.ends_with("\x1B[201~")) {
            is_pasting_ = false;
        }
    }
    if (entered > 0 && !go_on(std::string_view(keys_).substr(0, entered))) {
        forget(entered);
        is_cut_ = false;
    }
    while (sizes_.size() > std::max(open_sendings_, kept_sendings)) {
        forget(sizes_.front());
        is_cut_ = false;
    }
    if (keys_.size() > most) {
        auto cut = keys_.size() - most;
        while (cut < keys_.size() && (keys_[cut] & 0xC0) == 0x80) // the rest of a character in UTF-8
            ++cut;
        forget(cut);
        is_cut_ = true;
    }
}

void TypedKeys::forget(std::size_t length) {
    keys_.erase(0, length);
    while (length > 0) {
        const auto part = std::min(length, sizes_.front());
        length -= part;
        if ((sizes_.front() -= part) == 0)
            sizes_.pop_front();
    }
}

std::string TypedKeys::shown() const {
    return (is_cut_ ? "⟨earlier keys left out⟩" : "") + visible_input(keys_);
}

} // namespace velith::agents
