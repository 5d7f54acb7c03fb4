#pragma once

#include "shell/app.h"
#include "ssh/auth/credentials.h"
#include "ssh/auth/security_key.h"
#include "ssh/connection/connection.h"
#include "ssh/types/events.h"

#include <span>

namespace velith::ssh {

struct SignInError {
    enum class Kind : std::uint8_t {
        refused, // the server doesn't accept the login
        told,    // something else that the user has to solve: the text says what
        lost,    // the connection was lost, or the caller's timeout passed
    };

    Kind kind;
    std::string text;

    std::string with_causes() const { return "Authentication failed: " + text; }

    // A refused login is never retried automatically, since that gets accounts locked.
    bool needs_user() const { return kind != Kind::lost; }

    // The text for the page, which offers another login when it is exactly "Authentication failed".
    std::string outermost() const { return kind == Kind::refused ? "Authentication failed" : with_causes(); }
};

enum class Proof : std::uint8_t { none, key, password };

// Offers the keys in their order, then the password, as far as the server accepts these methods. Nothing is
// offered twice. Gives what the server has accepted: the key if it wanted both. With `password_needs_key` the
// password isn't sent once the server has refused the key, and fails where the server lets it in alone.
Result<Proof, SignInError> sign_in(SshConnection& connection,
                                   std::span<const std::shared_ptr<const SigningKey>> keys,
                                   const SecureString* password, const std::stop_token& stop,
                                   bool password_needs_key = false);

// The terminal whose page is told that a key is being decrypted, which can take seconds.
struct DecryptionListener {
    shell::App app;
    std::string session_id;
};

struct SignedIn {
    std::optional<keys::ParsedKey> parsed_key; // if it had to be parsed, so that the vault can keep it
    std::optional<KeyFault> key_fault;         // if the password signed in, though the login has a key
};

// Signs in with a login of the vault.
Result<SignedIn, SignInError> authenticate_session(SshConnection& connection, const Login& login,
                                                   vault::VaultManagerState& vault,
                                                   const std::optional<DecryptionListener>& listener,
                                                   const std::stop_token& stop,
                                                   const std::optional<SecurityKeyPrompts>& prompts = {});

} // namespace velith::ssh
