#include "shell/run.h"

#include "shell/asset_answer.h"
#include "shell/copied_secrets.h"
#include "shell/downloads.h"
#include "shell/glib.h"
#include "shell/main_loop.h"
#include "shell/program.h"
#include "shell/session_client.h"
#include "shell/signals.h"
#include "shell/x11.h"
#include "utils/descriptor_limit.h"
#include "utils/fatal.h"
#include "utils/log.h"
#include "utils/process.h"
#include "utils/tasks.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <glib-unix.h>
#include <libsoup/soup.h>
#include <linux/close_range.h>
#include <unistd.h>
#if __has_feature(address_sanitizer)
#include <sanitizer/lsan_interface.h>
#endif

namespace velith::shell {

static void answer(const Setup& setup, WebKitURISchemeRequest* request) {
    auto answer =
        answer_asset_request(*setup.assets, setup.policy, webkit_uri_scheme_request_get_uri(request));
    auto* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
    // WebKit takes the type of scripts and styles from the headers, and that of documents from the response.
    soup_message_headers_append(headers, "Content-Type", answer.content_type.c_str());
    soup_message_headers_append(headers, "Access-Control-Allow-Origin", std::string(asset_origin).c_str());
    if (answer.security_policy)
        soup_message_headers_append(headers, "Content-Security-Policy", answer.security_policy->c_str());

    auto* body = new std::string(std::move(answer.body));
    auto* bytes = g_bytes_new_with_free_func(
        body->data(), body->size(), [](gpointer body) { delete static_cast<std::string*>(body); }, body);
    auto* stream = g_memory_input_stream_new_from_bytes(bytes);
    auto* response = webkit_uri_scheme_response_new(stream, static_cast<gint64>(g_bytes_get_size(bytes)));
    webkit_uri_scheme_response_set_status(response, static_cast<guint>(answer.status), nullptr);
    webkit_uri_scheme_response_set_content_type(response, answer.content_type.c_str());
    webkit_uri_scheme_response_set_http_headers(response, headers);
    webkit_uri_scheme_request_finish_with_response(request, response);
    g_object_unref(response);
    g_object_unref(stream);
    g_bytes_unref(bytes);
}

static WebKitWebContext* make_context(const Paths& paths, const Setup& setup) {
    // One context and one data manager for all windows: so they hear of each other's changes to the storage.
    auto* data = webkit_website_data_manager_new("base-data-directory", (paths.data / "webview").c_str(),
                                                 "base-cache-directory", paths.cache.c_str(), nullptr);
    auto* context = webkit_web_context_new_with_website_data_manager(data);
    g_object_unref(data);

    auto* security = webkit_web_context_get_security_manager(context);
    const std::string scheme(asset_scheme);
    webkit_security_manager_register_uri_scheme_as_secure(security, scheme.c_str());
    webkit_security_manager_register_uri_scheme_as_cors_enabled(security, scheme.c_str());
    webkit_web_context_register_uri_scheme(
        context, scheme.c_str(),
        [](WebKitURISchemeRequest* request, gpointer setup) {
            answer(*static_cast<const Setup*>(setup), request);
        },
        const_cast<Setup*>(&setup), nullptr);
    return context;
}

// Without a graphics card, WebKit puts the page's layers together on the processor, which costs time and
// memory. Under Wayland it has to: there a page without layers shows what is typed only seconds later.
static bool has_graphics_card() {
    std::error_code failure;
    for (const auto& device : std::filesystem::directory_iterator("/dev/dri", failure))
        if (device.path().filename().string().starts_with("renderD"))
            return true;
    return false;
}

// GTK 3 doesn't know GNOME's "Dark Mode". While that is off the GTK theme decides, as on all other desktops.
static void follow_dark_mode() {
    static constexpr char key[] = "color-scheme";
    const GlibOwned<GSettingsSchema> schema(g_settings_schema_source_lookup(
        g_settings_schema_source_get_default(), "org.gnome.desktop.interface", TRUE));
    if (!schema || !g_settings_schema_has_key(schema.get(), key))
        return;
    auto* desktop = g_settings_new_full(schema.get(), nullptr, nullptr); // for as long as velith runs
    const auto apply = [desktop](const char*) {
        static constexpr char prefers_dark[] = "gtk-application-prefer-dark-theme";
        const GlibOwned<char> scheme(g_settings_get_string(desktop, key));
        if (std::string_view(scheme.get()) == "prefer-dark")
            g_object_set(gtk_settings_get_default(), prefers_dark, TRUE, nullptr);
        else
            gtk_settings_reset_property(gtk_settings_get_default(), prefers_dark);
    };
    on(desktop, "changed::color-scheme", apply);
    apply(key);
}

static WebKitSettings* make_settings() {
    auto* settings = webkit_settings_new();
#ifndef NDEBUG
    // A page that fails before it can forward its console shows why.
    webkit_settings_set_enable_write_console_messages_to_stdout(settings, TRUE);
#endif
    if (runs_on_x11() && !has_graphics_card())
        webkit_settings_set_hardware_acceleration_policy(settings, WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    // A page that came back from this cache would have lost its subscriptions without knowing it.
    webkit_settings_set_enable_page_cache(settings, FALSE);
    // The timers of hidden pages aren't slowed down: terminals go on in minimised windows.
    auto* features = webkit_settings_get_all_features();
    for (gsize i = 0; i < webkit_feature_list_get_length(features); ++i) {
        auto* feature = webkit_feature_list_get(features, i);
        std::string_view name = webkit_feature_get_identifier(feature);
        if (name == "HiddenPageDOMTimerThrottlingEnabled" || name == "HiddenPageDOMTimerThrottling" ||
            name == "DOMTimersThrottlingEnabled" || name == "DOMTimersThrottling")
            webkit_settings_set_feature_enabled(settings, feature, FALSE);
    }
    webkit_feature_list_unref(features);
    return settings;
}

// The windows bring their own icon: a program that isn't installed has no desktop file that names one.
static void set_icon(const AssetTable& assets) {
    constexpr int size = 64;
    const auto picture = assets.find("/icon.png");
    if (!picture)
        return;
    const ObjectOwned<GInputStream> stream(
        g_memory_input_stream_new_from_data(picture->data(), static_cast<gssize>(picture->size()), nullptr));
    const ObjectOwned<GdkPixbuf> icon(
        gdk_pixbuf_new_from_stream_at_scale(stream.get(), size, size, TRUE, nullptr, nullptr));
    if (icon)
        gtk_window_set_default_icon(icon.get());
}

Result<Window, std::string> Program::open(const WindowDefinition& definition) {
    if (app.window(definition.label))
        return Fail("a window with the label `" + definition.label + "` already exists");
    // The error of this check asks the user to close something, and before the first window nothing is open.
    if (!windows.empty())
        TRY(require_spare_descriptors());
    auto link = std::make_shared<WindowLink>();
    link->label = definition.label;
    link->outbox = std::make_shared<Outbox>([weak = std::weak_ptr(link)] {
        post_to_main([weak] {
            auto link = weak.lock();
            if (link && link->window)
                link->window->run_script();
        });
    });
    Window window(link);
    app.core().windows.write()->emplace(definition.label, window);
    windows.push_back(std::make_unique<PageWindow>(*this, definition, link));
    link->window = windows.back().get();
    return window;
}

void Program::remove(PageWindow& window) {
    // Under Wayland, no desktop listens to velith any more once its last window has gone.
    if (!runs_on_x11() && std::ranges::none_of(windows, [&](const auto& other) {
            return other.get() != &window && gtk_widget_get_visible(GTK_WIDGET(other->native()));
        }))
        replace_secret();
    window.save_place();
    auto link = window.link();
    link->window = nullptr;
    link->outbox->begin_load(0);
    link->report.lock()->reset();
    app.core().events.forget(*link->outbox);
    app.core().windows.write()->erase(link->label);
    std::erase_if(windows, [&](const auto& entry) { return entry.get() == &window; });
    if (setup.window_destroyed)
        setup.window_destroyed(link->label);
    if (windows.empty())
        app.exit(0);
}

namespace {

// What a signal starts. A save that was cut off could leave half a file on the server, and the desktop gives
// a program some seconds.
void exit_after_saves(Program& program) {
    using namespace std::chrono_literals;
    program.is_ending = true;
    static const auto latest = std::chrono::steady_clock::now() + 5s;
    if (std::chrono::steady_clock::now() < latest &&
        std::ranges::any_of(program.windows, [](const auto& window) { return window->is_saving(); }))
        g_timeout_add(
            50,
            [](gpointer program) -> gboolean {
                exit_after_saves(*static_cast<Program*>(program));
                return G_SOURCE_REMOVE;
            },
            &program);
    else
        program.app.exit(0);
}

void end_with_signals(Program& program) {
    std::vector signals{SIGTERM, SIGINT};
    // At the end of a session, and with the terminal that velith was started from. Whoever starts it with
    // nohup wants it to stay.
    struct sigaction hang_up{};
    if (sigaction(SIGHUP, nullptr, &hang_up) == 0 && hang_up.sa_handler != SIG_IGN)
        signals.push_back(SIGHUP);
    // A signal is handled after the events that wait, so that the windows' last places are saved.
    for (int signal : signals)
        g_unix_signal_add_full(
            G_PRIORITY_HIGH_IDLE, signal,
            [](gpointer program) -> gboolean {
                exit_after_saves(*static_cast<Program*>(program));
                return G_SOURCE_CONTINUE;
            },
            &program, nullptr);
}

struct Ending {
    int code = 0;
    bool restart = false;
};

[[noreturn]] void end(Program& program, Ending ending) {
    Setup& setup = program.setup;
    take_secrets_from_desktop();
    if (setup.ending)
        setup.ending();
    setup.window_destroyed = nullptr; // it could open another window
    while (!program.windows.empty())
        program.remove(*program.windows.back());
    tasks::end_program(std::chrono::seconds(2));
    if (setup.ended)
        setup.ended();
    if (ending.restart)
        start_again(setup.program, setup.command_line);
    log::flush();
#if __has_feature(address_sanitizer)
    __lsan_do_leak_check();
#endif
    // Threads that still run must not meet destroyed statics.
    _exit(ending.code);
}

} // namespace

void start_again(const std::string& program, std::vector<std::string> command_line) {
    log::flush();
    std::vector<char*> arguments;
    for (auto& argument : command_line)
        arguments.push_back(argument.data());
    arguments.push_back(nullptr);
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    give_old_descriptor_limit();
    execve(program.c_str(), arguments.data(), given_environment().data());
    std::perror("velith could not start again");
    _exit(1);
}

void run(App app, Setup setup) {
    if (!gtk_init_check(nullptr, nullptr)) {
        std::fprintf(stderr, "velith needs a desktop, and there is no display\n");
        std::exit(1);
    }
    if (setup.desktop_found)
        setup.desktop_found();
    auto* program = new Program{app, std::move(setup)};
    program->context = make_context(app.paths(), program->setup);
    program->settings = make_settings();
    follow_dark_mode();
    take_downloads(program->context, app);
    if (program->setup.automation)
        program->setup.automation->start(program->context,
                                         [program] { return program->windows.front()->view(); });

    Ending ending;
    AppCore& core = app.core();
    core.open_window = [program](const WindowDefinition& definition) { return program->open(definition); };
    core.leave = [&](int code, bool restart) {
        post_to_main([&, code, restart] {
            ending = {code, restart};
            gtk_main_quit();
        });
    };
    end_with_signals(*program);
    join_session(*program, [program] { exit_after_saves(*program); });

    watch_desktops([program] {
        for (const auto& window : program->windows)
            window->report();
    });
    post_to_main([program] {
        set_icon(*program->setup.assets); // before the windows: each takes the icon when it is realised
        for (const auto& definition : program->setup.windows)
            if (const auto opened = program->open(definition); !opened)
                log::error("[Shell] Could not open the window {}: {}", definition.label, opened.error());
        if (program->setup.ready)
            program->setup.ready();
    });
    gtk_main();
    end(*program, ending);
}

} // namespace velith::shell
