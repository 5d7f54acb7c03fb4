#include "shell/page_window.h"

#include "shell/asset_answer.h"
#include "shell/copied_secrets.h"
#include "shell/dialogs.h"
#include "shell/main_loop.h"
#include "shell/navigation_guard.h"
#include "shell/page_script.h"
#include "shell/program.h"
#include "shell/signals.h"
#include "utils/bytes.h"
#include "utils/descriptor_limit.h"
#include "utils/log.h"
#include "utils/random.h"
#include "utils/tasks.h"

#include <algorithm>
#include <charconv>

namespace velith::shell {

// For "index.html" the root of the front end, where its router starts.
static std::string page_url(const Setup& setup, std::string_view page) {
    std::string base(setup.development_server.empty() ? asset_origin : setup.development_server);
    while (base.ends_with('/'))
        base.pop_back();
    if (page == "index.html")
        page = "";
    if (page.starts_with('/'))
        page.remove_prefix(1);
    return base + '/' + std::string(page);
}

PageWindow::PageWindow(Program& program, const WindowDefinition& definition, std::shared_ptr<WindowLink> link)
    : program_(program), link_(std::move(link)), key_(to_hex(random::os_random<16>())),
      url_(page_url(program.setup, definition.url)) {
    if (std::ranges::count(program.setup.windows, definition.label, &WindowDefinition::label))
        place_.emplace();
    make_window(definition);
    make_view();
    if (definition.backgroundColor)
        set_background(*definition.backgroundColor);
    gtk_container_add(GTK_CONTAINER(window_), GTK_WIDGET(view_));
    gtk_widget_show(GTK_WIDGET(view_));
    webkit_web_view_load_uri(view_, url_.c_str());
    if (definition.visible) {
        show();
    } else {
        int width = 0, height = 0;
        gtk_window_get_size(window_, &width, &height);
        gtk_widget_realize(GTK_WIDGET(view_));
        lay_out_hidden(width, height);
    }
    report();
}

PageWindow::~PageWindow() {
    if (preparation_)
        g_source_remove(preparation_->timer);
    gtk_widget_destroy(GTK_WIDGET(window_));
}

void PageWindow::make_window(const WindowDefinition& definition) {
    window_ = GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL));
    gtk_window_set_title(window_, definition.title.c_str());
    gtk_window_set_resizable(window_, definition.resizable);
    gtk_window_set_decorated(window_, definition.decorations);
    keep_above(definition.keepAbove);
    gtk_window_set_skip_taskbar_hint(window_, !definition.inTaskbar);
    place(definition);
    restore_place();

    on(window_, "delete-event", [this](GdkEvent* event) -> gboolean {
        if (input_order_->keeps(event))
            return TRUE;
        if (webkit_web_view_get_is_web_process_responsive(view_) || !asks_before_it_closes())
            close();
        else
            offer_to_load_again();
        return TRUE;
    });
    on(window_, "configure-event", [this](GdkEvent*) -> gboolean {
        report();
        return FALSE;
    });
    on(window_, "window-state-event", [this](GdkEvent*) -> gboolean {
        report();
        return FALSE;
    });
    for (const char* key : {"key-press-event", "key-release-event"})
        on(window_, key, [this](GdkEvent* event) -> gboolean {
            // WebKit gives a key back that the page had no use for. It still has the mark that it gets below.
            if (event->key.send_event)
                return FALSE;
            if (input_order_->keeps(event))
                return TRUE;
            event->key.send_event = TRUE;
            return FALSE;
        });
    on(window_, "focus-in-event", [this](GdkEvent*) -> gboolean {
        program_.keys_for_moved_tab.focus_went_to(window_);
        gtk_window_set_urgency_hint(window_, FALSE);
        return FALSE;
    });
    on(window_, "notify::is-active", [this](GParamSpec*) {
        report();
        replace_forgotten_secret();
    });
    on(window_, "notify::scale-factor", [this](GParamSpec*) { report(); });
}

// What connects the page with the back end.
WebKitUserContentManager* PageWindow::make_content() {
    auto* content = webkit_user_content_manager_new();
    // WebKit can keep it for longer than the window, and hand over what the page has sent last.
    on(content, "script-message-received::velith", [link = link_](WebKitJavascriptResult* result) {
        if (!link->window)
            return;
        GBytes* message = jsc_value_to_string_as_bytes(webkit_javascript_result_get_js_value(result));
        gsize size = 0;
        auto* text = static_cast<const char*>(g_bytes_get_data(message, &size));
        link->window->take_message({text, size});
        wipe(const_cast<char*>(text), size); // it can hold a password
        g_bytes_unref(message);
    });
    webkit_user_content_manager_register_script_message_handler(content, "velith");
    auto scripts = program_.setup.page_script + page_script(page_url(program_.setup, ""), key_, link_->label);
    if (program_.setup.automation)
        scripts += program_.setup.automation->page_script;
    auto* script = webkit_user_script_new(scripts.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                                          WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr);
    webkit_user_content_manager_add_script(content, script);
    webkit_user_script_unref(script);
    return content;
}

