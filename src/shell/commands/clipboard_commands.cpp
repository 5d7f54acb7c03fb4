#include "shell/commands.h"
#include "shell/copied_secrets.h"
#include "shell/file_drops.h"
#include "shell/shell_commands.h"
#include "utils/tasks.h"

#include <gtk/gtk.h>

namespace velith::shell {

namespace {

GtkClipboard* clipboard() {
    return gtk_clipboard_get(GDK_SELECTION_CLIPBOARD);
}

Result<void, std::string> write_text(const std::string& text) {
    gtk_clipboard_set_text(clipboard(), text.data(), static_cast<int>(text.size()));
    gtk_clipboard_set_can_store(clipboard(), nullptr, 0); // it stays when the program ends
    return {};
}

// The page says for how many seconds the secret can be pasted, since it also tells the person.
Result<void, std::string> write_secret(const SecureString& text, std::optional<double> seconds) {
    using namespace std::chrono;
    const auto lifetime =
        seconds ? std::optional(round<milliseconds>(duration<double>(*seconds))) : std::nullopt;
    if (!copy_secret(text.view(), lifetime))
        return Fail(std::string("the clipboard is in use"));
    return {};
}

Result<void, std::string> forget_selected(const SecureString& text) {
    forget_selection(text.view());
    return {};
}

// What is in the clipboard, as the program answers that owns it. The request is made on the main thread, and
// its callback gives the answer.
template <class T>
struct Answer {
    T value;
    tasks::Event given;

    static void give(gpointer data, T value) {
        const std::unique_ptr<std::shared_ptr<Answer>> answer(static_cast<std::shared_ptr<Answer>*>(data));
        (*answer)->value = std::move(value);
        (*answer)->given.set();
    }

    static Result<T, std::string> wait_for(App& app, void (*ask)(gpointer data)) {
        auto answer = std::make_shared<Answer>();
        app.post_to_main([answer, ask] { ask(new std::shared_ptr(answer)); });
        if (!answer->given.wait(tasks::program_end()))
            return Fail(std::string("the program is ending"));
        return std::move(answer->value);
    }
};

Result<std::optional<WipedString>, std::string> read_text(App& app) {
    using Text = std::optional<WipedString>;
    return Answer<Text>::wait_for(app, [](gpointer data) {
        gtk_clipboard_request_text(
            clipboard(),
            [](GtkClipboard*, const gchar* text, gpointer data) {
                Answer<Text>::give(data, text ? Text(text) : std::nullopt);
            },
            data);
    });
}

using Paths = std::vector<std::string>;

// Some file managers offer copied files only in this format: a line "copy" or "cut", and then the addresses.
void request_copied_files(gpointer data) {
    gtk_clipboard_request_contents(
        clipboard(), gdk_atom_intern_static_string("x-special/gnome-copied-files"),
        [](GtkClipboard*, GtkSelectionData* found, gpointer data) {
            int size = 0;
            const guchar* text = gtk_selection_data_get_data_with_length(found, &size);
            const std::string lines(reinterpret_cast<const char*>(text),
                                    text && size > 0 ? static_cast<std::size_t>(size) : 0);
            gchar** addresses = g_uri_list_extract_uris(lines.c_str());
            Answer<Paths>::give(data, local_paths(addresses));
            g_strfreev(addresses);
        },
        data);
}

Result<Paths, std::string> read_files(App& app) {
    return Answer<Paths>::wait_for(app, [](gpointer data) {
        gtk_clipboard_request_uris(
            clipboard(),
            [](GtkClipboard*, gchar** addresses, gpointer data) {
                if (addresses && *addresses)
                    Answer<Paths>::give(data, local_paths(addresses));
                else
                    request_copied_files(data);
            },
            data);
    });
}

} // namespace

void register_clipboard_commands(Commands& commands) {
    commands.add("plugin:clipboard-manager|read_text", {}, read_text);
    commands.add("plugin:clipboard-manager|read_files", {}, read_files);
    commands.add("plugin:clipboard-manager|write_text", {"text"}, write_text, Mode::in_place);
    commands.add("plugin:clipboard-manager|write_secret", {"text", "seconds"}, write_secret, Mode::in_place);
    commands.add("plugin:clipboard-manager|forget_selection", {"text"}, forget_selected, Mode::in_place);
}

} // namespace velith::shell
