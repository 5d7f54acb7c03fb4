/*
 * Tests the commands of an account that has a server, from logging in with an export key to
 * signing, publishing keys and recovery. Fixed data stands for what the server holds of "u1", and
 * tests log in by handing it to the command. A second fixture adds a small HTTP server, for
 * commands that must fetch the wrapped data key before they accept a password as confirmed. Export
 * keys wait in a shared state under a flow id, and several tests check which step takes such a key
 * out and which leaves it.
 */
#include "accounts/account_secret.h"
#include "accounts/local_vaults/local_vaults.h"
#include "cache/account_registry/registry.h"
#include "calls.h"
#include "crypto/agreement.h"
#include "crypto/recovery.h"
#include "crypto/signing.h"
#include "key_manager/export_key_login.h"
#include "key_manager/pending_export_keys.h"
#include "key_manager/signed_keys.h"
#include "support/http_server.h"
#include "utils/base64.h"

#include <fmt/format.h>

namespace velith::accounts {
namespace {

const std::string done = "null";
const std::string not_logged_in = R"("Not logged in")";
const std::string not_checked =
    R"("Your password could not be checked. Please try again; confirming it needs the server.")";
const std::string not_confirmed = R"("Your password could not be confirmed")";

// What a server has of the account "u1". The export key is 00 to 1f, the data key 20 to 3f.
const std::string export_key = "AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8";
// Bound to the account "u1" and to version 1: the same bytes offered for another id or version do
// not open.
const std::string wrap =
    R"("encryptedDek":"JuY6bN3sVGmyCQ5AIqGVac1djYO0sQISUBooY1e2ZZzNS6AZMuxW43Hg4wGIkdhY",)"
    R"("dekNonce":"AAAAAAAAAAAAAAAA")";
// Sealed under the same data key, so a login that opens the wrap above can open this one too.
const std::string sealed_signing_key =
    R"("encryptedSigningKey":"5g4AMZg0Fg4DSD3f+/JkDel5aF7EHezpG1atQHUJvrYp8qDF9psXgQ+HlqDKagwA",)"
    R"("signingKeyNonce":"AQEBAQEBAQEBAQEB")";
// An export key needs no Argon2 run on the device, so the salt is empty and the settings are zero.
const std::string no_kdf = R"("argon2Salt":"","argon2Params":{"memoryKb":0,"iterations":0,"parallelism":0})";

// The default has to be qualified, since a plain wrap there would name the parameter itself.
std::string encryption_data(int dek_version = 1, const std::string& wrap = accounts::wrap) {
    // Gives a member without braces around it, to be set into a larger object. Another dek_version
    // changes the number alone; the wrap stays one for version 1, and so no longer fits.
    return fmt::format(R"("encryptionData":{{{},{},"dekVersion":{},{}}})", wrap, no_kdf, dek_version,
                       sealed_signing_key);
}

// The array whose Base64 stands in a command's answer.
template <class Array>
Array fixed(const std::string& answer) {
    // Text that is not Base64, or an array of another length, ends the test here instead of being
    // cut or filled up.
    return crypto::as_fixed<Array>(base64::decode(json::read<std::string>(answer).value()).value()).value();
}

// Sets up the two states that a login works with besides the session: the local vaults and the
// export keys that wait for a flow.
class ServerAccount : public AccountCommands {
  protected:
    ServerAccount() {
        // A login may have to remove the local vault that moved to this server, so the manager has
        // to be there.
        app_.manage<LocalVaults>(keys_, device_);
        // When the signed-in owner changes, waiting export keys go too, except that of the flow
        // the change names. Without this step the keys would outlive the session they belong to.
        scope_.on_reset(key_manager::ResetStep::pending_export_keys,
                        [this](const key_manager::OwnerChange& change) {
                            pending_.lock()->retain_only(change.keep_flow_id);
                        });
    }

    std::string log_in(const std::string& key = export_key, const std::string& data = encryption_data(),
                       const std::string& user_id = "u1") {
        // The data goes in last and brings its own member name, so a test can replace it as a
        // whole.
        return call("km_login_with_export_key",
                    fmt::format(R"({{"userId":"{}","exportKey":"{}",{}}})", user_id, key, data));
    }