void PageWindow::make_view() {
    auto* content = make_content();
    view_ = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", program_.context, "settings",
                                         program_.settings, "user-content-manager", content,
                                         "is-controlled-by-automation", program_.setup.automation.has_value(),
                                         nullptr));
    g_object_unref(content);
    on(view_, "load-changed", [this](WebKitLoadEvent event) {
        if (event != WEBKIT_LOAD_COMMITTED)
            return;
        shows_own_page_ = is_at_own_address();
        begin_load(0);
    });
    on(view_, "notify::uri", [this](GParamSpec*) { run_script(); });
    on(view_, "notify::title", [this](GParamSpec*) { take_title(); });
    on(view_, "close", [this] { destroy(); });
    on(view_, "web-process-terminated", [this](WebKitWebProcessTerminationReason) { reload_after_crash(); });
    on(view_, "context-menu",
       [](WebKitContextMenu*, GdkEvent*, WebKitHitTestResult*) -> gboolean { return TRUE; });
    on(view_, "decide-policy",
       [this](WebKitPolicyDecision* decision, WebKitPolicyDecisionType type) -> gboolean {
           if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE)
               return FALSE;
           decide_navigation(decision);
           return TRUE;
       });
    on(view_, "button-press-event", [this](GdkEvent*) -> gboolean {
        program_.keys_for_moved_tab.let_through();
        return FALSE;
    });
    frame_.emplace(window_, GTK_WIDGET(view_));
    // After the frame, since the page never sees a press on the window's edge.
    input_order_.emplace(GTK_WIDGET(window_), GTK_WIDGET(view_), program_.keys_for_moved_tab);
    for (const char* event : {"button-press-event", "button-release-event", "motion-notify-event",
                              "scroll-event", "enter-notify-event", "leave-notify-event"})
        on(view_, event, [this](GdkEvent* event) -> gboolean { return input_order_->keeps(event); });
    drops_.emplace(program_.app, link_->label, GTK_WIDGET(view_));
}

void PageWindow::set_restart_url(std::string_view url) {
    url_ = page_url(program_.setup, url);
}

// This isn't called when a page's process dies in its first moments, before it has told WebKit its process
// id: then WebKit ends the whole program, with a trap in the kernel's log.
void PageWindow::reload_after_crash() {
    using namespace std::chrono_literals;
    // The end of a session or a terminal ends the pages too. The back end goes on with their saves.
    if (program_.is_ending)
        return;
    unsaved_ = {};
    const auto now = std::chrono::steady_clock::now();
    std::erase_if(crashes_, [&](auto time) { return now - time > 10s; });
    crashes_.push_back(now);
    log::error("[Window] The page of '{}' has crashed", link_->label);
    const bool keeps_crashing = crashes_.size() >= 3;
    if (program_.setup.page_crashed && program_.setup.page_crashed(link_->label, keeps_crashing))
        return;
    if (!keeps_crashing) {
        tasks::spawn([link = link_] {
            while (!require_spare_descriptors()) // without spare ones WebKit would end the program
                if (!tasks::wait_for(tasks::program_end(), 1s))
                    return;
            // Not a reload, which does nothing when the first load was still under way.
            post_to_main([link] {
                if (link->window)
                    webkit_web_view_load_uri(link->window->view(), link->window->url_.c_str());
            });
        });
        return;
    }
    show();
    tasks::spawn([app = program_.app, window = Window(link_)] {
        app.dialogs().ask({.kind = Question::Kind::error,
                           .title = "velith has to close",
                           .message = "Its window crashed again and again. The log tells more.",
                           .buttons = {"Close"}},
                          &window);
        app.exit(1);
    });
}

