#include "sftp/root_shell/python.h"

#include "sftp/elevation/command_line.h"
#include "sftp/root_shell/texts.h"

#include <fmt/format.h>

namespace velith::sftp::root_shell {

std::string build_python_heredoc_command(std::string_view interpreter, std::string_view program) {
    const auto body =
        fmt::format("import sys\nsys.path[:] = [p for p in sys.path if p not in ('', '.')]\n{}", program);
    std::string terminator;
    do
        terminator = elevation::random_shell_token("PY");
    while (body.contains(terminator));
    return fmt::format("{0} {1} - <<'{2}'\n{3}\n{2}", interpreter, interpreter == "python3" ? "-I" : "-E -s",
                       terminator, body);
}

std::string python_bytes_literal(std::string_view bytes) {
    std::string literal = "b'";
    for (const char c : bytes) {
        const auto byte = static_cast<unsigned char>(c);
        if (c == '\'' || c == '\\')
            literal += '\\';
        literal += byte < 0x20 || byte > 0x7e ? fmt::format("\\x{:02x}", byte) : std::string(1, c);
    }
    return literal + "'";
}

std::string python_folder_rule() {
    return fmt::format(R"py(def private_group(gid, uid):
    try:
        import grp, pwd
        owner = pwd.getpwuid(uid)
        if owner.pw_gid != gid:
            return False
        groups = [g for g in grp.getgrall() if g.gr_gid == gid] or [grp.getgrgid(gid)]
        for group in groups:
            if group.gr_name != owner.pw_name or any(m not in (owner.pw_name, 'root') for m in group.gr_mem):
                return False
        return not any(p.pw_gid == gid and p.pw_uid not in (uid, 0) for p in pwd.getpwall())
    except Exception:
        return False
def only_owner_writes(folder, owner):
    if folder.st_uid not in (owner, 0) or folder.st_mode & stat.S_IWOTH:
        return False
    return not folder.st_mode & stat.S_IWGRP or private_group(folder.st_gid, owner)
def foreign_links():
    try:
        with open({}, 'rb') as handle:
            return handle.read().strip() != b'1'
    except Exception:
        return True)py",
                       python_bytes_literal(protected_hardlinks));
}

} // namespace velith::sftp::root_shell
