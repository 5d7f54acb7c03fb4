#include "ssh/host_key/verifier.h"

#include "cache/files/device_cache.h"
#include "hosts/manager.h"
#include "utils/log.h"
#include "vault/entries/typed_logins.h"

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

HostKeyTrusted trusted(const HostKeyContext& host, const PresentedKey& key) {
    return {host.host_id, host.hostname, host.port, key.type, key.fingerprint};
}

} // namespace

std::string refusal_text(const Judgement& judgement, const HostKeyContext& host,
                         std::string_view fingerprint) {
    const auto& name = host.host_name;
    constexpr std::string_view connect_once = "Connect to it once in velith, then try again.";
    if (!judgement.expected && judgement.decision == Decision::refuse)
        return fmt::format(
            "Not connected: velith does not know the host key of \"{}\" yet, and Settings › SSH › "
            "New host keys refuses unknown keys. Its fingerprint is {}. To trust it, choose "
            "another option there and connect again.",
            name, fingerprint);
    if (!judgement.expected)
        return fmt::format("velith has not seen the host key of \"{}\" yet. {}", name, connect_once);
    switch (judgement.question) {
    case HostKeyQuestionKind::changed:
        return fmt::format("\"{}\" presents another host key than the one velith trusts. Connect to it in "
                           "velith to check the new key.",
                           name);
    case HostKeyQuestionKind::credential:
        return fmt::format("Your identity for \"{}\" is not approved for this host on this device. {}", name,
                           connect_once);
    case HostKeyQuestionKind::first_use:
    case HostKeyQuestionKind::in_vault: break;
    }
    if (host.sends_password)
        return fmt::format(
            "A password goes to \"{}\" only once its host key was confirmed on this device. {}", name,
            connect_once);
    return fmt::format(
        "velith connects to \"{}\" only once its host key was confirmed on this device (Settings "
        "› SSH › New host keys). {}",
        name, connect_once);
}

struct HostKeyVerifier::Case {
    const HostKeyContext& host;
    PresentedKey key;
    std::optional<std::string> identity;
};

Result<HostKeyVerifier, std::string> HostKeyVerifier::for_connection(const shell::App& app,
                                                                     std::uint64_t epoch, HostChoice choice,
                                                                     const Attempt* attempt) {
    auto& device = *app.state<cache::DeviceCache>();
    auto access = TRY(known_hosts::KnownHostsAccess::for_connection(
        *app.state<key_manager::KeyManagerState>(), device.keys, device.folder, epoch));
    return HostKeyVerifier(app, std::move(access), std::move(choice), HostKeyPolicy::from_settings(app),
                           attempt);
}

std::optional<known_hosts::Pin> HostKeyVerifier::known_key(const HostKeyContext& host) const {
    return ssh::known_key(access_.current().value_or(known_hosts::KnownHosts()), host);
}

Result<void, std::string> HostKeyVerifier::operator()(const HostKeyContext& host, const std::string& key_line,
                                                      const std::stop_token& stop) const {
    Case presented{host, TRY(inspect_presented_key(key_line)), choice_.identity_for(host.host_id)};
    if (presented.identity && vault::is_typed(*presented.identity))
        presented.identity.reset(); // somebody has typed it for this very host
    const auto judge_now = [&]() -> Result<Judgement, std::string> {
        return judge(TRY(access_.current()), host, policy_, presented.identity, presented.key.fingerprint);
    };
    auto judgement = TRY(judge_now());
    std::optional<Guarded<std::monostate>::Lock> turn;
    if (attempt_ && judgement.decision == Decision::ask) {
        turn = turn_to_ask().lock(stop);
        if (!turn)
            return Fail(closed);
        judgement = TRY(judge_now()); // an answer for another connection may have settled it
    }
    if (judgement.decision == Decision::refuse || (!attempt_ && judgement.decision != Decision::trust))
        return Fail(refusal_text(judgement, host, presented.key.fingerprint));
    if (judgement.decision == Decision::ask)
        TRY(ask(presented, judgement));
    if (attempt_)
        TRY(remember(presented, judgement));
    // The pages keep when a key was last seen.
    app_.emit("ssh-fingerprint-seen", trusted(host, presented.key));
    return {};
}

Result<void, std::string> HostKeyVerifier::ask(const Case& presented, const Judgement& judgement) const {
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

Result<void, std::string> HostKeyVerifier::remember(const Case& presented, const Judgement& judgement) const {
    const auto& [host, key, identity] = presented;
    const auto place = host.place();
    const auto updated = access_.update([&](known_hosts::KnownHosts& known) {
        const bool counts_here = known.confirmed(place, key.fingerprint);
        const bool is_taken_along = !counts_here && is_confirmed(known, host, key.fingerprint);
        // The server has a new key: whoever has the old one must not pass for it by another way either.
        if (judgement.decision == Decision::ask && judgement.question == HostKeyQuestionKind::changed)
            known.forget(host.hostname, host.port, judgement.expected);
        if (judgement.decision == Decision::ask || is_taken_along)
            known.confirm(place, key.fingerprint, key.type);
        // It may count from elsewhere. If it changes here later, that must not look like a new server. A key
        // that only the host's record tells isn't noted: another device may put a new one there.
        else if (judgement.decision == Decision::save || counts_here || known.noted(place))
            known.note(place, key.fingerprint, key.type);
        if (identity)
            known.approve({host.host_id, *identity, place.endpoint, key.fingerprint});
        if (host.team_id)
            known.lastKeys.insert_or_assign(host.host_id,
                                            known_hosts::LastKey{place.endpoint, key.fingerprint});
    });
    if (!updated && updated.error().account_changed)
        return Fail(updated.error().text);
    if (!updated)
        return {}; // the key wasn't stored, so the next connection judges it anew
    return put_in_record(presented, judgement);
}

Result<void, std::string> HostKeyVerifier::put_in_record(const Case& presented,
                                                         const Judgement& judgement) const {
    const auto& [host, key, identity] = presented;
    auto hosts = app_.state<hosts::HostManagerState>()->lock();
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
                  trusted(host, key));
    return {};
}

} // namespace velith::ssh
