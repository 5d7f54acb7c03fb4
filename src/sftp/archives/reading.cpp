#include "sftp/archives/reading.h"

#include "sftp/elevation/command_line.h"
#include "sftp/root_shell/library.h"
#include "sftp/root_shell/python.h"
#include "sftp/root_shell/scripts.h"
#include "utils/archive_utils.h"

#include <fmt/format.h>

namespace velith::sftp::archives {

namespace {

using archive_utils::tar_compression;
using elevation::posix_quote;
using namespace fmt::literals;

// Gives a member's name as bytes, since Python's own texts fail where the locale has no letters beyond ASCII.
// Python reads a name that isn't marked as UTF-8 as code page 437. This is undone here, as most tools for
// Linux write UTF-8 without the mark. The code also runs in Python 2, which can have the name "python".
constexpr char name_function[] = R"py(import os
import shutil
import sys
import zipfile
def name_of(member):
    name = member.filename
    if isinstance(name, bytes):
        return name
    try:
        name = name.encode('utf-8' if member.flag_bits & 0x800 else 'cp437')
        name.decode('utf-8')
        return name
    except UnicodeError:
        return member.filename.encode('utf-8')
)py";

constexpr char list_program[] = R"py(output = getattr(sys.stdout, 'buffer', sys.stdout)
with zipfile.ZipFile(os.environ['arch']) as archive:
    for member in archive.infolist():
        output.write(name_of(member) + b'\n'))py";

// In the locale "C", unzip writes "é" as "#U00e9", and BSD's tar refuses the whole archive. Macs and old
// systems don't know "C.UTF-8", and BusyBox has no `locale`. Bash warns of a locale that it doesn't know.
constexpr char use_utf8[] = R"sh(for language in C.UTF-8 en_US.UTF-8; do
case $(locale charmap) in
UTF-8) ;;
'') export LC_ALL=C.UTF-8 ;;
*) export LC_ALL=$language ;;
esac
done 2>/dev/null)sh";

// A tool would wait for ever at a pipe.
constexpr char refuse_special_file[] =
    R"sh(if [ -e "$arch" ] && [ ! -f "$arch" ]; then printf '%s' "Not a regular file: $arch"; exit 1; fi)sh";

// BusyBox's unzip has no plain list, and shows letters beyond ASCII as "?".
constexpr char list_with_unzip[] = R"sh(case $(unzip 2>&1) in
*BusyBox*)
{}
;;
*) unzip -Z1 "$arch" ;;
esac)sh";

constexpr char list_with_busybox[] = R"sh(table=$(unzip -lq "$arch") || return
printf '%s\n' "$table" | sed -n 's/^ *[0-9]*  [0-9-]\{8,10\} [0-9:]*   //p')sh";

// The tool's messages, such as "Removing leading '/'", are kept apart from its list: they would be taken for
// members.
constexpr char quiet_listing[] = R"sh(export arch={}
{}
{}
list() {{
{}
}}
{{ said=$(list 2>&1 >&4); }} 4>&1 && exit 0
status=$?
printf '%s' "$said"
exit "$status")sh";

// The time field of Info-ZIP is exact. The format's own date is in the local time of the writer.
constexpr char extract_program[] = R"py(import struct
import time
def date_of(member):
    extra = member.extra
    while len(extra) >= 9:
        field, size = struct.unpack('<HH', extra[:4])
        if field == 0x5455 and size >= 5 and ord(extra[4:5]) & 1:
            return struct.unpack('<i', extra[5:9])[0]
        extra = extra[4 + size:]
    return time.mktime(member.date_time + (0, 0, -1))
def keep_date(path, member):
    if member.date_time > (1980, 1, 2):
        try:
            os.utime(path, (time.time(), date_of(member)))
        except (EnvironmentError, OverflowError, ValueError):
            pass
def make_folder(path):
    if not os.path.isdir(path):
        os.makedirs(path)
destination = os.path.realpath(getattr(os, 'getcwdb', os.getcwd)())
with zipfile.ZipFile(os.environ['arch']) as archive:
    for member in archive.infolist():
        mode = (member.external_attr >> 16) & 0o170000
        if mode == 0o120000:
            raise RuntimeError('Symbolic links in ZIP archives are not supported yet.')
        name = name_of(member)
        target_path = os.path.realpath(os.path.join(destination, name))
        if target_path != destination and not target_path.startswith(destination + b'/'):
            raise RuntimeError('Archive contains unsafe path: ' + name.decode('utf-8'))
        if name.endswith(b'/'):
            make_folder(target_path)
            continue
        make_folder(os.path.dirname(target_path))
        with archive.open(member) as source, open(target_path, 'wb') as target:
            shutil.copyfileobj(source, target)
        keep_date(target_path, member))py";

