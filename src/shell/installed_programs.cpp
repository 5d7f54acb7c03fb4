#include "shell/installed_programs.h"

#include "shell/glib.h"

#include <gio/gdesktopappinfo.h>

namespace velith::shell {

namespace {

// A word of an Exec line with its codes, such as "%f", filled in. A code for the file sets `takes_file`.
std::string filled_in(std::string_view word, GDesktopAppInfo* program, const std::filesystem::path& file,
                      bool& takes_file) {
    std::string filled;
    for (std::size_t i = 0; i < word.size(); ++i) {
        if (word[i] != '%' || i + 1 == word.size()) {
            filled += word[i];
            continue;
        }
        switch (word[++i]) {
        case '%': filled += '%'; break;
        case 'c': filled += g_app_info_get_name(G_APP_INFO(program)); break;
        case 'k': filled += g_desktop_app_info_get_filename(program); break;
        case 'f':
        case 'F':
            takes_file = true;
            filled += file.native();
            break;
        case 'u':
        case 'U':
            takes_file = true;
            filled += GlibOwned<char>(g_filename_to_uri(file.c_str(), nullptr, nullptr)).get();
            break;
        default: break; // the icon, and codes that are out of use
        }
    }
    return filled;
}

} // namespace

std::vector<InstalledProgram> programs_for(const std::string& file_name) {
    const GlibOwned<char> type(g_content_type_guess(file_name.c_str(), nullptr, 0, nullptr));
    std::vector<InstalledProgram> programs;
    GList* const found = g_app_info_get_all_for_type(type.get());
    for (const GList* item = found; item; item = item->next) {
        auto* const program = G_DESKTOP_APP_INFO(item->data);
        // A program that needs a terminal would be started without any.
        if (g_app_info_should_show(G_APP_INFO(program)) &&
            !g_desktop_app_info_get_boolean(program, G_KEY_FILE_DESKTOP_KEY_TERMINAL))
            programs.push_back(
                {g_app_info_get_name(G_APP_INFO(program)), g_desktop_app_info_get_filename(program)});
    }
    g_list_free_full(found, g_object_unref);
    return programs;
}

Result<std::vector<std::string>, std::string> command_of(const std::string& entry,
                                                         const std::filesystem::path& file) {
    const ObjectOwned<GDesktopAppInfo> program(g_desktop_app_info_new_from_filename(entry.c_str()));
    const char* const line = program ? g_app_info_get_commandline(G_APP_INFO(program.get())) : nullptr;
    int count = 0;
    char** parts = nullptr;
    if (!line || !g_shell_parse_argv(line, &count, &parts, nullptr))
        return Fail("it is no longer installed");
    std::vector<std::string> words;
    bool takes_file = false;
    for (int i = 0; i < count; ++i) {
        auto word = filled_in(parts[i], program.get(), file, takes_file);
        if (!word.empty() || !*parts[i])
            words.push_back(std::move(word));
    }
    g_strfreev(parts);
    if (!takes_file)
        words.push_back(file);
    return words;
}

} // namespace velith::shell
