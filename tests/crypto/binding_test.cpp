/*
 * Checks the text that is authenticated along with a record, and the functions that compare it
 * with the record, team and type it is used for. The text is a row of fields parted by "|", or an
 * older short form such as "h1:ssh-host" or a bare id. Tables pair each text with the refusal
 * expected, and text_of turns a result into a string to compare with it.
 */
#include "crypto/binding.h"

#include <gtest/gtest.h>

namespace velith::vault {
namespace {

const std::string other_entry = "Crypto error: Entry metadata is not bound to this entry";
const std::string other_team = "Crypto error: Entry metadata is not bound to this team";

// Success becomes the empty string, so an empty refusal in a table means that the text is
// accepted.
std::string text_of(const Result<void, VaultError>& result) {
    return result ? "" : result.error().display();
}

TEST(Binding, HoldsARecordToWhatItsTextNames) {
    // A field that occurs twice is refused even if both values agree, as in
    // "entry_id:e|entry_id:e". When a short form also has an entry_id, that field decides:
    // "h1:ssh-host|entry_id:h2" belongs to h2 and not to h1.
    const struct {
        std::string aad, record_id;
        // The two differ for a text without any ":" or "|". The strict check takes it as a bare id
        // that must equal record_id, so "f" for "e" is refused, while the loose one lets it pass.
        std::string loose, strict; // refusals of verify_aad_binding and verify_record_aad_binding
    } rows[] = {
        {"user_id:u|entry_id:e|type:ssh-key|version:1", "e", "", ""},
        {"user_id:u|entry_id:e|type:ssh-key|version:1", "f", other_entry, other_entry},
        {"entry_id:e|entry_id:e", "e", other_entry, other_entry},
        {"team_id:t|entry_id:e|team_id:t", "e", other_entry, other_entry},
        {"entry_id:a:b", "a:b", "", ""},
        {"entry_id:a:b", "a", other_entry, other_entry},
        {"h1:ssh-host", "h1", "", ""},
        {"h1:ssh-host|personal_workspace_id:w", "h1", "", ""},
        {"h1:ssh-host|personal_workspace_id:w", "h2", other_entry, other_entry},
        {"h1:ssh-host|entry_id:h2", "h2", "", ""},
        {"h1:ssh-host|entry_id:h2", "h1", other_entry, other_entry},
        {"e", "e", "", ""},
        {"", "", "", ""},
        // These name no record.
        {"h1:ssh-hostx", "h2", "", ""},
        {"version:1", "e", "", ""},
        {"x|y", "e", "", ""},
        {"f", "e", "", other_entry},
        {"", "e", "", other_entry},
    };

    for (const auto& [aad, record_id, loose, strict] : rows) {
        EXPECT_EQ(text_of(verify_aad_binding(aad, record_id)), loose) << aad << " for " << record_id;
        EXPECT_EQ(text_of(verify_record_aad_binding(aad, record_id)), strict) << aad << " for " << record_id;
    }
}

TEST(Binding, HoldsATeamsRecordToItsTeamAndType) {
    const struct {
        std::string aad;
        // Without a value the type is not compared. With one, a text that has no type field is
        // refused as well.
        std::optional<std::string_view> type;
        std::string refusal;
    } rows[] = {
        {"team_id:t|entry_id:e|type:identity|version:1", "identity", ""},
        {"team_id:t|entry_id:e|type:identity|version:1", std::nullopt, ""},
        {"team_id:t|entry_id:e|type:identity|version:1", "ssh-key", other_entry},
        {"team_id:t|entry_id:e", "ssh-key", other_entry},
        {"team_id:t|entry_id:f|type:identity", "identity", other_entry},
        {"team_id:tt|entry_id:e|type:identity", "identity", other_team},
        {"entry_id:e|type:identity", "identity", other_entry},
        {"team_id:t|type:identity", "identity", other_entry},
        {"e", std::nullopt, other_entry},
    };

    // The entry is "e" and the team "t" throughout. A wrong team such as "tt" has a message of its
    // own, but a missing team_id is reported as another entry.
    for (const auto& [aad, type, refusal] : rows)
        EXPECT_EQ(text_of(verify_team_entry_aad_binding(aad, "e", "t", type)), refusal) << aad;
    // The team fits, no type is asked for and the id is repeated letter for letter, yet this id
    // must be refused.
    EXPECT_EQ(text_of(verify_team_entry_aad_binding("team_id:t|entry_id:once:h", "once:h", "t", {})),
              other_entry);
}

TEST(Binding, WritesTheTextOfAnEntryOfOnesOwn) {
    EXPECT_EQ(personal_entry_aad("u", "e", "identity", std::nullopt),
              "user_id:u|entry_id:e|type:identity|version:1");
    // Type names are matched by case, so "Identity" is written as unknown. The workspace goes at
    // the end.
    EXPECT_EQ(personal_entry_aad("u", "e", "Identity", "w"),
              "user_id:u|entry_id:e|type:unknown|version:1|personal_workspace_id:w");
    // This id brings a workspace field of its own. Adding "w" would give the text two of them, so
    // nothing is written.
    EXPECT_EQ(personal_entry_aad("u", "e|personal_workspace_id:x", "settings", "w").error(),
              "Entry is already bound to a personal workspace");
}

} // namespace
} // namespace velith::vault
