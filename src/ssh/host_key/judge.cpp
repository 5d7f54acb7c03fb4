/*
 * Decides what to do about a presented key without storing anything. judge_key() weighs it against
 * confirmed keys, the noted one and the record's fingerprint; judge() then turns an acceptance
 * into a question if a replacing identity isn't approved for that key.
 */
#include "ssh/host_key/judge.h"

namespace velith::ssh {

bool is_confirmed(const known_hosts::KnownHosts& known, const HostKeyContext& host,
                  std::string_view fingerprint) {
    const auto place = host.place();
    // Only the record of one's own host lets a confirmation by another way count, since teammates
    // can change a team's record.
    const bool has_own_key = !host.team_id && host.synced_fingerprint == fingerprint;
    return known.confirmed(place, fingerprint) ||
           (host.former_place && known.confirmed(*host.former_place, fingerprint)) ||
           (has_own_key && known.is_confirmed_by_any_way(place.endpoint, fingerprint));
}

namespace {

// The key that a team's host had by whichever way. Teammates can change its record and its jump hosts.
std::optional<std::string> last_seen(const known_hosts::KnownHosts& known, const HostKeyContext& host) {
    return host.team_id ? known.last_seen(host.host_id, host.place().endpoint) : std::nullopt;
}

Judgement judge_key(const known_hosts::KnownHosts& known, const HostKeyContext& host, HostKeyPolicy policy,
                    std::string_view fingerprint) {
    using enum Decision;
    const auto* pin = known.noted(host.place());
    const auto noted = pin ? std::optional(pin->fingerprint) : last_seen(known, host);
    const auto& recorded = host.synced_fingerprint;
    const auto& expected = noted ? noted : recorded;
    if (is_confirmed(known, host, fingerprint))
        return {trust, expected};
    // One differing former key is enough. With A noted, B recorded and A presented, the question
    // is about a change from B, unless A was confirmed.
    for (const auto& former : {noted, recorded})
        if (former && *former != fingerprint)
            return {ask, former, HostKeyQuestionKind::changed};
    // From here on the key is either unknown or equal to every former one.
    const bool may_skip_question =
        policy.choice == HostKeyPolicy::ask_before_password && !host.sends_password;
    if (!expected && policy.choice == HostKeyPolicy::refuse_unknown)
        return {refuse, expected};
    if (!expected)
        return {may_skip_question ? save : ask, expected};
    // The key counts as in_vault only if nothing but the record of one's own host vouches for it.
    return {may_skip_question ? trust : ask, expected,
            noted || host.team_id ? HostKeyQuestionKind::first_use : HostKeyQuestionKind::in_vault};
}

} // namespace

Judgement judge(const known_hosts::KnownHosts& known, const HostKeyContext& host, HostKeyPolicy policy,
                const std::optional<std::string>& identity_id, std::string_view fingerprint) {
    auto judgement = judge_key(known, host, policy, fingerprint);
    // A refusal or a question that is already due stays as it is.
    const bool would_go_on = judgement.decision == Decision::trust || judgement.decision == Decision::save;
    if (would_go_on && identity_id && !known.is_approved(host.host_id, *identity_id, fingerprint)) {
        judgement.decision = Decision::ask;
        judgement.question = HostKeyQuestionKind::credential;
        // The question says that it is the same key as before. That speaks only for one that was compared,
        // and not where the record of one's own host has another: its address can be another machine's by
        // now.
        const auto& recorded = host.synced_fingerprint;
        if (!is_confirmed(known, host, fingerprint) ||
            (!host.team_id && recorded && *recorded != fingerprint))
            judgement.expected.reset();
    }
    return judgement;
}

// There is no presented key to compare here, so the first source that has one wins: this place,
// the former place, a team host's last seen key, the record, then a confirmed key. Pins made from
// the middle two carry just a fingerprint.
std::optional<known_hosts::Pin> known_key(const known_hosts::KnownHosts& known, const HostKeyContext& host) {
    if (const auto* noted = known.noted(host.place()))
        return *noted;
    if (const auto* former = host.former_place ? known.noted(*host.former_place) : nullptr)
        return *former;
    if (const auto seen = last_seen(known, host))
        return known_hosts::Pin{*seen};
    if (host.synced_fingerprint)
        return known_hosts::Pin{*host.synced_fingerprint};
    const auto* confirmed = known.confirmed(host.place());
    return confirmed ? std::optional(*confirmed) : std::nullopt;
}

} // namespace velith::ssh
