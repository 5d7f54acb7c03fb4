#include "ssh/commands/session_logs.h"

#include "key_manager/key_manager.h"
#include "shell/dialogs.h"
#include "shell/opener.h"
#include "ssh/session_log/folder.h"
#include "ssh/session_log/registry.h"
#include "utils/log.h"
#include "utils/text.h"

namespace velith::ssh {

namespace {

using cache::DeviceCache;
using key_manager::KeyManagerState;
using session_log::AccountFolder;
using session_log::LogFolder;

struct SignedIn {
    AccountFolder folder;
    std::uint64_t epoch;
};

Result<SignedIn, std::string> signed_in(KeyManagerState& keys, DeviceCache& device) {
    std::string user_id;
    std::uint64_t epoch = 0;
    {
        const auto manager = keys.lock();
        if (!manager->session())
            return Fail(std::string("Sign in to change where session logs go."));
        user_id = manager->session()->user_id;
        epoch = manager->owner_epoch();
    }
    return SignedIn{TRY(AccountFolder::of(device, user_id)), epoch};
}

Result<LogFolder, std::string> session_log_folder(KeyManagerState& keys, DeviceCache& device) {
    return TRY(signed_in(keys, device)).folder.current();
}

Result<LogFolder, std::string> session_log_reset_folder(KeyManagerState& keys, DeviceCache& device) {
    const auto folder = TRY(signed_in(keys, device)).folder;
    TRY(folder.reset());
    return folder.current();
}

Result<void, std::string> session_log_open_folder(shell::App& app, KeyManagerState& keys,
                                                  DeviceCache& device) {
    const auto folder = TRY(TRY(signed_in(keys, device)).folder.for_new_log());
    if (const auto opened = app.opener().open_path(folder.path); !opened)
        return Fail("The folder could not be opened: " + opened.error());
    return {};
}

Result<std::optional<LogFolder>, std::string> session_log_choose_folder(shell::App& app,
                                                                        shell::Window& window,
                                                                        KeyManagerState& keys,
                                                                        DeviceCache& device) {
    const auto [folder, epoch] = TRY(signed_in(keys, device));
    shell::FileChoice choice{.kind = shell::FileChoice::Kind::open_folder,
                             .title = "Choose a folder for session logs"};
    std::error_code unknown;
    if (const auto now = folder.current(); now && std::filesystem::is_directory(now->path, unknown))
        choice.start = now->path;
    const auto chosen = app.dialogs().choose_files(choice, &window);
    if (chosen.empty())
        return std::nullopt;
    const auto path = chosen.front().string();
    if (!text::is_utf8(path))
        return Fail(std::string("velith cannot keep the name of that folder. Choose a folder whose path has "
                                "no unusual characters."));
    if (keys.lock()->owner_epoch() != epoch)
        return Fail(std::string("The signed-in account changed. Choose the folder again."));
    TRY(folder.choose(path));
    log::info("[SessionLog] Logs go to a folder of the user's choice now");
    return TRY(folder.current());
}

Result<std::vector<session_log::SessionLogStatus>, std::string>
ssh_session_logs(session_log::Registry& registry) {
    return registry.list();
}

Result<void, std::string> ssh_session_logs_forbid(session_log::Registry& registry,
                                                  const std::vector<std::string>& team_ids) {
    registry.forbid(team_ids);
    return {};
}

} // namespace

void register_session_log_commands(shell::Commands& commands) {
    commands.add("session_log_folder", session_log_folder);
    commands.add("session_log_reset_folder", session_log_reset_folder);
    commands.add("session_log_open_folder", session_log_open_folder);
    commands.add("session_log_choose_folder", session_log_choose_folder);
    commands.add("ssh_session_logs", ssh_session_logs);
    commands.add("ssh_session_logs_forbid", ssh_session_logs_forbid);
    commands.declare_event<session_log::SessionLogStatus>("ssh-session-log");
}

} // namespace velith::ssh
