/*
 * Picks links of the program's own schemes out of a command line, and makes the desktop start the
 * program with them. `take` and `others` both go by `is_own`, so what one passes on is just what
 * the other removes. `register_with_desktop` first writes an entry that names the schemes, and
 * then makes it the default for each of them.
 */
#include "shell/deep_links.h"

#include "shell/glib.h"
#include "utils/files.h"
#include "utils/private_folders.h"

#include <algorithm>
#include <gio/gdesktopappinfo.h>

namespace velith::shell {

namespace {

// A path as the Exec key of a desktop entry wants it: in quotes, so that a path with a blank stays one
// argument.
std::string quoted(const std::string& path) {
    // For example, /opt/my $app/50% becomes "/opt/my \$app/50%%", with the quotes.
    std::string text = "\"";
    for (const char character : path) {
        // These four keep a special meaning inside the quotes. The key file escapes the backslash
        // once more when the value is set, as the format wants for its strings.
        if (std::string_view("\"`$\\").contains(character))
            text += '\\';
        text += character;
        // A single percent sign would start a field code such as %u.
        if (character == '%')
            text += '%';
    }
    return text + '"';
}

std::string desktop_entry(const std::string& command, const std::vector<std::string>& types) {
    GKeyFile* file = g_key_file_new();
    auto set = [&](const char* key, const std::string& value) {
        g_key_file_set_string(file, G_KEY_FILE_DESKTOP_GROUP, key, value.c_str());
    };
    set("Type", "Application");
    set("Name", "velith");
    set("Exec", command);
    set("NoDisplay", "true");
    // Each type is followed by a semicolon, the last one included, as is usual for lists in
    // desktop entries.
    std::string list;
    for (const auto& type : types)
        list += type + ';';
    set("MimeType", list);
    const GlibOwned<char> text(g_key_file_to_data(file, nullptr, nullptr));
    g_key_file_unref(file);
    return text.get();
}

} // namespace

bool DeepLinks::is_own(const std::string& argument) const {
    const GlibOwned<char> scheme(g_uri_parse_scheme(argument.c_str()));
    // An argument without a scheme, such as "--hidden", gives null and fails the first test. One
    // with a known scheme must still be a valid URI as a whole.
    return scheme && std::ranges::find(schemes_, scheme.get()) != schemes_.end() &&
           g_uri_is_valid(argument.c_str(), G_URI_FLAGS_ENCODED, nullptr);
}

bool DeepLinks::take(const std::vector<std::string>& command_line) {
    Links links;
    std::ranges::copy_if(command_line, std::back_inserter(links),
                         [&](const auto& argument) { return is_own(argument); });
    // Leaving here keeps the links of an earlier start in `current_`.
    if (links.empty())
        return false;
    *current_.lock() = links;
    // The lock was held only for the assignment above, so the callback may call `current` without
    // waiting for itself.
    arrived_(links);
    return true;
}

std::vector<std::string> DeepLinks::others(std::vector<std::string> command_line) const {
    std::erase_if(command_line, [&](const auto& argument) { return is_own(argument); });
    return command_line;
}

Result<void, std::string> DeepLinks::register_with_desktop(const std::string& identifier,
                                                           const std::filesystem::path& program) const {
    std::vector<std::string> types;
    for (const auto& scheme : schemes_)
        types.push_back("x-scheme-handler/" + scheme);

    // This hidden entry mustn't have the name of the installed one: it would take velith out of the desktop's
    // menus.
    const auto folder = std::filesystem::path(g_get_user_data_dir()) / "applications";
    const auto file = folder / (identifier + ".handler.desktop");
    // The %u, which the desktop replaces by the link, is added after quoting. Inside, it would be
    // doubled and taken as part of the path.
    const auto entry = desktop_entry(quoted(program) + " %u", types);
    // The file is written only when its text differs, for instance because the program has moved
    // or a scheme was added.
    if (read_file(file) != entry) {
        create_private_folders(folder); // whoever may write there adds programs to the menus
        if (auto written = replace_file(file, entry); !written)
            return Fail(written.error().text);
    }

    const ObjectOwned<GDesktopAppInfo> handler(g_desktop_app_info_new_from_filename(file.c_str()));
    if (!handler)
        return Fail("the desktop doesn't accept " + file.string());
    // The first failure ends the loop, and the types before it stay registered.
    for (const auto& type : types) {
        GlibError error;
        if (!g_app_info_set_as_default_for_type(G_APP_INFO(handler.get()), type.c_str(), error.out()))
            return Fail(error.text());
    }
    return {};
}

} // namespace velith::shell
