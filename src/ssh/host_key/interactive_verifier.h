#pragma once

#include "hosts/manager.h"
#include "shell/app.h"
#include "ssh/connection_manager/connection_manager.h"
#include "ssh/host_key/unattended_verifier.h"

namespace velith::ssh {

// For connections that the user waits for: asks about the keys that need it, under the attempt's id, and
// stores those that are trusted.
class InteractiveHostKeyVerifier {
  public:
    // The attempt must outlive every call of the verifier.
    InteractiveHostKeyVerifier(shell::App app, hosts::HostManagerState& hosts,
                               const ConnectionManager::Attempt& attempt,
                               known_hosts::KnownHostsAccess access, ConnectAs connect_as,
                               HostKeyPolicy policy, std::chrono::seconds timeout = std::chrono::seconds(60))
        : app_(std::move(app)), hosts_(&hosts), attempt_(&attempt), access_(std::move(access)),
          connect_as_(std::move(connect_as)), policy_(policy), timeout_(timeout) {}

    Result<void, std::string> operator()(const HostKeyContext& host, const std::string& key_line,
                                         const std::stop_token& stop);

  private:
    struct Case; // one host with its key

    Result<void, std::string> ask(const Case& presented, const Judgement& judgement);
    Result<void, std::string> remember(const Case& presented, const Judgement& judgement);
    Result<void, std::string> put_in_record(const Case& presented, const Judgement& judgement);

    shell::App app_;
    hosts::HostManagerState* hosts_;
    const ConnectionManager::Attempt* attempt_;
    known_hosts::KnownHostsAccess access_;
    ConnectAs connect_as_;
    HostKeyPolicy policy_;
    std::chrono::seconds timeout_;
};

} // namespace velith::ssh
