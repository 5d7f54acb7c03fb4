/*
 * Puts a file chooser or a question before the user and hands the answer back to the thread that
 * asked. Dialogs::choose_files and Dialogs::ask give wait_for_answer one function that builds the
 * dialog and one that reads it; both run on the main thread while the caller blocks. The answer
 * and its signal lie in a block that both sides hold. tell_before_start needs no second thread and
 * runs its dialog itself.
 */
#include "shell/dialogs.h"

#include "shell/glib.h"
#include "shell/page_window.h"
#include "shell/signals.h"
#include "utils/tasks.h"

#include <algorithm>
#include <gtk/gtk.h>

namespace velith::shell {

namespace {

GtkWindow* native(const std::shared_ptr<WindowLink>& parent) {
    return parent && parent->window ? parent->window->native() : nullptr;
}

// Shows a dialog on the main thread and waits for its answer here. `make` gives the dialog or nothing, `read`
// takes the answer out of it before it is destroyed.
template <class Answer, class Make, class Read>
Answer wait_for_answer(const App& app, const Window* parent, Answer unanswered, Make make, Read read) {
    struct Shared {
        Answer answer;
        tasks::Event given;
    };

    auto shared = std::make_shared<Shared>(std::move(unanswered));
    // The link is taken here but looked into on the main thread: a window that has closed by then
    // gives a null parent, and the dialog opens without one.
    app.post_to_main([shared, make, read, parent = parent ? parent->link() : nullptr] {
        auto* dialog = make(native(parent));
        // Without this signal a caller whose dialog was refused would wait until the program ends.
        // It gets `unanswered` back.
        if (!dialog) {
            shared->given.set();
            return;
        }
        // The order matters: the answer is read while the dialog still exists, and stored before
        // the signal, because the caller moves it out as soon as the signal is set.
        on(dialog, "response", [shared, read, dialog](int response) {
            shared->answer = read(dialog, response);
            shared->given.set();
            if (GTK_IS_WIDGET(dialog))
                gtk_widget_destroy(GTK_WIDGET(dialog));
            else
                g_object_unref(dialog);
        });
        if (GTK_IS_WIDGET(dialog))
            gtk_window_present(GTK_WINDOW(dialog));
        else
            gtk_native_dialog_show(GTK_NATIVE_DIALOG(dialog));
    });
    shared->given.wait(tasks::program_end());
    // When the program's end cuts the wait short, the main thread may still be writing the answer,
    // so a fresh one is returned: no paths, or button 0.
    return shared->given.is_set() ? std::move(shared->answer) : Answer();
}

// Turns extensions into glob patterns: "png" becomes "*.[pP][nN][gG]", "7z" becomes "*.7[zZ]", and
// "*" stays "*".
void add_filter(GtkFileChooser* chooser, const FileFilter& filter) {
    GtkFileFilter* added = gtk_file_filter_new();
    gtk_file_filter_set_name(added, filter.name.c_str());
    for (const auto& extension : filter.extensions) {
        std::string pattern = "*";
        if (extension != "*") {
            pattern += '.';
            for (const char c : extension) // the file's name may have it in capitals
                pattern += g_ascii_isalpha(c) ? std::string{'[', g_ascii_tolower(c), g_ascii_toupper(c), ']'}
                                              : std::string(1, c);
        }
        gtk_file_filter_add_pattern(added, pattern.c_str());
    }
    gtk_file_chooser_add_filter(chooser, added);
}

// Marks a parent window while its chooser is open: make_chooser sets it, the reader in
// choose_files clears it. Only null or not null is tested.
constexpr char has_chooser[] = "velith-has-chooser";

struct Place {
    std::filesystem::path folder; // a folder that exists
    std::filesystem::path name;
};

// Not for the main thread, since a network drive may take its time.
Place place_to_begin(const FileChoice& choice) {
    const auto is_folder = [](const std::filesystem::path& path) {
        std::error_code unknown;
        return std::filesystem::is_directory(path, unknown);
    };
    Place place{choice.start, {}};
    // To save "/home/a/new/report.txt" where "new" is missing, the name becomes "report.txt", the
    // folder "/home/a/new", and the loop below climbs to "/home/a". If the start is itself a
    // folder, no name is proposed.
    if (choice.kind == FileChoice::Kind::save && !is_folder(choice.start))
        place = {choice.start.parent_path(), choice.start.filename()};
    while (place.folder.has_relative_path() && !is_folder(place.folder))
        place.folder = place.folder.parent_path();
    return place;
}

// GTK's own chooser has one size for all screens. On a small one its buttons would lie below the edge.
void keep_choosers_in_sight(GtkWindow* parent) {
    auto* display = gdk_display_get_default();
    auto* shown = parent ? gtk_widget_get_window(GTK_WIDGET(parent)) : nullptr;
    auto* screen =
        shown ? gdk_display_get_monitor_at_window(display, shown) : gdk_display_get_monitor(display, 0);
    GdkRectangle room;
    gdk_monitor_get_workarea(screen, &room);
    constexpr int frame = 48; // room for the chooser's frame and title bar
    GdkGeometry limits{};
    limits.max_width = room.width - frame;
    limits.max_height = room.height - frame;
    // The native chooser gives no access to the GTK dialog it keeps, so that one is looked up
    // among all toplevels. A work area of 1366 by 728 limits it to 1318 by 680.
    GList* windows = gtk_window_list_toplevels();
    for (const GList* entry = windows; entry; entry = entry->next)
        if (GTK_IS_FILE_CHOOSER_DIALOG(entry->data))
            gtk_window_set_geometry_hints(GTK_WINDOW(entry->data), nullptr, &limits, GDK_HINT_MAX_SIZE);
    g_list_free(windows);
}

GtkFileChooserNative* make_chooser(const FileChoice& choice, const Place& start, GtkWindow* parent) {
    using enum FileChoice::Kind;
    // Until the first chooser shows, the user can press the page's button once more: one chooser is enough.
    if (parent && g_object_get_data(G_OBJECT(parent), has_chooser))
        return nullptr;
    const auto action = choice.kind == save          ? GTK_FILE_CHOOSER_ACTION_SAVE
                        : choice.kind == open_folder ? GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER
                                                     : GTK_FILE_CHOOSER_ACTION_OPEN;
    auto* dialog = gtk_file_chooser_native_new(choice.title.empty() ? nullptr : choice.title.c_str(), parent,
                                               action, nullptr, nullptr);
    gtk_native_dialog_set_modal(GTK_NATIVE_DIALOG(dialog), TRUE);
    // This comes after the chooser is made, or the search among the toplevels would miss its
    // dialog.
    keep_choosers_in_sight(parent);
    auto* chooser = GTK_FILE_CHOOSER(dialog);
    gtk_file_chooser_set_select_multiple(chooser, choice.multiple);
    gtk_file_chooser_set_do_overwrite_confirmation(chooser, TRUE);
    if (!start.folder.empty())
        gtk_file_chooser_set_current_folder(chooser, start.folder.c_str());
    if (!start.name.empty())
        gtk_file_chooser_set_current_name(chooser, start.name.c_str());
    for (const auto& filter : choice.filters)
        add_filter(chooser, filter);
    if (parent)
        g_object_set_data(G_OBJECT(parent), has_chooser, dialog);
    return dialog;
}

std::vector<std::filesystem::path> chosen_paths(GtkFileChooser* chooser) {
    std::vector<std::filesystem::path> paths;
    GSList* names = gtk_file_chooser_get_filenames(chooser);
    for (const GSList* entry = names; entry; entry = entry->next)
        paths.emplace_back(static_cast<const char*>(entry->data));
    g_slist_free_full(names, g_free);
    return paths;
}

// Without a title the message takes the headline's place. The kind serves as an index, so `types`
// must keep the order of Question::Kind. "%s" keeps percent signs in the texts from being read as
// formats.
GtkWidget* make_question(const Question& question, GtkWindow* parent) {
    constexpr GtkMessageType types[] = {GTK_MESSAGE_INFO, GTK_MESSAGE_WARNING, GTK_MESSAGE_ERROR};
    auto* dialog = gtk_message_dialog_new(
        parent, GTK_DIALOG_MODAL, types[static_cast<int>(question.kind)], GTK_BUTTONS_NONE, "%s",
        (question.title.empty() ? question.message : question.title).c_str());
    gtk_window_set_title(GTK_WINDOW(dialog), "velith");
    if (!question.title.empty())
        gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s", question.message.c_str());
    // Each button's response is its index, which lets ask return the response as it is.
    for (std::size_t i = 0; i < question.buttons.size(); ++i)
        gtk_dialog_add_button(GTK_DIALOG(dialog), question.buttons[i].c_str(), static_cast<int>(i));
    // Of three buttons the last, 2, is the default. With none the subtraction wraps and the cast
    // gives -1, which no button has.
    gtk_dialog_set_default_response(
        GTK_DIALOG(dialog), static_cast<int>(question.preselected.value_or(question.buttons.size() - 1)));
    return dialog;
}

} // namespace

void tell_before_start(const Question& reason) {
    std::fprintf(stderr, "%s. %s\n", reason.title.c_str(), reason.message.c_str());
    if (!gtk_init_check(nullptr, nullptr))
        return;
    auto* dialog = make_question(reason, nullptr);
    gtk_dialog_run(GTK_DIALOG(dialog));
    gtk_widget_destroy(dialog);
}

std::vector<std::filesystem::path> Dialogs::choose_files(const FileChoice& choice, const Window* parent) {
    // place_to_begin runs here, on the calling thread, while the closure is built; the main thread
    // gets only its result.
    return wait_for_answer(
        app_, parent, std::vector<std::filesystem::path>(),
        [choice, start = place_to_begin(choice)](GtkWindow* parent) {
            return make_chooser(choice, start, parent);
        },
        [](GtkFileChooserNative* dialog, int response) {
            // Cleared on cancel as well, or this window could never open a chooser again.
            if (auto* parent = gtk_native_dialog_get_transient_for(GTK_NATIVE_DIALOG(dialog)))
                g_object_set_data(G_OBJECT(parent), has_chooser, nullptr);
            return response == GTK_RESPONSE_ACCEPT ? chosen_paths(GTK_FILE_CHOOSER(dialog))
                                                   : std::vector<std::filesystem::path>();
        });
}

std::size_t Dialogs::ask(const Question& question, const Window* parent) {
    // Closing the dialog gives a negative response such as GTK_RESPONSE_DELETE_EVENT, -4, which
    // becomes 0, the first button. Pressing the third gives 2.
    return wait_for_answer(
        app_, parent, std::size_t{0},
        [question](GtkWindow* parent) { return make_question(question, parent); },
        [](GtkWidget*, int response) { return static_cast<std::size_t>(std::max(response, 0)); });
}

} // namespace velith::shell
