#pragma once

#include "account_scope/key_manager.h"
#include "hosts/manager.h"
#include "hosts/opening.h"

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

// How log lines and refusals tell who seals.
struct SealWords {
    std::string_view caller;
    std::string_view with_team_key;
    std::string_view with_data_key;
    std::string_view not_found_advice;
};

// Seals the open host, as `change` leaves it. The open host changes only when its record is given. Failures
// are texts for people.
Result<EncryptedHostEntry, std::string> seal_host(HostManagerState& hosts, const Keyrings& keyrings,
                                                  const SealRequest& request, const SealWords& words,
                                                  const std::function<void(DecryptedSshHost&)>& change);

} // namespace velith::hosts
