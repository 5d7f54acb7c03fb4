#include "ssh/host_key/interactive_verifier.h"

#include "utils/log.h"

#include <fmt/format.h>

namespace velith::ssh {

namespace {

// Held while the user is asked about a key: the window shows one question at a time, and those behind it
// would run out of time unseen.
Guarded<std::monostate>& turn_to_ask() {
    static Guarded<std::monostate> turn(Rank::host_key_question);
    return turn;
}

const std::string closed = "Fingerprint verification failed: Internal error (channel closed)";

} // namespace

struct InteractiveHostKeyVerifier::Case {
    const HostKeyContext& host;
    PresentedKey key;
    std::optional<std::string> identity;
};

Result<void, std::string> InteractiveHostKeyVerifier::operator()(const HostKeyContext& host,
                                                                 const std::string& key_line,
                                                                 const std::stop_token& stop) {
    const Case presented{host, TRY(inspect_presented_key(key_line)), identity_for(connect_as_, host.host_id)};
    const auto judge_now = [&]() -> Result<Judgement, std::string> {
        return judge(TRY(access_.current()), host, policy_, presented.identity, presented.key.fingerprint);
    };
    auto judgement = TRY(judge_now());
    std::optional<Guarded<std::monostate>::Lock> turn;
    if (judgement.decision == Decision::ask) {
        turn = turn_to_ask().lock(stop);
        if (!turn)
            return Fail(closed);
        judgement = TRY(judge_now()); // an answer for another connection may have settled it
    }
    switch (judgement.decision) {
    case Decision::trust:
        (void)access_.update([&](known_hosts::KnownHosts& known) {
            const auto& [type, fingerprint] = presented.key;
            // It was confirmed elsewhere. If it changes here later, that must not look like a new server.
            const bool is_new_here = !judgement.expected;
            if (is_new_here)
                known.note(host.place(), fingerprint, type);
            return known.note_type(host.place(), fingerprint, type) || is_new_here;
        });
        return put_in_record(presented, judgement);
    case Decision::refuse: return Fail(refusal_text(judgement, host, presented.key.fingerprint));
    case Decision::ask: TRY(ask(presented, judgement)); break;
    case Decision::save: break;
    }
    return remember(presented, judgement);
}

Result<void, std::string> InteractiveHostKeyVerifier::ask(const Case& presented, const Judgement& judgement) {
    const auto& [host, key, identity] = presented;
    const auto question = TRY(attempt_->arm_fingerprint_prompt(host.host_id));
    const bool has_changed = judgement.question == HostKeyQuestionKind::changed;
    app_.emit((has_changed ? "ssh-fingerprint-mismatch-" : "ssh-fingerprint-question-") + attempt_->id(),
              HostKeyQuestion{attempt_->id(), host.host_id, host.host_name, host.hostname, host.port,
                              host.hop, key.type, key.fingerprint, judgement.expected, judgement.question,
                              identity});
    switch (attempt_->wait_for_answer(question, timeout_)) {
    case Answer::yes: log::info("[SSH] User ACCEPTED new fingerprint"); return {};
    case Answer::no: return Fail("Fingerprint verification failed: User rejected the new fingerprint");
    case Answer::closed: return Fail(closed);
    case Answer::none_in_time: break;
    }
    return Fail(fmt::format("Fingerprint verification timeout: No user response within {} seconds",
                            timeout_.count()));
}

Result<void, std::string> InteractiveHostKeyVerifier::remember(const Case& presented,
                                                               const Judgement& judgement) {
    const auto& [host, key, identity] = presented;
    TRY(access_.ensure_owner());
    const auto place = host.place();
    const auto updated = access_.update([&](known_hosts::KnownHosts& known) {
        if (judgement.decision == Decision::ask)
            known.confirm(place, key.fingerprint, key.type);
        else // what the user has confirmed for another connection meanwhile stays
            known.note(place, key.fingerprint, key.type);
        if (identity)
            known.approve({host.host_id, *identity, place.endpoint, key.fingerprint});
        return true;
    });
    if (!updated && updated.error().account_changed)
        return Fail(updated.error().text);
    if (!updated)
        return {}; // the key wasn't stored, so the next connection judges it anew
    return put_in_record(presented, judgement);
}

Result<void, std::string> InteractiveHostKeyVerifier::put_in_record(const Case& presented,
                                                                    const Judgement& judgement) {
    const auto& [host, key, identity] = presented;
    auto hosts = hosts_->lock();
    const auto* now = hosts->find(host.host_id);
    if (now && (now->host != host.hostname || now->port != host.port))
        return {}; // the host was edited meanwhile, and this isn't the key of its new address
    // A key that is known from another host with this address goes into one's own record too: on a new device
    // nothing else tells which key the host has. A team's record isn't written by each member.
    const bool is_recorded = now && (now->teamId || now->serverFingerprint == key.fingerprint);
    if (judgement.decision == Decision::trust && (is_recorded || !now))
        return {};
    const auto cached = hosts->update_host_fingerprint(host.host_id, key.fingerprint);
    hosts.unlock();
    if (!cached)
        return Fail("Failed to update fingerprint in cache: " + cached.error().display());
    if (judgement.expected != key.fingerprint || !is_recorded)
        app_.emit((judgement.expected ? "ssh-fingerprint-updated-" : "ssh-fingerprint-saved-") + host.host_id,
                  HostKeyTrusted{host.host_id, host.hostname, host.port, key.type, key.fingerprint});
    return {};
}

} // namespace velith::ssh
