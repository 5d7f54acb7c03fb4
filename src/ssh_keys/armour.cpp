/*
 * Turns key bytes into labelled Base64 text and back, and copes with text that arrived in poor
 * shape. read_armour is strict about first line, last line and line length, while
 * normalize_openssh_pem rebuilds such lines from a looser text and private_armour finds the
 * private key behind other blocks. Both directions build their marker lines with begin_line and
 * end_line, so what is written here can be read here.
 */
#include "ssh_keys/armour.h"

#include "utils/base64.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::ssh::keys {

namespace {

// The longest Base64 line that MIME allows.
constexpr std::size_t longest_line = 76;

std::string begin_line(std::string_view label) {
    return std::string("-----BEGIN ").append(label).append("-----");
}

std::string end_line(std::string_view label) {
    return std::string("-----END ").append(label).append("-----");
}

// Lines hold 64 characters: a body of 150 gives lines of 64, 64 and 22. An empty body gives the
// two marker lines alone.
SecureString wrap(std::string_view body, std::string_view label) {
    SecureString text(begin_line(label));
    text.append("\n");
    for (; !body.empty(); body.remove_prefix(std::min<std::size_t>(64, body.size())))
        text.append(body.substr(0, 64)).append("\n");
    text.append(end_line(label)).append("\n");
    return text;
}

} // namespace

Result<crypto::SecureBytes, std::string> read_armour(std::string_view text, std::string_view label) {
    auto lines = text::split(text::trim_end(text), '\n');
    for (auto& line : lines)
        if (line.ends_with('\r'))
            line.remove_suffix(1);
    // The size comes first, because a single line can't be both the first and the last one.
    if (lines.size() < 2 || lines.front() != begin_line(label) || lines.back() != end_line(label))
        return Fail("no " + std::string(label) + " from its first to its last line");
    SecureString body;
    for (std::size_t i = 1; i + 1 < lines.size(); ++i) {
        if (lines[i].size() > longest_line)
            return Fail(std::string("a line is too long"));
        body.append(lines[i]);
    }
    auto bytes = base64::decode<crypto::SecureBytes>(body.view());
    if (!bytes)
        return Fail(bytes.error().detail());
    return std::move(*bytes);
}

SecureString write_armour(ByteView bytes, std::string_view label) {
    return wrap(base64::encode<SecureString>(bytes).view(), label);
}

SecureString normalize_openssh_pem(std::string_view text) {
    const auto first_line = begin_line(openssh_label);
    const auto begin = text.find(first_line);
    const auto end = text.find(end_line(openssh_label));
    // Without both markers there is nothing to rebuild from, so the caller gets its text back and
    // the error of the next parse.
    if (begin == text.npos || end == text.npos)
        return SecureString(text);
    // An END line in front of the BEGIN line would make the length wrap around, so that case
    // yields an empty body.
    const auto body = begin + first_line.size();
    return wrap(squeeze(body < end ? text.substr(body, end - body) : "").view(), openssh_label);
}

std::optional<Armour> private_armour(std::string_view text) {
    constexpr std::string_view begin = "-----BEGIN ";
    constexpr std::string_view dashes = "-----";
    // Each turn steps over one block whose label doesn't end in "PRIVATE KEY". Anything but white
    // space between blocks ends the search. The result points into the caller's text, which has to
    // outlive it.
    while ((text = text::trim_start(text)).starts_with(begin)) {
        text.remove_prefix(begin.size());
        const auto label = text.substr(0, text.find(dashes));
        // Without closing dashes the label is all the remaining text, and adding their length
        // would go past its end.
        text.remove_prefix(std::min(label.size() + dashes.size(), text.size()));
        const auto last_line = end_line(label);
        const auto end = std::min(text.find(last_line), text.size());
        if (label.ends_with("PRIVATE KEY"))
            return Armour{label, text.substr(0, end)};
        text.remove_prefix(std::min(end + last_line.size(), text.size()));
    }
    return std::nullopt;
}

SecureString squeeze(std::string_view text) {
    SecureString squeezed;
    squeezed.reserve(text.size());
    for (const auto word : text::split_words(text))
        squeezed.append(word);
    return squeezed;
}

} // namespace velith::ssh::keys
