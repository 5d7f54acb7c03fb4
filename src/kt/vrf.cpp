/*
 * Checks a VRF proof by recomputing its challenge from the key, the label and the proof, and gives
 * an output only if the two challenges match. The label is first mapped to a point of the curve,
 * and all hashes are built by one helper.
 */
#include "kt/vrf.h"

namespace velith::kt::vrf {

namespace {

using namespace crypto::edwards25519;

// The number goes into the hashed message, so that a hash made for one use can't pass for another.
enum class Use : std::uint8_t { encode_to_curve = 1, challenge = 2, proof_to_hash = 3 };

Output hash(Use use, std::initializer_list<ByteView> parts) {
    constexpr std::uint8_t suite = 3;
    Bytes message{suite, static_cast<std::uint8_t>(use)};
    for (const auto part : parts)
        message.insert(message.end(), part.begin(), part.end());
    message.push_back(0);
    return sha512(message);
}

} // namespace

std::optional<Output> verify(ByteView public_key, std::string_view label, ByteView proof) {
    if (proof.size() != 80)
        return std::nullopt;
    // The 80 bytes are a point of 32, a challenge of 16 and a scalar of 32.
    const auto y = decode_point(public_key);
    const auto gamma = decode_point(proof.first(32));
    const auto claimed = proof.subspan(32, 16);
    const auto s = decode_scalar(proof.last(32));
    // A key of small order turns into the identity here and is refused.
    if (!y || clear_cofactor(*y) == identity || !gamma || !s)
        return std::nullopt;
    const auto h = encode_to_curve(*y, label);
    if (!h)
        return std::nullopt;
    // Scalars are little-endian, so the 16 bytes go first and the upper 16 stay zero.
    Scalar c{};
    std::ranges::copy(claimed, c.begin());
    const Point u = subtract(multiply_base(*s), multiply(c, *y));
    const Point v = subtract(multiply(*s, *h), multiply(c, *gamma));
    if (!std::ranges::equal(challenge(*y, *h, *gamma, u, v), claimed))
        return std::nullopt;
    return hash(Use::proof_to_hash, {clear_cofactor(*gamma)});
}

std::optional<Point> encode_to_curve(const Point& public_key, std::string_view label) {
    // Many digests decode to no point, so the counter changes the hash until one does; after 256
    // attempts it gives nothing.
    for (int attempt = 0; attempt <= 255; ++attempt) {
        const std::array counter{static_cast<std::uint8_t>(attempt)};
        const auto digest = hash(Use::encode_to_curve, {public_key, as_bytes(label), counter});
        const auto point = decode_point(ByteView(digest).first(32)).transform(clear_cofactor);
        if (point && *point != identity)
            return point;
    }
    return std::nullopt;
}

Challenge challenge(const Point& y, const Point& h, const Point& gamma, const Point& u, const Point& v) {
    const auto digest = hash(Use::challenge, {y, h, gamma, u, v});
    return *crypto::as_fixed<Challenge>(ByteView(digest).first(16));
}

} // namespace velith::kt::vrf
