/*
 * Drives the commands for vaults kept on this device through their JSON calls and compares the
 * JSON they answer. The fixture makes vaults through the manager, locks them again and gives short
 * ways to call a command for one of them. Two hooks carry the harder tests: a counter around the
 * Argon2 library shows how many keys a command derives, and a function run in the middle of a
 * derivation changes the session or the database under a command that is already at work. The
 * tests go from refusals over passwords, recovery keys and remembered sessions to the move to a
 * server.
 */
#include "accounts/local_vaults/local_vaults.h"
#include "accounts/local_vaults/upgrade.h"
#include "cache/account_registry/registry.h"
#include "cache/store/store.h"
#include "calls.h"
#include "crypto/primitives.h"
#include "crypto/recovery.h"
#include "key_manager/session_key.h"
#include "utils/base64.h"

#include <atomic>
#include <fmt/format.h>
#include <thread>

// The linker leads the program's calls of the Argon2 library through here.
static std::atomic<int> derivations;
// With the linker's wrap option for argon2_ctx, this name stands for the library's own function,
// and calls of argon2_ctx from other objects land in the wrapper below. Without that option this
// name stays undefined and the program does not link.
extern "C" int __real_argon2_ctx(void* context, int type);

// Counts first and then passes the call on unchanged, so the keys derived are real ones. The
// counter is atomic because a derivation need not run on the test's thread.
extern "C" int __wrap_argon2_ctx(void* context, int type) {
    ++derivations;
    return __real_argon2_ctx(context, type);
}

namespace velith::accounts {
namespace {

// These constants are whole JSON texts, as a command answers them: null for success without a
// value, and a string with its quotes for an error.
const std::string done = "null";
const std::string another_is_open = R"("Another account's vault is open. Lock it first.")";
const std::string wrong_password = R"("Wrong password")";
const std::string has_server = R"("This account now has a server. Sign in to it there to open its vault.")";
const std::string not_here = R"("No local account with this id on this device")";
const std::string too_short = R"("A password needs at least 8 characters")";
const std::string changed_meanwhile =
    R"("The password of this account changed meanwhile. Try again with the current one.")";

// Stands still until a test moves it, so that times written by a command can be compared to the
// millisecond.
struct TestClock : Clock {
    std::int64_t utc_ms() const override { return now; }

    std::int64_t now = 1'700'000'000'000;
};

// Each helper that calls a command goes through the same JSON entry as the program's window would,
// while create and the hooks reach past it to the objects behind.
class LocalVaultCommands : public AccountCommands {
  protected:
    // Keeps the recovery words beside the id, since creation hands them out and later tests must
    // present them again.
    struct Vault {
        std::string id;
        SecureString words;
    };

    // Calls the manager directly and expects success. The session is cleared afterwards, so that a
    // test starts from a locked vault and a following unlock or create does not meet the refusal
    // for another open vault.
    Vault create(const std::string& password) {
        auto created = vaults_.create({SecureString(password), "Laptop"});
        keys_.lock()->clear_session_keeping({});
        return {std::move(created->userId), std::move(created->recoveryKeyMnemonic)};
    }

    // Doubled braces print as single ones, so a vault with the id abc gives {"userId":"abc"}.
    static std::string user(const Vault& vault) { return fmt::format(R"({{"userId":"{}"}})", vault.id); }

    static std::string words(const Vault& vault) {
        return fmt::format(",'recoveryKeyMnemonic':'{}'", vault.words.view());
    }

    // The members beside the account's id, with ' for ".
    std::string vault(const std::string& command, const Vault& vault, std::string members = "") {
        // With this, ,'password':'x' becomes ,"password":"x". Each apostrophe is replaced, also
        // one within a value, so a password or name holding an apostrophe cannot be passed this
        // way.
        std::ranges::replace(members, '\'', '"');
        const auto arguments = fmt::format(R"({{"userId":"{}"{}}})", vault.id, members);
        // Some commands take their arguments directly and others inside an "input" object. The
        // registered name of the first key decides, so the tests need not know which is which; the
        // command has to be registered, as the result of the search is used unchecked.
        const bool has_input = commands_.find("km_local_vault_" + command)->keys.front().name == "input";
        return call("km_local_vault_" + command, has_input ? R"({"input":)" + arguments + "}" : arguments);
    }

