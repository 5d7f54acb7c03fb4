/*
 * Checks what the agents keep between runs. Tests on the Store fixture save, copy and displace
 * sealed files in a temporary folder and read them back through AgentStore or Account. The
 * ActivityLog tests need no folder: they push entries past the limits and look at which remain,
 * how far they were shortened and in what order. The last test reads records from JSON, to pin
 * which fields have defaults and which must be given.
 */
#include "agents/runtime/account.h"
#include "agents/store/access_keys.h"
#include "cache/encryption/device_keys.h"
#include "support/keys.h"
#include "support/temporary_folder.h"
#include "utils/base64.h"
#include "utils/files.h"

#include <gtest/gtest.h>

namespace velith::agents {
namespace {

namespace fs = std::filesystem;

class Store : public testing::Test {
  protected:
    // The ending chooses the kind of file: ".bin" holds the access, ".grants.bin" the grants and
    // ".activity.bin" the log.
    fs::path file(const std::string& ending, const std::string& user = "u1") const {
        return folder_.path() / (crypto::account_file_stem(user) + ending);
    }

    // Declared before store_, whose initializer takes its path: members are built in the order of
    // their declaration.
    support::TemporaryFolder folder_;
    AgentStore store_{folder_.path(), "u1", test::counting_key()};
};

TEST_F(Store, OpensAFileThatWasSealedElsewhere) {
    // Fixed bytes, not a file saved a moment ago. A change to the format or to the derivation of
    // keys would go unnoticed where the same code saves and loads, but fails here.
    const auto sealed =
        base64::decode("AAAAAAAAAAAAAAAA/OMnWhd1bAY2KbOa3F7UyhGaYl3bdYHbDtDRTqkxAPbwKBw9WIicTfaR/"
                       "r0VFqJCH532IEsaijBgd6OeRsu0aXIAvjkG1K4JJQVYu5SE5J2Iu2hJ7TN1Proys2uyiu8VKhSgC51vjraDOc"
                       "HSVe+jq/loD+kxwdyCt/WtQb/"
                       "geHvrjKU6I3rHMqVxCOQks4q8ccZhijtsQkpyyQgzwTIdE1xNdYJUx7arhDv0t5LOVlaxKXxc8H5new1P8Ea/"
                       "tqHfB4GU8YgmgeOGt45yRE9TsQ==");
    // The name is spelled out instead of taken from file(), so the test also pins the name under
    // which the store looks for the files of "u1".
    ASSERT_TRUE(
        replace_file(folder_.path() / "bb82030dbc2bcaba32a90bf2e207a84a856fc5f033b77c480836ab6f77f40f19.bin",
                     as_text(*sealed)));
    const auto keys = cache::encryption::derive_device_keys(crypto::SecureBytes(32).as_array());
    const auto access = *AgentStore(folder_.path(), "u1", keys.agent_access_root).load_access();
    EXPECT_TRUE(access.enabled);
    const auto* key = key_for_token(access, SecureString("velith_" + std::string(43, 'A')));
    ASSERT_TRUE(key);
    EXPECT_EQ(key->name, "Bot");
    // The stored hash is no token: whoever reads it from the file cannot sign in with it.
    EXPECT_FALSE(key_for_token(access, SecureString(key->tokenHash)));
}

TEST_F(Store, TakesNoFileOfAnotherKindOrAccount) {
    ASSERT_TRUE(store_.save_access({.enabled = {true}}));
    // Both copies are intact and opened with the key that sealed them. Just their names are wrong,
    // so it is the account or the kind that must give them away.
    fs::copy_file(file(".bin"), file(".bin", "u2"));
    fs::copy_file(file(".bin"), file(".grants.bin"));
    EXPECT_EQ(json::to_text(*AgentStore(folder_.path(), "u2", test::counting_key()).load_access()),
              R"({"enabled":false,"port":47823,"keys":[],"hosts":{}})");
    EXPECT_EQ(store_.load_grants(), AgentGrants());
    // The refused file is moved aside under another name, so a later save of grants does not
    // replace it.
    EXPECT_FALSE(fs::exists(file(".grants.bin")));
    EXPECT_EQ(
        std::ranges::count_if(fs::directory_iterator(folder_.path()),
                              [](auto& one) { return one.path().string().contains(".grants.unreadable-"); }),
        1);
}

TEST_F(Store, SavesNothingOverWhatItCouldNotRead) {
    ASSERT_TRUE(store_.save_grants({.blockedHosts = {{"h"}}}));
    ASSERT_TRUE(Account::open(store_)->log({.detail = "old"}));
    // A link to itself cannot be opened, yet is not a missing file, which could pass for a first
    // start. The real file waits as "kept", and renaming it back replaces the link.
    const auto while_unreadable = [&](const fs::path& path, auto work) {
        fs::rename(path, folder_.path() / "kept");
        fs::create_symlink(path, path);
        work();
        fs::rename(folder_.path() / "kept", path);
    };
    // Opening fails as a whole. An account that began with empty grants instead would have
    // forgotten that "h" is blocked.
    while_unreadable(file(".grants.bin"), [&] {
        EXPECT_TRUE(Account::open(store_).error().starts_with("velith could not read its agent settings: "));
    });
    auto account = *Account::open(store_);
    EXPECT_TRUE(account.grants()->blockedHosts.value.contains("h"));
    // The save fails, but the account holds on to the entry. The next log that succeeds writes it
    // too, between "old" and "new".
    while_unreadable(file(".activity.bin"), [&] { EXPECT_FALSE(account.log({.detail = "meanwhile"})); });
    ASSERT_TRUE(account.log({.detail = "new"}));
    std::string details;
    for (const auto& entry : store_.load_activity()->entries())
        details += entry.detail + " ";
    EXPECT_EQ(details, "old meanwhile new ");
}

TEST(ActivityLog, IsBounded) {
    ActivityLog log;
    for (int i = 0; i < 499; ++i)
        log.push({.at = i});
    // The limit counts characters, not bytes: "é" takes two bytes, so this detail has 10,001 bytes
    // but 10,000 characters and stays whole. The next one has 10,001 characters and is cut.
    log.push({.detail = "é" + std::string(9999, 'x'), .message = std::string(501, 'm')});
    log.push({.detail = std::string(10'001, 'x')});
    const auto entries = log.entries();
    // 499 + 2 entries were pushed and 500 are kept, so the one with "at" 0 is gone and the first
    // is now 1.
    ASSERT_EQ(entries.size(), 500u);
    EXPECT_EQ(
        json::to_text(entries[0]),
        R"({"at":1,"agentId":"","agentName":"","hostId":"","hostName":"","kind":"command","detail":"","truncated":false,"outcome":"allowed"})");
    EXPECT_EQ(entries[498].detail.size(), 10'001u);
    // The message was cut, but this flag speaks of the detail alone.
    EXPECT_FALSE(*entries[498].truncated);
    EXPECT_EQ(*entries[498].message, std::string(500, 'm') + "…");
    EXPECT_EQ(entries[499].detail, std::string(10'000, 'x') + "…");
    EXPECT_TRUE(*entries[499].truncated);
}

TEST(ActivityLog, KeepsTheStartOfWhatIsTooLongForAll) {
    ActivityLog log;
    log.push({.detail = "asked " + std::string(9000, 'x'), .asked = true});
    // Details of some 9,000 bytes, 500 times over, make about 4.5 MB, and the host names 50 MB
    // more. To stay below the size checked next, both have to be shortened.
    for (int i = 0; i < 500; ++i)
        log.push({.hostName = std::string(100'000, 'h'),
                  .detail = fmt::format("{} {}", i, std::string(9000, 'x'))});
    EXPECT_LT(log.text().text.size(), 2'200'000u);
    const auto entries = log.entries();
    ASSERT_EQ(entries.size(), 501u);
    // The oldest entry keeps its 6 + 9000 bytes because the user was asked about it. Of the
    // others, the oldest is cut to 1,000 characters and the newest is still whole.
    EXPECT_EQ(entries[0].detail.size(), 9006u);
    EXPECT_EQ(entries[1].detail, "0 " + std::string(998, 'x') + "…");
    EXPECT_TRUE(*entries[1].truncated);
    EXPECT_EQ(entries[500].detail.size(), 9004u);
}

TEST(ActivityLog, LosesNothingToCallsThatNeedNobody) {
    ActivityLog log;
    log.push({.at = 1, .detail = "harm", .outcome = ActivityOutcome::failed, .asked = true});
    log.push({.at = 2, .detail = "id"});
    const auto refuse = [&](const ActivityEntry& more) {
        for (int i = 0; i < 300; ++i)
            log.push({.at = 3 + i,
                      .agentId = more.agentId,
                      .hostId = more.hostId,
                      .kind = more.kind,
                      .detail = fmt::format("file {}", i),
                      .outcome = ActivityOutcome::refused,
                      .message = more.message});
    };
    // What differs in one of these is another entry.
    const ActivityEntry kinds[] = {
        {}, {.agentId = "b"}, {.hostId = "b"}, {.kind = ActivityKind::read_file}, {.message = "b"}, {}};
    for (const auto& kind : kinds)
        refuse(kind);
    // A refusal that the user was asked about is not counted into the ones before it, though it
    // differs from the first kind in little else.
    log.push({.outcome = ActivityOutcome::refused, .asked = true});
    ActivityLog stored(log.entries()), newer;
    newer.push({.at = 4, .detail = "last", .outcome = ActivityOutcome::refused});
    stored.append(newer);
    std::string told;
    for (const auto& entry : stored.entries())
        told += fmt::format("{} {}, ", entry.detail, entry.count.value_or(1));
    // The details "file 0" to "file 299" do not keep refusals apart; the latest one is shown. The
    // first and last kinds are equal, so they count 300 + 300, and "last" from the appended log
    // makes 601. An entry moves to the end when its count grows.
    EXPECT_EQ(told, "harm 1, id 1, file 299 300, file 299 300, file 299 300, file 299 300,  1, last 601, ");

    for (int i = 0; i < 500; ++i)
        stored.push({.detail = "true"});
    // 500 entries without a question, plus the two with one. The limit pushed out "id" and the
    // counted refusals, but not "harm".
    EXPECT_EQ(stored.entries().size(), 502u);
    EXPECT_EQ(stored.entries().front().detail, "harm");
    for (int i = 0; i < 500; ++i)
        stored.push({.detail = "expired", .asked = true, .unanswered = true});
    // Questions that nobody answered have a limit of their own, so 500 of them displace neither
    // the 500 calls nor the two answered questions.
    EXPECT_EQ(stored.entries().size(), 1002u);
    EXPECT_EQ(stored.entries().front().detail, "harm");
    for (int i = 0; i < 500; ++i)
        stored.push({.detail = "asked", .asked = true});
    // Answered questions are limited to 500 as well, and here "harm" finally goes.
    EXPECT_EQ(stored.entries().front().detail, "true");
}

TEST(Records, HaveDefaultsThatGrantNothing) {
    // The unknown field "new" is skipped and what is missing gets the strictest value, such as
    // "ask" for commands and "none" for files.
    EXPECT_EQ(
        json::to_text(*json::read<AgentAccess>(R"({"port":80,"hosts":{"h":{"new":1}}})")),
        R"({"enabled":false,"port":80,"keys":[],"hosts":{"h":{"commands":"ask","files":"none","rules":[],"filesAsRoot":false,"label":{"name":"","hostname":"","port":0}}}})");
    EXPECT_EQ(json::to_text(*json::read<AgentGrants>(R"({"blockedHosts":["b","a","b"]})")),
              R"({"folders":{},"blockedHosts":["a","b"],"acknowledged":{},"routes":{},"toldOf":[]})");
    // What is sent to share a host gets no such default: leaving out the commands is an error.
    EXPECT_EQ(json::read<HostShareInput>(R"({"files":"none"})").error(), "missing field `commands`");
    EXPECT_FALSE(json::read<Limits>(R"(["full","read"])"));
}

} // namespace
} // namespace velith::agents
