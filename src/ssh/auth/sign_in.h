#pragma once

#include "shell/app.h"
#include "ssh/auth/credentials.h"
#include "ssh/connection/connection.h"

#include <span>

namespace velith::ssh {

struct SignInError {
    enum class Kind : std::uint8_t {
        refused, // what the login has isn't enough for the server
        told,    // the text is for the user
        lost,    // the line, or the caller's patience
    };

    Kind kind;
    std::string text;

    std::string with_causes() const { return "Authentication failed: " + text; }

    // Nothing is sent again by itself once it was refused: accounts get locked that way.
    bool needs_user() const { return kind != Kind::lost; }

    // What pages show. They wait for exactly these two words to offer another login.
    std::string outermost() const { return kind == Kind::refused ? "Authentication failed" : with_causes(); }
};

// Offers the keys, in that order, and the password as far as the server takes them. None goes twice, and
// nothing else is tried.
Result<void, SignInError> sign_in(SshConnection& connection,
                                  std::span<const std::shared_ptr<const SigningKey>> keys,
                                  const SecureString* password, const std::stop_token& stop);

// The terminal whose page hears that a key is being opened, which can take seconds.
struct DecryptionListener {
    shell::App app;
    std::string session_id;
};

// Signs in with a login of the vault. Gives the key if it had to be parsed for that, so that the vault can
// keep it.
Result<std::optional<keys::ParsedKey>, SignInError>
authenticate_session(SshConnection& connection, const Login& login, vault::VaultManagerState& vault,
                     const std::optional<DecryptionListener>& listener, const std::stop_token& stop);

} // namespace velith::ssh