    std::string store_export_key(const std::string& flow_id, const std::string& key = export_key) {
        return call("pending_export_key_store",
                    fmt::format(R"({{"flowId":"{}","exportKey":"{}"}})", flow_id, key));
    }

    // The text in others has to begin with its own comma, as it follows userId directly.
    std::string flow(const std::string& command, const std::string& flow_id, const std::string& others = "") {
        return call(command, fmt::format(R"({{"flowId":"{}","userId":"u1"{}}})", flow_id, others));
    }

    key_manager::PendingExportKeyState& pending_ = app_.manage<key_manager::PendingExportKeyState>();
};

TEST_F(ServerAccount, OpensWithItsExportKeyAlone) {
    EXPECT_EQ(log_in(), done);
    // Two answers joined: the user id as a JSON string and the version as a number.
    EXPECT_EQ(call("km_get_user_id") + call("km_get_dek_version"), R"("u1"1)");
    const std::string wrong = "Decryption failed. The password may be incorrect.";
    const std::string zeros(43, 'A');

    // The logins run while the table is being built, in the order of the rows, and the loop below
    // only compares. "AAEC" is four Base64 characters and so three bytes. A version of 0 is
    // refused because the login above has already used version 1, and "AAAA" gives a nonce of
    // three bytes where twelve are needed.
    const struct {
        std::string answer, refusal;
    } rows[] = {
        {log_in("AAEC"), "exportKey too short (got 3 bytes, expected >= 32)"},
        {log_in(zeros), wrong},
        {log_in(export_key, encryption_data(2)), wrong},
        {log_in(export_key, encryption_data(), "u2"), wrong},
        {log_in(export_key, encryption_data(), "u|2"), "Encryption failed."},
        {log_in(export_key, encryption_data(0)), "The server offered vault key v0, but this device already "
                                                 "uses v1. An older vault key is not opened again."},
        {log_in(export_key, encryption_data(1, R"("encryptedDek":"","dekNonce":"AAAA")")),
         "Invalid nonce: DEK nonce must be 12 bytes"},
    };

    for (const auto& row : rows)
        EXPECT_EQ(row.answer, '"' + row.refusal + '"');
    // The export key has to come without padding, so one '=' at its end is refused.
    EXPECT_TRUE(log_in(export_key + "=").starts_with(R"("Base64 decoding failed: )"));
    // None of the failed logins has closed or replaced the first session.
    EXPECT_EQ(call("km_get_user_id"), R"("u1")");
}

// A local vault with the account's id is not enough to be removed at login. Its sealed signing key
// has to be the one the server sent, which shows that this vault is the one that moved.
TEST_F(ServerAccount, TakesThePlaceOfTheVaultThatMovedThere) {
    // sizeof counts the closing zero byte of the literal: 17 characters and one more make 18. The
    // cut therefore also takes the opening brace of the data, and the "{" in front puts it back.
    const auto data = json::read<key_manager::UserEncryptionData>(
        "{" + encryption_data().substr(sizeof R"("encryptionData":)"));
    const crypto::SigningKeyPair moved{{}, *data->encryptedSigningKey, *data->signingKeyNonce};
    // The first round stores a vault without a signing key, which stays; the second stores one
    // with the server's, which goes.
    for (const auto& [signing, vaults_left] : {std::pair{crypto::SigningKeyPair(), 1}, std::pair{moved, 0}}) {
        ASSERT_TRUE(with_store(device_, [&](auto& database, const auto& keys) -> Result<void, CacheError> {
            TRY(cache::record_account(database, keys, "u1", {"https://s", "cloud", {}}, {.email = "e"}, 1));
            // Takes away the vault the first round leaves, so that the second can insert one for
            // the same user.
            support::run(database, "DELETE FROM local_vault");
            return cache::local_vault::insert(database, keys, {.userId = "u1", .signing = signing});
        }));
        EXPECT_EQ(log_in(), done);
        EXPECT_EQ(with_database([](cache::Database& database) {
                      return database.rows<std::string>("SELECT userId FROM local_vault").value();
                  }).size(),
                  vaults_left);
    }
}

// Compares whole signatures with fixed ones. A change in the form of the signed message, or in how
// the keys are made from the data key, shows up here before it makes older signatures fail
// elsewhere.
TEST_F(ServerAccount, SignsWhatOthersCheck) {
    const std::string entry =
        R"("encryptedCek":"Js7A8Vj01s7DiP0fOzKkzSm5qJ4E3Swp25ZtgLXJfnYnNKvPxYMk7al9FHGFk8fz",)"
        R"("cekNonce":"AQEBAQEBAQEBAQEB","encryptedPayload":"MdZs3wm5NJfdzd8t+5YIUB9N0+cNcKrLJ4+t7ACX5+IvZeLDUpgBYDGR0milewW0)"
        R"(d+IjGP+hcQJZFdShHtz3JoWoniU4I7/yYtrDavqH+Hl3FIBbmDQbpTV2NjFilMM=",)"
        R"("payloadNonce":"AgICAgICAgICAgIC","payloadAad":"user_id:u1|entry_id:k1|type:identity|version:1")";
    // Is called in three states of the session: none, one with a signing key, and one without.
    const auto sign = [&] {
        return call("km_sign_entry", R"({"entryId":"k1","userId":"u1","cekVersion":"1",)" + entry + "}");
    };
    const std::string user = R"({"userId":"u1"})";
    EXPECT_EQ(sign(), not_logged_in);
    log_in();
    EXPECT_EQ(
        sign(),
        R"("kZP1BvyeNkDtb9TTxym4PEJe2SZ2TVnnlWYudx6m8NkTvycd8IGGpngP0TfznFnUOpGH7PGlvWSidJtaIJBXAQ==")");
    EXPECT_EQ(
        call("km_bound_recovery_proof_public_key", user),
        R"({"publicKey":"0K7qKg6Is66/vKhwm/e8pDYBmdUEOqFiKZa4dFsLJHA=",)"
        R"("signature":"pl362CSYyKRqrA7xBjRDz76Wj//Eiu44VFJuw354Rjr7Rq4QCjqdQvA2+pqisbI2czd60ixK7dyPW8MPRLIcCQ=="})");
    // This session is for the same account but has no signing key. Signing an entry is then an
    // error, while the public key is still answered, with null for its signature.
    sign_in("u1");
    EXPECT_EQ(sign(), R"("Signing key not loaded. User may not have a signing key yet.")");
    EXPECT_TRUE(call("km_bound_recovery_proof_public_key", user).ends_with(R"(,"signature":null})"));
}

TEST_F(ServerAccount, PublishesItsTwoKeysInASignedList) {
    // Nobody is signed in, yet the answer is about the data: an empty nonce is refused before the
    // session matters.
    EXPECT_EQ(call("km_set_signing_key", R"({"encryptedSigningKey":"a","signingKeyNonce":""})"),
              R"("Invalid signing key data")");
    // The private halves are handed out encrypted under the data key, so no pair can be made
    // without one.
    for (const auto* command : {"km_generate_signing_keypair", "km_generate_x25519_keypair"})
        EXPECT_EQ(call(command), R"("DEK not loaded. Please login first.")");
    sign_in("u1");
    const auto x25519 = json::read<crypto::X25519KeyPair>(call("km_generate_x25519_keypair")).value();
    // Takes the nonce as an argument so that the test can pass one that does not belong to the
    // encrypted key.
    const auto list = [&](const std::string& nonce) {
        return call(
            "km_signed_key_list",
            fmt::format(R"({{"userId":"u1","encryptedX25519PrivateKey":"{}","x25519PrivateKeyNonce":"{}"}})",
                        x25519.encrypted_private_key, nonce));
    };
    EXPECT_EQ(list(x25519.private_key_nonce),
              R"("Signing key not loaded. User may not have a signing key yet.")");
    // Makes a pair and discards it. The next call makes another, and the list must carry the later
    // one, whose public key is compared below.
    call("km_generate_signing_keypair");
    const auto signing = json::read<crypto::SigningKeyPair>(call("km_generate_signing_keypair")).value();

    // The list is checked as another user would do it, with nothing but the list and the account's
    // id.
    const auto keys = crypto::verify_signed_key_list(
        json::read<crypto::SignedKeyList>(list(x25519.private_key_nonce)).value(), "u1");
    EXPECT_EQ(base64::encode(keys->signing_public_key), signing.public_key);
    EXPECT_EQ(base64::encode(keys->x25519_public_key), x25519.public_key);
    const auto own = [&](const std::string& nonce) {
        return key_manager::own_public_keys(*keys_.lock(), "u1", x25519.encrypted_private_key, nonce).value();
    };
    EXPECT_EQ(own(x25519.private_key_nonce)->x25519, keys->x25519_public_key);
    EXPECT_EQ(own(x25519.private_key_nonce)->signing, keys->signing_public_key);
    // The nonce belongs to the signing key, so the X25519 key does not open. The command reports
    // this as an error, whereas own_public_keys succeeds with an empty result.
    EXPECT_EQ(list(signing.private_key_nonce), R"("Decryption failed. The password may be incorrect.")");
    EXPECT_FALSE(own(signing.private_key_nonce));
}

// An account whose server can be asked, but of which this device has nothing on record but its session.
class OnlineAccount : public ServerAccount {
  protected:
    // Puts a token for "u1" into the keychain under this server's address; the handler below
    // expects that token in each request.
    OnlineAccount() {
        EXPECT_TRUE(keychain::change_vault([&](keychain::Vault& vault) -> Result<void, std::string> {
            vault.slot_mut(keychain::SlotOwner::Server(server_.url("")), "u1").token = SecureString("t");
            return {};
        }));
    }

