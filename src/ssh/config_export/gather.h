#pragma once

#include "hosts/manager.h"
#include "ssh/config_export/render.h"
#include "vault/entries/manager.h"

namespace velith::ssh::config_export {

struct ExportHostRef {
    std::string id;
    json::Defaulted<std::vector<std::string>>
        folder; // the names of the folders around it, the outermost first
};
BOOST_DESCRIBE_STRUCT(ExportHostRef, (), (id, folder))

struct SshConfigExportInput {
    std::string expectedUserId;
    std::string workspaceName;
    std::vector<ExportHostRef> hosts;
};
BOOST_DESCRIBE_STRUCT(SshConfigExportInput, (), (expectedUserId, workspaceName, hosts))

struct Gathered {
    std::vector<ExportHost> hosts;
    std::size_t not_loaded = 0;
};

// The chosen hosts, and behind them the jump hosts that they need. No secret is copied: a note says what is
// missing.
Result<Gathered, std::string> gather(const hosts::HostManager& hosts, const vault::VaultManager& vault,
                                     const SshConfigExportInput& input);

} // namespace velith::ssh::config_export