    std::string unlock(const Vault& vault, const std::string& password) {
        // The parameter hides the method of the same name, hence this->.
        return this->vault("unlock", vault, fmt::format(",'password':'{}'", password));
    }

    // Needs the vault's session to be open, because the data key that gets wrapped is the
    // session's. The first call stores the wrapping key in the keychain and answers the wrapped
    // data key, which the second call puts into the cache. The version is passed separately so
    // that a test can record one that differs from the vault's own.
    void remember(const Vault& vault, int dek_version) {
        const auto session =
            json::read<key_manager::SekSessionResult>(call("sek_store_session", user(vault)));
        EXPECT_EQ(call("cache_store_remembered_session",
                       fmt::format(R"({{"userId":"{}","encryptedDekLocal":"{}","sekNonce":"{}",)"
                                   R"("dekVersion":{},"createdAt":1}})",
                                   vault.id, session->encryptedDekLocal, session->sekNonce, dek_version)),
                  done);
    }

    std::string signed_in() { return call("km_get_user_id"); }

    // Gives one text per vault, joined from its wrapped key, salt, recovery blob, time and mac.
    // Equal lists before and after a command thus mean that it rewrote none of these. The order is
    // fixed by sorting, as the lists are compared element by element.
    Texts stored() {
        return with_database([](cache::Database& database) {
            return database
                .rows<std::string>(
                    "SELECT userId || encryptedDek || kdfSalt || recoveryBlob || updatedAt || mac "
                    "FROM local_vault ORDER BY 1")
                .value();
        });
    }

    // As it is after a vault has moved to a server.
    void record_with_server(const std::string& user_id) {
        // The account needs no vault here: the tests also record an id that never had one.
        const auto recorded =
            cache::with_store(device_, [&](cache::Database& database, const cache::CachedDeviceKeys& keys) {
                return cache::record_account(database, keys, user_id, {"https://s", "cloud", {}},
                                             {.email = "e"}, 1);
            });
        // A failed ASSERT leaves this helper but not the test that called it, so the test goes on
        // without the record.
        ASSERT_TRUE(recorded) << recorded.error();
    }

    // Has to stand before vaults_, because members are initialised in the order of their
    // declaration and the setting below takes the clock.
    TestClock clock_;
    std::function<void()> meanwhile_; // runs once, while a key is being derived
    LocalVaults& vaults_ = app_.manage<LocalVaults>(
        keys_, device_, LocalVaultSetting{{8, 1, 1}, clock_, [this] {
                                              // The exchange empties meanwhile_ before its work
                                              // starts. Work that derives a key itself, such as a
                                              // second password change, therefore does not start
                                              // itself again without end.
                                              if (auto work = std::exchange(meanwhile_, {}))
                                                  work();
                                          }});
};

// Goes through refusals in one table, then compares the vaults with what was stored before it.
// Many rows break more than one rule at once, and the answer shows which check comes first.
TEST_F(LocalVaultCommands, RefuseWithoutChangingAnything) {
    const std::string mismatch = "Account mismatch: the request is for user ";
    const std::string no_such_key = R"("This recovery key does not open this vault")";
    const std::string needs_password = R"("This vault is protected by a password")";
    const auto guarded = create("12345678");
    const auto unguarded = create("");
    // Two vaults exist by now, so a third is refused. The password is too short as well, which
    // shows that the limit is checked before the password.
    EXPECT_EQ(call("km_local_vault_create", R"({"input":{"password":"1"}})"), R"("account_limit_reached")");
    // These two have no recovery words, so words(moved) sends an empty mnemonic. The answer is
    // still the one about the server, which means that the account is looked up before the words
    // are.
    const Vault unknown{"x", {}};
    const Vault moved{"moved", {}};
    record_with_server(moved.id);
    const auto none_signed_in = [&](const Vault& vault) {
        return '"' + mismatch + vault.id + R"( but no account is signed in")";
    };

