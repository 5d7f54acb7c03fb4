#include "kt/audit.h"

#include "crypto/decode_exact.h"
#include "kt/format.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::kt::audit {

namespace {

using key_manager::OwnPublicKeys;
using Revisions = std::vector<AuditRevision>;

// A log may drop a revision when the next one is 90 days old. Ten minutes are left for clocks that differ.
constexpr std::int64_t least_age_to_drop = 90 * 86'400 - 600;

SelfAudit unproven(std::string reason) {
    log::warn("[KT] self audit: {}", reason);
    return SelfAuditUnproven{std::move(reason)};
}

bool are_contiguous(const Revisions& revisions) {
    return std::ranges::adjacent_find(revisions, [](const Revision& before, const Revision& after) {
               return after.revision != std::uint64_t{before.revision} + 1;
           }) == revisions.end();
}

std::optional<crypto::VerifiedKeys> list_in(const AuditRevision& revision, std::string_view user_id) {
    if (!revision.signature)
        return std::nullopt;
    const auto keys = crypto::verify_signed_key_list({revision.value, *revision.signature}, user_id);
    return keys ? std::optional(*keys) : std::nullopt;
}

// Whether the log had this revision and now has none of its number, or another one.
bool was_taken_back(const state::Seen& seen, const Revisions& revisions) {
    const auto now = std::ranges::find(revisions, seen.revision, &Revision::revision);
    return now == revisions.end() ? revisions.back().revision < seen.revision
                                  : state::list_hash_of(now->value) != seen.list_hash;
}

// Without this check a log could show others a false key list and drop it before the account looks.
bool dropped_too_early(const AuditRevision& first, const Earlier& earlier, std::string_view user_id,
                       std::uint64_t now) {
    const auto is_recent = [&](std::int64_t time) {
        return time > static_cast<std::int64_t>(now) - least_age_to_drop;
    };
    if (first.revision <= earlier.clean.value_or(0))
        return false;
    // The log had nothing newer than the clean revision then, so the next one is no older. Its list doesn't
    // tell: the log can publish an old one again.
    if (earlier.clean && !earlier.foreign && earlier.answered_at && is_recent(*earlier.answered_at))
        return true;
    if (first.kind != Revision::key_list)
        return false;
    const auto list = list_in(first, user_id);
    return !list || is_recent(list->createdAt);
}

// The revisions before the log's last "keys gone" mark belong to an earlier vault of the account.
std::uint32_t start_of_this_vault(const Revisions& revisions) {
    std::uint32_t start = 0;
    for (const auto& revision : revisions)
        if (revision.kind == Revision::keys_gone)
            start = revision.revision + 1;
    return start;
}

// The revisions whose key lists aren't this vault's. Gives nothing when a list of an earlier vault doesn't
// verify or is out of order.
std::optional<std::vector<std::uint32_t>> foreign_lists(const Revisions& revisions, std::uint32_t start,
                                                        std::string_view user_id, const OwnPublicKeys& own) {
    std::vector<std::uint32_t> foreign;
    std::optional<std::int64_t> last_created;
    for (const auto& revision : revisions) {
        if (revision.kind != Revision::key_list)
            continue;
        const auto list = list_in(revision, user_id);
        const bool is_in_order = list && list->createdAt > last_created;
        const bool is_own =
            list && list->signing_public_key == own.signing && list->x25519_public_key == own.x25519;
        const bool is_earlier = revision.revision < start;
        if (is_earlier && !is_in_order)
            return std::nullopt;
        // An earlier vault can't have had this vault's keys: if it did, the log's "keys gone" mark was a lie.
        if (is_earlier ? is_own : !(is_in_order && is_own))
            foreign.push_back(revision.revision);
        if (list)
            last_created = list->createdAt;
    }
    return foreign;
}

} // namespace

Result<void, std::string> verify_label_history(const lookup::CheckContext& context, std::string_view person,
                                               std::uint32_t lowest,
                                               std::optional<std::uint32_t> newest_at_least,
                                               const SelfAnswer& answer) {
    if (answer.formatVersion != format_version)
        return Fail("format version");
    TRY(lookup::refuse_epoch(answer.epoch, context));
    if (crypto::hex32(answer.vrfPublicKey) != context.log.vrf_public_key)
        return Fail("the answer is another log's");
    if (answer.label != format::label_of(person))
        return Fail("the answer is another account's");
    const auto root = crypto::hex32(answer.epoch.rootHash);
    const auto vrf_proof = hex::decode(answer.vrfProof);
    if (!root || !vrf_proof)
        return Fail("root or VRF proof");
    const auto& revisions = answer.revisions;
    const auto start = revisions.empty() ? lowest : revisions.front().revision;
    if (start < lowest)
        return Fail("the revisions start before the one asked from");
    if (!are_contiguous(revisions))
        return Fail("the revisions are not contiguous");
    const Revision* newest = revisions.empty() ? nullptr : &revisions.back();
    const auto label = format::verify_label(context.log.vrf_public_key, answer.label,
                                            {*root, *vrf_proof, newest, answer.nextAbsence}, newest_at_least);
    if (!label)
        return Fail(label.error().display());
    for (const auto& revision : revisions)
        if (!format::verify_revision(*root, label->place, revision))
            return Fail("a revision is not in the tree");
    if (start > lowest && !(answer.previousAbsence &&
                            format::verify_absence(*root, label->place, start - 1, *answer.previousAbsence)))
        return Fail("revisions are missing that the tree still holds");
    return {};
}

SelfAudit audit_self(const lookup::CheckContext& context, std::string_view user_id, const OwnPublicKeys& own,
                     const Earlier& earlier, const SelfAnswer& answer) {
    const auto& from = earlier.clean;
    const auto& foreign = earlier.foreign;
    if (const auto proven = verify_label_history(context, user_id, from.value_or(0), from, answer); !proven)
        return unproven(proven.error());
    const auto& revisions = answer.revisions;
    if (revisions.empty())
        return answer.pending && !foreign ? SelfAuditClean{answer.epoch.id}
                                          : unproven("this account's list is not in the log");
    if (dropped_too_early(revisions.front(), earlier, user_id, context.now))
        return unproven("revisions left the tree before the next one was 90 days old");
    auto foreign_now = foreign_lists(revisions, from ? *from : start_of_this_vault(revisions), user_id, own);
    if (!foreign_now)
        return unproven("a list in the history does not verify");
    const auto& newest = revisions.back();
    if (newest.kind == Revision::keys_gone && !answer.pending)
        foreign_now->push_back(newest.revision);
    if (foreign && was_taken_back(*foreign, revisions) &&
        !std::ranges::count(*foreign_now, foreign->revision))
        foreign_now->push_back(foreign->revision);
    if (foreign_now->empty())
        return SelfAuditClean{answer.epoch.id, newest.revision};
    log::warn("[KT] self audit: revisions [{}] are not this vault's", fmt::join(*foreign_now, ", "));
    return SelfAuditForeign{answer.epoch.id, std::move(*foreign_now)};
}

SelfAudit judge_no_answer(std::uint64_t due, std::uint64_t now) {
    return now < due ? SelfAuditDeferred() : unproven("the log has not answered for three days");
}

} // namespace velith::kt::audit
