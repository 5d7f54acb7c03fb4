#include "sftp/manager/open_session.h"

#include "hosts/manager.h"
#include "sftp/elevation/run_script.h"
#include "sftp/manager/route_auth.h"
#include "ssh/connection/expired_password.h"
#include "utils/id.h"
#include "utils/log.h"
#include "utils/tasks.h"
#include "utils/text.h"

namespace velith::sftp {

namespace {

using Attempt = ssh::ConnectionManager::Attempt;

constexpr char caller[] = "open_session_from_host_entry";
// A login may take long to begin, as with a slow start-up file or a home folder on the network.
constexpr std::chrono::seconds longest_start(60);

struct Destination {
    hosts::DecryptedSshHost host;
    ssh::jump::Route route;
};

struct FileServer {
    std::shared_ptr<SftpClient> client;
    std::string home;
};

struct FailedStep {
    std::string phrase;
    std::string cause;
};

struct Connected {
    ssh::jump::HostConnection connection;
    ssh::ConnectionParams params;
    FileServer server;
    ssh::jump::ParsedKeys parsed_keys;
};

AppError connection_failed(std::string text) {
    return SshError::ConnectionFailed(std::move(text));
}

Result<Destination, AppError> find_destination(hosts::HostManagerState& hosts, const std::string& id) {
    const auto manager = hosts.lock();
    const auto* host = manager->find(id);
    if (!host) {
        log::error("[SFTP] {}: Host {} not found in cache", caller, id);
        return Fail(AppError::NotFound("Host " + id));
    }
    auto route = ssh::jump::resolve_route(manager->hosts(), id);
    if (!route)
        return Fail(connection_failed(route.error().display()));
    log::debug("[SFTP] {}: Host {} loaded ({} jump host(s))", caller, id, route->size());
    return Destination{*host, std::move(*route)};
}

using Former = std::shared_ptr<StoredSftpSession>;

// What a host says on the error output of a file server that ends at once.
std::string last_words(ssh::SshConnection& connection, const std::stop_token& stop) {
    constexpr std::size_t longest = 300;
    const auto deadline = std::chrono::steady_clock::now() + request_timeout;
    std::string said;
    const auto channel = connection.subsystem("sftp", stop, deadline);
    while (channel && said.size() < longest) {
        const auto event = (*channel)->next(stop, deadline);
        if (!event || event->kind == ssh::ChannelEvent::Kind::closed)
            break;
        if (event->kind == ssh::ChannelEvent::Kind::error_data)
            said += as_text(event->bytes);
    }
    // sshd keeps it to itself, but says it to whoever runs a command.
    if (said.empty())
        if (const auto tried = elevation::run_script(connection, nullptr, "true", elevation::probe_limits);
            !tried)
            said = tried.error().detail;
    return text::without_controls(text::trim(said), longest);
}

std::string why_no_file_server(const std::string& said) {
    // An sshd that wants one runs nothing but the program that sets it, in a terminal.
    if (ssh::wants_new_password(said))
        return "This host wants a new password first. Open a terminal there, and it asks for one.";
    return "This host has no file server (SFTP)" + (said.empty() ? "" : ": " + said);
}

Result<FileServer, FailedStep> finish_connect_sftp(const ssh::jump::RouteOptions& options,
                                                   ssh::jump::OpenedRoute& route, const ssh::Login& login,
                                                   const std::stop_token& stop) {
    if (const auto signed_in = ssh::jump::sign_in(options, route, login, stop); !signed_in)
        return Fail(FailedStep{"Authentication failed", signed_in.error().text});
    log::debug("[SFTP] finish_connect_sftp: Authentication successful");

    auto started = start_file_server(*route.connection.host, stop);
    if (!started) {
        constexpr const char* phrases[] = {"Failed to open SSH channel", "Failed to request SFTP subsystem",
                                           "Failed to create SFTP session"};
        const auto& [failed, why] = started.error();
        return Fail(FailedStep{phrases[std::to_underlying(failed)], why});
    }
    auto& client = *started;
    log::debug("[SFTP] finish_connect_sftp: SFTP session created");
    const auto path = client->real_path("", stop);
    if (!path)
        return Fail(FailedStep{"Failed to get remote home directory", path.error().text});
    auto home = text::to_utf8(*path);
    log::info("[SFTP] finish_connect_sftp: Connection successful, remote home: {}", home);
    return FileServer{std::move(client), std::move(home)};
}

// The steps of opening a session that can be cancelled.
Result<Connected, AppError> connect(const shell::App& app, const Former& former, std::uint64_t epoch,
                                    const SftpOpenSessionInput& input, const Attempt& attempt) {
    auto& hosts = *app.state<hosts::HostManagerState>();
    auto& vault = *app.state<vault::VaultManagerState>();
    const auto& host_id = input.hostEntryId;
    const auto stop = attempt.stop_token();

    const auto destination = TRY(find_destination(hosts, host_id));
    const auto& [host, route] = destination;
    const auto [login, hops] = TRY(prepare_route_auth(host, route, *vault.lock(), input));
    const auto keepalive = ssh::Keepalive::from_settings(app);
    const auto policy = ssh::HostKeyPolicy::from_settings(app);
    const bool is_parsed = has_parsed_key(*vault.lock(), login);
    log::info("[SFTP] {}: Connecting to host {} (pre_parsed_key={}, jump hosts={}, keepalive {}, new host "
              "keys: {})",
              caller, host_id, is_parsed, hops.size(), keepalive.display(), policy.display());

    auto verify = ssh::HostKeyVerifier::for_connection(app, epoch, input, &attempt);
    if (!verify)
        return Fail(connection_failed(verify.error()));
    const ssh::jump::RouteOptions options{
        .vault = vault,
        .verify = std::move(*verify),
        .report = ssh::jump::ProgressReporter(app, attempt.id()),
        .keepalive = keepalive,
    };
    auto target = ssh::HostKeyContext::for_host(host_id, host, login.method);
    if (former)
        target.former_place = former->key_context.place();
    auto opened = ssh::jump::open_route(options, hops, target, login.params.username, stop);
    if (!opened) {
        if (!stop.stop_requested())
            log::error("[SFTP] {}: Connection failed: {}", caller, opened.error().text);
        return Fail(connection_failed(opened.error().text));
    }

    auto& [connection, names, parsed_keys] = *opened;
    auto server = finish_connect_sftp(options, *opened, login, stop);
    if (!server) {
        const auto& [phrase, cause] = server.error();
        if (!stop.stop_requested())
            log::error("[SFTP] {}: Authentication failed: {}", caller, phrase);
        return Fail(connection_failed(names.target_error(phrase + ": " + cause)));
    }
    return Connected{std::move(connection), login.params, std::move(*server), std::move(parsed_keys)};
}

// Tells whether the user or a change of account has cancelled the attempt. After a change the host manager
// has its new epoch already, while the file sessions may still have the old one.
AppError why_cancelled(const shell::App& app, std::uint64_t epoch) {
    if (app.state<hosts::HostManagerState>()->lock()->owner_epoch() != epoch)
        return AppError::InvalidInput(key_manager::StaleOwner());
    return AppError::InvalidInput("Connection cancelled");
}

void hand_over(vault::VaultManager& vault, std::uint64_t epoch, ssh::jump::ParsedKeys parsed_keys) {
    for (auto& [entry_id, key] : parsed_keys)
        if (!vault.store_parsed_key_for_owner(epoch, entry_id, std::move(key)))
            log::warn("[SFTP] Not caching a parsed key of a previous account");
}

// Nothing where no command runs, as for an account that may only transfer files.
std::optional<std::string> ask_for_user_id(ssh::SshConnection& connection) {
    const auto user_id = elevation::run_script(connection, nullptr, "id -u", elevation::probe_limits);
    if (user_id)
        return std::string(text::trim(*user_id));
    const auto error = elevation::script_error("detect_initial_privilege_mode", false, user_id.error());
    log::warn("[SFTP] {}: Failed to detect initial privilege mode, falling back to username heuristic: {}",
              caller, error.display());
    return std::nullopt;
}

// Tells the page when the connection is lost. Otherwise a session that isn't used would go on looking open.
void announce_loss(const shell::App& app, const std::string& session_id,
                   std::shared_ptr<ssh::SshConnection> connection) {
    tasks::spawn([app = app, session_id, connection = std::move(connection)]() mutable {
        if (connection->wait_for_end(tasks::program_end()) && connection->loss())
            app.emit("sftp-session-lost", session_id);
    });
}

} // namespace

Result<std::shared_ptr<SftpClient>, NoFileServer>
start_file_server(ssh::SshConnection& connection, const std::stop_token& stop, ssh::Deadline deadline) {
    using enum NoFileServer::Step;
    auto opened = connection.subsystem("sftp", stop, deadline);
    if (!opened && opened.error().is_refused_request())
        return Fail(NoFileServer{request, why_no_file_server("")});
    if (!opened)
        return Fail(NoFileServer{channel, opened.error().text});
    (*opened)->receive_window(receive_window);
    auto client = SftpClient::start(std::move(*opened), stop, system_time(), longest_start);
    if (client)
        return std::move(*client);
    const bool has_ended = client.error().kind == SftpError::Kind::lost && connection.is_running();
    return Fail(NoFileServer{start, has_ended ? why_no_file_server(last_words(connection, stop))
                                              : client.error().text});
}

Result<SftpSessionInfo, AppError> open_session_from_input(const shell::App& app, SftpSessionManager& sessions,
                                                          const SftpOpenSessionInput& input) {
    log::info("[SFTP] {}: Opening SFTP session for host {}", caller, input.hostEntryId);
    const auto epoch = sessions.owner_epoch();
    auto attempt =
        app.state<ssh::ConnectionManager>()->register_connection(id::or_generate(input.connectionId));
    // What is open goes on where the host shows the key that it had before. Elsewhere the page asks first.
    const auto former = input.continues ? sessions.get_session(*input.continues).value_or(nullptr) : nullptr;
    auto connected = connect(app, former, epoch, input, attempt);
    if (!attempt.complete())
        return Fail(why_cancelled(app, epoch));
    auto [connection, params, server, parsed_keys] = TRY(std::move(connected));

    hand_over(*app.state<vault::VaultManagerState>()->lock(), epoch, std::move(parsed_keys));
    log::info("[SFTP] {}: SFTP connected, remote home: {}", caller, server.home);

    const auto user_id = ask_for_user_id(*connection.host);
    const bool is_root = user_id ? user_id == "0" : params.username == "root"; // root can have any name
    SftpSessionInfo info{
        .sessionId = id::generate(),
        .remoteHome = server.home,
        .hostname = params.host,
        .username = params.username,
        .port = params.port,
        .privilegeMode = is_root ? SftpPrivilegeMode::Elevated : SftpPrivilegeMode::Standard,
    };
    auto session = std::make_shared<StoredSftpSession>(info, std::move(server.client), connection.host,
                                                       std::move(connection.jump_hosts),
                                                       std::move(connection.key_context));
    session->runs_commands = user_id.has_value();
    if (const auto stored = sessions.add_session_for_owner(epoch, std::move(session)); !stored)
        return Fail(AppError::InvalidInput(stored.error()));
    if (former && former->ssh)
        info.isOtherMachine = former->ssh->server_key() != connection.host->server_key();
    announce_loss(app, info.sessionId, std::move(connection.host));
    return info;
}

} // namespace velith::sftp
