/*
 * Compares the texts of an error for the log, the user and the debugger, and follows a specific
 * error as it is wrapped in AppError. The display text names the area and the detail, while the
 * user's text may add advice or leave the detail out. Wrapping must keep the kind, the detail and
 * equality intact.
 */
#include "error/app_error.h"

#include <expected>
#include <gtest/gtest.h>

using namespace velith;

namespace {

// The error is an AppError, so a row that starts with a CryptoError or SshError also exercises the
// implicit conversion.
struct Row {
    AppError error;
    std::string display;
    std::string user;
};

TEST(Errors, TellLogAndUserWhatTheyShould) {
    // The detail "{1} {}" must come out unchanged; used as a format string it would be read as
    // placeholders. An empty name is not replaced either, which leaves " not found." with its
    // leading space.
    const Row rows[] = {
        {CryptoError::DecryptionFailed("tag mismatch"), "Cryptography error: Decryption failed: tag mismatch",
         "Security error: Decryption failed. The password may be incorrect."},
        {CryptoError::InvalidKeyLength(32, 16), "Cryptography error: Invalid key length: expected 32, got 16",
         "Security error: Invalid key length: expected 32 bytes, got 16."},
        {CryptoError::Base64Decode("Invalid padding"),
         "Cryptography error: Base64 decoding failed: Invalid padding",
         "Security error: Base64 decoding failed: Invalid padding"},
        {SshError::Parse("{1} {}"), "SSH error: Parse error: {1} {}",
         "Connection error: Parse error: {1} {}"},
        {SshError::Cancelled(), "SSH error: Connection cancelled", "Connection error: Connection cancelled."},
        {VaultError::InvalidEntryType("x"), "Vault error: Invalid entry type: x",
         "Vault error: Invalid entry type: 'x'."},
        {UiError::TabNotFound("t"), "UI error: Tab not found: t", "UI error: Tab 't' not found."},
        {KeychainError::PlatformNotSupported(), "Keychain error: Platform not supported",
         "Keychain error: This feature is not supported on this operating system."},
        {CacheError::Conflict("c"), "Cache error: Conflict detected: c",
         "Cache error: Data conflict detected during sync."},
        {IoError::from_code(ENOENT), "IO error: No such file or directory",
         "Filesystem error: No such file or directory"},
        {AppError::NotLoggedIn(), "Not logged in", "Please log in first."},
        {AppError::NotFound(""), "Not found: ", " not found."},
        {AppError::Internal("x"), "Internal error: x", "An internal error occurred: x"},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(row.error.display(), row.display);
        EXPECT_EQ(row.error.user_message(), row.user);
    }
}

TEST(Errors, PassUpwardsAndStayReachable) {
    const auto inner = [] -> std::expected<int, SshError> {
        return std::unexpected(SshError::Timeout("5 s"));
    };
    // The SshError becomes an AppError on return, without a cast, so a caller can pass on a lower
    // error as it is.
    const auto outer = [&] -> std::expected<int, AppError> { return std::unexpected(inner().error()); };
    const auto error = outer().error();
    EXPECT_EQ(error.kind(), AppError::Kind::Ssh);
    // Stops the test here if the type is lost, because the next lines dereference the result.
    ASSERT_TRUE(error.as<SshError>());
    EXPECT_EQ(error.as<SshError>()->kind(), SshError::Kind::Timeout);
    EXPECT_EQ(error.as<SshError>()->detail(), "5 s");
    EXPECT_FALSE(error.as<CacheError>());
    // Equality reaches into the wrapped error: "5 s" and "6 s" differ although their kinds are the
    // same.
    EXPECT_EQ(error, AppError(SshError::Timeout("5 s")));
    EXPECT_NE(error, AppError(SshError::Timeout("6 s")));
}

TEST(Errors, HaveADebugForm) {
    // A detail is quoted, several values are named, and an error without values is its bare name.
    EXPECT_EQ(UiError::TabNotFound("t-1").debug(), "TabNotFound(\"t-1\")");
    EXPECT_EQ(CryptoError::InvalidKeyLength(32, 16).debug(), "InvalidKeyLength { expected: 32, got: 16 }");
    EXPECT_EQ(SshError::Cancelled().debug(), "Cancelled");
}

} // namespace