    // There is no Content-Length, so the body reaches to the end of the connection.
    static std::string ok(const std::string& body) { return "200 OK\r\n\r\n" + body; }

    // The answer to the command, and whether it has asked the server.
    std::pair<std::string, bool> rewrap(const std::string& current = export_key) {
        // Compares the count before and after instead of reading it alone, since earlier calls in
        // a test have asked as well.
        const int before = asked_;
        auto answer =
            call("km_rewrap_dek_with_export_key",
                 fmt::format(R"({{"newExportKey":"{}","current":{{"exportKey":"{}"}}}})", new_key, current));
        return {std::move(answer), asked_ > before};
    }

    const std::string new_key = std::string(43, 'A');
    // This and answer_ stand before server_ because its handler uses both: members are destroyed
    // in reverse order, so the server goes first. The count is atomic, as a handler may run on a
    // thread other than the test's.
    std::atomic<int> asked_ = 0;
    std::string answer_ = ok("{" + wrap + "}"); // without the protocol's name
    test::HttpServer server_{[this](const std::string& request, const test::HttpServer::Send& send) {
        ++asked_;
        EXPECT_TRUE(request.starts_with("GET /api/encryption/data HTTP/1.1\r\n"));
        EXPECT_NE(request.find("\r\nAuthorization: Bearer t\r\n"), request.npos);
        send("HTTP/1.1 " + answer_);
        return false;
    }};
};

// Separates three outcomes: without a session the server is not asked at all, a wrong password is
// "not confirmed", and a server that gives no usable reply leaves it "not checked".
TEST_F(OnlineAccount, ChecksThePasswordByWhatTheServerHas) {
    EXPECT_EQ(rewrap(), std::pair(not_logged_in, false));
    log_in();
    const auto rewrapped = json::read<crypto::EncryptionSetupResult>(rewrap().first).value();
    // The new wrap must open with the new export key and hold the data key of the session.
    EXPECT_EQ(crypto::derive_kek_and_unwrap_dek_from_export_key(Bytes(32), rewrapped.encryptedDek,
                                                                rewrapped.dekNonce, {"u1", 1}),
              keys_.lock()->session()->dek);
    // The rewrap has changed nothing at the server, which still sends the old wrap. The new key
    // does not open that and so does not count as the current one.
    EXPECT_EQ(rewrap(new_key), std::pair(not_confirmed, true));

    const test::HttpServer elsewhere([](const auto&, const auto&) { return false; });
    // In turn a redirect, two error codes, a body that is not JSON, JSON cut short, a body shorter
    // than its announced length, and a reply that ends after the protocol's name. None of them
    // says anything about the password.
    for (const auto& answer :
         {"302 Found\r\nLocation: " + elsewhere.url() + "\r\n\r\n", std::string("401 Unauthorized\r\n\r\n"),
          std::string("404 Not Found\r\n\r\n"), ok("<html>"), ok(R"({"encryptedDek":"")"),
          "200 OK\r\nContent-Length: 999\r\n\r\n{" + wrap + "}", std::string()}) {
        answer_ = answer;
        EXPECT_EQ(rewrap(), std::pair(not_checked, true)) << answer;
    }
    // The redirect must not be followed, or the request and its token could reach an address the
    // account does not belong to.
    EXPECT_EQ(elsewhere.connections(), 0);
    // This reply is whole and readable, but its wrap cannot be opened, so it counts against the
    // password.
    answer_ = ok(R"({"encryptedDek":"","dekNonce":"AAAA"})");
    EXPECT_EQ(rewrap(), std::pair(not_confirmed, true));
}

// The confirmation is bound to the session it was made in and to the version of its data key, and
// is asked for again at each use.
TEST_F(OnlineAccount, ConfirmsTheAccountForOneSession) {
    const auto confirm = [&] {
        return confirm_account_secret(app_, "u1", CurrentSecretProof{SecureString(export_key)});
    };
    EXPECT_EQ(confirm().error().user_message(),
              "Account mismatch: the request is for user u1 but no account is signed in");
    log_in();
    const auto confirmed = confirm().value();
    EXPECT_TRUE(confirmed.require_current(*keys_.lock(), "u1"));
    const auto dek = keys_.lock()->session()->dek;
    // The same account and data key under version 2 no longer match the confirmation, and going
    // back to version 1 by a login makes it match again.
    keys_.lock()->set_session(dek, "u1", 2);
    EXPECT_FALSE(confirmed.require_current(*keys_.lock(), "u1"));
    log_in();
    EXPECT_TRUE(confirmed.require_current(*keys_.lock(), "u1"));
    // After a logout, the same account with the same key and version is a new session, and the old
    // confirmation does not carry over.
    call("km_logout");
    log_in();
    EXPECT_EQ(confirmed.require_current(*keys_.lock(), "u1").error(), "Your password could not be confirmed");
}

// Follows an account from its first keys through loss of the session to its return by recovery
// key. Flow "f1" carries the export key of the set-up and "f2" that of the recovery; neither
// passes through the later commands' arguments.
TEST_F(OnlineAccount, SetsUpItsKeysAndComesBackWithItsRecoveryKey) {
    EXPECT_EQ(flow("km_setup_encryption_with_pending_export_key", "f1", R"(,"dekVersion":1)"),
              R"("Pending exportKey not found for flow f1")");
    store_export_key("f1");
    const auto text = flow("km_setup_encryption_with_pending_export_key", "f1", R"(,"dekVersion":1)");
    EXPECT_TRUE(text.ends_with(R"("argon2Salt":[0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0],)"
                               R"("argon2Params":{"memoryKb":0,"iterations":0,"parallelism":0}})"));
    const auto setup = json::read<crypto::EncryptionSetupResult>(text).value();
    // The set-up answers its bytes as arrays of numbers, while a server sends Base64, so they are
    // encoded again here.
    const auto new_wrap = fmt::format(R"("encryptedDek":"{}","dekNonce":"{}")",
                                      base64::encode(setup.encryptedDek), base64::encode(setup.dekNonce));
    answer_ = ok("{" + new_wrap + "}");
    EXPECT_EQ(flow("km_login_with_pending_export_key", "f1", "," + encryption_data(1, new_wrap)), done);

    // Naming the flow that set the account up stands in for a confirmed password, and does so for
    // one recovery key only. Without it, or a second time, the command refuses.
    const std::string of_setup = R"({"setupFlowId":"f1"})";
    EXPECT_EQ(call("km_generate_recovery_key"), not_confirmed);
    const auto recovery =
        json::read<crypto::RecoveryKeyResult>(call("km_generate_recovery_key", of_setup)).value();
    EXPECT_EQ(call("km_generate_recovery_key", of_setup),
              R"("Confirm your password to create your recovery key")");
    // Both are kept from before the logout, to show that the recovery words bring back this very
    // key.
    const auto dek = keys_.lock()->session()->dek;
    const auto public_key = call("km_recovery_proof_public_key", R"({"userId":"u1"})");

    call("km_logout");
    // The space and the line break around the words imitate pasted text, which has to be accepted.
    const auto recover = [&](const std::string& nonce) {
        return call(
            "km_recover_dek_into_pending",
            fmt::format(
                R"({{"flowId":"f2","recoveryKeyMnemonic":" {}\n","recoveryBlob":{},"recoveryNonce":{}}})",
                recovery.recovery_key_mnemonic.view(), json::to_text(recovery.recovery_blob), nonce));
    };
    EXPECT_EQ(recover("[1]"), R"("Nonce must be exactly 12 bytes")");
    EXPECT_EQ(recover(json::to_text(recovery.recovery_nonce)), done);
    const std::string challenge(43, 'c');
    // Nobody is signed in here: the recovered key waits under "f2" and signs from there.
    const auto proof = flow("km_sign_recovery_proof_pending", "f2",
                            R"(,"purpose":"complete-recovery","challenge":")" + challenge + '"');
    // The signed text is four lines: a fixed prefix, the account, the purpose and the challenge. A
    // signature for one purpose or account is thereby no use for another.
    const auto message = fmt::format("velith-recovery-proof-v1\nu1\ncomplete-recovery\n{}", challenge);
    EXPECT_TRUE(crypto::verify_signature(fixed<crypto::PublicKey>(public_key), as_bytes(message),
                                         fixed<crypto::Signature>(proof)));

    const auto rewrap = [&] {
        return flow("km_rewrap_dek_with_pending_export_key", "f2", R"(,"dekVersion":1)");
    };
    // The flow id brings the recovered data key and the new export key together.
    store_export_key("f2", new_key);
    const auto rewrapped = json::read<crypto::EncryptionSetupResult>(rewrap()).value();
    EXPECT_EQ(crypto::derive_kek_and_unwrap_dek_from_export_key(Bytes(32), rewrapped.encryptedDek,
                                                                rewrapped.dekNonce, {"u1", 1}),
              dek);
    // The first rewrap has taken the recovered data key out, so a second finds none. The export
    // key stays for the login that follows.
    EXPECT_EQ(rewrap(), R"("No recovered vault key for flow f2")");
    EXPECT_TRUE(pending_.lock()->take_pending_export_key("f2"));
}

TEST_F(ServerAccount, KeepsOnlyTheExportKeysThatAreStillNeeded) {
    // Looking at a key is possible only by taking it out, so each one found is stored again at
    // once.
    const auto waiting = [&] {
        std::string flows;
        for (const std::string flow_id : {"f1", "f2", "f3"})
            if (auto key = pending_.lock()->take_pending_export_key(flow_id)) {
                pending_.lock()->store(flow_id, std::move(*key));
                flows += flow_id + " ";
            }
        return flows;
    };

    // The third column names the flows still waiting, each followed by a space.
    const struct {
        const char *command, *arguments, *left;
    } rows[] = {
        {"pending_export_key_clear", R"({"flowId":"f2"})", "f1 f3 "},
        {"pending_export_key_clear_all_except", R"({"flowId":"f2"})", "f2 "},
        {"pending_export_key_clear_all", "{}", ""},
        {"km_logout", R"({"keepExportKeyFlowId":"f3"})", "f3 "},
        {"km_logout", "{}", "f1 f2 f3 "}, // nobody was signed in
    };

    // One sign-in serves the whole table. The first logout ends that session and runs the reset
    // step; the second changes no owner, so the step does not run and all three keys stay.
    sign_in("u1");
    for (const auto& row : rows) {
        // Fills all three flows again, so that no row depends on what the one before it removed.
        for (const auto* flow_id : {"f1", "f2", "f3"})
            store_export_key(flow_id);
        EXPECT_EQ(call(row.command, row.arguments), done);
        EXPECT_EQ(waiting(), row.left) << row.command;
    }
}

} // namespace
} // namespace velith::accounts
