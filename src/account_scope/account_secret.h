#pragma once

#include "account_scope/key_manager.h"
#include "account_scope/local_vaults/key_work.h"
#include "account_scope/server_dek_wrap.h"
#include "error/refusal.h"
#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <variant>

// Some things take more than an open vault: the user gives the password once more. All failures are texts for
// the page.
namespace velith::account_scope {

// The export key of a password exchange that the page has just done.
struct CurrentSecretProof {
    SecureString exportKey;
};
BOOST_DESCRIBE_STRUCT(CurrentSecretProof, (), (exportKey))

// For a vault of this device.
struct LocalPasswordProof {
    Password password;
};
BOOST_DESCRIBE_STRUCT(LocalPasswordProof, (), (password))

using AccountSecretProof = std::variant<CurrentSecretProof, LocalPasswordProof>;

// Good for as long as the very session lasts that it was given in.
class AccountConfirmed {
  public:
    // The caller has checked the account.
    static Result<AccountConfirmed, Refusal> for_session(const KeyManager& keys, const std::string& user_id);

    Result<void, Refusal> require_current(const KeyManager& keys, const std::string& user_id) const;

  private:
    std::string user_id_;
    std::int32_t dek_version_ = 0;
    std::uint64_t owner_epoch_ = 0;
    crypto::SecureBytes dek_digest_; // compared in constant time

    bool operator==(const AccountConfirmed&) const = default;
};

// The secret has to open the server's wrap to the very key that the session holds.
Result<void, Refusal> verify_current_secret(const KeyManager& keys, const CurrentSecretProof& proof,
                                            const ServerDekWrap& wrap);

// Waits for the server or for the key's derivation, so nobody comes here with a lock held.
Result<AccountConfirmed, Refusal> confirm_account_secret(const shell::App& app, const std::string& user_id,
                                                         AccountSecretProof proof);

} // namespace velith::account_scope

template <>
inline constexpr velith::json::Tags<2> velith::json::tags<velith::account_scope::AccountSecretProof> = {
    "AccountSecretProof", "kind", {"cloud", "local"}};
