/*
 * Lets a page show file choosers and message boxes. Its options become a FileChoice or a Question,
 * which the app's dialogs put to the user on behalf of the calling window. The answer goes back as
 * paths or as the label of a button. A chooser that yields no path is not an error: the page gets
 * null.
 */
#include "shell/commands.h"
#include "shell/dialogs.h"
#include "shell/shell_commands.h"

#include <algorithm>
#include <glib.h>

namespace velith::shell {

BOOST_DESCRIBE_STRUCT(FileFilter, (), (name, extensions))

namespace {

// The member names are the keys that the page sends, hence the camel case of `defaultPath`. Any of
// them may be missing; `choice` then puts false, an empty text or an empty list in its place.
struct DialogOptions {
    std::optional<std::string> title;
    std::optional<std::string> defaultPath;
    std::optional<bool> directory;
    std::optional<bool> multiple;
    std::optional<std::vector<FileFilter>> filters;
};

BOOST_DESCRIBE_STRUCT(DialogOptions, (), (title, defaultPath, directory, multiple, filters))

// "~/" stands for the home folder.
std::filesystem::path start_of(const std::string& path) {
    // Cutting off just the "~" keeps the slash: "~/notes" becomes "/home/user/notes". A lone "~"
    // or "~other/notes" is passed on unchanged.
    return path.starts_with("~/") ? g_get_home_dir() + path.substr(1) : path;
}

FileChoice choice(FileChoice::Kind kind, const DialogOptions& options) {
    return {
        .kind = kind,
        .multiple = options.multiple.value_or(false),
        .title = options.title.value_or(""),
        .start = start_of(options.defaultPath.value_or("")),
        .filters = options.filters.value_or(std::vector<FileFilter>()),
    };
}

// The shape of the answer depends on the options as well as on the choice: null for no path, one
// string without `multiple`, and an array with it.
Result<json::Value, std::string> open(App& app, Window& window, const DialogOptions& options) {
    using enum FileChoice::Kind;
    const auto kind = options.directory.value_or(false) ? open_folder : FileChoice::Kind::open;
    auto paths = app.dialogs().choose_files(choice(kind, options), &window);
    if (paths.empty())
        return json::Value();
    // This goes by what the page asked for and not by the number of paths, so a page that allows
    // several gets an array even when one file was chosen.
    if (!options.multiple.value_or(false))
        return json::Value(paths.front().string());
    json::Array list;
    for (const auto& path : paths)
        list.emplace_back(path.string());
    return json::Value(std::move(list));
}

Result<std::optional<std::string>, std::string> save(App& app, Window& window, const DialogOptions& options) {
    auto paths = app.dialogs().choose_files(choice(FileChoice::Kind::save, options), &window);
    // The answer is a single path here, whatever `multiple` says.
    return paths.empty() ? std::nullopt : std::optional(paths.front().string());
}

// The labels of the buttons. The page asks for "Ok", "OkCancel", or {"OkCancelCustom": [ok, cancel]}. In the
// desktop's order, the button that changes nothing comes first.
Result<std::vector<std::string>, std::string> buttons(const json::Value& wanted) {
    // Null counts as "Ok", so a page needn't name any buttons.
    if (wanted.is_null() || wanted == json::Value("Ok"))
        return std::vector<std::string>{"Ok"};
    if (wanted == json::Value("OkCancel"))
        return std::vector<std::string>{"Cancel", "Ok"};
    const auto* custom = wanted.find("OkCancelCustom");
    const auto* labels = custom ? custom->array() : nullptr;
    // The order of the tests matters: the size is read only once there is an array, and the
    // elements only once there are two of them. A custom pair must consist of two texts.
    if (!labels || labels->size() != 2 || !(*labels)[0].text() || !(*labels)[1].text())
        return Fail(std::string("unknown buttons"));
    // The page's pair is turned round: ["Delete", "Keep"] becomes {"Keep", "Delete"}. That puts
    // the harmless button at index 0, which `message` relies on when it preselects one for a
    // warning.
    return std::vector<std::string>{std::string((*labels)[1].text()->view()),
                                    std::string((*labels)[0].text()->view())};
}

Result<std::string, std::string> message(App& app, Window& window, const std::string& message,
                                         const std::optional<std::string>& title,
                                         const std::optional<std::string>& kind, const json::Value& wanted) {
    // Any kind other than "error" and "warning", and a missing one too, is shown as information.
    // Buttons that aren't understood end the command here, before a dialog appears.
    Question question{
        .kind = kind == "error"     ? Question::Kind::error
                : kind == "warning" ? Question::Kind::warning
                                    : Question::Kind::info,
        .title = title.value_or(""),
        .message = message,
        .buttons = TRY(buttons(wanted)),
    };
    // An Enter that was meant for the page must not confirm a loss.
    if (question.kind == Question::Kind::warning)
        question.preselected = 0;
    // The dialog answers with an index, and the page gets the label at that place, such as
    // "Cancel". An index past the end is cut down to the last button: with two buttons, 5 becomes
    // 1. The subtraction can't wrap, as `buttons` yields at least one label.
    return question.buttons.at(std::min(app.dialogs().ask(question, &window), question.buttons.size() - 1));
}

} // namespace

void register_dialog_commands(Commands& commands) {
    commands.add("plugin:dialog|open", {"options"}, open);
    commands.add("plugin:dialog|save", {"options"}, save);
    commands.add("plugin:dialog|message", {"message", "title", "kind", "buttons"}, message);
}

} // namespace velith::shell
