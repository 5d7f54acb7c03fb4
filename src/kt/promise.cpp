/*
 * Follows up promised key lists in two steps. The stored promises are first condensed into one
 * query per person; then each promise is audited against the answer to its person's query. A
 * missing answer, one that can't be proven and one that lacks the list are treated alike: the
 * promise waits until the grace period is over, then counts as broken.
 */
#include "kt/promise.h"

#include "utils/log.h"

#include <map>

namespace velith::kt::promise {

namespace {

// The newest revision that the log held when it made the promise.
std::optional<std::uint32_t> revision_before(const state::Promise& promise) {
    // For `from_revision` 5 this is 4. For 0 the log held nothing yet, and subtracting would wrap
    // around.
    return promise.from_revision > 0 ? std::optional(promise.from_revision - 1) : std::nullopt;
}

std::optional<PromiseKept> find_promised(const lookup::CheckContext& context, const state::Promise& promise,
                                         std::uint32_t lowest, const SelfAnswer& answer) {
    // The history has to be proven before its revisions are searched.
    const auto proven =
        audit::verify_label_history(context, promise.person, lowest, revision_before(promise), answer);
    if (!proven) {
        log::warn("[KT] promise for {}: {}", promise.person, proven.error());
        return std::nullopt;
    }
    // The same list in an earlier revision doesn't count: the promise was for a new one, from
    // `from_revision` on.
    for (const auto& revision : answer.revisions)
        if (revision.revision >= promise.from_revision && revision.kind == Revision::key_list &&
            state::list_hash_of(revision.value) == promise.list_hash)
            return PromiseKept{answer.epoch.id, revision.revision};
    return std::nullopt;
}

} // namespace

std::vector<KtPromiseQuery> queries_for(const std::vector<state::Promise>& promises) {
    std::map<std::string, std::uint32_t> lowest;
    for (const auto& promise : promises) {
        const auto revision = revision_before(promise).value_or(0);
        // emplace leaves an existing entry alone, so `known` is either the new value or the one
        // from an earlier promise. Promises from revisions 7 and 4 become 6 and 3, and the query
        // asks from 3, which covers both.
        auto& known = lowest.emplace(promise.person, revision).first->second;
        known = std::min(known, revision);
    }
    std::vector<KtPromiseQuery> queries;
    for (const auto& [person, revision] : lowest)
        queries.push_back({person, revision});
    return queries;
}

PromiseAudit audit_promise(const lookup::CheckContext& context, const state::Promise& promise,
                           std::uint32_t lowest, const std::optional<SelfAnswer>& answer) {
    if (const auto kept = answer ? find_promised(context, promise, lowest, *answer) : std::nullopt)
        return *kept;
    // The first comparison handles a clock that is behind the time of the promise; the unsigned
    // subtraction would otherwise wrap to a huge age and report a broken promise.
    if (context.now < promise.made_at || context.now - promise.made_at < audit::grace_seconds)
        return PromiseWaiting();
    log::warn("[KT] the log promised a list of {} and has not shown it", promise.person);
    return PromiseBroken{promise.made_at};
}

} // namespace velith::kt::promise
