#pragma once

#include "hosts/known_hosts/known_hosts.h"
#include "ssh/host_key/policy.h"
#include "ssh/types/login.h"

#include <optional>
#include <string>
#include <string_view>

namespace velith::ssh {

enum class Decision : std::uint8_t {
    trust,
    save, // trust it from now on, without a question
    ask,
    refuse,
};

struct Judgement {
    Decision decision;
    std::optional<std::string> expected; // the fingerprint that counted until now
    HostKeyQuestionKind question{};      // which question to ask, if that is the decision

    bool operator==(const Judgement&) const = default;
};

// Whether the person has confirmed a key that counts for this host.
bool is_confirmed(const known_hosts::KnownHosts& known, const HostKeyContext& host,
                  std::string_view fingerprint);

// What to do about the key that a server presents. `identity_id` is the identity that somebody uses in place
// of the login in the host's record.
Judgement judge(const known_hosts::KnownHosts& known, const HostKeyContext& host, HostKeyPolicy policy,
                const std::optional<std::string>& identity_id, std::string_view fingerprint);

// The key that the host's server is expected to show, if it is known.
std::optional<known_hosts::Pin> known_key(const known_hosts::KnownHosts& known, const HostKeyContext& host);

} // namespace velith::ssh
