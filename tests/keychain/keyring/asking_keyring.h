/*
 * Answers the Secret Service calls over D-Bus from a background thread that has its own GLib main
 * context. The constructor starts that thread and returns once the bus has replied to the request
 * for the service name. From then on the loop hands each method call to take_call and each
 * property read to tell_locked, which share the lock flag: an Unlock call clears it, and until
 * then the secret is refused. The secret travels encrypted under a key that both sides derive from
 * a fixed public key. The destructor ends the loop and joins the thread before it frees the loop
 * and context.
 */
#pragma once

#include "crypto/primitives.h"
#include "shell/glib.h"

#include <openssl/evp.h>
#include <semaphore>
#include <string>
#include <string_view>
#include <thread>

namespace velith::support {

// A secret service that asks the user about each program: its collection is open, but the one item in it
// stays locked until a program has it unlocked. It takes the place of the bus's own service once that ends.
class AskingKeyring {
  public:
    // Blocks until run() has asked the bus for the name, so a caller may end the current owner
    // straight after construction and this service is already waiting in line.
    explicit AskingKeyring(std::string secret) : secret_(std::move(secret)), thread_([this] { run(); }) {
        is_queued_.acquire();
    }

    // Quitting lets run() leave its loop, close the connection and pop the context. Only after the
    // join may the loop and context go, since the thread uses both until then.
    ~AskingKeyring() {
        g_main_loop_quit(loop_);
        thread_.join();
        g_main_loop_unref(loop_);
        g_main_context_unref(context_);
    }

  private:
    static constexpr char item[] = "/item";
    // GDBus uses this description to turn away undeclared methods and wrong argument types before
    // take_call sees them. The three interfaces stand in the same order as the paths in run(),
    // which pairs them by index.
    static constexpr char interfaces[] = R"~(<node><interface name="org.freedesktop.Secret.Service">
      <method name="OpenSession">
        <arg type="s" direction="in"/><arg type="v" direction="in"/>
        <arg type="v" direction="out"/><arg type="o" direction="out"/>
      </method>
      <method name="ReadAlias"><arg type="s" direction="in"/><arg type="o" direction="out"/></method>
      <method name="Unlock">
        <arg type="ao" direction="in"/><arg type="ao" direction="out"/><arg type="o" direction="out"/>
      </method>
    </interface><interface name="org.freedesktop.Secret.Collection">
      <method name="SearchItems"><arg type="a{ss}" direction="in"/><arg type="ao" direction="out"/></method>
      <property name="Locked" type="b" access="read"/>
    </interface><interface name="org.freedesktop.Secret.Item">
      <method name="GetSecret"><arg type="o" direction="in"/><arg type="(oayays)" direction="out"/></method>
      <property name="Locked" type="b" access="read"/>
    </interface></node>)~";