    // An empty signed_in means that nobody is. A new password of seven characters is one short of
    // the minimum of eight; it is refused for its length even beside the wrong current password
    // 'x', so no change gets as far as that password.
    const struct {
        std::string signed_in;
        const char* command;
        const Vault& vault;
        std::string members;
        std::string answer;
    } rows[] = {
        {"u9", "unlock", guarded, "", another_is_open},
        {"", "unlock", moved, "", has_server},
        {"", "unlock", unknown, "", not_here},
        {"", "unlock", guarded, "", needs_password},
        {"", "unlock", guarded, ",'password':'87654321'", wrong_password},
        {"", "unlock", unguarded, ",'password':'12345678'", wrong_password},

        {"u9", "recover", guarded, words(guarded), another_is_open},
        {"", "recover", moved, words(moved), has_server},
        {"", "recover", unknown, words(guarded), not_here},
        {"", "recover", guarded, words(unguarded), no_such_key},
        {"", "recover", guarded, words(guarded) + ",'newPassword':'1234567'", too_short},

        {"u9", "change_password", guarded, "", '"' + mismatch + guarded.id + R"( but user u9 is signed in")"},
        {"", "change_password", unknown, "", not_here},
        {"", "change_password", guarded, ",'currentPassword':'x','newPassword':'1234567'", too_short},
        {"", "change_password", guarded, ",'currentPassword':'x'", wrong_password},
        {"", "change_password", guarded, "", needs_password},

        {"", "new_recovery_key", guarded, ",'password':'12345678'", none_signed_in(guarded)},
        {guarded.id, "new_recovery_key", guarded, "", needs_password},
        {guarded.id, "new_recovery_key", guarded, ",'password':'x'", wrong_password},
        // The session's data key is another one.
        {guarded.id, "new_recovery_key", guarded, ",'password':'12345678'", wrong_password},
        {"", "confirm_recovery", guarded, "", none_signed_in(guarded)},
        {"x", "confirm_recovery", unknown, "", not_here},
        {"", "rename", guarded, "", none_signed_in(guarded)},
        {"x", "rename", unknown, "", not_here},
    };

