/*
 * Puts together an app with the stores and managers that SSH connections need, in a temporary
 * folder, for tests to derive from or use directly. The constructor registers the commands and
 * connects the account's reset steps to the managers, then signs in. Tests load hosts and vault
 * entries and run commands by name through call().
 */
#pragma once

#include "cache/files/device_cache.h"
#include "hosts/manager.h"
#include "key_manager/key_manager.h"
#include "shell/stores.h"
#include "ssh/commands/commands.h"
#include "ssh/connect/update_gate.h"
#include "ssh/connection_manager/connection_manager.h"
#include "ssh/session/manager.h"
#include "ssh/session_log/registry.h"
#include "support/kept_app.h"
#include "support/keys.h"
#include "support/temporary_folder.h"
#include "vault/entries/manager.h"

namespace velith::support {

// The program as far as it connects: "u1" is signed in, and hosts go straight into the open vault.
class ConnectingProgram {
  public:
    ConnectingProgram() {
        using key_manager::ResetStep;
        ssh::register_commands(commands_);
        app_.manage<shell::Stores>(folder_.path(), [](auto&) {});
        app_.manage<ssh::UpdateGate>();
        app_.manage<ssh::session_log::Registry>(app_);
        app_.manage<cache::DeviceCache>([] { return test::counting_key(); }, folder_.path());
        // The steps are registered before the first sign_in, so that a reset during it already
        // finds them.
        scope_.on_reset(ResetStep::vault,
                        [this](auto& change) { vault_.lock()->reset_for_owner(change.epoch); });
        scope_.on_reset(ResetStep::hosts,
                        [this](auto& change) { hosts_.lock()->reset_for_owner(change.epoch); });
        scope_.on_reset(ResetStep::connection_attempts, [this](auto&) { attempts_.cancel_all(); });
        scope_.on_reset(ResetStep::sessions,
                        [this](auto& change) { sessions_.reset_for_owner(change.epoch); });
        sign_in("u1");
    }

    // The reset steps hold this; in a copy they would still act on the first object.
    ConnectingProgram(const ConnectingProgram&) = delete;

    // Its terminals end in the background.
    ~ConnectingProgram() { sign_in("nobody"); }

    shell::App& app() { return app_; }

    void sign_in(const std::string& user_id) { account_.lock()->set_session(test::data_key(), user_id, 1); }

    void load_host(const std::string& id, hosts::DecryptedSshHost host) {
        // One lock covers both reading the epoch and loading, so the owner can't change in
        // between. value() throws if the load is refused.
        const auto hosts = hosts_.lock();
        hosts->load_host_for_owner(hosts->owner_epoch(), id, std::move(host)).value();
    }

    void load_entry(const std::string& id, vault::DecryptedVaultEntry entry) {
        // The epoch comes from the session manager here, so vault and sessions have to stand at
        // the same one.
        vault_.lock()->load_entry_for_owner(sessions_.owner_epoch(), {}, id, std::move(entry)).value();
    }

    // The command's answer: JSON, or a text without its quotes.
    std::string call(const std::string& name, const std::string& arguments) {
        // The name must be registered, since the result of find is used unchecked.
        auto answer = commands_.run(*commands_.find(name), name, app_, window_, arguments).text.reveal();
        const auto text = json::read<std::string>(answer);
        return text ? *text : answer;
    }

    // With the id for the session and the attempt.
    std::string connect(const std::string& host_id, const std::string& id, const std::string& more = "") {
        // The texts go into the JSON unescaped. Further fields in more need a comma in front, as
        // they follow the session id directly.
        return call("ssh_connect_with_vault_entry", R"({"input":{"hostEntryId":")" + host_id +
                                                        R"(","connectionId":")" + id + R"(","sessionId":")" +
                                                        id + '"' + more + "}}");
    }

  protected:
    // Declared before app_, which takes its path, and so removed after it.
    TemporaryFolder folder_;
    shell::App app_ = kept_app({.data = folder_.path()});
    shell::Window window_{nullptr};
    shell::Commands commands_;
    // The references below belong to objects that app_ manages. The scope comes first because the
    // account's state is built with it.
    key_manager::AccountScope& scope_ = app_.manage<key_manager::AccountScope>();
    key_manager::KeyManagerState& account_ = app_.manage<key_manager::KeyManagerState>(scope_);
    vault::VaultManagerState& vault_ = app_.manage<vault::VaultManagerState>();
    hosts::HostManagerState& hosts_ = app_.manage<hosts::HostManagerState>();
    ssh::ConnectionManager& attempts_ = app_.manage<ssh::ConnectionManager>();
    ssh::SshSessionManager& sessions_ = app_.manage<ssh::SshSessionManager>(app_);
};

} // namespace velith::support