// The script gets the destination's name and the folder above it as separate texts, since "$(basename …)"
// would lose a line feed at the name's end. The clean-up after a failure empties the folder that the script
// is in. So the script goes on only in a folder that is new, empty and its own. Until the end no other
// account can enter it: where a group shares its folders, another member could put links into it, and the
// archive's files would replace those in the user's home. And BusyBox's tools restore set-id bits, which are
// removed first. Those of folders stay: they give no rights, and pass on the group of a shared folder. Then
// the folder gets its usual mode, unless the archive has set one. To tell this, the folder begins with a mode
// that no archive has: the others may write, which gives them nothing while they can't enter. BusyBox also
// makes hard links to files outside, whose bits must stay as they are.
constexpr char extraction[] = R"sh(dest={destination}
above={above}
name={name}
export arch={archive}
{use_utf8}
if [ -e "$dest" ] || [ -L "$dest" ]; then printf '%s' "Destination already exists: $dest"; exit 3; fi
{before}
mkdir -p -- "$above" || exit 1
{enter}
parent=$(pwd -P && echo .) || exit 1
parent=${{parent%?.}}
busybox=$({program} --help 2>&1 | grep BusyBox)
(umask 077; mkdir -- "./$name") || exit 3
cd -P -- "./$name" || exit 1
entered=$(pwd -P && echo .)
if [ "${{entered%?.}}" != "${{parent%/}}/$name" ] || [ ! -O . ] || [ -n "$(ls -A)" ]; then
printf '%s' 'The destination folder was replaced while it was being created.'; exit 1
fi
[ -n "$busybox" ] || chmod o+w . 2>/dev/null
cleanup_destination() {{
[ "$(id -u)" = 0 ] || chmod -R u+rwX . 2>/dev/null
find . ! -name . -prune -exec rm -rf -- {{}} + 2>/dev/null
cd -P .. && rmdir -- "./$name" 2>/dev/null
}}
{tool}
status=$?
if [ "$status" -eq 0 ] && [ -n "$(find . -type f -links +1 \( -perm -4000 -o -perm -2000 \))" ]; then
printf '%s' 'Archive contains a hard link to a set-user-ID or set-group-ID file.'; status=3
fi
if [ "$status" -ne 0 ]; then cleanup_destination; exit "$status"; fi
find . ! -type l ! -type d \( -perm -4000 -o -perm -2000 \) -exec chmod ug-s {{}} + || exit
{unwrap}
case $busybox$(ls -ld .) in
d???????w-*|*BusyBox*) chmod o-w . && chmod +rwx . ;;
esac)sh";

// Puts the only folder in the place of the new one around it. The archive may have let others into that one,
// or made either read-only, and then nothing can be moved. Each step is relative to the inner folder, which
// the script is in, and moves an entry into a folder that is above it or private. So it follows no link that
// another account makes meanwhile.
constexpr char unwrap[] = R"sh(is_wrapping() {{
[ -d "./$name" ] && [ ! -L "./$name" ] && [ "$(ls -A | wc -l)" -eq 1 ]
}}
if is_wrapping && {{ chmod 700 . 2>/dev/null; is_wrapping; }} && cd -P -- "./$name"; then
[ -w . ] || {{ chmod u+w . && trap 'chmod u-w .' EXIT; }}
spare={spare}
mkdir -- "../$spare" && mv -- "../$name" "../$spare" && mv -- "../../$spare" ../../.. &&
rmdir -- "../../$name" && mv -- "../$name" ../.. && rmdir -- "../$spare"
exit
fi)sh";

// Opens the archive for a session that acts as root: another account's link could lead root to any file.
constexpr char hold_archive[] = R"sh({library}
store={store}
{enter}
velith_hold_archive {name})sh";

constexpr char refuse_unsafe_members[] =
    R"sh(if tar -t{}f "$arch" 2>&1 | grep -E '^/|(^|/)\.\.(/|$)|[Rr]emoving leading' >/dev/null; then
printf '%s' "Archive contains an unsafe path (absolute or with '..')."; exit 3
fi)sh";

// Other accounts could open a device that root has made, such as the host's disk.
constexpr char refuse_devices[] =
    R"sh(if tar -tv{}f "$arch" 2>/dev/null | grep '^[bc]' >/dev/null; then
printf '%s' 'Archive contains a device, which is not made as root.'; exit 3
fi)sh";

struct TarKind {
    std::string_view name;
    bool is_available;
};

TarKind tar_kind(const SftpArchiveCapabilities& host, std::string_view kind) {
    const auto compression = tar_compression(kind);
    if (compression == "z")
        return {"tar.gz", host.canExtractTarGz};
    if (compression == "j")
        return {"tar.bz2", host.canExtractTarBz2};
    if (compression == "J")
        return {"tar.xz", host.canExtractTarXz};
    return {"tar", host.canExtractTar};
}

Refusal unavailable(std::string_view kind, std::string_view action) {
    return fmt::format("Remote {} {} is unavailable on this host.", kind, action);
}

std::string zip_program(const SftpArchiveCapabilities& host, std::string_view program) {
    return root_shell::build_python_heredoc_command(host.interpreter(),
                                                    std::string(name_function).append(program));
}

