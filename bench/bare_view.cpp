// The simplest window with a web view: one coloured page, script messages with a reply, scripts with Base64.
// What velith's own window is compared with. bare_view [calls|events] measures and prints milliseconds.
// bare_view two opens a second window.
#include <string>
#include <webkit2/webkit2.h>

// Shows one page in a WebKit window and lets the page's own script measure the channel between
// page and program. The page is served under the bare scheme, and the part of its address after #
// picks the task. For calls the page awaits 5,000 replies in turn; for events it asks for a flood,
// and send then runs 1,024 scripts in the page, one after another. The page keeps the time itself
// and reports it as a "done" message, upon which answer prints it and ends the process.
static constexpr char page[] = R"(<!doctype html><body style="background:#112233"><script>
  const port = webkit.messageHandlers.bare, chunks = 1024
  let seen = 0, start
  function take(text) {
    seen += Uint8Array.fromBase64(text).length
    if (seen === chunks * 196608) port.postMessage('done ' + (performance.now() - start))
  }
  onload = async () => {
    start = performance.now()
    if (location.hash === '#calls') {
      for (let i = 0; i < 5000; ++i) await port.postMessage('call')
      port.postMessage('done ' + (performance.now() - start))
    }
    if (location.hash === '#events') port.postMessage('flood')
  }
</script>)";

// It is its own completion callback: the finished script starts the next with one less left, so
// only one is under way, and at zero the chain stops. 262,144 Base64 characters decode to 196,608
// bytes, the chunk size that the page counts with.
static void send(GObject* view, GAsyncResult*, gpointer left) {
    static std::string script = "take('" + std::string(262144, 'A') + "')";
    if (auto rest = GPOINTER_TO_INT(left)) {
        // Position 6 is the first A after the opening quote. 1000 + rest runs from 2024 down to
        // 1001, so it has four digits each time, which are valid Base64 and leave the length as it
        // was.
        script.replace(6, 4, std::to_string(1000 + rest)); // the engine remembers a script that it has seen
        webkit_web_view_evaluate_javascript(WEBKIT_WEB_VIEW(view), script.data(),
                                            static_cast<gssize>(script.size()), nullptr, nullptr, nullptr,
                                            send, GINT_TO_POINTER(rest - 1));
    }
}

static gboolean answer(WebKitUserContentManager*, JSCValue* message, WebKitScriptMessageReply* reply,
                       gpointer view) {
    const std::string text = jsc_value_to_string(message);
    if (text.starts_with("done ")) {
        g_print("%s\n", text.c_str() + 5);
        // Leaves at once, without unwinding the main loop or closing windows.
        _exit(0);
    }
    // The flood only starts here; the message still gets its reply below, and the later scripts
    // run from the main loop.
    if (text == "flood")
        send(G_OBJECT(view), nullptr, GINT_TO_POINTER(1024));
    JSCValue* value = jsc_value_new_string(jsc_value_get_context(message), "Debian");
    webkit_script_message_reply_return_value(reply, value);
    g_object_unref(value);
    return TRUE;
}

static void open_window(int width, int height, const std::string& task) {
    auto* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_default_size(GTK_WINDOW(window), width, height);
    auto* view = webkit_web_view_new();
    auto* content = webkit_web_view_get_user_content_manager(WEBKIT_WEB_VIEW(view));
    // The detail after :: must equal the name registered on the next line and the one that the
    // page uses under messageHandlers. Connecting first means that no message can arrive unheard.
    g_signal_connect(content, "script-message-with-reply-received::bare", G_CALLBACK(answer), view);
    webkit_user_content_manager_register_script_message_handler_with_reply(content, "bare", nullptr);
    gtk_container_add(GTK_CONTAINER(window), view);
    webkit_web_view_load_uri(WEBKIT_WEB_VIEW(view), (std::string("bare://page/#") + task).c_str());
    gtk_widget_show_all(window);
}

int main(int count, char** arguments) {
    gtk_init(&count, &arguments);
    auto* context = webkit_web_context_get_default();
    webkit_security_manager_register_uri_scheme_as_secure(webkit_web_context_get_security_manager(context),
                                                          "bare");
    webkit_web_context_register_uri_scheme(
        context, "bare",
        [](WebKitURISchemeRequest* request, gpointer) {
            // The terminating zero is left out of the length. The stream needs no function to free
            // the bytes, because page lives as long as the program.
            auto* stream = g_memory_input_stream_new_from_data(page, sizeof page - 1, nullptr);
            webkit_uri_scheme_request_finish(request, stream, sizeof page - 1, "text/html");
        },
        nullptr, nullptr);
    const std::string task = count > 1 ? arguments[1] : "";
    open_window(1280, 800, task);
    // The page knows no task "two", so both windows just show their colour.
    if (task == "two")
        open_window(1000, 650, task);
    gtk_main();
}
