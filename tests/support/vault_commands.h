/*
 * Runs commands by name in an app without windows that holds the state of an account and its team
 * keys. The table of commands starts empty, so a test has to register what it calls; sign_in() and
 * load_team_key() then put keys where those commands look for them.
 */
#pragma once

#include "key_manager/key_manager.h"
#include "shell/commands.h"
#include "support/keys.h"
#include "team_keys/team_key_manager.h"

#include <gtest/gtest.h>

namespace velith::test {

// Commands as pages call them, with JSON for arguments and answers. "u1" signs in with vault_key().
class VaultCommandsTest : public testing::Test {
  protected:
    // Such a state goes with the account.
    template <class State>
    State& manage(key_manager::ResetStep step) {
        // The app holds the state, and the reset passes on its new epoch.
        auto& state = app_.manage<State>();
        scope_.on_reset(step, [&](auto& change) { state.lock()->reset_for_owner(change.epoch); });
        return state;
    }

    void sign_in(const std::string& user_id, std::int32_t dek_version = 1) {
        account_.lock()->set_session(vault_key(), user_id, dek_version);
    }

    void load_team_key(const std::string& team_id, std::int32_t version = 1) {
        // One lock covers reading the epoch and loading under it, so no reset comes between.
        const auto keys = teams_.lock();
        keys->load_team_key_for_owner(keys->owner_epoch(), team_id, data_key(), version, "",
                                      teams::TeamRole::owner);
    }

    std::string call(const std::string& name, const std::string& arguments = "{}") {
        return commands_.run(*commands_.find(name), name, app_, window_, arguments).text.reveal();
    }

    // Members are made in this order: manage() for teams_ needs both app_ and scope_.
    shell::App app_ = shell::App::without_windows();
    shell::Window window_{nullptr};
    shell::Commands commands_;
    key_manager::AccountScope& scope_ = app_.manage<key_manager::AccountScope>();
    key_manager::KeyManagerState& account_ = app_.manage<key_manager::KeyManagerState>(scope_);
    teams::TeamKeyManagerState& teams_ =
        manage<teams::TeamKeyManagerState>(key_manager::ResetStep::team_keys);
};

} // namespace velith::test
