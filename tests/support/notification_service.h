/*
 * Answers notification calls on a D-Bus session bus from a thread with its own main loop. The
 * constructor returns once that thread owns the name and is about to run the loop, and the
 * destructor stops the loop and joins. take_call writes down each Notify and CloseNotification and
 * answers it, or keeps the answer back between hold and release. Clicks and closings go the other
 * way, as signals sent from the caller's thread.
 */
#pragma once

#include <condition_variable>
#include <gio/gio.h>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace velith::support {

// The desktop's notification service, for a private session bus without one. It writes down what it is asked
// and clicks on what it shows.
class NotificationService {
  public:
    NotificationService() : thread_([this] { run(); }) {
        std::unique_lock lock(mutex_);
        // run sets loop_ after it has asked for the name, so a client started after this finds the
        // service. The condition also covers a thread that was ready before the wait began.
        ready_.wait(lock, [&] { return loop_ != nullptr; });
    }

    ~NotificationService() {
        g_main_loop_quit(loop_);
        // The thread uses the members until run returns, so it has to end before they do.
        thread_.join();
    }

    // "Notify 0 Title: body" with the number of the notification to replace, "CloseNotification 1".
    std::vector<std::string> calls() {
        std::lock_guard lock(mutex_);
        return calls_;
    }

    // From then on it does what it is asked, but answers only when it is released.
    void hold() {
        std::lock_guard lock(mutex_);
        holds_ = true;
    }

    void release() {
        std::lock_guard lock(mutex_);
        holds_ = false;
        // Answers in the order of the calls. The exchange empties the list, as an invocation can
        // be answered only once.
        for (const auto& [invocation, answer] : std::exchange(held_, {}))
            g_dbus_method_invocation_return_value(invocation, answer);
    }

    void click(guint number) {
        // The token goes first, so that a listener has it at hand when the action arrives.
        send("ActivationToken", g_variant_new("(us)", number, "token"));
        send("ActionInvoked", g_variant_new("(us)", number, "default"));
    }

    void close(guint number) { send("NotificationClosed", g_variant_new("(uu)", number, 2)); }

  private:
    static constexpr char name[] = "org.freedesktop.Notifications";
    static constexpr char path[] = "/org/freedesktop/Notifications";
    // GDBus checks the arguments of a call against this before it reaches take_call, which
    // therefore reads them by position without checks. The signals need no entry here to be sent.
    static constexpr char interface_xml[] = R"(<node><interface name="org.freedesktop.Notifications">
      <method name="GetCapabilities"><arg type="as" direction="out"/></method>
      <method name="Notify">
        <arg type="s" direction="in"/><arg type="u" direction="in"/><arg type="s" direction="in"/>
        <arg type="s" direction="in"/><arg type="s" direction="in"/><arg type="as" direction="in"/>
        <arg type="a{sv}" direction="in"/><arg type="i" direction="in"/><arg type="u" direction="out"/>
      </method>
      <method name="CloseNotification"><arg type="u" direction="in"/></method>
    </interface></node>)";

    void run() {
        GMainContext* context = g_main_context_new();
        // GDBus delivers calls to the context that is the thread's default when the object is
        // registered, so this one is pushed before that.
        g_main_context_push_thread_default(context);
        gchar* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
        // A connection of its own, not the one that the process shares through g_bus_get, so
        // closing it at the end does not cut off the program under test.
        bus_ = g_dbus_connection_new_for_address_sync(
            address,
            GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                 G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
            nullptr, nullptr, nullptr);
        g_free(address);
        GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(interface_xml, nullptr);
        const GDBusInterfaceVTable calls{.method_call = take_call};
        // Before the name is requested, so that nobody who finds the name finds it without the
        // object.
        g_dbus_connection_register_object(bus_, path, node->interfaces[0], &calls, this, nullptr, nullptr);
        g_dbus_node_info_unref(node);
        g_variant_unref(g_dbus_connection_call_sync(
            bus_, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
            g_variant_new("(su)", name, 0), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
        GMainLoop* loop = g_main_loop_new(context, FALSE);
        {
            // Comes last, because the constructor takes a loop that is set as the sign that all is
            // ready.
            std::lock_guard lock(mutex_);
            loop_ = loop;
        }
        ready_.notify_one();
        g_main_loop_run(loop);
        g_dbus_connection_close_sync(bus_, nullptr, nullptr);
        g_object_unref(bus_);
        g_main_context_pop_thread_default(context);
        g_main_loop_unref(loop);
        g_main_context_unref(context);
    }

    static void take_call(GDBusConnection*, const char*, const char*, const char*, const char* method,
                          GVariant* parameters, GDBusMethodInvocation* invocation, gpointer service) {
        auto& self = *static_cast<NotificationService*>(service);
        std::lock_guard lock(self.mutex_);
        std::string call = method;
        GVariant* answer = nullptr;
        // Answered at once even while calls are held, and not written down, so calls() does not
        // show it.
        if (call == "GetCapabilities") {
            const char* const capabilities[] = {"body", "body-markup", nullptr};
            g_dbus_method_invocation_return_value(invocation, g_variant_new("(^as)", capabilities));
            return;
        }
        guint number = 0;
        if (call == "Notify") {
            const char *title = nullptr, *body = nullptr;
            g_variant_get_child(parameters, 1, "u", &number);
            // "&s" lends the text out of the parameters without a copy. It is copied into the call
            // below.
            g_variant_get_child(parameters, 3, "&s", &title);
            g_variant_get_child(parameters, 4, "&s", &body);
            call += " " + std::to_string(number) + " " + title + ": " + body;
            // A replaced notification keeps its number, and a new one gets the next. Notify with
            // 0, 1 and 0 again is answered with 1, 1 and 2.
            answer = g_variant_new("(u)", number ? number : ++self.last_number_);
        } else {
            g_variant_get_child(parameters, 0, "u", &number);
            call += " " + std::to_string(number);
        }
        self.calls_.push_back(call);
        // The invocation belongs to this method until it is answered, so it can be kept for later.
        // CloseNotification has a null answer, which GDBus sends as an empty one.
        if (self.holds_)
            self.held_.emplace_back(invocation, answer);
        else
            g_dbus_method_invocation_return_value(invocation, answer);
    }

    void send(const char* signal, GVariant* parameters) {
        g_dbus_connection_emit_signal(bus_, nullptr, path, name, signal, parameters, nullptr);
    }

    // Guards calls_, holds_ and held_, which both threads use, and the handing over of loop_. bus_
    // is set before loop_, so whoever has waited for loop_ sees it too. last_number_ is used by
    // the service's thread alone.
    std::mutex mutex_;
    std::condition_variable ready_;
    GMainLoop* loop_ = nullptr;
    GDBusConnection* bus_ = nullptr;
    std::vector<std::string> calls_;
    guint last_number_ = 0;
    bool holds_ = false;
    std::vector<std::pair<GDBusMethodInvocation*, GVariant*>> held_;
    // Has to stay the last member: the thread starts as it is constructed and uses all the others.
    std::thread thread_;
};

} // namespace velith::support
