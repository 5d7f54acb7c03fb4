#pragma once

#include "crypto/sealed_files.h"
#include "hosts/known_hosts/known_hosts.h"
#include "utils/clock.h"

namespace velith::ssh::known_hosts {

// One account's trusted host keys, sealed on the disk of this device.
class KnownHostsFile {
  public:
    KnownHostsFile(ByteView known_hosts_root, const std::filesystem::path& data_folder,
                   std::string_view account_id);

    // Empty when there is no file yet.
    Result<KnownHosts, crypto::SealedFileError> load() const;
    Result<void, std::string> save(const KnownHosts& hosts) const;
    // Renames a file that can't be decrypted, so that it is kept and a new one can take its place.
    Result<void, std::string> set_aside(const Clock& clock) const;

  private:
    crypto::SealedFiles files_;
    std::filesystem::path path_;
    std::string aad_;
};

} // namespace velith::ssh::known_hosts
