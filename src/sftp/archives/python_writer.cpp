#include "sftp/archives/python_writer.h"

#include "sftp/root_shell/python.h"
#include "utils/json.h"

#include <fmt/format.h>

namespace velith::sftp::archives {

namespace {

// The items' names are bytes, since Python before 3.7 has no letters beyond ASCII where the locale is "C".
constexpr char header[] = R"py(import os
import shutil
import stat
import sys
import time
items = [os.fsdecode(name) for name in [{}]]
output_name = {}
NOFOLLOW = getattr(os, 'O_NOFOLLOW', 0)
flags = os.O_WRONLY | os.O_CREAT | os.O_EXCL | NOFOLLOW
SESSION_UID = {}
{}
FOREIGN = SESSION_UID is not None and foreign_links()
)py";

// A ZIP can hold only dates from 1980 to 2107 and names in Unicode, so other dates and names are changed to
// fit: one such file must not fail the whole archive. Python must know beforehand that a member will be
// large. In the locale "C", unzip would unpack "é" as "#U00e9" from a member that has the exact time.
// Python before 3.6 writes a member piece by piece only from a path, and with the file's own date.
constexpr char zip_format[] = R"py(import struct
import zipfile
def readable(part):
    try:
        return part.decode('utf-8')
    except UnicodeDecodeError:
        return part.decode('latin-1')
def entry(name, st):
    date = time.localtime(min(max(st.st_mtime, 0), 2 ** 33))[:6]
    date = min(max(date, (1980, 1, 1, 0, 0, 0)), (2107, 12, 31, 23, 59, 58))
    info = zipfile.ZipInfo('/'.join(readable(part) for part in os.fsencode(name).split(b'/')), date)
    info.create_system = 3
    info.external_attr = (st.st_mode & 0xFFFF) << 16
    if 0 <= st.st_mtime < 2 ** 31 and max(info.filename) < '\x80':
        info.extra = struct.pack('<HHBi', 0x5455, 5, 1, int(st.st_mtime))
    return info
def add_link(archive, arcname, st, target):
    archive.writestr(entry(arcname, st), os.fsencode(target))
def add_dir(archive, arcname, st):
    archive.writestr(entry(arcname.rstrip('/') + '/', st), b'')
def add_file(archive, arcname, st, source):
    info = entry(arcname, st)
    info.compress_type = zipfile.ZIP_DEFLATED
    info.file_size = st.st_size
    if sys.version_info >= (3, 6):
        with archive.open(info, 'w') as target:
            shutil.copyfileobj(source, target)
    elif info.date_time == time.localtime(st.st_mtime)[:6]:
        archive.write('/dev/fd/%d' % source.fileno(), info.filename, zipfile.ZIP_DEFLATED)
    else:
        archive.writestr(info, source.read())
def open_archive(handle):
    return zipfile.ZipFile(handle, 'w', compression=zipfile.ZIP_DEFLATED)
)py";

constexpr char tar_format[] = R"py(import tarfile
def entry(name, st, kind):
    info = tarfile.TarInfo(name)
    info.type = kind
    info.mode = stat.S_IMODE(st.st_mode)
    info.mtime = int(st.st_mtime)
    info.uid = st.st_uid
    info.gid = st.st_gid
    return info
def add_link(archive, arcname, st, target):
    info = entry(arcname, st, tarfile.SYMTYPE)
    info.linkname = target
    archive.addfile(info)
def add_dir(archive, arcname, st):
    archive.addfile(entry(arcname, st, tarfile.DIRTYPE))
def add_file(archive, arcname, st, source):
    info = entry(arcname, st, tarfile.REGTYPE)
    info.size = st.st_size
    archive.addfile(info, source)
def open_archive(handle):
    return tarfile.open(fileobj=handle, mode='w:gz')
)py";

// Without `onerror` the walk passes over a folder that it can't read, and the archive would count as whole.
constexpr char walk[] = R"py(left_out = []
def may_be_planted(st, dir_fd):
    if SESSION_UID is None or st.st_uid == SESSION_UID:
        return False
    if st.st_nlink > 1:
        return True
    if not FOREIGN:
        return False
    folder = os.stat('.') if dir_fd is None else os.fstat(dir_fd)
    return not (only_owner_writes(folder, st.st_uid) or only_owner_writes(folder, SESSION_UID))
def add(archive, name, arcname, dir_fd=None):
    st = os.stat(name, dir_fd=dir_fd, follow_symlinks=False)
    if stat.S_ISLNK(st.st_mode):
        add_link(archive, arcname, st, os.readlink(name, dir_fd=dir_fd))
        return
    if stat.S_ISDIR(st.st_mode):
        add_dir(archive, arcname, st)
        return
    if not stat.S_ISREG(st.st_mode):
        return
    read_flags = os.O_RDONLY | NOFOLLOW | getattr(os, 'O_NONBLOCK', 0)
    with os.fdopen(os.open(name, read_flags, dir_fd=dir_fd), 'rb') as source:
        st = os.fstat(source.fileno())
        if not stat.S_ISREG(st.st_mode):
            return
        if may_be_planted(st, dir_fd):
            left_out.append(arcname)
            return
        add_file(archive, arcname, st, source)
def fail(error):
    raise error
handle = os.fdopen(os.open(output_name, flags, 0o644), 'wb')
with handle, open_archive(handle) as archive:
    for item in items:
        if not stat.S_ISDIR(os.lstat(item).st_mode):
            add(archive, item, item)
            continue
        for root, dirs, files, root_fd in os.fwalk(item, onerror=fail):
            dirs.sort()
            files.sort()
            add(archive, '.', os.path.normpath(root), root_fd)
            for name in list(dirs):
                if stat.S_ISLNK(os.stat(name, dir_fd=root_fd, follow_symlinks=False).st_mode):
                    dirs.remove(name)
                    add(archive, name, os.path.join(root, name), root_fd)
            for name in files:
                add(archive, name, os.path.join(root, name), root_fd)
print(len(left_out)))py";

} // namespace

std::string python_archive_script(const std::vector<std::string>& names, const std::string& output_name,
                                  bool is_tar, std::optional<std::uint32_t> owner_rule) {
    std::string items;
    for (const auto& name : names)
        items += root_shell::python_bytes_literal(name) + ", ";
    return fmt::format(header, items, json::to_text(output_name),
                       owner_rule ? std::to_string(*owner_rule) : "None", root_shell::python_folder_rule()) +
           (is_tar ? tar_format : zip_format) + walk;
}

} // namespace velith::sftp::archives
