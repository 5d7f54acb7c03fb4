#include "lib/run.h"

#include "cache/connection/checkpoint.h"
#include "cache/files/device_cache.h"
#include "config/app.json.h"
#include "lib/commands.h"
#include "lib/environment.h"
#include "lib/folder_claim.h"
#include "lib/log_files.h"
#include "lib/start_up.h"
#include "shell/app_core.h"
#include "shell/deep_links.h"
#include "shell/dialogs.h"
#include "shell/notifications.h"
#include "shell/opener.h"
#include "shell/page_requests.h"
#include "shell/running_version.h"
#include "shell/single_instance.h"
#include "shell/stores.h"
#include "ui/main_window.h"
#include "update/crash_guard/start.h"
#include "update/run_marker.h"
#include "utils/descriptor_limit.h"
#include "utils/private_folders.h"
#include "utils/process.h"
#include "utils/tls.h"

#include <cstdio>
#include <cstdlib>
#include <malloc.h>

namespace velith::lib {

namespace {

// Somebody who starts velith again without a link wants to see their hosts, which only the main window lists.
void take_second_start(shell::App& app, const shell::CommandLine& arguments) {
    if (app.state<shell::DeepLinks>()->take(arguments))
        return;
    const auto window = app.window("main");
    if (window && !window->report().value_or(shell::WindowReport()).isVisible)
        return; // the window's page shows it as soon as there is something to see
    if (const auto shown = ui::show_main_window(app); !shown)
        log::error("[WINDOW] {}", shown.error());
}

// Everything that lives as long as the program.
struct Program {
    shell::AppConfig config;
    shell::App app;
    shell::SingleInstance instance;
    Descriptor data_claim = {};
    shell::Commands commands;
    shell::Dispatcher dispatcher;
    StartUp start_up;

