/*
 * Opens a new local vault in a temporary folder, in an app without windows, so that tests can call
 * the backup commands against real files. The member initialisers make the vault, then the
 * constructor registers the commands and seals a first host into contents_. Tests change contents_
 * in memory and pass it on directly or as the JSON of rows(), while settings and backups lie below
 * home_.
 */
#pragma once

#include "accounts/local_vaults/local_vaults.h"
#include "hosts/manager.h"
#include "key_manager/vault_entry.h"
#include "sample.h"
#include "slow_steps.h"
#include "support/keyring.h"
#include "support/temporary_folder.h"
#include "utils/files.h"
#include "vault/backup/commands.h"
#include "vault/backup/run.h"
#include "vault/backup/settings.h"
#include "vault/entries/manager.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace velith::vault::backup_auto {

namespace fs = std::filesystem;
using test::json_text;
using test::outcome;

// An open vault with the password "12345678" and one host. Commands are called as pages do; a failure comes
// back without its quotes.
class LocalVault : public testing::Test {
  protected:
    LocalVault() {
        backup::register_commands(commands_);
        add_host("H", R"({"name": "web1", "port": 22.0})");
        // Making the vault in the initialisers may have counted already, and that must not show in
        // a test.
        steps_.derivations = 0;
    }

    void add_host(const std::string& id, std::string_view payload) {
        const auto sealed =
            key_manager::create_vault_entry_with(*account_.lock(), SecureString(payload), id, user_).value();
        contents_.entries.push_back({{id, sealed.encryptedCek, sealed.cekNonce, sealed.encryptedPayload,
                                      sealed.payloadNonce, sealed.payloadAad, std::nullopt, user_},
                                     "host"});
    }

    // The members are put straight behind the user id, so they must be empty or begin with a
    // comma, as those of rows() and passwords() do.
    std::string call(const std::string& name, const std::string& members = "") {
        const auto* command = commands_.find("vault_backup_" + name);
        auto arguments = json_text(fmt::format("{{'expectedUserId':'{}'{}}}", user_, members));
        // Some commands take their arguments bare, others inside one object; the first key they
        // declare tells which.
        if (command->keys.front().name == "input")
            arguments = R"({"input":)" + arguments + "}";
        const auto answer = commands_.run(*command, name, app_, window_, arguments);
        return answer.ok ? answer.text.reveal() : json::read<std::string>(answer.text.view()).value();
    }

    std::string rows() const { return ",'entries':" + json::to_text(contents_.entries); }

    static std::string passwords(const std::string& of_file = "backup me",
                                 const std::string& own = "12345678") {
        return fmt::format(",'account':{{'kind':'local','password':'{}'}},'password':'{}'", own, of_file);
    }

    std::string enable(const std::string& folder, const std::string& password = "backup me") {
        return call("auto_enable", passwords(password) + ",'folder':'" + folder + "'");
    }

    // Tries only the default password of enable(), so a file written under another one gives the
    // failure's text.
    static std::string opened(std::string_view file) {
        const auto plaintext = backup_file::open(file, SecureString("backup me"));
        return plaintext ? std::string(as_text(*plaintext)) : outcome(plaintext);
    }

    fs::path config_file() const { return home_ / "data/backups" / (user_ + ".json"); }

    BackupConfig config() const { return read_config(config_file()); }

    // Copies the session before clearing it, as the same key is then set again; the lock is held
    // throughout.
    void lock_and_unlock() {
        auto keys = account_.lock();
        auto session = *keys->session();
        keys->clear_session_keeping({});
        keys->set_session(std::move(session.dek), user_, session.dek_version);
    }

    // Each initialiser uses members above it, so the order must stay: app_ needs home_, account_
    // needs app_, and user_ needs vaults_.
    test::SlowSteps steps_;
    support::TemporaryFolder home_;
    support::MemoryKeyring keyring_;
    shell::App app_ = shell::App::without_windows({.data = home_ / "data"});
    shell::Window window_{nullptr};
    shell::Commands commands_;
    key_manager::KeyManagerState& account_ =
        app_.manage<key_manager::KeyManagerState>(app_.manage<key_manager::AccountScope>());
    teams::TeamKeyManagerState& teams_ = app_.manage<teams::TeamKeyManagerState>();
    hosts::HostManagerState& hosts_ = app_.manage<hosts::HostManagerState>();
    VaultManagerState& entries_ = app_.manage<VaultManagerState>();
    accounts::LocalVaults& vaults_ = app_.manage<accounts::LocalVaults>(
        account_, app_.manage<cache::DeviceCache>([] { return crypto::SecureBytes(32); }, home_.path()));
    std::string user_ = vaults_.create({SecureString("12345678"), "Laptop"}).value().userId;
    backup::BackupContents contents_;
};

} // namespace velith::vault::backup_auto
