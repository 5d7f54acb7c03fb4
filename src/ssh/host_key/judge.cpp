#include "ssh/host_key/judge.h"

#include "hosts/known_hosts/endpoint.h"

namespace velith::ssh {

namespace {

Judgement judge_key(const known_hosts::KnownHosts& known, const std::string& endpoint,
                    const HostKeyContext& host, HostKeyPolicy policy, std::string_view fingerprint) {
    using enum Decision;
    const auto expected = known.expected_fingerprint(endpoint, host.synced_fingerprint, host.way);
    const bool may_skip_question =
        policy.choice == HostKeyPolicy::ask_before_password && !host.sends_password;
    if (!expected) {
        if (policy.choice == HostKeyPolicy::refuse_unknown)
            return {refuse, expected};
        return {may_skip_question ? save : ask, expected};
    }
    if (*expected != fingerprint)
        return {ask, expected, HostKeyQuestionKind::changed};
    const bool is_confirmed = known.is_confirmed(endpoint, fingerprint, host.way);
    // The key may be that of another host with this address, which a teammate has put behind a jump host of
    // theirs.
    if (const auto& recorded = host.synced_fingerprint;
        recorded && *recorded != fingerprint &&
        !known.outweighs_record(endpoint, fingerprint, host.way, host.team_id))
        return {ask, recorded, HostKeyQuestionKind::changed};
    return {is_confirmed || may_skip_question ? trust : ask, expected};
}

} // namespace

Judgement judge(const known_hosts::KnownHosts& known, const HostKeyContext& host, HostKeyPolicy policy,
                const std::optional<std::string>& identity_id, std::string_view fingerprint) {
    const auto endpoint = known_hosts::endpoint(host.hostname, host.port);
    auto judgement = judge_key(known, endpoint, host, policy, fingerprint);
    const bool would_go_on = judgement.decision == Decision::trust || judgement.decision == Decision::save;
    if (would_go_on && identity_id &&
        known.check_credential(host.host_id, *identity_id, endpoint, fingerprint) !=
            known_hosts::CredentialCheck::approved) {
        judgement.decision = Decision::ask;
        judgement.question = HostKeyQuestionKind::credential;
    }
    return judgement;
}

} // namespace velith::ssh
