#pragma once

#include "crypto/edwards25519.h"

// ECVRF-EDWARDS25519-SHA512-TAI of RFC 9381, with validation of the public key. The log uses it to give each
// account a place in its tree that others can check but not guess.
namespace velith::kt::vrf {

using crypto::edwards25519::Point;
using Output = std::array<std::uint8_t, 64>;
using Challenge = std::array<std::uint8_t, 16>;

// RFC 9381, section 5.3. Gives nothing when the proof is invalid.
std::optional<Output> verify(ByteView public_key, std::string_view label, ByteView proof);

// RFC 9381, section 5.4.1.1.
std::optional<Point> encode_to_curve(const Point& public_key, std::string_view label);
// RFC 9381, section 5.4.3.
Challenge challenge(const Point& y, const Point& h, const Point& gamma, const Point& u, const Point& v);

} // namespace velith::kt::vrf
