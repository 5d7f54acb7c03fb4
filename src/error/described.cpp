/*
 * Turns an error's text templates and details into the strings that are logged or shown. `display`
 * and `user_message` differ just in the template they pass to `fill`; `debug` builds its text from
 * the variant and field names instead.
 */
#include "error/described.h"

namespace velith::error {

std::string fill(std::string_view text, const std::vector<std::string>& details) {
    std::string filled;
    std::size_t next = 0;
    for (auto open = text.find('{'); open != text.npos; open = text.find('{')) {
        const auto close = text.find('}', open);
        // A numbered mark leaves `next` alone, so both forms can be mixed. The index is a single
        // digit, and `at` throws when there is no such detail.
        const auto index = close == open + 1 ? next++ : static_cast<std::size_t>(text[open + 1] - '0');
        filled.append(text.substr(0, open)).append(details.at(index));
        text.remove_prefix(close + 1);
    }
    return filled.append(text);
}

std::string Described::display() const {
    return fill(texts_->display, details_);
}

std::string Described::user_message() const {
    return fill(texts_->user.empty() ? texts_->display : texts_->user, details_);
}

std::string Described::debug() const {
    std::string text(texts_->variant);
    if (details_.empty())
        return text;
    // Without field names just the first detail is given: for a wrapped error that is its display
    // text.
    if (texts_->fields[0].empty())
        return text.append("(\"").append(details_[0]).append("\")");
    std::string_view separator = " { ";
    for (std::size_t i = 0; i < details_.size(); ++i) {
        text.append(separator).append(texts_->fields[i]).append(": ").append(details_[i]);
        separator = ", ";
    }
    return text.append(" }");
}

const std::string& Described::detail() const {
    // Static, since a reference to it is returned.
    static const std::string none;
    return details_.empty() ? none : details_.front();
}

} // namespace velith::error