    explicit Program(shell::AppConfig built_in)
        : config(std::move(built_in)),
          app(std::make_shared<shell::AppCore>(shell::user_paths(config.identifier))),
          instance(config.identifier,
                   [this](const shell::CommandLine& arguments) { take_second_start(app, arguments); }),
          dispatcher(
              app, commands,
              app.manage<shell::AccessAuthority>(shell::CommandAccessTable::built_in(), config.scopes)),
          start_up{app,
                   config,
                   log_file_name(std::chrono::system_clock::now()),
                   std::filesystem::read_symlink("/proc/self/exe"),
                   {}} {}
};

shell::AppConfig built_in_config(const std::function<void(shell::AppConfig&)>& configure) {
    auto config = shell::AppConfig::parse(config::app_json);
    if (!config) {
        std::fprintf(stderr, "velith's built-in settings can't be read: %s\n", config.error().c_str());
        std::exit(101);
    }
    if (configure)
        configure(*config);
    // The page fetches the manifests of updates itself, so it may reach the release service.
    if (const auto releases = update::release_service_url(environment::release_api_url(*config), ""))
        config->scopes["http"].allow.push_back(releases->text() + "**");
    return *std::move(config);
}

void claim_data(Program& program) {
    const auto& folder = program.app.paths().data;
    create_private_folders(folder);
    auto claim = claim_folder(folder, std::chrono::seconds(5)); // an earlier run may be about to end
    if (claim) {
        program.data_claim = std::move(*claim);
        return;
    }
    shell::tell_before_start({
        .kind = shell::Question::Kind::warning,
        .title = "velith is already open in another session of yours",
        .message =
            fmt::format("Two at once would undo each other's changes. Close it there, or end process {}, "
                        "and start velith again.",
                        claim.error()),
        .buttons = {"Close"},
    });
    std::exit(1);
}

void open_log(const StartUp& start_up) {
    const auto& folder = start_up.app.paths().logs;
    create_private_folders(folder);
    if (auto opened = log::open_file(folder / start_up.log_file); !opened)
        log::warn("[Log] No log file: {}", opened.error().text);
}

// Other users who may read the database may also lock it, and then nothing can be stored. With a umask that
// lets them write here, they could even choose the programs that open files.
void keep_private(const std::filesystem::path& folder) {
    using std::filesystem::perms;
    create_private_folders(folder);
    std::error_code failed;
    std::filesystem::permissions(folder, perms::group_all | perms::others_all,
                                 std::filesystem::perm_options::remove, failed);
    if (failed)
        log::warn("[Setup] Others may get into {:?}: {}", folder.native(), failed.message());
}

// By itself, glibc keeps what was freed for each thread, and the more the larger the blocks were: after some
// seconds of large requests, an agent had velith hold gigabytes for good.
void give_memory_back_early() {
    mallopt(M_MMAP_THRESHOLD, 1024 * 1024);
    mallopt(M_TRIM_THRESHOLD, 4 * 1024 * 1024);
}

void make_shell_state(Program& program) {
    shell::App& app = program.app;
    const auto* environment = program.config.environment();
    app.manage<shell::Stores>(app.paths().data, [app](const shell::StoreChange& change) mutable {
        app.emit("store-changed", change);
    });
    app.manage<shell::DeepLinks>(
        environment ? std::vector{environment->deeplinkScheme} : std::vector<std::string>(),
        [app](const shell::DeepLinks::Links& links) mutable { app.emit("deep-link://new-url", links); });
    app.manage<shell::RunningVersion>(program.config.versionText);
    app.manage<shell::Notifications>();
    app.manage<shell::Opener>();
    app.manage<shell::Dialogs>(app);
    app.manage<shell::PageRequests>(*app.state<shell::AccessAuthority>());
}

void start_crash_guard(Program& program, const shell::CommandLine& command_line) {
    using namespace update::crash_guard;
    if (start(*program.app.state<update::Installation>(), program.app.stores()) == Outcome::restart) {
        program.instance.release();
        shell::start_again(program.start_up.program, command_line);
    }
}

bool page_crashed(Program& program, const std::string& label, bool keeps_crashing) {
    if (keeps_crashing && label == "main")
        program.app.state<update::RunGuard>()->page_keeps_crashing();
    return program.start_up.hooks.page_crashed(label, keeps_crashing);
}

} // namespace

void run(int count, char** arguments, const std::function<void(shell::App, shell::Setup&)>& adjust,
         const std::function<void(shell::AppConfig&)>& configure) {
    // Variables can only be set safely before there are other threads, so they come first.
    // Without a graphics card, Mesa draws in threads that read lists while another frees them. Now and then
    // that ended a page's process, and with it unsaved text.
    set_own_variable("LP_NUM_THREADS", "0");
    // The more memory a computer has, the more garbage a page's scripts may leave: up to three times what
    // they use. With this they clean up as on one with 512 MB. They can still use more than that.
    set_own_variable("JSC_forceRAMSize", "536870912");
    give_memory_back_early();
    raise_descriptor_limit();
    tls::install_crypto_provider();
    log::set_level(log_level(std::getenv("APP_LOG_LEVEL")));
    auto* program = new Program(built_in_config(configure));
    const shell::CommandLine command_line(arguments, arguments + count);

    auto is_first = program->instance.claim(command_line);
    if (is_first == false)
        std::exit(0);
    claim_data(*program);
    open_log(program->start_up);
    if (!is_first)
        log::warn("[Instance] Other starts can't be handed over: {}", is_first.error());
    keep_private(program->app.paths().data);
    keep_private(program->app.paths().cache);

    make_shell_state(*program);
    make_shared_state(program->start_up);
    register_commands(program->commands);
    program->app.state<shell::DeepLinks>()->take(command_line);

    Hooks& hooks = program->start_up.hooks;
    shell::Setup setup{
        .program = program->start_up.program,
        .command_line = program->app.state<shell::DeepLinks>()->others(command_line),
        .windows = program->config.windows,
        .page_script = environment::init_script(program->config.environment()),
        .assets = &shell::embedded_assets,
        .policy = program->config.contentSecurityPolicy,
        .desktop_found = [program, command_line] { start_crash_guard(*program, command_line); },
        .call = [program](shell::Invocation call) { program->dispatcher.dispatch(std::move(call)); },
        .ready = [program] { set_up(program->start_up); },
        .window_destroyed = hooks.window_destroyed,
        .page_crashed = std::bind_front(page_crashed, std::ref(*program)),
        .ending =
            [&hooks] {
                hooks.close_session_logs();
                hooks.confirm_run(); // the desktop may kill velith during the rest, and that is no crash
                hooks.end_transfers();
                hooks.remove_edit_copies();
            },
        .ended =
            [program] {
                if (auto* device = program->app.state<cache::DeviceCache>())
                    cache::checkpoint_at_exit(device->slot);
                // A new start gets the bus name and then needs the folder, so the folder is freed first.
                program->data_claim.close();
                program->instance.release();
            },
    };
    // All windows begin without the desktop's frame: under Wayland, a window that is realised with the frame
    // loses the room for its shadow.
    for (auto& window : setup.windows)
        window.decorations = false;
    if (adjust)
        adjust(program->app, setup);
    shell::run(program->app, std::move(setup));
}

} // namespace velith::lib
