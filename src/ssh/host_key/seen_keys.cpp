#include "ssh/host_key/seen_keys.h"

#include "ssh/host_key/presented_key.h"
#include "ssh/types/events.h"

namespace velith::ssh {

HostKeyVerifier telling_of_seen_keys(shell::App app, HostKeyVerifier verify) {
    return [app = std::move(app),
            verify = std::move(verify)](const HostKeyContext& host, const std::string& key_line,
                                        const std::stop_token& stop) mutable -> Result<void, std::string> {
        TRY(verify(host, key_line, stop));
        const auto key = TRY(inspect_presented_key(key_line));
        app.emit("ssh-fingerprint-seen",
                 HostKeyTrusted{host.host_id, host.hostname, host.port, key.type, key.fingerprint});
        return {};
    };
}

} // namespace velith::ssh
