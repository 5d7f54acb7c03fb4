#pragma once

#include "crypto/types.h"
#include "error/refusal.h"
#include "utils/guarded.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <map>
#include <optional>
#include <string>

namespace velith::key_manager {

// The page gets an export key from the password exchange with the server, and hands it to the back end. Later
// commands of the same login, set-up or recovery find the key here, under the id that the page gave to this
// flow. It never goes back to the page.
class PendingExportKeyStore {
  public:
    void store(const std::string& flow_id, SecureString export_key);
    Result<SecureString, Refusal> take_pending_export_key(const std::string& flow_id);

    // A data key that was opened with a recovery key, until it is sealed under a new password.
    void store_recovered_dek(const std::string& flow_id, crypto::SecureBytes dek);
    Result<crypto::SecureBytes, Refusal> recovered_dek(const std::string& flow_id) const;
    Result<crypto::SecureBytes, Refusal> take_recovered_dek(const std::string& flow_id);

    void clear(const std::string& flow_id);
    void retain_only(const std::optional<std::string>& flow_id);

  private:
    std::map<std::string, SecureString> export_keys_; // as the page sent them
    std::map<std::string, crypto::SecureBytes> recovered_deks_;
};

class PendingExportKeyState : public Guarded<PendingExportKeyStore> {
  public:
    PendingExportKeyState() : Guarded(Rank::pending_export_keys) {}
};

} // namespace velith::key_manager
