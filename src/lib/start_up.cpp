#include "lib/start_up.h"

#include "lib/log_files.h"
#include "shell/deep_links.h"
#include "shell/stores.h"
#include "utils/log.h"

#include <span>

namespace velith::lib {

namespace {

// One thing that start-up makes or does. A feature that isn't there yet has its place all the same: the order
// is fixed, since later steps build on earlier ones.
struct Step {
    std::string_view name;
    void (*run)(StartUp&) = nullptr;
};

void prune_logs(StartUp& start_up) {
    prune_log_files(start_up.app.paths().logs, start_up.log_file);
}

void open_stores(StartUp& start_up) {
    for (const char* name :
         {"settings.local.json", "shortcuts.local.json", "update-state.local.json", "file-associations.json"})
        if (auto opened = start_up.app.stores().open(name); !opened)
            log::warn("[Setup] Store {} not loaded: {}", name, opened.error());
}

void register_links(StartUp& start_up) {
    auto registered = start_up.app.state<shell::DeepLinks>()->register_with_desktop(
        start_up.config.identifier, start_up.program);
    if (!registered)
        log::warn("[Setup] Failed to register deep-link schemes: {}", registered.error());
}

void take_off_frame(StartUp& start_up) {
    if (auto window = start_up.app.window("main"))
        (void)window->decorate(false);
}

constexpr Step shared_state[] = {
    {"SSH sessions"}, {"SFTP sessions"}, {"file watchers"}, {"vault"},         {"pending export keys"},
    {"hosts"},        {"fingerprints"},  {"team keys"},     {"spare window"},  {"agents"},
    {"tunnels"},      {"account scope"}, {"key manager"},   {"security keys"},
};

constexpr Step setup_steps[] = {
    {"old logs", prune_logs},
    {"stores", open_stores},
    {"keychain"},
    {"links", register_links},
    {"session model"},
    {"drag coordinator"},
    {"spare window"},
    {"agents"},
    {"tunnel announcer"},
    {"cache"},
    {"window frame", take_off_frame},
};

void run(std::span<const Step> steps, StartUp& start_up) {
    for (const Step& step : steps) {
        log::debug("[Setup] {}", step.name);
        if (step.run)
            step.run(start_up);
    }
}

} // namespace

void make_shared_state(StartUp& start_up) {
    run(shared_state, start_up);
}

void set_up(StartUp& start_up) {
    run(setup_steps, start_up);
}

} // namespace velith::lib
