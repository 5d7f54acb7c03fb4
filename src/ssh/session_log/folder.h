#pragma once

#include "cache/files/device_cache.h"
#include "crypto/sealed_files.h"
#include "ssh/session_log/owner_only.h"

#include <boost/describe/class.hpp>

namespace velith::ssh::session_log {

using owner_only::Strictness;

// The folder for session logs, as the page gets it.
struct LogFolder {
    std::string path;
    bool custom = false; // chosen by the user
    bool private_ = true;
};
BOOST_DESCRIBE_STRUCT(LogFolder, (), (path, custom, private_))

// Where one account's logs go on this device. What the user has chosen stays sealed: other accounts neither
// see nor change it. All failures are texts for the user.
class AccountFolder {
  public:
    static Result<AccountFolder, std::string> of(cache::DeviceCache& device, std::string_view account_id);

    Result<LogFolder, std::string> current() const;
    // Fails when velith can't write to the folder.
    Result<void, std::string> choose(const std::string& folder) const;
    // Back to the private folder in the program's own data.
    Result<void, std::string> reset() const;

    struct ForNewLog {
        std::filesystem::path path;
        Strictness strictness;
    };

    // Makes the default folder when it is missing, but never one that the user has chosen.
    Result<ForNewLog, std::string> for_new_log() const;

  private:
    AccountFolder(ByteView session_log_folder_root, std::filesystem::path data_folder,
                  std::string_view account_id);

    crypto::SealedFiles files_;
    std::filesystem::path record_;
    std::string aad_;
    std::filesystem::path all_defaults_; // holds the default folder of each account
    std::filesystem::path default_;
};

} // namespace velith::ssh::session_log
