/*
 * Ties the associated data of an entry to a personal workspace and checks that tie later.
 * seal_personal_workspace appends a personal_workspace_id field to the text of fields parted by
 * "|", and verify_personal_workspace_binding compares that field with the envelope's id. Where the
 * text has no such field, the envelope's id is compared with the reader's own workspace instead.
 */
#include "crypto/workspace_binding.h"

#include <gtest/gtest.h>

namespace velith::crypto {
namespace {

const std::string unbound = "user_id:u1|entry_id:e1|type:host|version:1";
const std::string ambiguous = "Entry names its personal workspace ambiguously";

TEST(WorkspaceBinding, SealsOnePlainId) {
    const std::string longest(128, 'x');
    const std::string refusal = "Invalid personal workspace id";
    const std::string taken = "Entry is already bound to a personal workspace";

    // An id has at most 128 characters, and neither ":" nor "|" may occur in it, since these part
    // the fields. A missing or empty id leaves the text unchanged. A field that is there but empty
    // counts as ambiguous, not as absent.
    const struct {
        std::string aad;
        std::optional<std::string> id;
        std::string sealed, refusal;
    } rows[] = {
        {unbound, "w-7", unbound + "|personal_workspace_id:w-7", ""},
        {unbound, longest, unbound + "|personal_workspace_id:" + longest, ""},
        {unbound, "", unbound, ""},
        {unbound, std::nullopt, unbound, ""},
        {unbound, longest + "x", "", refusal},
        {unbound, "w 7", "", refusal},
        {unbound, "w.7", "", refusal},
        {unbound, "w:7", "", refusal},
        {unbound, "w|7", "", refusal},
        {unbound, "wü", "", refusal},
        {"personal_workspace_id:w1|version:1", "w1", "", taken},
        {"personal_workspace_id:|version:1", "w1", "", VaultError::Crypto(ambiguous).display()},
        // These only look like it.
        {"personal_workspace_id", "w", "personal_workspace_id|personal_workspace_id:w", ""},
        {"personal_workspace_idx:a", "w", "personal_workspace_idx:a|personal_workspace_id:w", ""},
        {"x:personal_workspace_id:a", "w", "x:personal_workspace_id:a|personal_workspace_id:w", ""},
    };

    for (const auto& [aad, id, sealed, error] : rows) {
        const auto result = seal_personal_workspace(aad, id);
        // One side is empty in each outcome, so a row checks both the value and the refusal.
        EXPECT_EQ(result ? *result : "", sealed);
        EXPECT_EQ(result ? "" : result.error(), error);
    }
}

TEST(WorkspaceBinding, FindsARecordMovedToAnotherWorkspace) {
    const auto bound = seal_personal_workspace(unbound, "w1").value();
    const std::string elsewhere = "Entry is not bound to this personal workspace";
    const std::string unnamed = "Entry names no personal workspace";

    // A bound text decides over the reader's own id: "w1" in text and envelope passes even for
    // "w2". A second field is refused although it repeats the same id.
    const struct {
        std::string aad;
        std::optional<std::string> envelope;
        std::string own, refusal;
    } rows[] = {
        {bound, "w1", "w1", ""},
        {bound, "w1", "w2", ""},
        {bound, "w2", "w2", elsewhere},
        {bound, std::nullopt, "w1", unnamed},
        {bound, "", "w1", unnamed},
        {unbound, "w1", "w1", ""},
        {unbound, "w1", "w2", elsewhere},
        {unbound, "w1", "", elsewhere},
        {unbound, "", "", unnamed},
        {bound + "|personal_workspace_id:w1", "w1", "w1", ambiguous},
        {unbound + "|personal_workspace_id:", std::nullopt, "w1", ambiguous},
    };

    for (const auto& [aad, envelope, own, refusal] : rows) {
        const auto result = verify_personal_workspace_binding(aad, "e1", envelope, own);
        EXPECT_EQ(result ? "" : result.error().detail(), refusal) << aad;
        // Only a failed result has an error to ask for its kind.
        if (!result)
            EXPECT_EQ(result.error().kind(), VaultError::Kind::Crypto);
    }
}

} // namespace
} // namespace velith::crypto
