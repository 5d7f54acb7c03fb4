#include "sftp/root_shell/scripts.h"

#include "sftp/elevation/command_line.h"
#include "sftp/paths/paths.h"
#include "sftp/root_shell/library.h"
#include "sftp/root_shell/python.h"
#include "sftp/root_shell/texts.h"
#include "utils/archive_utils.h"
#include "utils/json.h"

#include <fmt/format.h>

namespace velith::sftp::root_shell {

namespace {

using archive_utils::refuse_nul;
using elevation::posix_quote;
using namespace fmt::literals;

constexpr std::string_view archive_needs = "Creating an archive as root needs Python 3 on the host, or tar "
                                           "and gzip (zip for ZIP) with /proc on Linux.";

std::string no_tool(std::string_view needs, std::string_view action, bool is_root_login) {
    if (is_root_login)
        return fmt::format(
            "{} You are signed in as root, so there is no root to drop: install it on the host, "
            "or sign in as another user.",
            needs);
    return fmt::format("{} Drop root to {} as your user.", needs, action);
}

constexpr char delete_program[] = R"py(import errno, os, shutil, stat
parent = {parent}
name = {name}
if os.getcwd() != parent:
    sys.stdout.write({moved})
    sys.exit(4)
if not getattr(shutil.rmtree, 'avoids_symlink_attacks', False):
    sys.stdout.write({no_tool})
    sys.exit(3)
left = []
def leave(function, path, info):
    if info[1].errno != errno.ENOTEMPTY:
        left.append('%s: %s' % (path, info[1].strerror))
if stat.S_ISDIR(os.lstat(name).st_mode):
    shutil.rmtree(name, onerror=leave)
else:
    os.unlink(name)
if left:
    sys.exit('\n'.join(left)))py";

// For what was listed as a file.
constexpr char refuse_folder[] = R"sh(if [ -d "./$name" ] && [ ! -L "./$name" ]; then
printf '%s\n' {}; exit 4
fi)sh";

// Without "-r", rm takes no folder, not even one that has just got the name.
constexpr char delete_file[] = R"sh(
rm -f -- "./$name" 2>&1
exit)sh";

// BusyBox's rm isn't used: it walks by paths, where another account can put a link at any moment. Every tool
// goes on after what it can't delete, and names that.
constexpr char delete_script[] = R"sh({library}
parent={parent}
name={name}
{enter}
if [ ! -e "./$name" ] && [ ! -L "./$name" ]; then
printf '%s\n' {gone}; exit 2
fi
{file}
delete() {{
if rm --version 2>/dev/null | grep -q 'GNU coreutils'; then
rm -rf --one-file-system -- "./$name"
else
case "$(uname -s 2>/dev/null)" in
Darwin|FreeBSD|OpenBSD|NetBSD|DragonFly) rm -rf -- "./$name" ;;
*)
if command -v python3 >/dev/null 2>&1; then
{python}
elif velith_walk_ready; then
velith_remove "$name"
else
printf '%s\n' {no_tool}; exit 3
fi ;;
esac
fi
}}
said=$(delete 2>&1)
status=$?
if [ -d "./$name" ] && [ ! -L "./$name" ]; then
case $status in
0|3) ;;
4) said="$said "{perhaps_partly} ;;
*) said={partly}"
$said" ;;
esac
fi
[ "$status" -eq 0 ] || printf '%s\n' "$said"
exit "$status")sh";

// The mode is changed on the descriptor, so the file that was checked is the file that changes.
constexpr char chmod_program[] = R"py(import os, stat
{folder_rule}
parent = {parent}
name = {name}
shown = {shown}
listed_uid = {listed_uid}
def stop(message, status):
    sys.stdout.buffer.write(message)
    sys.stdout.buffer.flush()
    sys.exit(status)
try:
    if os.getcwdb() != parent:
        stop({moved}, 4)
    st = os.lstat(name)
    if stat.S_ISLNK(st.st_mode):
        stop(b'Refusing to change the permissions of a symbolic link: ' + shown, 5)
    if not (stat.S_ISREG(st.st_mode) or stat.S_ISDIR(st.st_mode)):
        stop(b'As root, permissions are changed on files and folders only: ' + shown, 5)
    flags = os.O_RDONLY | getattr(os, 'O_NOFOLLOW', 0) | getattr(os, 'O_NONBLOCK', 0) | getattr(os, 'O_NOCTTY', 0)
    fd = os.open(name, flags)
    try:
        opened = os.fstat(fd)
        if (opened.st_dev, opened.st_ino) != (st.st_dev, st.st_ino):
            stop({moved}, 4)
        if listed_uid is not None and opened.st_uid != listed_uid:
            stop({owner_changed}, 4)
        if stat.S_ISREG(opened.st_mode) and opened.st_nlink > 1:
            if listed_uid is None:
                stop({unlisted} + shown, 5)
            if not only_owner_writes(os.stat(b'.'), opened.st_uid):
                stop({shared} + shown, 5)
        elif stat.S_ISREG(opened.st_mode) and foreign_links():
            if not only_owner_writes(os.stat(b'.'), opened.st_uid):
                stop({foreign} + shown, 5)
        os.fchmod(fd, 0o{mode:o} | opened.st_mode & 0o{kept:o})
    finally:
        os.close(fd)
except OSError as error:
    stop(str(error.strerror or error).encode('ascii', 'backslashreplace') + b': ' + shown, 1)
except Exception as error:
    stop(b'Changing permissions failed: ' + repr(error).encode('ascii', 'backslashreplace'), 1))py";