void PageWindow::take_message(std::string_view message) {
    // key, load, call, command, arguments
    std::string_view parts[5];
    for (auto& part : std::span(parts).first(4)) {
        auto end = message.find('\0');
        if (end == message.npos)
            return;
        part = message.substr(0, end);
        message.remove_prefix(end + 1);
    }
    parts[4] = message;
    if (parts[0] != key_)
        return;
    auto number = [](std::string_view text) {
        std::uint64_t value = 0;
        std::from_chars(text.data(), text.data() + text.size(), value);
        return value;
    };
    const LoadId load = number(parts[1]);
    const std::uint64_t call = number(parts[2]);
    if (call) {
        if (link_->outbox->is_current(load))
            take_call(load, call, parts[3], parts[4]);
    } else if (parts[3] == "marker") {
        input_order_->marker_was_seen(number(parts[4]));
    } else if (parts[4] == "button") {
        input_order_->button_was_seen();
    } else if (parts[4] == "key") {
        input_order_->key_was_seen();
    } else if (parts[4] == "change") {
        input_order_->change_began();
    } else if (parts[4] == "changed") {
        input_order_->change_ended();
    } else if (parts[4].empty()) {
        begin_load(load);
    } else {
        link_->outbox->confirm(load, number(parts[4]));
    }
}

void PageWindow::note_unsaved(std::optional<std::string> losses, bool is_saving, bool is_working) {
    unsaved_.is_saving = is_saving;
    unsaved_.is_working = is_working;
    if (losses == unsaved_.losses)
        return;
    unsaved_.inhibitor = losses ? std::make_unique<LogoutInhibitor>(*losses) : nullptr;
    unsaved_.losses = std::move(losses);
}

void PageWindow::begin_load(LoadId load) {
    unsaved_ = {};
    link_->outbox->begin_load(load);
    program_.app.core().events.forget(*link_->outbox);
    input_order_->page_was_loaded();
}

void PageWindow::take_call(LoadId load, std::uint64_t call, std::string_view command,
                           std::string_view arguments) {
    program_.setup.call({
        .command = std::string(command),
        .arguments = WipedString(arguments),
        .window = Window(link_, load),
        .is_local = shows_own_page_,
        .answer = [outbox = link_->outbox, load,
                   call](Answer answer) { outbox->post_answer(load, call, answer.ok, answer.text.view()); },
    });
}

void PageWindow::decide_navigation(WebKitPolicyDecision* decision) {
    auto* action =
        webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    const char* uri = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    if (webkit_navigation_action_get_navigation_type(action) == WEBKIT_NAVIGATION_TYPE_LINK_CLICKED &&
        is_own_blob(uri))
        webkit_policy_decision_download(decision);
    else if ((!program_.setup.development_server.empty() &&
              std::string_view(uri).starts_with(program_.setup.development_server)) ||
             may_navigate(link_->label, uri))
        webkit_policy_decision_use(decision);
    else
        webkit_policy_decision_ignore(decision);
}

bool PageWindow::is_at_own_address() const {
    const char* address = webkit_web_view_get_uri(view_);
    return address && std::string_view(address).starts_with(page_url(program_.setup, ""));
}

void PageWindow::run_script() {
    // No script may run in a foreign page. The view's address changes before such a page arrives; if its load
    // fails, the address changes back and the scripts go on.
    if (!is_at_own_address())
        return;
    auto script = link_->outbox->next_script();
    if (!script)
        return;
    webkit_web_view_evaluate_javascript(view_, script->data(), static_cast<gssize>(script->size()), nullptr,
                                        nullptr, nullptr, nullptr, nullptr);
    post_to_main([link = link_] {
        if (link->window)
            link->window->run_script();
    });
}

void PageWindow::hold_keys() {
    input_order_->hold_keys();
}

void PageWindow::take_keys() {
    input_order_->take_keys();
}

bool PageWindow::asks_before_it_closes() const {
    return !program_.app.core().events.audience("window-close-requested", link_->label).empty();
}

void PageWindow::close() {
    if (asks_before_it_closes()) {
        input_order_->change_began(); // what follows is meant for the question
        program_.app.emit_to(link_->label, "window-close-requested", json::Value());
    } else {
        (void)Window(link_).destroy(); // not at once: this can come from the window's own queue of events
    }
}

// This is for a page that hangs, and so can't ask what would be lost. Once it is loaded again, it shows the
// same tabs and sessions, which the back end has.
void PageWindow::offer_to_load_again() {
    tasks::spawn([app = program_.app, window = Window(link_)] {
        const auto answer = app.dialogs().ask(
            {.kind = Question::Kind::warning,
             .title = "This window doesn't respond",
             .message = "It can be loaded again, and then closed. Changes in it that aren't "
                        "saved yet would be lost.",
             .buttons = {"Wait", "Load again"},
             .preselected = 0},
            &window);
        if (answer == 1)
            app.post_to_main([link = window.link()] {
                if (link->window)
                    webkit_web_view_terminate_web_process(link->window->view());
            });
    });
}

void PageWindow::destroy() {
    program_.remove(*this);
}

} // namespace velith::shell
