#pragma once

#include "fingerprints/types.h"
#include "utils/guarded.h"

#include <map>
#include <vector>

namespace velith::fingerprints {

// The decrypted fingerprint records of the signed-in account, by id. It doesn't know for which account a
// record was decrypted, so hold the key manager's lock from decrypting a record to storing it.
class FingerprintManager {
  public:
    FingerprintManager();

    // Null when the record has changed since it was opened, or was never opened.
    const FingerprintInfo* find(const EncryptedFingerprintRecord& record) const;
    const FingerprintInfo* find(const std::string& id) const;
    const FingerprintInfo* find(std::string_view hostname, std::uint16_t port,
                                const std::optional<std::string>& team_id) const;
    // Sorted by host name, port and id.
    std::vector<FingerprintInfo> list() const;

    void store(EncryptedFingerprintRecord record, FingerprintInfo info);
    bool remove(const std::string& id);
    void clear();

    void reset_for_owner(std::uint64_t) { clear(); }

  private:
    struct Opened {
        EncryptedFingerprintRecord record;
        FingerprintInfo info;
    };

    std::map<std::string, Opened> opened_;
};

class FingerprintManagerState : public Guarded<FingerprintManager> {
  public:
    FingerprintManagerState() : Guarded(Rank::fingerprints) {}
};

} // namespace velith::fingerprints
