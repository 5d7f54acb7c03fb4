#include "shell/copied_secrets.h"

#include "shell/app.h"
#include "shell/x11.h"
#include "utils/secret.h"

#include <gtk/gtk.h>

namespace velith::shell {

namespace {

// Clipboard managers that find this format beside a text don't keep the text.
constexpr char password_hint[] = "x-kde-passwordManagerHint";

enum Target : guint { text_target, hint_target };

// A secret that is offered to whoever pastes. GTK destroys it once something else is on the clipboard.
struct Copy {
    SecureString text; // empty once it was forgotten
    guint timer = 0;

    explicit Copy(std::string_view secret) : text(secret) {}

    ~Copy() { stop_timer(); }

    void stop_timer() {
        if (timer)
            g_source_remove(std::exchange(timer, 0));
    }

    // The clipboard stays velith's, with nothing to paste. To give it up would make some desktops bring their
    // own copy back.
    void forget() {
        stop_timer();
        text = SecureString();
    }

    void answer(GtkSelectionData* request, guint target) const {
        if (text.empty())
            return;
        if (target == hint_target)
            gtk_selection_data_set(request, gtk_selection_data_get_target(request), 8,
                                   reinterpret_cast<const guchar*>("secret"), 6);
        else
            gtk_selection_data_set_text(request, text.data(), static_cast<int>(text.size()));
    }
};

Copy* copy_on_clipboard = nullptr;

GtkClipboard* clipboard() {
    return gtk_clipboard_get(GDK_SELECTION_CLIPBOARD);
}

GtkClipboard* selection() {
    return gtk_clipboard_get(GDK_SELECTION_PRIMARY);
}

// Under Wayland, GDK goes on giving what it has given once, until somebody becomes the clipboard's owner.
// That can be the same as before.
void drop_given_answers() {
    if (runs_on_x11())
        return;
    auto* display = gdk_display_get_default();
    if (auto* owner = gdk_selection_owner_get_for_display(display, GDK_SELECTION_CLIPBOARD))
        gdk_selection_owner_set_for_display(display, owner, GDK_SELECTION_CLIPBOARD, GDK_CURRENT_TIME, FALSE);
}

void forget_copy() {
    if (!copy_on_clipboard)
        return;
    copy_on_clipboard->forget();
    drop_given_answers();
    replace_forgotten_secret();
}

bool has_keyboard() {
    GList* windows = gtk_window_list_toplevels();
    const bool is_found = g_list_find_custom(windows, nullptr, [](gconstpointer window, gconstpointer) {
        return gtk_window_is_active(GTK_WINDOW(window)) ? 0 : 1;
    });
    g_list_free(windows);
    return is_found;
}

// Once velith has had the selection, GTK would also end that of another program.
void clear_own_selection() {
    const auto owner = gdk_selection_owner_get_for_display(gdk_display_get_default(), GDK_SELECTION_PRIMARY);
    // GDK also knows windows of programs that have pasted from velith.
    if (owner && gdk_window_get_window_type(owner) != GDK_WINDOW_FOREIGN)
        gtk_clipboard_clear(selection());
}

void drop(GtkClipboard*, gpointer copy) {
    if (copy == copy_on_clipboard)
        copy_on_clipboard = nullptr;
    delete static_cast<Copy*>(copy);
}

} // namespace

bool copy_secret(std::string_view text, std::optional<std::chrono::milliseconds> lifetime) {
    GtkTargetList* list = gtk_target_list_new(nullptr, 0);
    gtk_target_list_add_text_targets(list, text_target);
    gtk_target_list_add(list, gdk_atom_intern_static_string(password_hint), 0, hint_target);
    int count = 0;
    GtkTargetEntry* targets = gtk_target_table_new_from_list(list, &count);
    auto* copy = new Copy(text);
    const bool is_taken = gtk_clipboard_set_with_data(
        clipboard(), targets, static_cast<guint>(count),
        [](GtkClipboard*, GtkSelectionData* request, guint target, gpointer copy) {
            static_cast<const Copy*>(copy)->answer(request, target);
        },
        drop, copy);
    gtk_target_table_free(targets, count);
    gtk_target_list_unref(list);
    if (!is_taken) {
        delete copy;
        return false;
    }
    copy_on_clipboard = copy;
    if (lifetime)
        copy->timer = g_timeout_add(
            static_cast<guint>(lifetime->count()),
            [](gpointer copy) -> gboolean {
                static_cast<Copy*>(copy)->timer = 0;
                forget_copy();
                return G_SOURCE_REMOVE;
            },
            copy);
    return true;
}

void forget_copied_secrets(const App& app) {
    app.post_to_main([] {
        forget_copy();
        if (gdk_display_get_default()) // tests have none
            clear_own_selection();
    });
}

void forget_selection(std::string_view text) {
    gtk_clipboard_request_text(
        selection(),
        [](GtkClipboard*, const gchar* selected, gpointer text) {
            const std::unique_ptr<SecureString> forgotten(static_cast<SecureString*>(text));
            if (selected && forgotten->view() == selected)
                clear_own_selection();
        },
        new SecureString(text));
}

void replace_secret() {
    if (copy_on_clipboard)
        gtk_clipboard_set_text(clipboard(), "", 0);
}

void replace_forgotten_secret() {
    if (copy_on_clipboard && copy_on_clipboard->text.empty() && !runs_on_x11() && has_keyboard())
        replace_secret();
}

void take_secrets_from_desktop() {
    if (!copy_on_clipboard)
        return;
    replace_secret();
    g_timeout_add(
        200,
        [](gpointer) -> gboolean {
            gtk_main_quit();
            return G_SOURCE_REMOVE;
        },
        nullptr);
    gtk_main();
}

} // namespace velith::shell
