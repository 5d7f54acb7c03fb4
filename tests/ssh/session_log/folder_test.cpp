/*
 * Checks which folder an account's session logs go to: a private default until the account chooses
 * another, and an error in place of a guess when the record of that choice can't be read. The
 * AccountFolder objects share one device cache, so a choice made through one is seen by another
 * for the same account. current only describes the folder and creates nothing, while for_new_log
 * also makes the default one and says how strictly it must be kept private.
 */
#include "ssh/session_log/folder.h"
#include "ssh/session_log/writer.h"
#include "support/keys.h"
#include "support/temporary_folder.h"
#include "utils/files.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>

static bool keeps_no_permissions = false; // as on a memory stick

// Takes the place of the C library's fstat in this program. With the flag set, a file of mode 0600
// looks like 0644, as if the disk had ignored the mode. It asks through fstatat with an empty
// path, since calling fstat here would call itself.
extern "C" int fstat(int file, struct stat* status) noexcept {
    const int result = fstatat(file, "", status, AT_EMPTY_PATH);
    if (keeps_no_permissions)
        status->st_mode |= S_IRGRP | S_IROTH;
    return result;
}

namespace velith::ssh::session_log {
namespace {

namespace fs = std::filesystem;

constexpr char unreadable[] = "velith could not read which folder session logs go to. Choose the folder "
                              "again in Settings › Terminal.";

class Folders : public testing::Test {
  protected:
    Folders() { fs::create_directory(chosen_); }

    // The flag is global and would otherwise reach the tests that follow.
    ~Folders() override { keeps_no_permissions = false; }

    AccountFolder of(const std::string& account) { return AccountFolder::of(device_, account).value(); }

    fs::path record(const std::string& account) const {
        return data_ / "session-log-folder" / (crypto::account_file_stem(account) + ".bin");
    }

    // Asks by path with stat, so the replaced fstat has no part in the answer.
    static mode_t mode(const fs::path& path) {
        struct stat status{};
        EXPECT_EQ(stat(path.c_str(), &status), 0);
        return status.st_mode & 0777;
    }

    support::TemporaryFolder folder_;
    fs::path data_ = folder_ / "data";
    fs::path chosen_ = folder_ / "chosen";
    fs::path default_ = data_ / "session-logs" / crypto::account_file_stem("u1").substr(0, 16);
    cache::DeviceCache device_{[] { return test::counting_key(); }, data_};
    // Needs device_, which needs data_, so the three must stay declared in this order.
    AccountFolder mine_ = of("u1");
};

TEST_F(Folders, ArePrivateByDefault) {
    EXPECT_EQ(json::to_text(mine_.current().value()),
              R"({"path":")" + default_.string() + R"(","custom":false,"private":true})");
    EXPECT_FALSE(fs::exists(data_));
    EXPECT_EQ(mine_.for_new_log()->path, default_);
    EXPECT_EQ(mine_.for_new_log()->strictness, Strictness::owner_only);
    EXPECT_EQ(mode(default_), 0700u);
    EXPECT_EQ(mode(data_ / "session-logs"), 0700u);

    // Permissions are set when the folder is made. Making the folder of u2 inside it later must
    // not undo a change from outside.
    fs::permissions(data_ / "session-logs", fs::perms(0755));
    EXPECT_NE(of("u2").for_new_log()->path, default_);
    EXPECT_EQ(mode(data_ / "session-logs"), 0755u) << "changed by somebody";
}

TEST_F(Folders, AreChosenByEachAccount) {
    ASSERT_TRUE(mine_.choose(chosen_));
    EXPECT_TRUE(fs::is_empty(chosen_));
    EXPECT_EQ(of("u1").current()->path, chosen_);
    EXPECT_EQ(of("u1").for_new_log()->path, chosen_);
    EXPECT_FALSE(of("u2").current()->custom);

    fs::remove(chosen_);
    // A chosen folder that has vanished stays the choice. Falling back to the default would put
    // logs where the user doesn't expect them.
    EXPECT_TRUE(mine_.current()->custom);
    const auto gone = "The folder for session logs is not there: " + chosen_.string() +
                      ". Choose another one in Settings › Terminal.";
    EXPECT_EQ(mine_.for_new_log().error(), gone);
    EXPECT_EQ(mine_.choose(chosen_).error(), gone);
    std::ofstream(chosen_) << "x";
    EXPECT_EQ(mine_.choose(chosen_).error(),
              "The folder for session logs is not a folder: " + chosen_.string());
    ASSERT_TRUE(mine_.reset());
    // Resetting with no choice left succeeds too.
    ASSERT_TRUE(mine_.reset());
    EXPECT_EQ(mine_.current()->path, default_);
}

TEST_F(Folders, AreNeverGuessed) {
    ASSERT_TRUE(mine_.choose(chosen_));
    // The bytes are intact but were written for another account, so u2 must not take them as its
    // own choice.
    fs::copy(record("u1"), record("u2"));
    EXPECT_EQ(of("u2").current().error(), unreadable);
    EXPECT_EQ(of("u2").for_new_log().error(), unreadable);
    // Leaves a record of no bytes, which must not pass for no choice at all. Only reset leads back
    // to the default.
    std::ofstream(record("u1"), std::ios::trunc).close();
    EXPECT_EQ(mine_.for_new_log().error(), unreadable);
    ASSERT_TRUE(mine_.reset());
    EXPECT_EQ(mine_.for_new_log()->path, default_);
}

TEST_F(Folders, MayKeepNoPermissions) {
    const auto open_log = [&](Strictness strictness) { return open(chosen_, "web01", {}, strictness); };
    keeps_no_permissions = true;
    EXPECT_EQ(open_log(Strictness::owner_only).error(),
              "The folder for session logs can no longer keep logs private to you, so this session is not "
              "logged. Choose the folder again in Settings › Terminal.");
    EXPECT_TRUE(fs::is_empty(chosen_));

    // Choosing again notes that this folder keeps no permissions, so new logs are opened with
    // best_effort instead of being refused.
    ASSERT_TRUE(mine_.choose(chosen_));
    EXPECT_FALSE(mine_.current()->private_);
    EXPECT_EQ(mine_.for_new_log()->strictness, Strictness::best_effort);
    EXPECT_TRUE(open_log(Strictness::best_effort));
}

} // namespace
} // namespace velith::ssh::session_log
