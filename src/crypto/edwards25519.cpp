#include "crypto/edwards25519.h"

#include <sodium.h>

namespace velith::crypto::edwards25519 {

namespace {

Point add(const Point& a, const Point& b) {
    Point sum{};
    crypto_core_ed25519_add(sum.data(), a.data(), b.data());
    return sum;
}

} // namespace

std::optional<Point> decode_point(ByteView bytes) {
    const auto point = as_fixed<Point>(bytes);
    // Adding the identity keeps the point but encodes it anew, so an encoding that isn't canonical shows. The
    // library's own test would also refuse points outside the main subgroup.
    Point written;
    if (!point || crypto_core_ed25519_add(written.data(), point->data(), identity.data()) != 0 ||
        written != *point)
        return std::nullopt;
    return point;
}

std::optional<Scalar> decode_scalar(ByteView bytes) {
    const auto scalar = as_fixed<Scalar>(bytes);
    if (!scalar)
        return std::nullopt;
    std::array<std::uint8_t, crypto_core_ed25519_NONREDUCEDSCALARBYTES> wide{};
    std::ranges::copy(*scalar, wide.begin());
    Scalar reduced;
    crypto_core_ed25519_scalar_reduce(reduced.data(), wide.data());
    return reduced == *scalar ? scalar : std::nullopt;
}

Point subtract(const Point& a, const Point& b) {
    Point difference{};
    crypto_core_ed25519_sub(difference.data(), a.data(), b.data());
    return difference;
}

Point multiply(const Scalar& scalar, const Point& point) {
    Point product;
    if (crypto_scalarmult_ed25519_noclamp(product.data(), scalar.data(), point.data()) == 0)
        return product;
    // The fast way refuses a point outside the main subgroup, and a product that is the identity.
    product = identity;
    for (int bit = 255; bit >= 0; --bit) {
        product = add(product, product);
        if (scalar[bit / 8] >> (bit % 8) & 1)
            product = add(product, point);
    }
    return product;
}

Point multiply_base(const Scalar& scalar) {
    Point product;
    const bool is_zero = crypto_scalarmult_ed25519_base_noclamp(product.data(), scalar.data()) != 0;
    return is_zero ? identity : product;
}

Point clear_cofactor(const Point& point) {
    const Point twice = add(point, point);
    const Point four_times = add(twice, twice);
    return add(four_times, four_times);
}

std::array<std::uint8_t, 64> sha512(ByteView message) {
    std::array<std::uint8_t, 64> digest;
    crypto_hash_sha512(digest.data(), message.data(), message.size());
    return digest;
}

} // namespace velith::crypto::edwards25519
