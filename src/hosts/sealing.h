#pragma once

#include "hosts/manager.h"
#include "hosts/opening.h"
#include "key_manager/key_manager.h"

#include <functional>

namespace velith::hosts {

// The sealed content key of the stored record. With it, the host is sealed again under the same key.
struct KeptCekWrap {
    std::string encryptedCek;
    std::string cekNonce;
};
BOOST_DESCRIBE_STRUCT(KeptCekWrap, (), (encryptedCek, cekNonce))

struct SealRequest {
    std::string host_id;
    std::optional<std::string> team_id; // none for a personal host
    std::optional<std::string> workspace_id;
    std::optional<KeptCekWrap> keep_wrap; // used only for a personal host
};

struct Keyrings {
    key_manager::KeyManagerState& account;
    teams::TeamKeyManagerState& teams;
};

// The caller's own words in log lines and errors.
struct SealWords {
    std::string_view caller;
    std::string_view with_team_key;
    std::string_view with_data_key;
    std::string_view not_found_advice;
};

// Applies `change` to the loaded host and seals it. A refused request leaves the loaded host as it was.
// Failures are texts for people.
Result<EncryptedHostEntry, std::string> seal_host(HostManagerState& hosts, const Keyrings& keyrings,
                                                  const SealRequest& request, const SealWords& words,
                                                  const std::function<void(DecryptedSshHost&)>& change);

} // namespace velith::hosts
