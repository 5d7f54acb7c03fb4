#include "lib/run.h"

#include "config/app.json.h"
#include "lib/commands.h"
#include "lib/environment.h"
#include "lib/log_files.h"
#include "lib/start_up.h"
#include "shell/app_core.h"
#include "shell/deep_links.h"
#include "shell/dialogs.h"
#include "shell/notifications.h"
#include "shell/opener.h"
#include "shell/page_requests.h"
#include "shell/single_instance.h"
#include "shell/stores.h"

#include <cstdio>
#include <cstdlib>

namespace velith::lib {

namespace {

// Everything that lives as long as the program.
struct Program {
    shell::AppConfig config;
    shell::App app;
    shell::SingleInstance instance;
    shell::Commands commands;
    shell::Dispatcher dispatcher;
    StartUp start_up;

    explicit Program(shell::AppConfig built_in)
        : config(std::move(built_in)),
          app(std::make_shared<shell::AppCore>(shell::user_paths(config.identifier))),
          instance(config.identifier,
                   [this](const shell::CommandLine& arguments) {
                       app.state<shell::DeepLinks>()->take(arguments);
                   }),
          dispatcher(
              app, commands,
              app.manage<shell::AccessAuthority>(shell::CommandAccessTable::built_in(), config.scopes)),
          start_up{app,
                   config,
                   log_file_name(std::chrono::system_clock::now()),
                   std::filesystem::read_symlink("/proc/self/exe"),
                   {}} {}
};

shell::AppConfig built_in_config() {
    auto config = shell::AppConfig::parse(config::app_json);
    if (!config) {
        std::fprintf(stderr, "velith's built-in settings can't be read: %s\n", config.error().c_str());
        std::exit(101);
    }
    return *std::move(config);
}

void open_log(const StartUp& start_up) {
    const auto& folder = start_up.app.paths().logs;
    std::error_code failed; // opening the file says what is wrong
    std::filesystem::create_directories(folder, failed);
    if (auto opened = log::open_file(folder / start_up.log_file); !opened)
        log::warn("[Log] No log file: {}", opened.error().text);
}

void make_shell_state(Program& program) {
    shell::App& app = program.app;
    const auto* environment = program.config.environment();
    app.manage<shell::Stores>(app.paths().data, [app](const shell::StoreChange& change) mutable {
        (void)app.emit("store-changed", change);
    });
    app.manage<shell::DeepLinks>(environment ? std::vector{environment->deeplinkScheme}
                                             : std::vector<std::string>(),
                                 [app](const shell::DeepLinks::Links& links) mutable {
                                     (void)app.emit("deep-link://new-url", links);
                                 });
    app.manage<shell::Notifications>();
    app.manage<shell::Opener>();
    app.manage<shell::Dialogs>(app);
    app.manage<shell::PageRequests>(*app.state<shell::AccessAuthority>());
}

} // namespace

void run(int count, char** arguments, const std::function<void(shell::App, shell::Setup&)>& adjust) {
    log::set_level(log_level(std::getenv("APP_LOG_LEVEL")));
    auto* program = new Program(built_in_config());
    const shell::CommandLine command_line(arguments, arguments + count);

    auto is_first = program->instance.claim(command_line);
    if (is_first == false)
        std::exit(0);
    open_log(program->start_up);
    if (!is_first)
        log::warn("[Instance] Other starts can't be handed over: {}", is_first.error());

    make_shell_state(*program);
    make_shared_state(program->start_up);
    register_commands(program->commands);
    program->app.state<shell::DeepLinks>()->take(command_line);

    Hooks& hooks = program->start_up.hooks;
    shell::Setup setup{
        .program = program->start_up.program,
        .command_line = command_line,
        .windows = program->config.windows,
        .page_script = environment::init_script(program->config.environment()),
        .assets = &shell::embedded_assets,
        .policy = program->config.contentSecurityPolicy,
        .call = [program](shell::Invocation call) { program->dispatcher.dispatch(std::move(call)); },
        .ready = [program] { set_up(program->start_up); },
        .may_close = hooks.may_close,
        .window_destroyed = hooks.window_destroyed,
        .ending =
            [&hooks] {
                if (hooks.close_session_logs)
                    hooks.close_session_logs();
                if (hooks.confirm_run)
                    hooks.confirm_run();
            },
        .ended = [program] { program->instance.release(); },
    };
    if (adjust)
        adjust(program->app, setup);
    shell::run(program->app, std::move(setup));
}

} // namespace velith::lib
