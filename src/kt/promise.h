#pragma once

#include "kt/audit.h"
#include "kt/state.h"

// velith may use a key list that the log has only promised to publish. Here it checks later whether the log
// has done so.
namespace velith::kt::promise {

struct PromiseKept {
    std::uint64_t epochId = 0;
    std::uint32_t revision = 0; // the one that holds the list
};
BOOST_DESCRIBE_STRUCT(PromiseKept, (), (epochId, revision))

struct PromiseWaiting {};
BOOST_DESCRIBE_STRUCT(PromiseWaiting, (), ())

struct PromiseBroken {
    std::uint64_t since = 0; // when the promise was made, in seconds since 1970
};
BOOST_DESCRIBE_STRUCT(PromiseBroken, (), (since))

using PromiseAudit = std::variant<audit::AuditNotChecked, PromiseKept, PromiseWaiting, PromiseBroken>;

// What to ask the log for.
struct KtPromiseQuery {
    std::string person;
    std::uint32_t fromRevision = 0;
};
BOOST_DESCRIBE_STRUCT(KtPromiseQuery, (), (person, fromRevision))

// One query for each person, sorted by their ids.
std::vector<KtPromiseQuery> queries_for(const std::vector<state::Promise>& promises);

// `lowest` is the revision that the log was asked from.
PromiseAudit audit_promise(const lookup::CheckContext& context, const state::Promise& promise,
                           std::uint32_t lowest, const std::optional<SelfAnswer>& answer);

} // namespace velith::kt::promise

template <>
inline constexpr velith::json::Tags<4> velith::json::tags<velith::kt::promise::PromiseAudit> = {
    "PromiseAudit", "outcome", {"notChecked", "kept", "waiting", "broken"}};
