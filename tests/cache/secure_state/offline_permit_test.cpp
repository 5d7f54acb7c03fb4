/*
 * Checks verify_offline_permit, which decides whether a signed permit lets a user work offline. It
 * compares the permit with the intended use and the signing key expected for the account, then
 * checks the signature over the message from build_offline_permit_message, and the time of its
 * end. The tests start from one valid permit, change one thing at a time and expect the exact
 * reason for the refusal.
 */
#include "cache/secure_state/offline_permit.h"
#include "crypto/primitives.h"
#include "support/offline_session.h"

#include <gtest/gtest.h>

namespace velith::cache {
namespace {

// A clock that moves only when a test sets it, so the moment of expiry can be hit to the
// millisecond.
struct TestClock : Clock {
    std::int64_t utc_ms() const override { return now; }

    std::int64_t now = 1'700'000'000'000;
};

// The signature belongs to exactly these values and this public key. Whoever changes a signed
// field here must sign again, and adapt the length and hash expected below.
const OfflinePermitRecord permit{
    .version = 1,
    .algorithm = "ed25519",
    .userId = "u1",
    .deviceId = "000102030405060708090a0b0c0d0e0f",
    .expiresAt = 4102444800000,
    .dekVersion = 1,
    .sessionId = "s1",
    .issuedAt = 1700000000000,
    .signingPublicKey = "11qYAYKxCrfVS/7TyWQHOg7hcvPapiMlrwIaaPcHURo=",
    .signature = "yqSKes94R8G6xdTwWe8GNMU0JfVyPUtgdsg5D7fYzz+Efj8wQ1FubImfaF9ErC6L7CtH4Hlns6ZEF1Qobt22BQ==",
};
// What the caller expects of the permit: its user, device, expiry and DEK version. It has to agree
// with the permit above, or each test would stop at a mismatch.
const PermitUse use{"u1", permit.deviceId, permit.expiresAt, 1};

TEST(OfflinePermit, IsSignedAsServersDoIt) {
    const auto message = build_offline_permit_message(permit);
    // Length and hash together fix the message byte for byte. The server signs the same bytes, so
    // a change in layout would invalidate permits already issued.
    EXPECT_EQ(message.size(), 84);
    EXPECT_EQ(to_hex(crypto::sha256(message)),
              "300327cacbb5d4ae5df5c6cbbbb6d1cb068a46c2f195c19ddab9b66c8103eaf6");
    // Ed25519 gives the same signature for the same key and message, so signing again can be
    // compared directly.
    EXPECT_EQ(support::signed_permit(permit).signature, permit.signature);
}

TEST(OfflinePermit, SaysWhyItDoesNotHold) {
    // Copies the valid permit and replaces one field, chosen by a pointer to member.
    const auto with = [](auto member, auto value) {
        auto changed = permit;
        changed.*member = value;
        return changed;
    };
    using Permit = OfflinePermitRecord;

    // The signature isn't renewed in these rows, so a specific message shows that its check comes
    // before that of the signature. A session ID of mere white space, including a no-break space,
    // counts as missing, while " s1" isn't trimmed and fails as a changed message.
    const struct {
        OfflinePermitRecord permit;
        const char* refusal;
    } rows[] = {
        {with(&Permit::version, 2), "Unsupported offline permit version: 2"},
        {with(&Permit::algorithm, "Ed25519"), "Unsupported offline permit algorithm: Ed25519"},
        {with(&Permit::userId, "u2"), "Offline permit user mismatch"},
        {with(&Permit::deviceId, "0"), "Offline permit device mismatch"},
        {with(&Permit::expiresAt, 1), "Offline permit expiry mismatch"},
        {with(&Permit::dekVersion, 2), "Offline permit DEK version mismatch"},
        {with(&Permit::sessionId, " \t\u00a0"), "Offline permit session ID missing"},
        {with(&Permit::signingPublicKey, "AA=="), "Invalid offline permit key length"},
        {with(&Permit::signingPublicKey, "0K7qKg6Is66/vKhwm/e8pDYBmdUEOqFiKZa4dFsLJHA="),
         "Offline permit not issued by this account's server"},
        {with(&Permit::signature, "AA=="), "Invalid offline permit signature length: 1 bytes"},
        {with(&Permit::issuedAt, permit.issuedAt + 1), "Offline permit verification failed"},
        {with(&Permit::sessionId, " s1"), "Offline permit verification failed"},
    };

    for (const auto& row : rows)
        EXPECT_EQ(verify_offline_permit(row.permit, use, permit.signingPublicKey).error(),
                  CacheError::Corruption(row.refusal));
    // The expected key is measured as well, and gives the same error as a short key in the permit.
    EXPECT_EQ(verify_offline_permit(permit, use, "AA==").error(),
              CacheError::Corruption("Invalid offline permit key length"));
    // This key has the right length but is no point on the curve. The empty expected key skips the
    // comparison with the account's key, which would otherwise refuse it first.
    const auto off_the_curve =
        with(&Permit::signingPublicKey, "AgAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=");
    EXPECT_EQ(verify_offline_permit(off_the_curve, use, {}).error(),
              CacheError::Corruption("Invalid offline permit verifying key: not a valid curve point"));
}

TEST(OfflinePermit, HoldsUntilTheMillisecondOfItsEnd) {
    TestClock clock;
    clock.now = permit.expiresAt - 1;
    EXPECT_TRUE(verify_offline_permit(permit, use, permit.signingPublicKey, clock));
    EXPECT_TRUE(verify_offline_permit(permit, use, {}, clock));
    // The end is exclusive: at expiresAt - 1 the permit holds, at expiresAt it doesn't. Expiry is
    // InvalidState and not Corruption, since the permit itself is intact.
    ++clock.now;
    EXPECT_EQ(verify_offline_permit(permit, use, {}, clock).error(),
              CacheError::InvalidState("Offline permit expired"));
}

} // namespace
} // namespace velith::cache
