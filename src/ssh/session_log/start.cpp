/*
 * Decides whether a new session is logged, opens its log within a time limit, and gives the
 * session's reader a callback that feeds it. The account and the team's rules are checked before
 * the log is opened and again after it, since both can change during the wait. Until the log is
 * registered, it is held as a NewLog, so that an early return closes it in the background and
 * removes its empty file. From then on the callback owns it, and destroying the callback ends the
 * log and its registry entry.
 */
#include "ssh/session_log/start.h"

#include "key_manager/key_manager.h"
#include "settings/local_settings.h"
#include "ssh/session_log/folder.h"
#include "utils/log.h"
#include "utils/tasks.h"
#include "utils/text.h"

#include <sys/stat.h>
#include <unistd.h>

namespace velith::ssh::session_log {

namespace {

using namespace std::chrono_literals;
using key_manager::KeyManagerState;

void remove_if_empty(const std::filesystem::path& path) {
    struct stat status;
    // lstat doesn't follow a symbolic link, so a link at this path is left alone, as is a file
    // with content.
    if (::lstat(path.c_str(), &status) < 0 || !S_ISREG(status.st_mode) || status.st_size > 0)
        return;
    if (::unlink(path.c_str()) < 0)
        log::warn("[SessionLog] Empty log not removed: {}", IoError::last().text);
}

// The log together with its place in the registry, which stays until the session ends, also when the file
// can't go on.
class RegisteredLog {
  public:
    RegisteredLog(Registry& registry, std::string session_id, SessionLog log)
        : registry_(registry), session_id_(std::move(session_id)), log_(std::move(log)) {}

    // A copy would report the session's end twice. This also rules out moving, which is why a
    // unique_ptr holds the log in start_for_session.
    RegisteredLog(const RegisteredLog&) = delete;

    ~RegisteredLog() {
        // Closes the queue without waiting for the writer. An event that the writer sends after
        // session_ended finds no entry and is dropped.
        log_.reset();
        registry_.session_ended(session_id_);
    }

    void write(ByteView output, bool may_wait) {
        if (log_ && !log_->write(output, may_wait))
            log_.reset();
    }

  private:
    Registry& registry_;
    std::string session_id_;
    std::optional<SessionLog> log_;
};

std::optional<std::string> user_of(KeyManagerState& keys, std::uint64_t epoch) {
    const auto manager = keys.lock();
    // Another epoch means that the account is no longer the one for which the session was opened,
    // so its user id must not be used.
    if (manager->owner_epoch() != epoch || !manager->session())
        return std::nullopt;
    return manager->session()->user_id;
}

bool is_wanted(const shell::App& app, std::optional<SessionLogChoice> choice, const std::string& user_id) {
    // The choice made for this session goes before the account's general setting, which counts
    // only when it is exactly true.
    if (choice)
        return *choice == SessionLogChoice::on;
    const auto by_user = local_settings::read(app, "sessionLogsByUser");
    const auto* general = by_user ? by_user->find(user_id) : nullptr;
    return general && *general == json::Value(true);
}

bool is_allowed(Registry& registry, const std::optional<std::string>& team_id,
                const std::vector<std::string>& allowed_team_ids) {
    return (!team_id || std::ranges::count(allowed_team_ids, *team_id) > 0) && !registry.forbids(team_id);
}

Result<NewLog, std::string> open_for(const shell::App& app, const std::string& user_id,
                                     const std::string& host_name, const std::string& session_id) {
    auto& registry = *app.state<Registry>();
    auto folder = TRY(AccountFolder::of(*app.state<cache::DeviceCache>(), user_id));
    // The job holds its own strings and folder, because it can still be running when the time is
    // up and this function has returned.
    return open_in_time(
        [&registry, folder = std::move(folder), host_name, session_id]() -> Result<OpenLog, std::string> {
            const auto [path, strictness] = TRY(folder.for_new_log());
            const auto on_event = [&registry, session_id](const WriterEvent& event) {
                registry.update(session_id, event);
            };
            return open(path, host_name, on_event, strictness);
        },
        5s);
}

} // namespace

void Discard::operator()(OpenLog* opened) const {
    tasks::spawn([opened = std::unique_ptr<OpenLog>(opened)] mutable {
        const auto control = opened->log.control();
        const auto path = opened->path;
        opened.reset();
        control.wait_closed(std::chrono::steady_clock::now() + 5s);
        remove_if_empty(path);
    });
}

Result<NewLog, std::string> open_in_time(std::function<Result<OpenLog, std::string>()> job,
                                         std::chrono::steady_clock::duration limit) {
    const auto guarded_job = [job = std::move(job)]() -> Result<NewLog, std::string> {
        try {
            auto opened = TRY(job());
            // A NewLog from here on: wherever a result that came too late is dropped, Discard
            // closes it.
            return NewLog(new OpenLog(std::move(opened)));
        } catch (const std::exception& failure) {
            return Fail(std::string("Opening the session log failed: ") + failure.what());
        }
    };
    auto opened = tasks::result_of(guarded_job, {}, std::chrono::steady_clock::now() + limit);
    if (!opened)
        return Fail(
            std::string("The folder for session logs did not answer in time. The session is not logged."));
    return std::move(*opened);
}

Started start_for_session(const shell::App& app, std::uint64_t epoch, const hosts::DecryptedSshHost& host,
                          const SshConnectInput& input, const std::string& session_id) {
    auto& keys = *app.state<KeyManagerState>();
    auto& registry = *app.state<Registry>();
    const auto user_id = user_of(keys, epoch);
    if (!user_id || !is_wanted(app, input.sessionLog, *user_id))
        return {};
    if (!is_allowed(registry, host.teamId, input.sessionLogAllowedTeamIds)) {
        log::info("[SessionLog] Session {} not logged: the host's team is not known to allow it", session_id);
        return {};
    }
    if (registry.has(session_id)) {
        log::warn("[SessionLog] Session {} has a log already", session_id);
        return {};
    }
    auto opened = open_for(app, *user_id, text::trim(host.name).empty() ? host.host : host.name, session_id);
    if (!opened) {
        log::warn("[SessionLog] Session {} not logged: {}", session_id, opened.error());
        return {SessionLogStatus{session_id, LogState::failed, {}, std::move(opened).error()}, {}};
    }
    if (!user_of(keys, epoch)) {
        log::info("[SessionLog] Session {} not logged: the account changed", session_id);
        return {};
    }
    const SessionLogStatus status{session_id, LogState::on, (*opened)->path.string(), {}};
    // Registered before a RegisteredLog exists: if the id is taken, destroying one on return would
    // remove the other log's entry.
    if (const auto taken = registry.insert(status, input.hostEntryId, host.teamId, (*opened)->log.control());
        !taken) {
        log::info("[SessionLog] Session {} not logged: {} while the log opened", session_id, taken.error());
        return {};
    }
    log::info("[SessionLog] Session {} is logged", session_id);
    // Gives up Discard, because the log is in use now. The plain unique_ptr frees the OpenLog
    // after its log has moved out.
    const std::unique_ptr<OpenLog> kept(opened->release());
    return {status, [log = std::make_unique<RegisteredLog>(registry, session_id, std::move(kept->log))](
                        ByteView output, bool may_wait) {
                log->write(output, may_wait);
                return true;
            }};
}

} // namespace velith::ssh::session_log
