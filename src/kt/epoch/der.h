#pragma once

#include "utils/bytes.h"

#include <optional>

// As much of PEM (RFC 7468) and DER (X.690) as it takes to remove an extension from a certificate and leave
// all other content as it was. Whatever is malformed gives nothing.
namespace velith::kt::epoch {

inline constexpr std::uint8_t sequence_tag = 0x30;

// The blocks labelled CERTIFICATE, in their order.
std::optional<std::vector<Bytes>> read_pem_certificates(std::string_view text);

// The elements that follow one another in the content, each with its tag and length.
std::optional<std::vector<ByteView>> children(ByteView content);
// What stands behind the tag and length of one whole element.
std::optional<ByteView> content_of(ByteView element, std::uint8_t tag = sequence_tag);
Bytes wrap(std::uint8_t tag, ByteView content);

} // namespace velith::kt::epoch