    // Taken after the vaults and the server record are made, so that a difference can come only
    // from the rows.
    const auto before = stored();
    for (const auto& row : rows) {
        // Each row starts locked, whatever the row before it left.
        call("km_logout");
        if (!row.signed_in.empty())
            sign_in(row.signed_in);
        EXPECT_EQ(vault(row.command, row.vault, row.members), row.answer) << row.command;
        // A refusal must neither open a vault nor close the session that was there.
        EXPECT_EQ(keys_.lock()->session().has_value(), !row.signed_in.empty()) << row.command;
    }
    EXPECT_EQ(stored(), before);
}

// Changes password and recovery key in turn and checks that the data key stays the same. Only its
// wrapping may change; a new data key would leave what was encrypted under the old one unreadable.
TEST_F(LocalVaultCommands, KeepTheVaultThroughAllItsPasswordsAndRecoveryKeys) {
    const auto laptop = create("12345678");
    const auto dek = [&] { return keys_.lock()->session()->dek; };
    ASSERT_EQ(unlock(laptop, "12345678"), done);
    const auto key = dek();
    const auto change = [&](const char* current, const char* next) {
        return vault("change_password", laptop,
                     fmt::format(",'currentPassword':'{}','newPassword':'{}'", current, next));
    };
    // Logs out first, so that the key compared comes from the stored vault and not from the
    // session still open. dek() needs a session, and && reaches it only after a successful unlock.
    const auto opens_with = [&](const char* password) {
        call("km_logout");
        return unlock(laptop, password) == done && dek() == key;
    };
    // An empty new password takes the protection away; two lines on, the vault opens with an empty
    // one. The old password is then refused even though this vault is open at that moment.
    EXPECT_EQ(change("12345678", ""), done);
    EXPECT_EQ(unlock(laptop, "12345678"), wrong_password);
    EXPECT_TRUE(opens_with(""));
    EXPECT_EQ(change("", "abcdefgh"), done);
    EXPECT_TRUE(opens_with("abcdefgh"));

    // The first round of the loop must open a locked vault by its words alone and leaves the
    // password as it was. The second runs with the vault already open and sets a new password.
    call("km_logout");
    for (const std::string next : {"", ",'newPassword':'ABCDEFGH'"})
        EXPECT_EQ(vault("recover", laptop, words(laptop) + next), done);
    EXPECT_EQ(unlock(laptop, "abcdefgh"), wrong_password);
    EXPECT_TRUE(opens_with("ABCDEFGH"));

    // One millisecond on, so that updatedAt must read 1700000000001 after the two changes while
    // createdAt keeps the starting time.
    ++clock_.now;
    EXPECT_EQ(vault("confirm_recovery", laptop), done);
    // The doubled backslash reaches JSON as an escaped line break. White space at both ends is cut
    // off and the two spaces within stay, which gives "My  vault".
    EXPECT_EQ(vault("rename", laptop, ",'displayName':' My  vault\\n'"), done);
    const auto listed = [&](const char* name, bool confirmed, int later) {
        // The name goes in without quotes of its own, so the caller passes either a quoted text or
        // null.
        return fmt::format(R"([{{"userId":"{}","displayName":{},"hasPassword":true,"recoveryConfirmed":{},)"
                           R"("createdAt":1700000000000,"updatedAt":{}}}])",
                           laptop.id, name, confirmed, 1700000000000 + later);
    };
    EXPECT_EQ(call("local_vault_list"), listed(R"("My  vault")", true, 1));

    ++clock_.now;
    // The answer is a JSON string with its quotes, and is therefore put unquoted into the
    // arguments of recover below. A new key also sets recoveryConfirmed back to false, since
    // nobody has confirmed these words yet.
    auto new_words = vault("new_recovery_key", laptop, ",'password':'ABCDEFGH'");
    // Nothing is left of a name made of spaces once they are cut off, and the list then shows
    // null.
    EXPECT_EQ(vault("rename", laptop, ",'displayName':' '"), done);
    EXPECT_EQ(call("local_vault_list"), listed("null", false, 2));
    EXPECT_EQ(vault("recover", laptop, words(laptop)), R"("This recovery key does not open this vault")");
    EXPECT_EQ(vault("recover", laptop, ",'recoveryKeyMnemonic':" + new_words), done);
    EXPECT_EQ(dek(), key);
}

// Restoring needs two halves, the row in the cache and the key in the keychain, and the vault
// itself has to be there still. The test takes them away one after another.
TEST_F(LocalVaultCommands, OpenTheVaultFromItsRememberedSession) {
    const auto laptop = create("12345678");
    const Vault unknown{"x", {}};
    const auto restore = [&](const Vault& vault) { return this->vault("restore_session", vault); };
    // These refusals are ordinary answers with a reason. A missing key or a damaged row comes back
    // as an error string instead.
    const auto refusal = [](const char* reason) {
        return fmt::format(R"({{"success":false,"reason":"{}"}})", reason);
    };

    EXPECT_EQ(restore(laptop), refusal("no_remembered_session"));
    unlock(laptop, "12345678");
    const auto dek = keys_.lock()->session()->dek;
    // The vault's data key has version 1, so a session remembered for version 2 does not fit.
    remember(laptop, 2);
    EXPECT_EQ(restore(laptop), refusal("dek_version_mismatch"));
    // The refusal leaves the remembered session in the cache, where the open account can load it;
    // another account's may not be loaded.
    EXPECT_TRUE(call("cache_load_remembered_session", user(laptop)).contains(R"("dekVersion":2)"));
    EXPECT_TRUE(call("cache_load_remembered_session", user(unknown)).starts_with(R"("Account mismatch)"));
    remember(laptop, 1);
    // Restoring has to work both over the vault's own open session and from the locked state.
    for (const bool is_locked : {false, true}) {
        if (is_locked)
            call("km_logout");
        // Each round expects one load of its own, which needs a keyring that counts as not yet
        // read.
        keyring_.restart();
        const int loads = keyring_.loads;
        const int changes = keyring_.changes;
        EXPECT_EQ(restore(laptop), R"({"success":true,"reason":null})");
        // Reading costs one call in the whole run, and the active account's note another.
        EXPECT_EQ(std::pair(keyring_.loads - loads, keyring_.changes - changes), std::pair(1, 1));
        EXPECT_EQ(keys_.lock()->session()->dek, dek);
        EXPECT_TRUE(keys_.lock()->session_signing_key(laptop.id));
        EXPECT_EQ(call("cache_get_active_user_id"), '"' + laptop.id + '"');
    }

    // The open session is looked at before the vault: the same unknown id gets a different reason
    // once nobody is signed in.
    EXPECT_EQ(restore(unknown), refusal("another_account_unlocked"));
    call("km_logout");
    EXPECT_EQ(restore(unknown), refusal("not_a_local_account"));
    EXPECT_EQ(call("sek_clear_session", user(laptop)), done);
    EXPECT_EQ(restore(laptop), R"("SEK not found in keychain")");
    // Changes the stored time from 1 to 2 behind the cache's back. The key is still missing from
    // the keychain, yet the answer is now about corruption, so the row is checked before the key
    // is asked for.
    run("UPDATE remembered_sessions SET createdAt = 2");
    EXPECT_EQ(restore(laptop), R"("Cache corruption detected. Please clear cache and re-sync.")");
    // The damaged row is still there, but an account with a server is refused before that row is
    // read.
    record_with_server(laptop.id);
    EXPECT_EQ(restore(laptop), refusal("recorded_with_server"));
    EXPECT_EQ(signed_in(), R"("Not logged in")");
}

// The work done in the middle asks for the session, the cache and the keychain. If a command kept
// one of their locks while it derives a key, these calls would wait for it without end. The last
// step signs another account in, so a command that trusted its first look would open or change a
// vault beside it.
TEST_F(LocalVaultCommands, HoldNothingUpWhileAKeyIsDerivedAndThenLookAgain) {
    const auto laptop = create("12345678");
    const auto before = stored();
    // The create row gives no password, yet its expected answer depends on u9, so the hook has to
    // run for it as well.
    for (const auto& [command, members, answer] : {
             std::tuple{"create", std::string(), another_is_open},
             std::tuple{"unlock", std::string(",'password':'12345678'"), another_is_open},
             std::tuple{"recover", words(laptop), another_is_open},
             std::tuple{"change_password", std::string(",'currentPassword':'12345678'"),
                        R"("Account mismatch: the request is for user )" + laptop.id +
                            R"( but user u9 is signed in")"},
         }) {
        call("km_logout");
        meanwhile_ = [&] {
            EXPECT_EQ(call("km_is_logged_in"), "false");
            EXPECT_NE(call("accounts_list"), "[]");
            EXPECT_EQ(call("cache_clear_active_user"), done);
            sign_in("u9");
        };
        EXPECT_EQ(vault(command, laptop, members), answer);
        // The refused command leaves u9's session in place instead of replacing it.
        EXPECT_EQ(signed_in(), R"("u9")");
    }
    EXPECT_EQ(stored(), before);
}

TEST_F(LocalVaultCommands, OpenNoVaultThatWentAwayWhileItsKeyWasDerived) {
    call("cache_clear_active_user"); // so that the keyring has a document, as every device's does
    // The hook removes the vault, so each round makes its own.
    for (const std::string command : {"unlock", "recover"}) {
        const auto laptop = create("12345678");
        meanwhile_ = [&] { EXPECT_EQ(call("accounts_remove", user(laptop)), done); };
        // Words and password are sent to both commands, which lets one line serve the two.
        EXPECT_EQ(vault(command, laptop, words(laptop) + ",'password':'12345678'"), not_here) << command;
        EXPECT_EQ(signed_in(), R"("Not logged in")") << command;
    }
    // Here the vault is still stored, but its account has gained a server during the derivation;
    // that alone must keep it shut.
    const auto moved = create("12345678");
    meanwhile_ = [&] { record_with_server(moved.id); };
    EXPECT_EQ(unlock(moved, "12345678"), has_server);
    EXPECT_EQ(signed_in(), R"("Not logged in")");
}

TEST_F(LocalVaultCommands, RestoreNoVaultThatWentAwayWhileTheKeyringWasAsked) {
    const auto laptop = create("12345678");
    unlock(laptop, "12345678");
    remember(laptop, 1);
    call("km_logout");
    // Makes the next restore ask the keyring again, since the hook below runs only during a load.
    // The thread is joined there at once, so the vault is gone before the load returns.
    keyring_.restart();
    // From another thread: this one holds the keychain's lock, which comes after the cache's.
    keyring_.while_loading = [&] { std::jthread([&] { run("DELETE FROM local_vault"); }).join(); };
    // The vault was there when the command began, so this answer needs a second look after the
    // keyring has replied.
    EXPECT_EQ(vault("restore_session", laptop), R"({"success":false,"reason":"not_a_local_account"})");
    EXPECT_EQ(signed_in(), R"("Not logged in")");
}

TEST_F(LocalVaultCommands, OpenWithThePasswordWhenTheKeyringHasStoppedAnswering) {
    const auto laptop = create("12345678");
    // Unlocking and noting the active account must get by without the keyring. Storing a session
    // key cannot, and its failure must leave the session open.
    keyring_.refusal = "gone";
    EXPECT_EQ(unlock(laptop, "12345678"), done);
    EXPECT_EQ(call("cache_set_active_user_verified", user(laptop)), done);
    EXPECT_TRUE(call("sek_store_session", user(laptop)).starts_with(R"("Failed to store SEK in keychain: )"));
    EXPECT_EQ(signed_in(), '"' + laptop.id + '"');
}

// Derivations are slow by design, so a command should pay for each password once. Setting a new
// one counts as well: a change from one password to another costs two.
TEST_F(LocalVaultCommands, DeriveOneKeyForEachPasswordTheyAreGiven) {
    // The counter is shared by all tests of the program and has to be reset before each count.
    derivations = 0;
    create("");
    EXPECT_EQ(derivations, 0);
    const auto laptop = create("12345678");
    EXPECT_EQ(derivations, 1);
    // The rows build on each other. The third takes the password away, so the fourth gives no
    // current one, and recover then sets the password that new_recovery_key needs below.
    const std::tuple<const char*, std::string, int> rows[] = {
        {"unlock", ",'password':'12345678'", 1},
        {"change_password", ",'currentPassword':'12345678','newPassword':'abcdefgh'", 2},
        {"change_password", ",'currentPassword':'abcdefgh'", 1},
        {"change_password", ",'newPassword':'abcdefgh'", 1},
        {"recover", words(laptop) + ",'newPassword':'12345678'", 1},
        {"rename", ",'displayName':'Desk'", 0},
        {"confirm_recovery", "", 0},
    };
    for (const auto& [command, members, count] : rows) {
        derivations = 0;
        EXPECT_EQ(vault(command, laptop, members), done) << command << members;
        EXPECT_EQ(derivations, count) << command << members;
    }
    derivations = 0;
    // Twenty-four words have 23 spaces between them. The one derivation is for the password; the
    // new recovery key costs none.
    EXPECT_EQ(std::ranges::count(vault("new_recovery_key", laptop, ",'password':'12345678'"), ' '), 23);
    EXPECT_EQ(derivations, 1);
}

TEST_F(LocalVaultCommands, LetTheFirstOfTwoPasswordChangesWin) {
    const auto laptop = create("12345678");
    const auto change = [&](const char* next) {
        return vault("change_password", laptop,
                     fmt::format(",'currentPassword':'12345678','newPassword':'{}'", next));
    };
    // The inner change runs to its end while the outer one derives a key. The outer one has
    // started first but stores last, and must not write over a password set in between.
    meanwhile_ = [&] { EXPECT_EQ(change("first one"), done); };
    EXPECT_EQ(change("second one"), changed_meanwhile);
    EXPECT_EQ(unlock(laptop, "second one"), wrong_password);
    EXPECT_EQ(unlock(laptop, "first one"), done);
}

// Follows the move step by step: confirm the password, prepare the data for the server, compare
// what the server holds, record the account, and only then remove the vault.
TEST_F(LocalVaultCommands, HandAVaultToAServerOnceAndOnlyWithItsPassword) {
    auto& pending = app_.manage<key_manager::PendingExportKeyState>();
    const auto laptop = create("12345678");
    ASSERT_EQ(unlock(laptop, "12345678"), done);
    remember(laptop, 1);
    const auto dek = keys_.lock()->session()->dek;
    // 43 characters of Base64 are 258 bits, that is 32 bytes and two bits to spare. The spare ones
    // should be zero, which is why the second key below ends in 'A' too.
    const std::string export_key(43, 'A');
    pending.lock()->store("f", SecureString(export_key));
    pending.lock()->store("other", SecureString(std::string(42, 'B') + 'A'));
    const auto authorize = [&](const char* password) {
        return vault("authorize_upgrade", laptop, fmt::format(",'flowId':'f','password':'{}'", password));
    };
    const auto prepare = [&](const char* flow) {
        return vault("prepare_upgrade", laptop, fmt::format(",'flowId':'{}','dekVersion':1", flow));
    };
    const std::string not_allowed = R"("Confirm this account's password to turn it into a cloud account")";
    EXPECT_EQ(authorize("wrong one"), wrong_password);
    // A wrong password permits nothing. After that, a right one given for flow "f" does not count
    // for "other", and one permission serves a single prepare.
    EXPECT_EQ(prepare("f"), not_allowed);
    EXPECT_EQ(authorize("12345678"), done);
    EXPECT_EQ(prepare("other"), not_allowed);
    EXPECT_EQ(authorize("12345678"), done);
    const auto upgrade = json::read<LocalVaultUpgrade>(prepare("f")).value();
    EXPECT_EQ(prepare("f"), not_allowed);
    // The prepared recovery blob opens with the words the vault already had, so the user's written
    // recovery key stays good after the move.
    EXPECT_EQ(crypto::recover_dek_with_recovery_key(
                  laptop.words.view(), *base64::decode(upgrade.recoveryBlob),
                  *crypto::as_fixed<crypto::Nonce>(*base64::decode(upgrade.recoveryNonce)))
                  .value(),
              dek);
    EXPECT_EQ(call("km_bound_recovery_proof_public_key", user(laptop)),
              fmt::format(R"({{"publicKey":"{}","signature":"{}"}})", upgrade.recoveryProofPublicKey,
                          upgrade.recoveryProofKeySignature));

    // A smaller nonce_size cuts the nonce short, to see how a malformed one is answered.
    const auto matches = [&](const char* flow, const crypto::EncryptionSetupResult& wrap, int version,
                             std::size_t nonce_size = 12) {
        return vault("server_matches", laptop,
                     fmt::format(",'flowId':'{}','encryptedDek':'{}','dekNonce':'{}','dekVersion':{}", flow,
                                 base64::encode(wrap.encryptedDek),
                                 base64::encode(ByteView(wrap.dekNonce).first(nonce_size)), version));
    };
    // Wraps a random data key for the same account id and version.
    const auto of_another_key =
        crypto::setup_encryption_with_export_key(crypto::random_key().as_array(), Bytes(32), {laptop.id, 1});
    // The last call is the one that fits. The three before it change the version, the length of
    // the nonce or the flow; a malformed nonce is answered with false and not with an error.
    EXPECT_EQ(matches("f", *of_another_key, 1), "false");
    EXPECT_EQ(matches("f", upgrade.encryption, 2), "false");
    EXPECT_EQ(matches("f", upgrade.encryption, 1, 11), "false");
    EXPECT_EQ(matches("other", upgrade.encryption, 1), "false");
    EXPECT_EQ(matches("f", upgrade.encryption, 1), "true");

    EXPECT_EQ(vault("finish_upgrade", laptop), R"("Record the account with its server first")");
    record_with_server(laptop.id);
    // The session now has the right account id but another data key. Removing the vault on the
    // strength of the id alone could lose the only copy of its key, so the finish is refused and
    // the row stays.
    sign_in(laptop.id);
    EXPECT_EQ(vault("finish_upgrade", laptop), R"("The open vault is not this local account's")");
    EXPECT_EQ(stored().size(), 1);
    keys_.lock()->set_session(dek, laptop.id, 1);
    // The second call finds no vault any more and still succeeds, so a finish that was cut off can
    // be repeated.
    EXPECT_EQ(vault("finish_upgrade", laptop) + vault("finish_upgrade", laptop), done + done);
    EXPECT_EQ(stored().size(), 0);
    EXPECT_EQ(keychain::read_vault()->session_issuers(laptop.id), Texts{"https://s"});
    // The export key of the flow is not used up by the move.
    EXPECT_TRUE(pending.lock()->take_pending_export_key("f"));
}

// A session for a vault that could not be written would let the user work with a key that is lost
// at the next lock.
TEST_F(LocalVaultCommands, SignNobodyInToAVaultThatIsNotStored) {
    // The trigger needs its table, so the device's database has to exist first.
    call("cache_init_device");
    run("CREATE TRIGGER full BEFORE INSERT ON local_vault BEGIN SELECT RAISE(FAIL, 'full'); END");
    EXPECT_EQ(call("km_local_vault_create", R"({"input":{}})"), R"("Cache operation failed.")");
    EXPECT_EQ(signed_in(), R"("Not logged in")");
    EXPECT_EQ(call("local_vault_list"), "[]");
}

} // namespace
} // namespace velith::accounts
