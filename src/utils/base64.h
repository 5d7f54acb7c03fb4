#pragma once

#include "error/crypto_error.h"
#include "utils/result.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Base64 of RFC 4648.
//
// Secrets go straight into their own kind of memory: base64::encode<SecureString>(key),
// base64::decode<SecureBytes>(text).
namespace velith::base64 {

enum class Alphabet : std::uint8_t {
    standard, // with + and /, padded
    url,      // with - and _, without padding
};

constexpr std::size_t encoded_size(std::size_t bytes) {
    return (bytes + 2) / 3 * 4;
}

constexpr std::size_t decoded_size(std::size_t text) {
    return text / 4 * 3 + 2;
}

// These write into a buffer of at least encoded_size or decoded_size, and give how much of it they used.
std::size_t encode_into(char* text, std::span<const std::uint8_t> bytes, Alphabet alphabet);
Result<std::size_t, CryptoError> decode_into(std::uint8_t* bytes, std::string_view text, Alphabet alphabet);

template <class Text = std::string>
Text encode(std::span<const std::uint8_t> bytes, Alphabet alphabet = Alphabet::standard) {
    Text text;
    text.resize(encoded_size(bytes.size()));
    text.resize(encode_into(text.data(), bytes, alphabet));
    return text;
}

// Takes nothing but the one canonical form.
template <class Bytes = std::vector<std::uint8_t>>
Result<Bytes, CryptoError> decode(std::string_view text, Alphabet alphabet = Alphabet::standard) {
    Bytes bytes;
    bytes.resize(decoded_size(text.size()));
    bytes.resize(TRY(decode_into(bytes.data(), text, alphabet)));
    return bytes;
}

template <class Text = std::string>
Text encode_url(std::span<const std::uint8_t> bytes) {
    return encode<Text>(bytes, Alphabet::url);
}

template <class Bytes = std::vector<std::uint8_t>>
Result<Bytes, CryptoError> decode_url(std::string_view text) {
    return decode<Bytes>(text, Alphabet::url);
}

} // namespace velith::base64
