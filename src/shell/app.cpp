/*
 * Implements the handle through which features share objects, send events and reach windows.
 * Copies of an App point to one AppCore, which holds the events, the windows and a linked list of
 * managed objects. Events go to the outboxes of listening pages at once, while handlers in the
 * back end are posted to the main thread. Whether open_window is set decides how the rest behaves:
 * without it no window opens, and posted work runs where it is posted.
 */
#include "shell/app.h"

#include "shell/app_core.h"
#include "shell/main_loop.h"
#include "utils/fatal.h"
#include "utils/tasks.h"

#include <cstdlib>

namespace velith::shell {

AppCore::AppCore(Paths paths) : paths(std::move(paths)) {}

AppCore::~AppCore() {
    // The newest object goes first: it may use those that were there before it.
    for (auto* entry = managed.load(); entry;)
        delete std::exchange(entry, entry->next);
}

App App::without_windows(Paths paths) {
    return App(std::make_shared<AppCore>(std::move(paths)));
}

static std::filesystem::path folder(const char* variable, const char* otherwise) {
    const char* value = std::getenv(variable);
    // Only an absolute path counts. A variable that is unset, empty or relative falls back to the
    // folder below HOME.
    if (value && *value == '/')
        return value;
    const char* home = std::getenv("HOME");
    return std::filesystem::path(home ? home : "/") / otherwise;
}

Paths user_paths(const std::string& identifier) {
    auto data = folder("XDG_DATA_HOME", ".local/share") / identifier;
    return {
        .identifier = identifier,
        .data = data,
        .logs = data / "logs",
        .cache = folder("XDG_CACHE_HOME", ".cache") / identifier,
        .config = folder("XDG_CONFIG_HOME", ".config") / identifier,
    };
}

void App::post_event(std::string_view event, std::optional<std::string_view> label,
                     const std::function<std::string()>& payload) {
    auto audience = core_->events.audience(event, label);
    if (audience.empty())
        return;
    // The payload is made only now that somebody listens. The handlers share this one text, which
    // has to outlive the call because they run later.
    auto text = std::make_shared<const std::string>(payload());
    if (!audience.pages.empty()) {
        // Converted once for all pages, and not at all when only the back end listens.
        auto written = json_payload(*text);
        for (const auto& [page, listeners] : audience.pages)
            page.outbox->post_event(page.load, event, listeners, written);
    }
    // Handlers run later, on the main thread: whoever sends the event may hold a lock that a handler needs.
    for (const auto& handler : audience.back_end)
        post_to_main([handler, text] { (*handler)(*text); });
}

bool App::emit_bytes(std::string_view event, std::span<const std::uint8_t> bytes) {
    auto audience = core_->events.audience(event, std::nullopt);
    if (!audience.pages.empty()) {
        auto written = byte_payload(bytes);
        for (const auto& [page, listeners] : audience.pages)
            page.outbox->post_event(page.load, event, listeners, written);
    }
    if (!audience.back_end.empty()) {
        // Handlers take JSON text and not raw bytes, so this conversion is made only if there is
        // one.
        auto text = std::make_shared<const std::string>(
            json::to_text(std::vector<std::uint8_t>(bytes.begin(), bytes.end())));
        for (const auto& handler : audience.back_end)
            post_to_main([handler, text] { (*handler)(*text); });
    }
    return !audience.pages.empty();
}

Subscription App::listen(std::string_view event, std::function<void(const std::string&)> handler) {
    auto number = core_->events.listen(event, std::move(handler));
    // The closure owns a share of the core, so ending the subscription works even after the last
    // App is gone.
    return Subscription(
        [core = core_, event = std::string(event), number] { core->events.unlisten(event, number); });
}

void* App::find_state(const void* key) const {
    for (auto* entry = core_->managed.load(); entry; entry = entry->next) {
        // Each type has its own state_key, whose address serves as the key; the value behind it is
        // never read.
        if (entry->key == key)
            return entry->object.get();
    }
    return nullptr;
}

void App::add_state(const void* key, std::string_view type, std::shared_ptr<void> object) {
    if (find_state(key))
        fatal("a second " + std::string(type) + " was made");
    // The object is complete before it is linked in, so a reader without a lock can't meet a
    // half-made one. Entries stay until the core is destroyed, which keeps the pointers from
    // find_state valid.
    auto* entry = new AppCore::ManagedObject{key, std::move(object), core_->managed.load()};
    // The loop needs no body: a failed exchange writes the current head into entry->next, ready
    // for the next try.
    while (!core_->managed.compare_exchange_weak(entry->next, entry)) {
    }
}

Result<Window, std::string> App::open(const WindowDefinition& definition) {
    if (!core_->open_window)
        return Fail(std::string("this program has no windows"));
    // Waiting here would block the very thread that has to run the posted work.
    if (on_main_thread())
        return core_->open_window(definition);

    struct Answer {
        std::optional<Result<Window, std::string>> window;
        tasks::Event given;
    };

    // Shared with the posted work, which may still run after the wait below was cut short by the
    // end of the program.
    auto answer = std::make_shared<Answer>();
    post_to_main([core = core_, definition, answer] {
        answer->window = core->open_window(definition);
        // Set only after the window is stored, so whoever wakes finds the answer filled.
        answer->given.set();
    });
    if (!answer->given.wait(tasks::program_end()))
        return Fail(std::string("the program is ending"));
    return *std::move(answer->window);
}

std::optional<Window> App::window(std::string_view label) const {
    // The caller gets a copy of the window, and so keeps no reference into the map.
    auto windows = core_->windows.read();
    auto found = windows->find(label);
    return found == windows->end() ? std::nullopt : std::optional(found->second);
}

std::vector<std::string> App::labels() const {
    std::vector<std::string> labels;
    auto windows = core_->windows.read();
    for (const auto& [label, window] : *windows)
        labels.push_back(label);
    return labels;
}

void App::post_to_main(std::function<void()> work) const {
    if (core_->open_window) {
        shell::post_to_main(std::move(work));
    } else {
        // Here the work has finished by the time the call returns, on the caller's own thread.
        work();
    }
}

const Paths& App::paths() const {
    return core_->paths;
}

void App::exit(int code) const {
    // Without a leave function the call does nothing, and the same holds for restart.
    if (core_->leave)
        core_->leave(code, false);
}

void App::restart() const {
    // A restart leaves with code 0; the flag alone tells it from a normal exit.
    if (core_->leave)
        core_->leave(0, true);
}

} // namespace velith::shell