constexpr char chmod_script[] = R"sh({library}
parent={parent}
{variables}
{enter}
{file}
if command -v python3 >/dev/null 2>&1; then
{python}
elif velith_chmod_ready; then
velith_chmod
else
printf '%s\n' {no_tool}; exit 3
fi)sh";

constexpr char archive_script[] = R"sh({library}
base={base}
{enter}
out={out}
q={private}
session_uid={session_uid}
format={format}
if [ -e "./$out" ] || [ -L "./$out" ]; then printf '%s' "Archive already exists: $out"; exit 1; fi
if ! velith_anchor; then printf '%s\n' {no_tool}; exit 3; fi
mkdir -m 700 -- "./$q" || exit 1
velith_archive{names}
status=$?
rmdir -- "./$q" 2>/dev/null
exit "$status")sh";

std::string refusal_of_folder() {
    return fmt::format(refuse_folder, posix_quote(became_folder));
}

std::string python_text(std::string_view text) {
    return json::to_text(std::string(text));
}

} // namespace

Result<RootPath, AppError> split_root_delete_path(std::string_view path) {
    const auto plain = normalize_absolute_path(path);
    if (!plain || *plain == "/")
        return Fail(AppError::InvalidInput(
            fmt::format("Deleting as root needs an absolute path without '.' or '..': {}", path)));
    const auto slash = plain->rfind('/');
    return RootPath{slash == 0 ? "/" : plain->substr(0, slash), plain->substr(slash + 1)};
}

Result<std::string, AppError> delete_as_root_script(std::string_view path, bool is_root_login,
                                                    bool listed_as_file) {
    TRY(refuse_nul(path, "Delete path"));
    const auto [parent, name] = TRY(split_root_delete_path(path));
    const auto refusal = no_tool("Deleting as root needs GNU rm, a BSD rm or Python 3 on the host, or rm and "
                                 "rmdir with /proc on Linux.",
                                 "delete it", is_root_login);
    const auto program =
        fmt::format(delete_program, "parent"_a = python_text(parent), "name"_a = python_text(name),
                    "moved"_a = python_text(folder_moved), "no_tool"_a = python_text(refusal));
    return fmt::format(delete_script, "library"_a = library(), "parent"_a = posix_quote(parent),
                       "name"_a = posix_quote(name), "enter"_a = enter_listed_folder("parent"),
                       "gone"_a = posix_quote(fmt::format("No such file or directory: {}", path)),
                       "file"_a = listed_as_file ? refusal_of_folder() + delete_file : "",
                       "python"_a = build_python_heredoc_command("python3", program),
                       "no_tool"_a = posix_quote(refusal), "partly"_a = posix_quote(deleted_partly),
                       "perhaps_partly"_a = posix_quote(deleted_perhaps_partly));
}

Result<std::string, AppError> chmod_as_root_script(std::string_view path, ModeChange change,
                                                   std::optional<std::uint32_t> listed_uid,
                                                   bool is_root_login, bool listed_as_file) {
    TRY(refuse_nul(path, "Path"));
    const auto split = split_root_delete_path(path);
    if (!split)
        return Fail(AppError::InvalidInput(fmt::format(
            "Changing permissions as root needs an absolute path without '.' or '..': {}", path)));
    const auto bytes = python_bytes_literal;
    const auto program = fmt::format(
        chmod_program, "folder_rule"_a = python_folder_rule(), "parent"_a = bytes(split->parent),
        "name"_a = bytes(split->name), "shown"_a = bytes(path),
        "listed_uid"_a = listed_uid ? std::to_string(*listed_uid) : "None", "moved"_a = bytes(folder_moved),
        "owner_changed"_a = bytes(owner_changed), "unlisted"_a = bytes(hard_link_unlisted),
        "shared"_a = bytes(hard_link_shared_folder), "foreign"_a = bytes(foreign_link_shared_folder),
        "mode"_a = change.bits, "kept"_a = change.kept);
    const auto refusal =
        no_tool("Changing permissions as root needs Python 3 on the host, or ls, ln, mkdir, chmod "
                "and awk with /proc on Linux.",
                "change them", is_root_login);
    return fmt::format(
        chmod_script, "library"_a = library(), "parent"_a = posix_quote(split->parent),
        "variables"_a = chmod_variables(split->name, path, change, listed_uid),
        "enter"_a = enter_listed_folder("parent"), "file"_a = listed_as_file ? refusal_of_folder() : "",
        "python"_a = build_python_heredoc_command("python3", program), "no_tool"_a = posix_quote(refusal));
}

Result<std::string, AppError> staged_archive_script(std::string_view base, std::string_view out,
                                                    const std::vector<std::string>& names, bool is_zip,
                                                    std::uint32_t session_uid) {
    if (names.empty())
        return Fail(AppError::InvalidInput("Select at least one item to archive."));
    std::string words;
    for (const auto& name : names)
        words += " " + posix_quote(name);
    return fmt::format(archive_script, "library"_a = library(), "base"_a = posix_quote(base),
                       "enter"_a = enter_listed_folder("base"), "out"_a = posix_quote(out),
                       "private"_a = posix_quote(private_name(".velith-archive-")),
                       "session_uid"_a = session_uid, "format"_a = is_zip ? "zip" : "tar.gz",
                       "no_tool"_a = posix_quote(archive_needs), "names"_a = words);
}

std::string no_safe_root_tool(bool is_root_login) {
    return no_tool(archive_needs, "create it", is_root_login);
}

} // namespace velith::sftp::root_shell
