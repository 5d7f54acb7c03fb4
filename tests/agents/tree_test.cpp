/*
 * Checks which hosts a grant on a folder shares with agents as folders nest, hosts move and teams
 * set limits. Each fixture test builds the same small tree, changes it with put() and the grants
 * with grant(), and compares the one line of text that shared() makes from the resolved hosts.
 * Grants pile up within a test, so a step's result depends on the steps before it. Where a host
 * has moved, follow_tree() has to run before the grants know of it.
 */
#include "agents/policy/shares.h"

#include <gtest/gtest.h>

namespace velith::agents {
namespace {

using Ids = std::vector<std::string>;

const FolderGrant open{
    .commands = {CommandLevel::full}, .files = {FileAccess::read_write}, .filesAsRoot = {true}};
const FolderGrant block{.blocked = {true}};

// B lies in A. T belongs to a team and lies in A too; X and Y are each other's parents.
class ShareTree : public testing::Test {
  protected:
    ShareTree() {
        // The parent of A is not in the tree, so a chain must end at A: b1 gives B and A and no
        // third entry.
        tree_.folders.value = {{"A", {"a", "gone"}},
                               {"B", {"b", "A"}},
                               {"T", {"t", "A", "team"}},
                               {"X", {"x", "Y"}},
                               {"Y", {"y", "X"}}};
        put("a1", "A");
        put("b1", "B");
        put("t1", "T", "team");
        put("stray", "A", "team");
        put("x1", "X");
    }

    void put(const std::string& id, std::string folder, std::optional<std::string> team = {}) {
        // Assigning under an id that exists replaces the host, so a second put() with another
        // folder moves it. The grants are not told.
        tree_.hosts.value[id] = {{.name = id, .teamId = team}, folder};
    }

    void grant(const std::string& folder, std::optional<FolderGrant> grant) {
        // The tree goes along because hosts that are present when a folder is opened count as
        // seen, while later ones are provisional. An empty grant takes the folder's entry away.
        apply_folder_grant(grants_, &tree_, folder, grant);
    }

    // Each shared host with its source, and "?" when it is provisional.
    std::string shared() const {
        std::string text;
        for (const auto& [id, one] : resolve_all(access_, grants_, &tree_)) {
            const auto* folder = std::get_if<FolderSource>(&one.source);
            text += id + ":" + (folder ? folder->folderId : "own") + (one.provisional ? "? " : " ");
        }
        return text;
    }

