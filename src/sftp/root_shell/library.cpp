#include "sftp/root_shell/library.h"

#include "config/library.sh.h"
#include "sftp/elevation/command_line.h"
#include "sftp/root_shell/texts.h"
#include "utils/bytes.h"
#include "utils/random.h"

#include <fmt/format.h>

namespace velith::sftp::root_shell {

using elevation::posix_quote;

std::string library() {
    const std::string rule =
        "files of another account are left out when they have more than one hard link or, on a host that "
        "lets "
        "accounts hard-link files they do not own, when they are in a folder other accounts can change";
    const std::pair<std::string_view, std::string> texts[] = {
        {"@ENTERED_ELSEWHERE@",
         "A folder was replaced by a link while it was being worked on; nothing was done "
         "through the link. List the folder again, then try again."},
        {"@DIR_OWNER_UNLISTED@", "As root without Python 3, a folder's permissions are changed only when the "
                                 "listing showed its owner. List the folder again, then try again."},
        {"@OWNER_CHANGED@", std::string(owner_changed)},
        {"@HARD_LINK_UNLISTED@", std::string(hard_link_unlisted)},
        {"@NOTHING_STAGED@",
         "Nothing was archived: as root, " + rule + "; so is what is no file, folder or link."},
        {"@LEFT_OUT_RULE@", "As root, " + rule + "."},
        {"@HARD_LINK_SHARED_FOLDER@", std::string(hard_link_shared_folder)},
        {"@FOREIGN_LINK_SHARED_FOLDER@", std::string(foreign_link_shared_folder)},
        {"@PROTECTED_HARDLINKS@", std::string(protected_hardlinks)},
    };
    std::string script(config::library_sh);
    for (const auto& [placeholder, text] : texts)
        for (auto at = script.find(placeholder); at != script.npos; at = script.find(placeholder, at))
            script.replace(at, placeholder.size(), posix_quote(text));
    return script;
}

std::string enter_listed_folder(std::string_view variable) {
    // The dot after the path keeps a line feed at the end of the folder's name, which "$(…)" would drop.
    return fmt::format(R"sh(if ! cd -P -- "${0}" 2>/dev/null; then
printf '%s\n' "No such file or directory: ${0}"; exit 2
fi
if [ "$(pwd -P && echo .)" != "${0}
." ]; then
printf '%s\n' {1}; exit 4
fi)sh",
                       variable, posix_quote(folder_moved));
}

std::string private_name(std::string_view prefix) {
    return std::string(prefix) + to_hex(random::os_random<16>());
}

std::string chmod_variables(std::string_view name, std::string_view shown, ModeChange change,
                            std::optional<std::uint32_t> listed_uid) {
    return fmt::format("name={}\nshown={}\nmode={:o}\nkept={:o}\nlisted_uid={}\nq={}\ne={}",
                       posix_quote(name), posix_quote(shown), change.bits, change.kept,
                       listed_uid ? std::to_string(*listed_uid) : "",
                       posix_quote(private_name(".velith-chmod-")), posix_quote(private_name("")));
}

} // namespace velith::sftp::root_shell
