/*
 * Checks which local account is chosen for a restore, or the reason why none is. A table pairs a
 * requested user, the device state and the known accounts with the expected result, and most
 * accounts in it are a good one with a single member changed.
 */
#include "accounts/local_restore.h"

#include <gtest/gtest.h>

namespace velith::accounts {
namespace {

TEST(RestoreCandidate, IsTheRequestedTheActiveOrTheOnlyAccount) {
    const cache::LocalAccountSummary ready{"u1", true, 5, true, "active"};
    // Copies the good account and sets one member, so a refusal in a row can be traced to that
    // member.
    const auto with = [&](auto member, auto value) {
        auto changed = ready;
        changed.*member = value;
        return changed;
    };
    using Account = cache::LocalAccountSummary;
    const auto second = with(&Account::userId, "u2");
    const std::optional<std::string> none;
    const std::optional<std::string> u1 = "u1";

    // A requested account is looked up in the list and refused if absent, whereas the active "u3"
    // is returned though the list lacks it. Without either, accounts that are not remembered don't
    // count: of two, one not remembered, "u2" is left as the only one.
    const struct {
        std::optional<std::string> requested;
        cache::DeviceState state;
        std::vector<Account> accounts;
        Result<std::string, RestoreReason> found;
    } rows[] = {
        {u1, {none, true}, {ready}, Fail(RestoreReason::tampered)},
        {none, {u1, true}, {ready}, Fail(RestoreReason::tampered)},
        {u1, {}, {second}, Fail(RestoreReason::unknown_account)},
        {u1, {}, {with(&Account::status, "suspended")}, Fail(RestoreReason::account_inactive)},
        {u1, {}, {with(&Account::remembered, false)}, Fail(RestoreReason::no_remembered_session)},
        {u1, {}, {with(&Account::hasOfflineSession, false)}, Fail(RestoreReason::no_offline_session)},
        {u1, {"u2", false}, {ready, second}, "u1"},
        {none, {"u3", false}, {ready}, "u3"},
        {none, {}, {ready, second}, Fail(RestoreReason::multiple_local_accounts)},
        {none, {}, {with(&Account::remembered, false), second}, "u2"},
        {none, {}, {}, Fail(RestoreReason::no_candidate_user)},
    };

    for (const auto& row : rows)
        EXPECT_EQ(select_restore_candidate(row.requested, row.state, row.accounts), row.found) << &row - rows;
}

} // namespace
} // namespace velith::accounts
