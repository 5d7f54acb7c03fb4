#pragma once

#include "crypto/types.h"

// The group operations of the curve Edwards25519 (RFC 8032), for verifying proofs. They take all points of
// the curve, also those outside its main subgroup. Their time depends on their input, so they are for public
// values alone.
namespace velith::crypto::edwards25519 {

using Point = std::array<std::uint8_t, 32>;  // compressed, in canonical form
using Scalar = std::array<std::uint8_t, 32>; // with the lowest byte first, below the order of the group

inline constexpr Point identity = {1};

// Both give nothing unless the bytes are the canonical encoding of a point or scalar.
std::optional<Point> decode_point(ByteView bytes);
std::optional<Scalar> decode_scalar(ByteView bytes);

Point subtract(const Point& a, const Point& b);
Point multiply(const Scalar& scalar, const Point& point);
Point multiply_base(const Scalar& scalar);
// Eight times the point. This is the identity for a point of small order.
Point clear_cofactor(const Point& point);

// The hash function that Ed25519 uses.
std::array<std::uint8_t, 64> sha512(ByteView message);

} // namespace velith::crypto::edwards25519
