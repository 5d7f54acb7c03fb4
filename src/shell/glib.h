#pragma once

#include <gio/gio.h>
#include <memory>
#include <string>
#include <vector>

namespace velith::shell {

// Frees what GLib has allocated.
struct GlibFree {
    void operator()(void* memory) const { g_free(memory); }

    void operator()(GVariant* value) const { g_variant_unref(value); }

    void operator()(GError* error) const { g_error_free(error); }

    void operator()(GSettingsSchema* schema) const { g_settings_schema_unref(schema); }
};

template <class T>
using GlibOwned = std::unique_ptr<T, GlibFree>;

struct ObjectUnref {
    void operator()(void* object) const { g_object_unref(object); }
};

template <class T>
using ObjectOwned = std::unique_ptr<T, ObjectUnref>;

// Catches the error of one call: g_something(…, error.out()).
class GlibError {
  public:
    GError** out() {
        g_clear_error(&error_);
        return &error_;
    }

    GlibError() = default;
    GlibError(const GlibError&) = delete;

    ~GlibError() { g_clear_error(&error_); }

    explicit operator bool() const { return error_ != nullptr; }

    bool is(GQuark domain, int code) const { return g_error_matches(error_, domain, code); }

    // The error's text, without the D-Bus error name that stands before it after a call over the bus.
    std::string text() {
        if (!error_)
            return "unknown error";
        g_dbus_error_strip_remote_error(error_);
        return error_->message;
    }

  private:
    GError* error_ = nullptr;
};

} // namespace velith::shell