    Tree tree_;
    AgentAccess access_;
    AgentGrants grants_;
};

TEST_F(ShareTree, TheNearestWordCounts) {
    EXPECT_EQ(tree_.chain("b1"), (Ids{"B", "A"}));
    // X and Y lead to each other without end, so the walk is cut off at 32 folders.
    EXPECT_EQ(tree_.chain("x1").size(), 32u);
    grant("A", open);
    EXPECT_EQ(shared(), "a1:A b1:A "); // a grant doesn't reach into a team
    EXPECT_TRUE(resolve_all(access_, grants_, nullptr).empty());
    grant("T", open);
    grant("B", open);
    EXPECT_EQ(shared(), "a1:A b1:B t1:T ");
    // The nearest folder decides even when it blocks: b1 disappears instead of falling back to the
    // grant on A.
    grant("B", block);
    EXPECT_EQ(shared(), "a1:A t1:T ");
    // A host's own entry beats the block on its folder B, and it counts even for a host that the
    // tree doesn't hold.
    access_.hosts.value = {{"b1", {}}, {"elsewhere", {}}};
    EXPECT_EQ(shared(), "a1:A b1:own elsewhere:own t1:T ");
    // A block on the host itself is stronger than both its own entry (b1) and its folder's grant
    // (a1).
    grants_.blockedHosts.value = {"b1", "a1"};
    EXPECT_EQ(shared(), "elsewhere:own t1:T ");
}

TEST_F(ShareTree, HostsThatArriveLaterAreProvisional) {
    grant("A", open);
    put("a2", "A");
    put("b2", "B");
    grant("A", open);
    EXPECT_EQ(shared(), "a1:A a2:A? b1:A b2:A? ");
    // Only a2 is newly confirmed: x1 has no grant above it, a1 was seen before, "none" doesn't
    // exist, and the second a2 is a repeat.
    EXPECT_EQ(acknowledge(grants_, access_, tree_, {"x1", "a2", "a1", "a2", "none"}), Ids{"a2"});

    grant("B", open);
    put("b3", "B");
    grant("B", std::nullopt); // what was seen under B counts under A
    EXPECT_EQ(shared(), "a1:A a2:A b1:A b2:A b3:A? ");
    grant("A", block);
    EXPECT_EQ(acknowledge(grants_, access_, tree_, {"b3"}), Ids{});
    grant("A", open);
    EXPECT_EQ(shared(), "a1:A a2:A b1:A b2:A b3:A ");
}

TEST_F(ShareTree, WhatAllowedLessIsLeftOnlyByTheUser) {
    for (const auto& less : {block, FolderGrant()})
        for (const bool is_first : {true, false}) {
            // The lesser grant on B comes either before A is opened or after it. Both orders must
            // leave b1 unseen under A, so that a move by somebody else shares it only
            // provisionally.
            grant("B", is_first ? std::optional(less) : std::nullopt);
            grant("A", open);
            grant("B", less);
            put("b1", "A"); // by somebody else
            grants_ = follow_tree(grants_, tree_);
            EXPECT_EQ(shared(), "a1:A b1:A? ");
            put("b1", "B");
            grants_ = follow_tree(grants_, tree_);
            grant("A", std::nullopt);
        }
    grant("B", block);
    grant("A", open);
    // Here the user lifts the block, so b1 is shared under A at once, without a question mark.
    grant("B", std::nullopt);
    EXPECT_EQ(shared(), "a1:A b1:A ");
}

TEST_F(ShareTree, GrantsFollowIt) {
    grant("A", open);
    grants_ = follow_tree(grants_, Tree()); // one that came too early
    EXPECT_EQ(shared(), "a1:A b1:A ");
    put("a1", "X");
    // This has to run while a1 is away, since that is how A forgets it. On its return a1 is
    // provisional again.
    grants_ = follow_tree(grants_, tree_);
    put("a1", "A");
    EXPECT_EQ(shared(), "a1:A? b1:A ");
    EXPECT_EQ(grants_.folders.value.at("A").label.value.name, "a");
}

TEST_F(ShareTree, TeamsAndDoubtsKeepAgentsFromAShare) {
    grant("A", open);
    grant("T", open);
    put("a2", "A");
    Shares shares{1, std::make_shared<AgentAccess>(), std::make_shared<AgentGrants>(grants_),
                  std::make_shared<Tree>(tree_)};
    const auto levels = [&](const std::string& id) { return shares.usable(id)->levels(); };
    const Limits all{CommandLevel::full, FileAccess::read_write, {true}},
        cap{CommandLevel::allowlist, FileAccess::read, {true}};
    EXPECT_EQ(shares.usable("a2").error(), unconfirmed);
    EXPECT_EQ(shares.usable("none").error(), no_longer_shared);
    // T is open, but its team has no entry in shares.teams yet, and that refuses the host. With
    // the entry, the lower of grant and cap counts.
    EXPECT_EQ(shares.usable("t1").error(), team_forbids);
    shares.teams = {{"team", cap}};
    EXPECT_EQ(levels("t1"), cap);
    EXPECT_EQ(levels("a1"), all);

    const Limits no_root{CommandLevel::full, FileAccess::read},
        no_files{CommandLevel::full, FileAccess::none, {true}};
    // Only a and b lose something. Without file access root was of no use to c, d has no new
    // entry, e had no root before, and f keeps it.
    EXPECT_EQ(
        teams_losing_root({{"a", {}}, {"b", cap}, {"c", no_files}, {"d", cap}, {"e", no_root}, {"f", all}},
                          {{"a", no_root}, {"b", no_files}, {"c", no_root}, {"e", {}}, {"f", cap}}),
        (std::set<std::string>{"a", "b"}));
}

TEST(ChangedHosts, AreThoseWithOtherLevelsOrAnotherTeam) {
    const HostShare plain, reads{.files = {FileAccess::read}};
    const ShareMap before{{"gone", plain}, {"rules", plain}, {"idle root", plain},
                          {"root", reads}, {"files", plain}, {"team", plain}};
    const ShareMap after{{"come", plain},
                         {"rules", {.rules = {{"id"}}, .label = {{"new"}}}},
                         {"idle root", {.filesAsRoot = {true}}},
                         {"root", {.files = {FileAccess::read}, .filesAsRoot = {true}}},
                         {"files", reads},
                         {"team", {.label = {{.teamId = "t"}}}}};
    // "come" is left out because it is only in the new map, "rules" because its levels and team
    // are the same, and "idle root" because root without file access changes nothing.
    EXPECT_EQ(changed_hosts(before, after), (Ids{"files", "gone", "root", "team"}));
}

} // namespace
} // namespace velith::agents
