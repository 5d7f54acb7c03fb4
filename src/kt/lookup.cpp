/*
 * Decides whether the keys a server handed out for a person may be used. check_for_account first
 * consults the user's safety number mark; check_against_log then gathers the log's pin, what was
 * seen of the person before and the account's epoch floor, and judges the log's answer by them.
 * When that answer is refused, the details go to the log file and the page gets one of two fixed
 * texts. Accepted answers are recorded on the device, where they limit what later answers may say.
 */
#include "kt/lookup.h"

#include "crypto/decode_exact.h"
#include "kt/epoch/epoch.h"
#include "kt/format.h"
#include "kt/marks.h"
#include "kt/state.h"
#include "utils/log.h"
#include "utils/rfc3339.h"

#include <limits>

namespace velith::kt::lookup {

namespace {

using cache::in_store;
using state::Seen;
using Verdict = LookupVerdict::Kind;

constexpr std::uint64_t most_seconds_old = 86'400;
constexpr std::uint64_t most_seconds_ahead = 300;
// refuse() recognizes this reason by its text to choose the page's message, so it must get there
// from refuse_epoch unchanged.
constexpr std::string_view slow_clock = "this computer's clock is behind the log's";

std::optional<std::uint64_t> issuance_time(const LookupEpoch& epoch) {
    // An empty optional compares as less than 0, so this one test turns away both an unreadable
    // time and one before 1970.
    const auto time = parse_rfc3339(epoch.issuanceTime);
    return time >= 0 ? std::optional<std::uint64_t>(*time) : std::nullopt;
}

// Gives the person's newest revision, or null when the log holds none. Fails with a short reason for the log
// file.
Result<const Revision*, std::string> prove(const ServedPerson& person, const CheckContext& context,
                                           const std::optional<Seen>& seen) {
    if (!person.lookup)
        return Fail("no answer from the log");
    const KeyTransparencyLookup& lookup = *person.lookup;
    // Points into `person`, as does the pointer that prove() returns, so neither may outlive it.
    const Revision* newest = lookup.newest ? &*lookup.newest : nullptr;
    if (lookup.formatVersion != format_version)
        return Fail("format version");
    // Comes before the proofs, as they only show what is under the epoch's root, not that the root
    // can be accepted.
    TRY(refuse_epoch(lookup.epoch, context));
    // Only an equal number is compared here: verify_label refuses a lower one, and a higher one
    // may rightly hold another list.
    if (newest && seen && seen->list_hash && newest->revision == seen->revision &&
        state::list_hash_of(newest->value) != *seen->list_hash)
        return Fail("the log changed a revision used before");
    const auto root = crypto::hex32(lookup.epoch.rootHash);
    if (!root)
        return Fail("root");
    const auto vrf_proof = hex::decode(lookup.vrfProof);
    if (!vrf_proof)
        return Fail("vrf proof");
    // The label is made from the person's own id, so an answer that proves another account's label
    // fails.
    const auto proven = format::verify_label(context.log.vrf_public_key, format::label_of(person.user_id),
                                             {*root, *vrf_proof, newest, lookup.nextAbsence},
                                             seen ? std::optional(seen->revision) : std::nullopt);
    if (!proven)
        return Fail(proven.error().display());
    return proven->newest;
}

// The log holds lists and not single keys. This check ties the served key to the list, so that
// confirming the list also confirms the key.
Result<void, std::string> check_key_against_list(const ServedPerson& person) {
    const auto listed = crypto::verify_signed_key_list(*person.list, person.user_id);
    if (!listed)
        return Fail("list");
    const auto key = crypto::decode_exact<crypto::PublicKey>(person.key.key);
    if (!key)
        return Fail("served key");
    if (*key != person.key.listed_in(*listed))
        return Fail("the served key is not the listed one");
    return {};
}

// Fails with a short reason for the log file, not for the page.
Result<LookupVerdict, std::string> check_foreign_key(const ServedPerson& person, const CheckContext& context,
                                                     const std::optional<Seen>& seen) {
    if (person.list)
        TRY(check_key_against_list(person));
    const Revision* newest = TRY(prove(person, context, seen));
    // prove() fails without a lookup, so it can be dereferenced from here on.
    const auto epoch = person.lookup->epoch.id;
    const bool is_pending = person.lookup->pending;
    if (!person.list) {
        // Any newest revision counts here, even one that marks the keys gone.
        if (newest || is_pending)
            return Fail("the log holds a list the server did not hand out");
        log::info("[KT] {} has no signed key list yet; used unchecked", person.user_id);
        return LookupVerdict{.kind = Verdict::unlisted, .epoch = epoch};
    }
    // The list must equal the logged one byte for byte. This is tested before `pending`, so a list
    // that is already in the log is confirmed even if the answer also calls it pending.
    if (newest && newest->kind == Revision::key_list && newest->value == person.list->data)
        return LookupVerdict{Verdict::confirmed, newest->revision, epoch};
    // Holds even while the log still shows an older list or none. check_against_log records the
    // promise for this case.
    if (is_pending)
        return LookupVerdict{.kind = Verdict::pending, .epoch = epoch};
    if (!newest)
        return Fail("the label is not in the log");
    return Fail(newest->kind == Revision::keys_gone ? "the log marks the keys gone"
                                                    : "the log holds another list");
}

// The next revision's number can't overflow: prove() has refused the last number.
state::Promise promise_of(const ServedPerson& person, std::uint64_t now) {
    const auto& newest = person.lookup->newest;
    return {std::string(person.user_id), state::list_hash_of(person.list->data), person.lookup->epoch.id, now,
            newest ? newest->revision + 1 : 0};
}

std::unexpected<std::string> refuse(const ServedPerson& person, std::string_view reason) {
    log::warn("[KT] refused the keys of {}: {}", person.user_id, reason);
    return Fail(std::string(reason == slow_clock ? clock_behind : not_confirmed));
}

} // namespace

Result<LookupVerdict, std::string> check_for_account(const Transparency& transparency,
                                                     const std::string& owner, const ServedPerson& person) {
    // The mark is judged first because check_against_log accepts any key when the account has no
    // log.
    const auto mark = TRY(in_store(transparency.device, safety::read_mark_in, owner, person.user_id));
    TRY(safety::judge_marked_key(mark, person));
    return check_against_log(transparency, owner, person);
}

Result<LookupVerdict, std::string> check_against_log(const Transparency& transparency,
                                                     const std::string& owner, const ServedPerson& person) {
    const auto log = TRY(pin::pin_for_user(transparency, owner));
    if (!log)
        return LookupVerdict{Verdict::no_log};
    auto& device = transparency.device;
    const auto seen_key = state::seen_key(owner, person.user_id);
    const auto seen = TRY(in_store(device, state::read_seen_in, seen_key));
    const auto context = TRY(context_for(transparency, owner, *log));
    // A refusal returns before anything is recorded, so a bad answer changes neither the seen
    // revision nor the epoch floor.
    const auto verdict = check_foreign_key(person, context, seen);
    if (!verdict)
        return refuse(person, verdict.error());

    // The device must remember which keys were used, so a key that can't be recorded is refused.
    if (verdict->kind == Verdict::confirmed) {
        const auto shown = Seen::of(verdict->revision, person.list->data);
        TRY(in_store(device, state::record_seen_in, seen_key, shown));
        // The log now shows this list, so a promise to publish it is settled.
        TRY(in_store(device, state::forget_promise_in, owner, person.user_id, *shown.list_hash));
    } else if (verdict->kind == Verdict::pending) {
        TRY(in_store(device, state::record_promise_in, owner, promise_of(person, context.now)));
    }
    // Comes last, so the floor stays where it was if one of the records above fails. An unlisted
    // person's epoch raises it too.
    TRY(state::raise_number(device, state::epoch_floor_key(owner), verdict->epoch));
    return verdict;
}

// The clock is read once, so all checks of an answer and the promise recorded from it share one
// time. The context refers to the trust without owning it.
Result<CheckContext, std::string> context_for(const Transparency& transparency, const std::string& owner,
                                              const pin::LogPin& log) {
    const auto floor = TRY(state::read_number(transparency.device, state::epoch_floor_key(owner)));
    return CheckContext{transparency.trust(), log, floor, TRY(transparency.now_seconds())};
}

Result<void, std::string> refuse_epoch(const LookupEpoch& epoch, const CheckContext& context) {
    if (epoch.id == 0 || epoch.id > std::numeric_limits<std::int32_t>::max())
        return Fail("the epoch's id is not one a log gives");
    // Without a floor the comparison is false, so an account's first epoch passes. The same epoch
    // may also answer again.
    if (epoch.id < context.epoch_floor)
        return Fail("the epoch is older than one taken before");
    const auto issued = issuance_time(epoch);
    if (!issued)
        return Fail("the epoch's issuance time");
    // With the clock at 1,000,000, an epoch issued up to 1,000,300 still passes.
    if (*issued > context.now + most_seconds_ahead)
        return Fail(std::string(slow_clock));
    if (is_outdated(epoch, context.now))
        return Fail("the epoch is not recent");
    // For a log without a domain, the checks above are all there is.
    if (!context.log.domain)
        return {};
    if (!epoch.previousChainHash || !epoch.certificate)
        return Fail("the epoch has no certificate");
    const auto root = crypto::hex32(epoch.rootHash);
    const auto previous = crypto::hex32(*epoch.previousChainHash);
    const auto chain = crypto::hex32(epoch.chainHash);
    if (!root || !previous || !chain)
        return Fail("the epoch's hashes");
    // The three digests have the same type, so the compiler wouldn't notice if they were swapped;
    // their order must follow CommittedEpoch.
    const auto committed = epoch::verify_committed_epoch(
        context.trust, {epoch.id, *issued, *root, *previous, *chain, *epoch.certificate}, *context.log.domain,
        context.now);
    if (!committed)
        return Fail(fmt::format("epoch {}: {}", epoch.id, committed.error().display()));
    return {};
}

// An epoch issued at 1,000,000 is still recent at 1,086,400 and outdated one second later.
// refuse_epoch has already failed on an unreadable time when it asks.
bool is_outdated(const LookupEpoch& epoch, std::uint64_t now) {
    const auto issued = issuance_time(epoch);
    return issued && *issued + most_seconds_old < now;
}

} // namespace velith::kt::lookup
