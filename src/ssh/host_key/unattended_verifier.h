#pragma once

#include "hosts/known_hosts/access.h"
#include "ssh/host_key/connect_as.h"
#include "ssh/host_key/judge.h"
#include "ssh/host_key/presented_key.h"

namespace velith::ssh {

// Why a key isn't trusted when nobody can be asked about it, with what to do.
std::string refusal_text(const Judgement& judgement, const HostKeyContext& host,
                         std::string_view fingerprint);

// For connections that are made without the user: accepts only keys that need no question, and writes
// nothing. It reads anew for each host which keys are trusted.
class UnattendedVerifier {
  public:
    UnattendedVerifier(known_hosts::KnownHostsAccess access, ConnectAs connect_as, HostKeyPolicy policy)
        : access_(std::move(access)), connect_as_(std::move(connect_as)), policy_(policy) {}

    Result<void, std::string> operator()(const HostKeyContext& host, const std::string& key_line,
                                         const std::stop_token& stop) const;

  private:
    known_hosts::KnownHostsAccess access_;
    ConnectAs connect_as_;
    HostKeyPolicy policy_;
};

} // namespace velith::ssh
