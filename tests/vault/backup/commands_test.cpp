/*
 * Calls the backup commands by name on a local test vault and checks their answers together with
 * the settings file they leave behind. The steps_ member counts key derivations and can run a hook
 * during one, which lets a test lock the vault, change settings or end the program at a known
 * point. In an export the first derivation confirms the account's password and the second seals
 * the file. Tests that rely on "the second" set the counter back to zero when earlier calls have
 * used it.
 */
#include "local_vault.h"
#include "support/written_log.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "utils/tasks.h"
#include "vault/backup/import.h"

namespace velith::vault::backup_auto {
namespace {

const std::string not_confirmed = "Your password could not be confirmed";

class Export : public LocalVault {
  protected:
    // The file's text, or the failure's.
    std::string exported(const std::string& members = passwords() + ",'complete':true") {
        // A failure is not an object with "contents", so its text falls through value_or()
        // unchanged and can be compared like a result.
        const auto answer = call("export", members + rows());
        return json::text_member(json::parse(answer).value_or(json::Value()), "contents").value_or(answer);
    }
};

TEST_F(Export, SealsThePayloadsAsTheyAreAndCountsAsABackup) {
    contents_.entries[0].sortOrder = 0;
    const auto file = exported();
    // One derivation confirms the password of the vault and one makes the key of the file.
    EXPECT_EQ(steps_.derivations, 2);
    EXPECT_EQ(std::ranges::count(file, '\n'), 16);
    EXPECT_TRUE(file.contains("\"memoryKiB\": 262144,\n    \"iterations\": 3,\n    \"parallelism\": 2,"));
    // The payload keeps its spacing and the number 22.0, so it must be carried as text and not
    // written anew. Taking exportedAt from the settings also checks that the recorded time is the
    // one in the file.
    EXPECT_EQ(opened(file),
              json_text(fmt::format(
                  "{{'exportedAt':{},'entries':[{{'id':'H','kind':'host','favorite':false,'folder':null,"
                  "'folderId':null,'sortOrder':0,'personalWorkspaceId':'{}',"
                  R"('payload':'{{\'name\': \'web1\', \'port\': 22.0}}'}}]}})",
                  config().lastBackupAt.value(), user_)));
}

TEST_F(Export, ComesBackInAnotherVaultAtTheRealCost) {
    steps_.cheap_from = UINT_MAX;
    account_.lock()->clear_session_keeping({});
    user_ = vaults_.create({}).value().userId;
    contents_.entries.clear();
    add_host("H", R"({"name":"web1"})");
    replace_file(home_ / "file",
                 exported(",'account':{'kind':'local','password':null},'password':'backup me'"))
        .value();
    // No account password is given, so there is nothing to confirm and only the file's key is
    // derived.
    EXPECT_EQ(steps_.derivations, 1);
    // This request lacks 'complete':true, and such an export is not recorded as a backup.
    EXPECT_FALSE(exists(config_file()));

    // Another user with another key imports the file, so it may depend on nothing but its own
    // password.
    user_ = "other";
    account_.lock()->set_session(crypto::SecureBytes(32), user_, 1);
    const auto imported = json::read<backup::BackupImportResult>(
        call("import", fmt::format(",'path':'{}/file','password':'backup me','personalWorkspaceId':''",
                                   home_.path().c_str())));
    EXPECT_EQ(imported.value().entries.at(0).label, "web1");
    EXPECT_EQ(steps_.derivations, 2);
}

TEST_F(Export, IsForWhoeverKnowsThePasswordOfTheOpenVault) {
    // Both passwords are unfit here; the length of the new one is checked before the old one is
    // tried.
    EXPECT_EQ(exported(passwords("1234567", "wrong")), "The backup password needs at least 8 characters");
    EXPECT_EQ(exported(passwords("12345678", "wrong") + ",'complete':true"), "Wrong password");
    steps_.derivations = 0;
    // Locks and unlocks during the second derivation, when the password has already been
    // confirmed. The same user is back afterwards, yet the confirmation no longer counts.
    steps_.while_deriving = [&] { steps_.derivations == 2 ? lock_and_unlock() : void(); };
    EXPECT_EQ(exported(), not_confirmed);
    steps_.derivations = 0;
    EXPECT_EQ(enable(home_ / "backups"), not_confirmed);
    steps_.while_deriving = [&] { account_.lock()->clear_session_keeping({}); };
    EXPECT_TRUE(exported().starts_with("Account mismatch"));
    // The hook has left the vault without a session, and these commands must refuse that, whether
    // or not they need a password.
    for (const auto& [name, members] :
         {std::pair<std::string, std::string>{"status", ""},
          {"auto_disable", ""},
          {"auto_run", rows()},
          {"export", rows() + ",'password':'backup me','account':{'kind':'cloud','exportKey':'AAAA'}"}})
        EXPECT_TRUE(call(name, members).starts_with("Account mismatch")) << name;
    EXPECT_FALSE(exists(config_file()));
}

TEST_F(Export, CountsForNothingWhenTheProgramEndsBeforeAnybodyCanSaveIt) {
    // The hook ends the program while the file is being sealed. The child exits with 0 only if the
    // export still gave its file and no settings file was written, so the parent can read both
    // facts from the exit code.
    const auto end_while_sealing = [&] {
        steps_.while_deriving = [&] { steps_.derivations == 2 ? void(tasks::end_program({})) : void(); };
        ::_exit(exported().contains("velith-vault-backup") && !exists(config_file()) ? 0 : 1);
    };
    log::flush(); // the log's thread must not hold its lock when the process splits
    // In a process of its own: a program ends only once.
    EXPECT_EXIT(end_while_sealing(), testing::ExitedWithCode(0), "");
}

TEST_F(Export, NeverTakesTheLastBackupBackInTime) {
    // This time lies far ahead of the clock, so the export that follows is the older of the two
    // and must not replace it.
    ASSERT_TRUE(record_backup(home_ / "data", user_, 9'000'000'000'000, {}));
    exported();
    EXPECT_EQ(read_file(config_file()),
              "{\n  \"version\": 1,\n  \"lastBackupAt\": 9000000000000,\n  \"auto\": null\n}");
}

TEST_F(Export, LeavesSettingsAloneThatItCannotRead) {
    create_directories(config_file().parent_path());
    // A link to itself cannot be opened by anyone, which makes reading the settings fail without
    // making them look absent. The export must still deliver its file and leave the link in place.
    create_symlink(config_file(), config_file());
    const support::WrittenLog log;
    EXPECT_TRUE(opened(exported()).contains("web1"));
    EXPECT_EQ(log.count("[VaultBackup] the backup was not recorded: Failed to save backup: Too many levels"),
              1u);
    EXPECT_TRUE(is_symlink(config_file()));

    // Turning the backup on, unlike recording one, does get past the link and leaves settings that
    // can be read.
    enable(home_ / "backups");
    EXPECT_TRUE(config().auto_);
}

class Settings : public LocalVault {
  protected:
    // Without the default folder, which is the desktop's business.
    static std::string brief(const std::string& status) {
        // The cut takes the closing brace with it, so the expected texts end without one. A text
        // without "defaultFolder", such as a failure, passes whole.
        return status.substr(0, status.find(",\"defaultFolder\""));
    }
};

TEST_F(Settings, AreTurnedOnAndOff) {
    EXPECT_EQ(brief(call("status")), R"({"lastBackupAt":null,"autoFolder":null)");
    EXPECT_TRUE(call("status").ends_with(R"(/velith backups","unreadable":[]})"));
    ASSERT_TRUE(record_backup(home_ / "data", user_, 7, {}));
    // The outer spaces belong to the name and must be kept. The parent "new" does not exist yet
    // either, so more than one level has to be created.
    const std::string folder = home_ / "new/ folder ";
    EXPECT_EQ(brief(enable(folder)), R"({"lastBackupAt":7,"autoFolder":")" + folder + '"');
    EXPECT_EQ(steps_.derivations, 2);
    EXPECT_TRUE(fs::is_directory(folder));
    EXPECT_EQ(status(config_file()).permissions(), fs::perms(0600));
    EXPECT_TRUE(read_file(config_file())->ends_with("\"lastDigest\": null,\n    \"lastFile\": null\n  }\n}"));
    // Turning off forgets the folder but keeps the time of the last backup.
    EXPECT_EQ(brief(call("auto_disable")), R"({"lastBackupAt":7,"autoFolder":null)");
    EXPECT_EQ(call("auto_run", rows()), "Automatic backup is off");
}

TEST_F(Settings, StayAsTheyWereWhenTurningOnFails) {
    enable(home_ / "backups");
    const auto before = read_file(config_file()).value();
    EXPECT_EQ(enable("/", "1234567"), "The backup password needs at least 8 characters");
    EXPECT_EQ(call("auto_enable", passwords("backup me", "wrong")), "Wrong password");
    EXPECT_EQ(enable("relative"), "Choose a folder for the backups");
    // The leading space makes this a relative path, and it is not trimmed away.
    EXPECT_EQ(enable(" /tmp"), "Choose a folder for the backups");
    // The settings file is a regular file, so no folder can be created below it.
    EXPECT_EQ(enable(config_file() / "below"), "The backup folder could not be created: Not a directory");
    EXPECT_EQ(read_file(config_file()), before);
}

TEST_F(Settings, KeepALaterChoiceAgainstACallThatTookLong) {
    // Turns the backup off while auto_enable is in its second derivation. The later choice has to
    // win, so auto_enable must notice the change before it writes.
    steps_.while_deriving = [&] { steps_.derivations == 2 ? void(call("auto_disable")) : void(); };
    EXPECT_EQ(enable(home_ / "backups"), "Turning on the backup failed: the settings changed meanwhile");
    EXPECT_FALSE(config().auto_);
}

TEST_F(Settings, StartOverAfterJunk) {
    create_directories(config_file().parent_path());
    // Besides plain junk and broken UTF-8, the rows hold valid JSON without a version and with an
    // "auto" that lacks its members. The 7 in them must not be taken over: status reports no
    // backup.
    for (const char* junk : {"junk", "\xff\xfe", "{\"version\":1,\"lastBackupAt\":7,\"folder\":\"\xe9\"}",
                             R"({"lastBackupAt":7})", R"({"version":1,"lastBackupAt":7,"auto":{}})"}) {
        replace_file(config_file(), junk).value();
        const support::WrittenLog log;
        EXPECT_EQ(brief(call("status")), R"({"lastBackupAt":null,"autoFolder":null)");
        EXPECT_EQ(log.count("[VaultBackup] unreadable account file, starting over: "), 1u);
        // Recording replaces the junk, so the file can be read again afterwards.
        ASSERT_TRUE(record_backup(home_ / "data", user_, 3, {}));
        EXPECT_EQ(config().lastBackupAt, 3);
    }
}

TEST(SettingsFile, IsNamedOnlyAfterAHarmlessId) {
    // The id becomes a file name, so slashes, dots, spaces and non-ASCII letters are refused. The
    // longest permitted id has 128 characters; 129 is one too many.
    for (const std::string& id : {std::string(), {"../x"}, {"a.b"}, {"a b"}, {"ä"}, std::string(129, 'a')})
        EXPECT_EQ(outcome(config_path("/data", id)), "This account cannot be backed up automatically") << id;
    EXPECT_EQ(config_path("/data", std::string(128, 'a')),
              "/data/backups/" + std::string(128, 'a') + ".json");
}

} // namespace
} // namespace velith::vault::backup_auto
