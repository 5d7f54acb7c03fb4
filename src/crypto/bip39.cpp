/*
 * Writes entropy as words from the list and reads it back. Both directions rest on with_checksum:
 * to_mnemonic cuts its bits into groups of 11, and from_mnemonic puts the groups together again,
 * then computes the checksum anew from the entropy part and compares.
 */
#include "crypto/bip39.h"

#include "crypto/bip39_words.h"
#include "crypto/primitives.h"
#include "utils/text.h"

#include <fmt/core.h>

namespace velith::crypto {

namespace {

constexpr std::size_t bits_per_word = 11;

// Counts from the highest bit of the first byte: index 11 is bit 4 of byte 1.
bool bit(ByteView bytes, std::size_t index) {
    return bytes[index / 8] >> (7 - index % 8) & 1;
}

// The entropy with its checksum: one bit for every four bytes, which never needs more than one byte.
SecureBytes with_checksum(ByteView entropy) {
    SecureBytes bytes(entropy);
    const std::size_t checksum_bits = entropy.size() / 4;
    // For 16 bytes the mask keeps the upper 4 bits of the hash byte; for 32 bytes it keeps all 8.
    // The rest stays zero, which the comparison in from_mnemonic relies on.
    bytes.push_back(sha256(entropy)[0] & 0xff << (8 - checksum_bits));
    return bytes;
}

} // namespace

SecureString to_mnemonic(ByteView entropy) {
    const auto bytes = with_checksum(entropy);
    SecureString text;
    // 16 bytes give 12 words: 132 bits, of which 128 are entropy and 4 checksum.
    for (std::size_t word = 0; word < entropy.size() * 3 / 4; ++word) {
        std::size_t index = 0;
        for (std::size_t i = 0; i < bits_per_word; ++i)
            index = index << 1 | bit(bytes, word * bits_per_word + i);
        text.append(word ? " " : "").append(bip39_words[index]);
    }
    return text;
}

Result<SecureBytes, std::string> from_mnemonic(std::string_view text) {
    const auto normal = text::decompose(text);
    const auto words = text::split_words(normal.view());
    if (words.size() < 12 || words.size() > 24 || words.size() % 3 != 0)
        return Fail(fmt::format("a mnemonic has 12, 15, 18, 21 or 24 words, not {}", words.size()));
    SecureBytes bytes(words.size() / 3 * 4 + 1);
    for (std::size_t word = 0; word < words.size(); ++word) {
        // The search needs the list in sorted order.
        const auto found = std::ranges::lower_bound(bip39_words, words[word]);
        if (found == bip39_words.end() || *found != words[word])
            return Fail(fmt::format("word {} is not in the list", word + 1));
        const std::size_t index = found - bip39_words.begin();
        for (std::size_t i = 0; i < bits_per_word; ++i) {
            const std::size_t at = word * bits_per_word + i;
            // The reverse of bit(). It only sets bits, so the buffer has to start out as zeros.
            bytes[at / 8] |= (index >> (bits_per_word - 1 - i) & 1) << (7 - at % 8);
        }
    }
    SecureBytes entropy(ByteView(bytes).first(bytes.size() - 1));
    if (with_checksum(entropy) != bytes)
        return Fail(std::string("the checksum does not match"));
    return entropy;
}

} // namespace velith::crypto
