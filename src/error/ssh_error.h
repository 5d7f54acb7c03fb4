/*
 * Names the ways in which an SSH connection, session or key operation fails. The table feeds the
 * shared macro, which makes a function for each row. An SshError converts to an AppError, whose
 * user text puts `Connection error: ` before the one given here.
 */
#pragma once

#include "error/described.h"

namespace velith {

// ConnectionFailed, AuthenticationFailed, InvalidKeyType, EncryptionFailed, Parse, Channel and
// CommandFailed have an empty user text, so their detail is shown to the user too. Timeout keeps
// its detail for the display text, and Cancelled takes none.
#define VELITH_SSH_ERRORS(TEXT, BARE, OWN)                                                                   \
    TEXT(ConnectionFailed, "Connection failed: {}", "")                                                      \
    TEXT(AuthenticationFailed, "Authentication failed: {}", "")                                              \
    TEXT(SessionNotFound, "Session not found: {}", "SSH session '{}' not found.")                            \
    TEXT(InvalidKeyType, "Invalid key type: {}", "")                                                         \
    TEXT(KeyGenerationFailed, "Key generation failed: {}", "SSH key generation failed.")                     \
    TEXT(KeyValidationFailed, "Key validation failed: {}", "SSH key validation failed.")                     \
    TEXT(UnsupportedKeyType, "Unsupported key type: {}", "Key type '{}' is not supported.")                  \
    TEXT(EncryptionFailed, "Encryption failed: {}", "")                                                      \
    TEXT(Parse, "Parse error: {}", "")                                                                       \
    TEXT(Channel, "Channel error: {}", "")                                                                   \
    TEXT(CommandFailed, "Command execution failed: {}", "")                                                  \
    TEXT(Timeout, "Timeout: {}", "Connection timeout.")                                                      \
    BARE(Cancelled, "Connection cancelled", "Connection cancelled.")

class SshError : public error::Described {
  public:
    VELITH_ERROR_VARIANTS(SshError, VELITH_SSH_ERRORS)
};

} // namespace velith
