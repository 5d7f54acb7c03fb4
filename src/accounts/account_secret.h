#pragma once

#include "accounts/local_vaults/key_work.h"
#include "accounts/server_dek_wrap.h"
#include "error/refusal.h"
#include "key_manager/key_manager.h"
#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <variant>

// Some operations need more than an unlocked vault: the user has to enter the password again. All failures
// are texts for the page.
namespace velith::accounts {

// The export key of a password exchange that the page has just done.
struct CurrentSecretProof {
    SecureString exportKey;
};
BOOST_DESCRIBE_STRUCT(CurrentSecretProof, (), (exportKey))

// The password itself, for a vault that only this device has.
struct LocalPasswordProof {
    Password password;
};
BOOST_DESCRIBE_STRUCT(LocalPasswordProof, (), (password))

using AccountSecretProof = std::variant<CurrentSecretProof, LocalPasswordProof>;

// The proof that the password was entered. It is valid only within the session in which it was given.
class AccountConfirmed {
  public:
    // Call it only once the account and its password have been checked.
    static Result<AccountConfirmed, Refusal> for_session(const key_manager::KeyManager& keys,
                                                         const std::string& user_id);

    Result<void, Refusal> require_current(const key_manager::KeyManager& keys,
                                          const std::string& user_id) const;

  private:
    std::string user_id_;
    std::int32_t dek_version_ = 0;
    std::uint64_t owner_epoch_ = 0;
    crypto::SecureBytes dek_digest_; // compared in constant time

    bool operator==(const AccountConfirmed&) const = default;
};

// Succeeds only if the secret opens the data key that the server keeps sealed, and this is the session's key.
Result<void, Refusal> verify_current_secret(const key_manager::KeyManager& keys,
                                            const CurrentSecretProof& proof, const ServerDekWrap& wrap);

// Call it without any lock held: it waits for the server or for the key derivation.
Result<AccountConfirmed, Refusal> confirm_account_secret(const shell::App& app, const std::string& user_id,
                                                         AccountSecretProof proof);

} // namespace velith::accounts

template <>
inline constexpr velith::json::Tags<2> velith::json::tags<velith::accounts::AccountSecretProof> = {
    "AccountSecretProof", "kind", {"cloud", "local"}};
