#include "shell/installed_programs.h"

#include "shell/glib.h"
#include "utils/text.h"

#include <algorithm>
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

// Whether a shell reads the path as one plain word, wherever it stands in a command line.
bool is_plain_word(std::string_view path) {
    return std::ranges::all_of(path, [](char c) {
        return text::is_letter(c) || text::is_digit(c) || static_cast<unsigned char>(c) >= 0x80 ||
               std::string_view("/._-+@,").contains(c);
    });
}

} // namespace

std::vector<InstalledProgram> programs_for(const std::string& file_name) {
    const GlibOwned<char> type(g_content_type_guess(file_name.c_str(), nullptr, 0, nullptr));
    std::vector<InstalledProgram> programs;
    // Most files of a server's settings have names that tell no type, such as "hosts".
    const bool is_known = !g_content_type_is_unknown(type.get());
    GList* const found = g_app_info_get_all_for_type(is_known ? type.get() : "text/plain");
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
    bool is_safe = true;
    for (int i = 0; i < count; ++i) {
        bool has_file = false;
        auto word = filled_in(parts[i], program.get(), file, has_file);
        takes_file |= has_file;
        // A word with blanks is a command line, as in: sh -c "vim %f". There "$(reboot).txt" would be carried
        // out.
        is_safe &= !has_file || !std::string_view(parts[i]).contains(' ') || is_plain_word(file.native());
        if (!word.empty() || !*parts[i])
            words.push_back(std::move(word));
    }
    g_strfreev(parts);
    if (!is_safe)
        return Fail("it gives the file's name to a shell, which could carry out parts of this name");
    if (!takes_file)
        words.push_back(file);
    return words;
}

} // namespace velith::shell
