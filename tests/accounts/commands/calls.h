/*
 * Provides the fixture on which the account command tests are built: an app without windows, with
 * its state in a temporary folder and its keychain in memory. Tests go in through call() as a page
 * would, and use the other helpers to set up or look at what lies behind the commands: the
 * session, the local vaults and the rows of the cache. Commands and helpers work on the same keys_
 * and device_, so a change made by one is seen by the other.
 */
#pragma once

#include "accounts/commands/commands.h"
#include "cache/commands/commands.h"
#include "cache/files/device_cache.h"
#include "cache/local_vault/local_vault.h"
#include "cache/store/store.h"
#include "key_manager/key_manager.h"
#include "shell/stores.h"
#include "support/cache_rows.h"
#include "support/keyring.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

namespace velith::accounts {

using Texts = std::vector<std::string>;

// The commands as pages call them: arguments and answers are JSON.
class AccountCommands : public testing::Test {
  protected:
    AccountCommands() {
        cache::register_commands(commands_);
        register_commands(commands_);
        app_.manage<shell::Stores>(folder_.path(), [](const auto&) {});
    }

    // The text is JSON for results and refusals alike, so a refusal arrives as a quoted string.
    // The name must be a registered one, as the result of find is dereferenced at once.
    std::string call(const std::string& name, const std::string& arguments = "{}") {
        return commands_.run(*commands_.find(name), name, app_, window_, arguments).text.reveal();
    }

    // Sets the session directly, without password or server. Tests with fixed ciphertext or keys
    // of their own rely on these 32 bytes of 0x11 and on DEK version 1.
    void sign_in(const std::string& user_id) {
        keys_.lock()->set_session(crypto::SecureBytes(Bytes(32, 0x11)), user_id, 1);
    }

    // The work has to return Texts, an empty one if it has nothing to tell. The result is
    // unwrapped right here, so the cache must be open already.
    template <class Work>
    auto with_database(Work work) {
        return cache::with_cache(
                   device_.slot,
                   [&](cache::Database& database) -> Result<Texts, CacheError> { return work(database); })
            .value();
    }

    void run(const std::string& statement) {
        with_database([&](cache::Database& database) {
            support::run(database, statement);
            return Texts();
        });
    }

    void add_vault(const std::string& user_id) {
        const auto added =
            cache::with_store(device_, [&](cache::Database& database, const cache::CachedDeviceKeys& keys) {
                return cache::local_vault::insert(database, keys, {.userId = user_id});
            });
        ASSERT_TRUE(added) << added.error();
    }

    void add(const std::string& table, const std::string& user_id, const std::string& source) {
        with_database([&](cache::Database& database) {
            support::add_row(database, table, {{"cacheOwnerUserId", user_id}, {"source", source}});
            return Texts();
        });
    }

    // The owner and source of each row.
    Texts rows(const std::string& table) {
        return with_database([&](cache::Database& database) {
            return database
                .rows<std::string>("SELECT cacheOwnerUserId || ' ' || source FROM " + table + " ORDER BY 1")
                .value();
        });
    }

    // The order matters: members are built from top to bottom and destroyed in reverse. The folder
    // and keyring come before the app that uses them, the app before the references to what it
    // manages, and scope_ before keys_, which is built on it.
    support::TemporaryFolder folder_;
    support::MemoryKeyring keyring_;
    shell::App app_ = shell::App::without_windows({.identifier = "com.morbask.velith"});
    shell::Window window_{nullptr};
    shell::Commands commands_;
    key_manager::AccountScope& scope_ = app_.manage<key_manager::AccountScope>();
    key_manager::KeyManagerState& keys_ = app_.manage<key_manager::KeyManagerState>(scope_);
    cache::DeviceCache& device_ =
        app_.manage<cache::DeviceCache>([] { return crypto::SecureBytes(32); }, folder_.path());
};

} // namespace velith::accounts
