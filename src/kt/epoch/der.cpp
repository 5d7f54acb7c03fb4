/*
 * Splits PEM text into certificates and DER into elements, and puts elements together again.
 * Reading gives views into the caller's bytes, which must outlive them; decoded PEM blocks and
 * wrapped elements are new buffers. Both children and content_of rest on one parser, which checks
 * the length of the first element against the bytes at hand.
 */
#include "kt/epoch/der.h"

#include "utils/base64.h"
#include "utils/text.h"

#include <bit>

namespace velith::kt::epoch {

namespace {

// Both views point into the input. The whole starts at the tag, the content behind the length.
struct Element {
    ByteView whole;
    ByteView content;
};

std::optional<Element> first_element(ByteView bytes) {
    // Refuses the indefinite length 0x80, which DER forbids, and lengths of more than three bytes.
    // So a length is at most 16,777,215 and can't overflow.
    if (bytes.size() < 2 || bytes[1] == 0x80 || bytes[1] > 0x83)
        return std::nullopt;
    // For 30 82 01 2C there are two length bytes, the header is 4 bytes long and the content 1 ×
    // 256 + 44 = 300.
    const std::size_t length_bytes = bytes[1] < 0x80 ? 0 : bytes[1] - 0x80;
    const std::size_t header = 2 + length_bytes;
    if (bytes.size() < header)
        return std::nullopt;
    std::size_t length = length_bytes ? 0 : bytes[1];
    for (const auto byte : bytes.subspan(2, length_bytes))
        length = length << 8 | byte;
    // The header is known to fit, so this subtraction can't wrap around.
    if (bytes.size() - header < length)
        return std::nullopt;
    return Element{bytes.first(header + length), bytes.subspan(header, length)};
}

} // namespace

std::optional<std::vector<Bytes>> read_pem_certificates(std::string_view text) {
    constexpr std::string_view opening = "-----BEGIN ";
    std::vector<Bytes> certificates;
    std::optional<std::string_view> label; // set only inside a PEM block
    std::string body;
    for (const auto line : text::split(text, '\n')) {
        if (!label) {
            if (!line.starts_with(opening))
                continue;
            const auto rest = line.substr(opening.size());
            if (!rest.contains("-----"))
                return std::nullopt;
            label = rest.substr(0, rest.find('-'));
            body.clear();
        } else if (line.starts_with("-----END ")) {
            auto bytes = base64::decode(body);
            if (!bytes)
                return std::nullopt;
            // Blocks with other labels are left out, but they must still decode.
            if (*label == "CERTIFICATE")
                certificates.push_back(std::move(*bytes));
            label.reset();
        } else {
            // Trimming also removes the carriage return of lines that end in CRLF.
            body += text::trim_end(line);
        }
    }
    // The text ended inside a block, so its last certificate may be cut short.
    if (label)
        return std::nullopt;
    return certificates;
}

std::optional<std::vector<ByteView>> children(ByteView content) {
    std::vector<ByteView> elements;
    // An element takes at least two bytes, so the loop ends. Empty content gives an empty list,
    // not a failure.
    while (!content.empty()) {
        const auto element = first_element(content);
        if (!element)
            return std::nullopt;
        elements.push_back(element->whole);
        content = content.subspan(element->whole.size());
    }
    return elements;
}

std::optional<ByteView> content_of(ByteView element, std::uint8_t tag) {
    const auto found = first_element(element);
    // Bytes behind the element are refused too. Reading the tag is within bounds, as first_element
    // has found at least two bytes.
    if (!found || element[0] != tag || found->whole.size() != element.size())
        return std::nullopt;
    return found->content;
}

Bytes wrap(std::uint8_t tag, ByteView content) {
    Bytes element{tag};
    // For 300 bytes the bit width is 9, which makes two length bytes: 82 01 2C. Five bytes give
    // just 05, and empty content still needs one byte, 00.
    const int length_bytes = std::max<int>(1, (std::bit_width(content.size()) + 7) / 8);
    if (content.size() >= 0x80)
        element.push_back(0x80 + length_bytes);
    for (int byte = length_bytes - 1; byte >= 0; --byte)
        element.push_back(content.size() >> 8 * byte & 0xff);
    element.insert(element.end(), content.begin(), content.end());
    return element;
}

} // namespace velith::kt::epoch
