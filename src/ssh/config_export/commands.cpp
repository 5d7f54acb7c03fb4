#include "ssh/config_export/commands.h"

#include "key_manager/key_manager.h"
#include "shell/running_version.h"
#include "ssh/config_export/gather.h"
#include "utils/log.h"

#include <algorithm>
#include <fmt/chrono.h>

namespace velith::ssh::config_export {

namespace {

struct LeftOutHost {
    std::string name;
    std::string reason;
};
BOOST_DESCRIBE_STRUCT(LeftOutHost, (), (name, reason))

struct SshConfigExport {
    std::string text;
    std::string suggestedFileName = "velith-hosts.conf";
    std::size_t hosts = 0;
    std::size_t outsideJumpHosts = 0; // among `hosts`: not chosen, but needed as jump hosts
    std::vector<LeftOutHost> leftOut;
    std::size_t unreadable = 0; // hosts that were chosen, but aren't loaded
};
BOOST_DESCRIBE_STRUCT(SshConfigExport, (),
                      (text, suggestedFileName, hosts, outsideJumpHosts, leftOut, unreadable))

Result<Gathered, std::string> gather_for_account(key_manager::KeyManagerState& account,
                                                 hosts::HostManagerState& hosts,
                                                 vault::VaultManagerState& vault,
                                                 const SshConfigExportInput& input) {
    const auto keys = account.lock();
    TRY(keys->require_user(input.expectedUserId));
    const auto open_hosts = hosts.lock();
    const auto entries = vault.lock();
    return gather(*open_hosts, *entries, input);
}

Result<SshConfigExport, std::string> ssh_config_export(shell::RunningVersion& version,
                                                       key_manager::KeyManagerState& account,
                                                       hosts::HostManagerState& hosts,
                                                       vault::VaultManagerState& vault,
                                                       const SshConfigExportInput& input) {
    auto gathered = TRY(gather_for_account(account, hosts, vault, input));
    const ExportDocument document{version.text,
                                  fmt::format("{:%Y-%m-%d}", fmt::localtime(std::time(nullptr))),
                                  input.workspaceName, std::move(gathered.hosts)};
    auto [text, written, left_out] = render(document);
    SshConfigExport answer{
        .text = std::move(text),
        .hosts = written.size(),
        .outsideJumpHosts = static_cast<std::size_t>(std::ranges::count_if(written, &ExportHost::is_outside)),
        .unreadable = gathered.not_loaded,
    };
    for (const auto& [host, reason] : left_out)
        answer.leftOut.push_back({host->name, std::string(reason)});
    log::info("[SshConfigExport] {} hosts written, {} left out, {} not loaded", answer.hosts, left_out.size(),
              answer.unreadable);
    return answer;
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("ssh_config_export", ssh_config_export);
}

} // namespace velith::ssh::config_export
