/*
 * Judges what the key log answered about the account's own history and about key lists it
 * promised, and keeps the results in the device cache. An answer comes in as optional JSON text,
 * is read, checked against the pinned log and then turned into an outcome. The stored numbers link
 * one audit to the next: the newest audited revision, the lowest epoch still accepted and the time
 * by which an answer is due. The account lock isn't held across this work, so commands that write
 * note the owner epoch first and check it again before going on.
 */
#include "key_manager/same_owner.h"
#include "kt/commands/commands.h"
#include "kt/progress.h"
#include "kt/promise.h"
#include "utils/log.h"
#include "utils/map_error.h"

namespace velith::kt {

namespace {

using audit::SelfAudit;
using cache::in_store;
using key_manager::ensure_same_owner;
using key_manager::KeyManagerState;
using key_manager::lock_for_owner;
using key_manager::owner_epoch_of;
using promise::PromiseAudit;
using state::Seen;
using Text = std::string;

// An answer that can't be read is the log's failure, not the page's: it counts as no answer.
std::optional<SelfAnswer> read_answer(const std::optional<JsonText>& text, std::string_view audit) {
    if (!text)
        return std::nullopt;
    auto answer = json::read<SelfAnswer>(text->text.view());
    if (answer)
        return std::move(*answer);
    log::warn("[KT] {}: answer: {}", audit, answer.error());
    return std::nullopt;
}

// Gives the newest audited revision, which a clean self audit or an adopted token has stored. It
// is empty on a device where neither has happened.
Result<std::optional<std::uint32_t>, Refusal>
km_kt_self_audit_from(KeyManagerState& account, Transparency& transparency, const Text& user_id) {
    TRY(account.lock()->require_user(user_id));
    return state::read_number(transparency.device, state::audited_key(user_id));
}

// The log has three days to answer, counted from its last answer or from the first audit on this device.
Result<SelfAudit, Refusal> judge_self_audit_without_answer(KeyManagerState& account, std::uint64_t epoch,
                                                           cache::DeviceCache& device, const Text& user_id,
                                                           std::uint64_t now) {
    // The due time is stored at the first miss and read back at later ones, so asking again
    // doesn't postpone it. A first miss at 1,000,000 stores 1,259,200; a miss at 1,100,000 is
    // still judged against 1,259,200.
    const auto key = state::self_due_key(user_id);
    auto due = TRY(state::read_number(device, key));
    if (!due) {
        due = now + audit::grace_seconds;
        // Nothing locks the account here, so its owner is checked right before the write.
        TRY(ensure_same_owner(account, epoch));
        TRY(state::raise_number(device, key, *due));
    }
    return audit::judge_no_answer(*due, now);
}

// Runs the audit in three stages: find out whether there is a usable answer, collect what the
// device and the vault know, then judge and store. Without a pinned log it ends before anything is
// read or written for the audit.
Result<SelfAudit, Refusal> km_kt_self_audit(KeyManagerState& account, Transparency& transparency,
                                            const Text& user_id, const Text& sealed_key,
                                            const Text& key_nonce,
                                            const std::optional<JsonText>& answer_text) {
    auto& device = transparency.device;
    const auto epoch = TRY(owner_epoch_of(account, user_id));
    const auto log = TRY(pin::pin_for_user(transparency, user_id));
    if (!log)
        return audit::AuditNotChecked();
    const auto now = TRY(transparency.now_seconds());
    auto answer = read_answer(answer_text, "self audit");
    // An outdated answer is dropped and handled like a missing one. Otherwise a log could keep
    // renewing its time by repeating an old epoch.
    if (answer && lookup::is_outdated(answer->epoch, now)) {
        log::warn("[KT] self audit: epoch {} is outdated", answer->epoch.id);
        answer.reset();
    }
    if (!answer) {
        log::warn("[KT] self audit: the pinned log did not answer");
        return judge_self_audit_without_answer(account, epoch, device, user_id, now);
    }

    // The floor is the newest epoch id accepted so far. It goes into the check context along with
    // the pinned log and the time.
    const auto floor = TRY(state::read_number(device, state::epoch_floor_key(user_id)));
    const auto foreign_key = state::foreign_key(user_id);
    audit::Earlier earlier{TRY(state::read_number(device, state::audited_key(user_id))),
                           TRY(in_store(device, state::read_seen_in, foreign_key))};
    // The due time was stored as a starting moment plus 259,200 seconds, so subtracting the same
    // constant gives that moment back: 1,259,200 becomes 1,000,000. Both places that store it must
    // keep using this constant.
    if (const auto due = TRY(state::read_number(device, state::self_due_key(user_id))))
        earlier.answered_at = *due - audit::grace_seconds;
    // The lock is held just while the account's own keys are read. The audit and the storage work
    // run without it, which is why the owner is checked again further down.
    auto keys = TRY(lock_for_owner(account, epoch));
    const auto own = TRY(key_manager::own_public_keys(*keys, user_id, sealed_key, key_nonce));
    keys.unlock();
    // Without the account's own keys there is nothing to compare the history with, so the due time
    // decides as if no answer had come.
    if (!own)
        return judge_self_audit_without_answer(account, epoch, device, user_id, now);

    auto outcome =
        audit::audit_self({transparency.trust(), *log, floor, now}, user_id, *own, earlier, *answer);
    // Returns before anything is stored: an answer that proves nothing must not raise the floor or
    // give the log three more days.
    if (std::holds_alternative<audit::SelfAuditUnproven>(outcome))
        return outcome;
    // The outcome holds just revision numbers, so the values are looked up in the answer. They are
    // stored under the key that the next audit reads into its earlier foreign revision.
    if (const auto* caught = std::get_if<audit::SelfAuditForeign>(&outcome))
        for (const auto& shown : answer->revisions)
            if (std::ranges::count(caught->revisions, shown.revision))
                TRY(in_store(device, state::record_seen_in, foreign_key,
                             Seen::of(shown.revision, shown.value)));
    // A foreign outcome leaves the audited number alone, so progress doesn't move past revisions
    // that aren't the account's. A clean outcome without a newest revision has no number to store.
    if (const auto* clean = std::get_if<audit::SelfAuditClean>(&outcome); clean && clean->newest)
        TRY(state::raise_number(device, state::audited_key(user_id), *clean->newest));
    TRY(state::raise_number(device, state::epoch_floor_key(user_id), answer->epoch.id));
    TRY(ensure_same_owner(account, epoch));
    // Clean and foreign outcomes both restart the three days, since the log did answer with proof.
    // This comes last, so that a failure in an earlier step leaves the old due time standing.
    TRY(state::raise_number(device, state::self_due_key(user_id), now + audit::grace_seconds));
    return outcome;
}

// The token is the revision sealed with the session's dek and the user id. km_kt_adopt_audited
// needs the same two to open it.
struct KtAuditProgress {
    std::uint32_t revision = 0;
    std::string token;
};
BOOST_DESCRIBE_STRUCT(KtAuditProgress, (), (revision, token))

Result<std::optional<KtAuditProgress>, Refusal>
km_kt_audit_progress(KeyManagerState& account, Transparency& transparency, const Text& user_id) {
    const auto epoch = TRY(owner_epoch_of(account, user_id));
    const auto revision = TRY(state::read_number(transparency.device, state::audited_key(user_id)));
    if (!revision)
        return std::nullopt;
    // The number was read without the lock. Locking for the noted epoch ties the sealing key to
    // the owner the number was read for.
    const auto keys = TRY(lock_for_owner(account, epoch));
    TRY(keys->require_user(user_id));
    const auto token = progress::seal(keys->session()->dek, user_id, *revision);
    return KtAuditProgress{*revision, TRY(map_error(token, &CryptoError::display))};
}

// Takes over the progress sealed by km_kt_audit_progress, so that the next self audit here can
// start from it.
Result<std::optional<std::uint32_t>, Refusal> km_kt_adopt_audited(KeyManagerState& account,
                                                                  Transparency& transparency,
                                                                  const Text& user_id, const Text& token) {
    auto keys = account.lock();
    TRY(keys->require_user(user_id));
    // The epoch is taken under the same lock as the key that opens the token, so the check before
    // the write refers to that key's owner.
    const auto epoch = keys->owner_epoch();
    const auto revision = progress::open(keys->session()->dek, user_id, token);
    keys.unlock();
    // A token that doesn't open is no refusal: the stored number stays, and the caller gets an
    // empty result.
    if (!revision) {
        log::warn("[KT] the audit progress from the settings record does not open");
        return std::nullopt;
    }
    TRY(ensure_same_owner(account, epoch));
    TRY(state::raise_number(transparency.device, state::audited_key(user_id), *revision));
    return revision;
}

Result<std::vector<promise::KtPromiseQuery>, Refusal>
km_kt_promises(KeyManagerState& account, Transparency& transparency, const Text& user_id) {
    TRY(account.lock()->require_user(user_id));
    return promise::queries_for(TRY(in_store(transparency.device, state::read_promises_in, user_id)));
}

// The promise is deleted last, so that it is audited again when an earlier step fails.
Result<void, Refusal> settle(cache::DeviceCache& device, const Text& user_id, const state::Promise& promise,
                             const promise::PromiseKept& kept) {
    // The promised list now counts as seen for this person, at the revision where the log showed
    // it.
    TRY(in_store(device, state::record_seen_in, state::seen_key(user_id, promise.person),
                 state::Seen{kept.revision, promise.list_hash}));
    TRY(state::raise_number(device, state::epoch_floor_key(user_id), kept.epochId));
    return in_store(device, state::forget_promise_in, user_id, promise.person, promise.list_hash);
}

// Audits the promises about one person against one answer and gives the verdicts in the order the
// promises are stored. A missing answer doesn't end it early, because audit_promise judges that
// case too.
Result<std::vector<PromiseAudit>, Refusal> km_kt_promise_audit(KeyManagerState& account,
                                                               Transparency& transparency,
                                                               const Text& user_id, const Text& person,
                                                               const std::optional<JsonText>& answer_text) {
    const auto answer = read_answer(answer_text, "promise for " + person);
    const auto epoch = TRY(owner_epoch_of(account, user_id));
    const auto log = TRY(pin::pin_for_user(transparency, user_id));
    if (!log)
        return std::vector<PromiseAudit>{audit::AuditNotChecked()};
    auto promises = TRY(in_store(transparency.device, state::read_promises_in, user_id));
    std::erase_if(promises, [&](const state::Promise& promise) { return promise.person != person; });
    // The person's promises share one answer, so they are all checked from the revision that their
    // query asks for. The front is read just when there are promises; with none, the 0 goes unused
    // because the loop doesn't run.
    const auto lowest = promises.empty() ? 0 : promise::queries_for(promises).front().fromRevision;
    const auto context = TRY(lookup::context_for(transparency, user_id, *log));
    std::vector<PromiseAudit> verdicts;
    for (const auto& promise : promises) {
        verdicts.push_back(promise::audit_promise(context, promise, lowest, answer));
        // A promise with another verdict stays stored and is audited again next time. If a later
        // step refuses, the promises settled before it stay settled.
        if (const auto* kept = std::get_if<promise::PromiseKept>(&verdicts.back())) {
            TRY(ensure_same_owner(account, epoch));
            TRY(settle(transparency.device, user_id, promise, *kept));
        }
    }
    return verdicts;
}

} // namespace

void register_audit_commands(shell::Commands& commands) {
    commands.add("km_kt_self_audit_from", km_kt_self_audit_from);
    commands.add("km_kt_self_audit", km_kt_self_audit);
    commands.add("km_kt_audit_progress", km_kt_audit_progress);
    commands.add("km_kt_adopt_audited", km_kt_adopt_audited);
    commands.add("km_kt_promises", km_kt_promises);
    commands.add("km_kt_promise_audit", km_kt_promise_audit);
}

} // namespace velith::kt
