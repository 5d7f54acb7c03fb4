#pragma once

#include "key_manager/signed_keys.h"
#include "kt/lookup.h"
#include "kt/state.h"

// Others can only check that a key is the one in the log. That the log holds nothing but an account's real
// keys is for the account itself to check, by this audit of its whole history.
namespace velith::kt::audit {

// How long a log may leave an audit unanswered, or a promised key list unpublished.
inline constexpr std::uint64_t grace_seconds = 3 * 86'400;

// The account's server keeps no log.
struct AuditNotChecked {};
BOOST_DESCRIBE_STRUCT(AuditNotChecked, (), ())

struct SelfAuditClean {
    std::uint64_t epochId = 0;
    std::optional<std::uint32_t> newest;
};
BOOST_DESCRIBE_STRUCT(SelfAuditClean, (), (epochId, newest))

// The history is proven, and these revisions aren't the account's.
struct SelfAuditForeign {
    std::uint64_t epochId = 0;
    std::vector<std::uint32_t> revisions;
};
BOOST_DESCRIBE_STRUCT(SelfAuditForeign, (), (epochId, revisions))

struct SelfAuditUnproven {
    std::string reason;
};
BOOST_DESCRIBE_STRUCT(SelfAuditUnproven, (), (reason))

// The log hasn't answered, and still has time to.
struct SelfAuditDeferred {};
BOOST_DESCRIBE_STRUCT(SelfAuditDeferred, (), ())

using SelfAudit =
    std::variant<AuditNotChecked, SelfAuditClean, SelfAuditForeign, SelfAuditUnproven, SelfAuditDeferred>;

// Proves that the answer holds all revisions of the person's label that the tree has from `lowest` on. Fails
// with a short reason, such as "format version".
Result<void, std::string> verify_label_history(const lookup::CheckContext& context, std::string_view person,
                                               std::uint32_t lowest,
                                               std::optional<std::uint32_t> newest_at_least,
                                               const SelfAnswer& answer);

// What this device knows from earlier audits.
struct Earlier {
    std::optional<std::uint32_t> clean; // the newest revision that was found clean
    // The newest that was found not to be the account's. It counts also when the log has taken it back: else
    // the server could end the warning about it.
    std::optional<state::Seen> foreign;
    std::optional<std::uint64_t> answered_at; // when the log last answered, in seconds since 1970
};

SelfAudit audit_self(const lookup::CheckContext& context, std::string_view user_id,
                     const key_manager::OwnPublicKeys& own, const Earlier& earlier, const SelfAnswer& answer);

SelfAudit judge_no_answer(std::uint64_t due, std::uint64_t now);

} // namespace velith::kt::audit

template <>
inline constexpr velith::json::Tags<5> velith::json::tags<velith::kt::audit::SelfAudit> = {
    "SelfAudit", "outcome", {"notChecked", "clean", "foreign", "unproven", "deferred"}};
