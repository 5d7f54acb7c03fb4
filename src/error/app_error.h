/*
 * Gathers the errors of several areas into one type that keeps both their texts and the error
 * itself. A converting constructor passes the inner error to the private template, which takes its
 * display and user text as the two details and then stores it in `inner_`. Variants from TEXT and
 * BARE rows leave `inner_` empty, so `kind()` works for them too, while `as` gives null.
 */
#pragma once

#include "error/cache_error.h"
#include "error/crypto_error.h"
#include "error/io_error.h"
#include "error/keychain_error.h"
#include "error/ssh_error.h"
#include "error/ui_error.h"
#include "error/vault_error.h"

#include <variant>

namespace velith {

// A variant that wraps another error has two details: {} is that error's display text, {1} its user text.
#define VELITH_APP_ERRORS(TEXT, BARE, OWN)                                                                   \
    OWN(Crypto, "Cryptography error: {}", "Security error: {1}")                                             \
    OWN(Ssh, "SSH error: {}", "Connection error: {1}")                                                       \
    OWN(Vault, "Vault error: {}", "Vault error: {1}")                                                        \
    OWN(Ui, "UI error: {}", "UI error: {1}")                                                                 \
    OWN(Keychain, "Keychain error: {}", "Keychain error: {1}")                                               \
    OWN(Cache, "Cache error: {}", "Cache error: {1}")                                                        \
    OWN(Io, "IO error: {}", "Filesystem error: {1}")                                                         \
    BARE(NotLoggedIn, "Not logged in", "Please log in first.")                                               \
    TEXT(InvalidInput, "Invalid input: {}", "")                                                              \
    TEXT(SessionNotFound, "Session not found: {}", "Session '{}' not found.")                                \
    TEXT(NotFound, "Not found: {}", "{} not found.")                                                         \
    TEXT(NotImplemented, "Not implemented: {}", "{} is not yet implemented.")                                \
    TEXT(Config, "Configuration error: {}", "")                                                              \
    TEXT(Internal, "Internal error: {}", "An internal error occurred: {}")

// The general error. Each error type that it can wrap converts to it, so that TRY can return such errors.
class AppError : public error::Described {
  public:
    // Makes `Kind`, the factories and the private constructor from a kind and its details. OWN
    // rows get no factory, so the wrapping variants arise through the conversions below.
    VELITH_ERROR_VARIANTS(AppError, VELITH_APP_ERRORS)

    AppError(CryptoError inner) : AppError(Kind::Crypto, std::move(inner)) {}

    AppError(SshError inner) : AppError(Kind::Ssh, std::move(inner)) {}

    // `VaultError::EntryNotFound("e1")` gets the display text `Vault error: Entry not found: e1`
    // and the user text `Vault error: Entry 'e1' not found.`
    AppError(VaultError inner) : AppError(Kind::Vault, std::move(inner)) {}

    AppError(UiError inner) : AppError(Kind::Ui, std::move(inner)) {}

    AppError(KeychainError inner) : AppError(Kind::Keychain, std::move(inner)) {}

    AppError(CacheError inner) : AppError(Kind::Cache, std::move(inner)) {}

    AppError(IoError inner) : AppError(Kind::Io, std::move(inner)) {}

    // The wrapped error, or null when this one wraps none of that type.
    template <class Inner>
    const Inner* as() const {
        // The pointer leads into this error and is valid no longer than it. A type outside the
        // variant doesn't compile.
        return std::get_if<Inner>(&inner_);
    }

    bool operator==(const AppError&) const = default;

  private:
    // The texts are taken before the body moves `inner` away. The constructor that takes a vector
    // is no template and so wins the overload, which keeps this one from calling itself.
    template <class Inner>
    AppError(Kind kind, Inner inner) : AppError(kind, std::vector{inner.display(), inner.user_message()}) {
        inner_ = std::move(inner);
    }

    // `std::monostate` comes first, so the member starts out as "no error" until the constructor
    // body assigns one.
    std::variant<std::monostate, CryptoError, SshError, VaultError, UiError, KeychainError, CacheError,
                 IoError>
        inner_;
};

} // namespace velith
