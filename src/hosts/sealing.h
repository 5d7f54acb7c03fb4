#pragma once

#include "hosts/manager.h"
#include "hosts/opening.h"
#include "key_manager/key_manager.h"

#include <functional>

namespace velith::hosts {

// The sealed content key of the stored record, to be kept.
struct KeptCekWrap {
    std::string encryptedCek;
    std::string cekNonce;
};
BOOST_DESCRIBE_STRUCT(KeptCekWrap, (), (encryptedCek, cekNonce))

struct SealRequest {
    std::string host_id;
    std::optional<std::string> team_id; // none for a personal host
    std::optional<std::string> workspace_id;
    std::optional<KeptCekWrap> keep_wrap; // for a personal host alone
};

struct Keyrings {
    account_scope::KeyManagerState& account;
    teams::TeamKeyManagerState& teams;
};

// The names by which log lines and errors refer to the caller.
struct SealWords {
    std::string_view caller;
    std::string_view with_team_key;
    std::string_view with_data_key;
    std::string_view not_found_advice;
};

// Seals the loaded host with `change` applied. The loaded host is updated only when sealing succeeds.
// Failures are texts for people.
Result<EncryptedHostEntry, std::string> seal_host(HostManagerState& hosts, const Keyrings& keyrings,
                                                  const SealRequest& request, const SealWords& words,
                                                  const std::function<void(DecryptedSshHost&)>& change);

} // namespace velith::hosts