// The command with unzip, or with Python if the host has no unzip or unzip would read wildcards in the path.
Result<std::string, Refusal> zip_command(const SftpArchiveCapabilities& host, std::string_view archive_path,
                                         std::string_view action, std::string with_unzip,
                                         std::string_view program) {
    if (host.unzip && unzip_takes_literally(archive_path))
        return with_unzip;
    if (!host.interpreter().empty())
        return zip_program(host, program);
    if (host.unzip)
        return Fail(
            Refusal("unzip on this host would read the wildcard characters (*, ?, [ or \\) in this "
                    "archive's path as a pattern and could open other archives. Rename the archive or "
                    "its folder, or install Python 3 on the host."));
    return Fail(unavailable("ZIP", action));
}

root_shell::RootPath split_at_name(std::string_view path) {
    path = path.substr(0, std::max<std::size_t>(path.find_last_not_of('/') + 1, 1));
    const auto name_at = path.rfind('/') + 1;
    return {std::string(path.substr(0, name_at)), std::string(path.substr(name_at))};
}

Result<root_shell::RootPath, AppError> split_for_root(const std::string& path) {
    if (auto split = root_shell::split_root_delete_path(path))
        return *std::move(split);
    return Fail(AppError::InvalidInput(
        "Opening an archive as root needs absolute paths without '.' or '..': " + path));
}

std::string hold_for_root(const root_shell::RootPath& archive) {
    return fmt::format(
        hold_archive, "library"_a = root_shell::library(), "store"_a = posix_quote(archive.parent),
        "enter"_a = root_shell::enter_listed_folder("store"), "name"_a = posix_quote(archive.name));
}

} // namespace

bool unzip_takes_literally(std::string_view path) {
    return path.find_first_of("*?[\\") == path.npos;
}

Result<std::string, Refusal> list_script(const SftpArchiveCapabilities& host, SftpRootKind root_kind,
                                         const std::string& archive_path) {
    const auto kind = TRY(archive_utils::detect_archive_kind_from_path_str(archive_path));
    std::string command;
    if (kind == "zip") {
        const auto without_list =
            host.interpreter().empty() ? list_with_busybox : zip_program(host, list_program);
        command = TRY(zip_command(host, archive_path, "listing", fmt::format(list_with_unzip, without_list),
                                  list_program));
    } else if (const auto tar = tar_kind(host, kind); tar.is_available) {
        command = fmt::format(R"(tar -t{}f "$arch")", tar_compression(kind));
    } else {
        return Fail(unavailable(tar.name, "listing"));
    }
    // To tar, "a:b.tar" is on another computer, and to unzip "-a.zip" is an option.
    const auto path = archive_path.starts_with('/') ? archive_path : "./" + archive_path;
    std::string before = refuse_special_file;
    if (root_kind != SftpRootKind::Standard)
        before += "\n" + hold_for_root(TRY(split_for_root(archive_path)));
    return fmt::format(quiet_listing, posix_quote(path), use_utf8, before, command);
}

Result<std::string, Refusal> extract_script(const SftpArchiveCapabilities& host, SftpRootKind root_kind,
                                            const std::string& archive_path, const std::string& destination,
                                            bool unwraps) {
    const auto kind = TRY(archive_utils::detect_archive_kind_from_path_str(archive_path));
    std::string tool;
    std::string before = refuse_special_file;
    auto [above, name] = split_at_name(destination);
    std::string enter = R"(cd -P -- "$above" || exit 1)";
    if (root_kind != SftpRootKind::Standard) {
        const auto archive = TRY(split_for_root(archive_path));
        above = TRY(split_for_root(destination)).parent;
        enter = root_shell::enter_listed_folder("above");
        before += "\n" + hold_for_root(archive);
    } else if (auto listed = root_shell::split_root_delete_path(destination)) {
        above = std::move(listed->parent);
        enter = root_shell::enter_listed_folder("above");
    }
    if (kind == "zip") {
        tool =
            TRY(zip_command(host, archive_path, "extraction", R"(unzip -q "$arch" -d .)", extract_program));
    } else if (tar_kind(host, kind).is_available) {
        before += "\n" + fmt::format(refuse_unsafe_members, tar_compression(kind));
        if (root_kind != SftpRootKind::Standard)
            before += "\n" + fmt::format(refuse_devices, tar_compression(kind));
        tool = fmt::format(R"(tar -o --no-same-permissions -x{}f "$arch")", tar_compression(kind));
    } else {
        return Fail(unavailable(kind, "extraction"));
    }
    return fmt::format(
        extraction, "destination"_a = posix_quote(destination), "above"_a = posix_quote(above),
        "name"_a = posix_quote(name), "archive"_a = posix_quote(archive_path), "use_utf8"_a = use_utf8,
        "before"_a = before, "enter"_a = enter, "tool"_a = tool,
        "program"_a = kind == "zip" ? "unzip" : "tar",
        "unwrap"_a =
            unwraps ? fmt::format(unwrap, "spare"_a = root_shell::private_name(".velith-archive-")) : "");
}

} // namespace velith::sftp::archives