    void run() {
        // Objects registered below get their calls in the context that is the thread's default at
        // that moment. Without this push they would go to the global default context, which loop_
        // does not run.
        g_main_context_push_thread_default(context_);
        gchar* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
        // A private connection, not the one GLib shares within a process, so closing it at the end
        // touches nobody else's. The message bus flag makes it introduce itself to the bus, which
        // it must do before it can ask for a name.
        GDBusConnection* bus = g_dbus_connection_new_for_address_sync(
            address,
            GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                 G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
            nullptr, nullptr, nullptr);
        g_free(address);
        GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(interfaces, nullptr);
        const GDBusInterfaceVTable answers{.method_call = take_call, .get_property = tell_locked};
        const char* const paths[] = {"/org/freedesktop/secrets", "/collection", item};
        // The objects are in place before the name is requested, so whoever reaches this service
        // by name finds all three of them.
        for (int i = 0; i < 3; ++i)
            g_dbus_connection_register_object(bus, paths[i], node->interfaces[i], &answers, this, nullptr,
                                              nullptr);
        g_dbus_node_info_unref(node);
        // Flags of 0 neither replace the present owner nor refuse to wait: the bus puts this
        // connection in the queue and passes it the name when the owner disconnects.
        g_variant_unref(g_dbus_connection_call_sync(bus, "org.freedesktop.DBus", "/org/freedesktop/DBus",
                                                    "org.freedesktop.DBus", "RequestName",
                                                    g_variant_new("(su)", "org.freedesktop.secrets", 0),
                                                    nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
        is_queued_.release();
        g_main_loop_run(loop_);
        g_dbus_connection_close_sync(bus, nullptr, nullptr);
        g_object_unref(bus);
        g_main_context_pop_thread_default(context_);
    }

    // True for the item alone, and only until Unlock. The collection's path differs, so it reports
    // itself open from the start.
    static GVariant* tell_locked(GDBusConnection*, const char*, const char* path, const char*, const char*,
                                 GError**, gpointer keyring) {
        return g_variant_new_boolean(std::string_view(path) == item &&
                                     static_cast<AskingKeyring*>(keyring)->is_locked_);
    }

    // Runs on the service's thread, for all three objects, and chooses by method name alone. Each
    // branch must either set an answer or reply with an error and return, because an invocation is
    // answered exactly once.
    static void take_call(GDBusConnection*, const char*, const char*, const char*, const char* called,
                          GVariant* parameters, GDBusMethodInvocation* invocation, gpointer keyring) {
        auto& self = *static_cast<AskingKeyring*>(keyring);
        const std::string_view method = called;
        const char* const items[] = {item, nullptr};
        GVariant* answer = nullptr;
        if (method == "OpenSession") {
            answer = g_variant_new("(vo)", bytes(public_key), "/session");
        } else if (method == "ReadAlias") {
            answer = g_variant_new("(o)", "/collection");
        } else if (method == "SearchItems") {
            answer = g_variant_new("(^ao)", items);
        } else if (method == "Unlock") {
            // Unlocks whatever paths are passed and echoes them back as unlocked. The "/" in the
            // answer is the protocol's way to say that no prompt is needed.
            self.is_locked_ = false;
            const shell::GlibOwned<GVariant> unlocked(g_variant_get_child_value(parameters, 0));
            // The @ inserts the array as it is, and the new tuple takes its own reference, so the
            // owned child may be released afterwards.
            answer = g_variant_new("(@aoo)", unlocked.get(), "/");
        } else if (self.is_locked_) {
            // The remaining declared method is GetSecret, so this and the last branch answer it:
            // an error while the item is locked, the encrypted secret later.
            g_dbus_method_invocation_return_dbus_error(invocation, "org.freedesktop.Secret.Error.IsLocked",
                                                       "the item is locked");
            return;
        } else {
            answer = g_variant_new("((o@ay@ays))", "/session", bytes(initial_value),
                                   bytes(encrypt(self.secret_)), "text/plain");
        }
        g_dbus_method_invocation_return_value(invocation, answer);
    }

    static GVariant* bytes(std::string_view data) {
        return g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, data.data(), data.size(), 1);
    }

    // With 1 as the public key, the shared secret is 1 as well, whatever key the program draws.
    static constexpr std::string_view public_key = "\x01";
    // Sixteen bytes, one AES block, as CBC needs. It is sent beside the encrypted secret so that
    // the program can decrypt it.
    static constexpr std::string_view initial_value = "0123456789abcdef";

    // Encrypts with AES-128-CBC under a key derived from the shared secret, which is the number 1
    // written at the full 128 bytes of the group, leading zeros included.
    static std::string encrypt(std::string_view text) {
        Bytes shared(128);
        shared.back() = 1;
        const auto key = crypto::hkdf_sha256(shared, "", 16);
        // Padding adds 1 to 16 bytes, so 16 extra are enough. For a text of 20 bytes, the update
        // writes 16 and the final step 16 more: 32 of the 36 bytes remain after the resize.
        std::string sealed(text.size() + 16, '\0');
        int size = 0;
        int rest = 0;
        auto* out = reinterpret_cast<unsigned char*>(sealed.data());
        EVP_CIPHER_CTX* cipher = EVP_CIPHER_CTX_new();
        EVP_EncryptInit_ex(cipher, EVP_aes_128_cbc(), nullptr, key.data(), as_bytes(initial_value).data());
        EVP_EncryptUpdate(cipher, out, &size, as_bytes(text).data(), static_cast<int>(text.size()));
        EVP_EncryptFinal_ex(cipher, out + size, &rest);
        EVP_CIPHER_CTX_free(cipher);
        sealed.resize(static_cast<std::size_t>(size + rest));
        return sealed;
    }

    const std::string secret_;
    bool is_locked_ = true;
    std::binary_semaphore is_queued_{0};
    // Declared before loop_, which is created from it.
    GMainContext* context_ = g_main_context_new();
    GMainLoop* loop_ = g_main_loop_new(context_, FALSE);
    // Declared last, because members are initialised in this order and run() uses all the others
    // as soon as it starts.
    std::thread thread_;
};

} // namespace velith::support
