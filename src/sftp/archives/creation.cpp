#include "sftp/archives/creation.h"

#include "sftp/archives/python_writer.h"
#include "sftp/elevation/command_line.h"
#include "sftp/paths/paths.h"
#include "sftp/root_shell/library.h"
#include "sftp/root_shell/python.h"
#include "sftp/root_shell/scripts.h"
#include "utils/archive_utils.h"

#include <fmt/format.h>

namespace velith::sftp::archives {

namespace {

using elevation::posix_quote;
using namespace fmt::literals;

enum class ArchiveTool : std::uint8_t { tar_pipe, zip_command, python_writer, root_staged };

// No file has this owner.
constexpr std::uint32_t nobody = 4'294'967'295;

constexpr char script[] = R"sh({library}
base={base}
{enter}
out={out}
tmp={temporary}
if [ -e "./$out" ] || [ -L "./$out" ]; then printf '%s' "Archive already exists: $out"; exit 1; fi
left_out=0
changed=
{pack}
status=$?
if [ "$status" -eq 0 ]; then velith_place "$tmp" "./$out" "$out"; status=$?; fi
rm -f -- "$tmp"
[ "$status" -eq 0 ] || exit "$status"
if [ -n "$changed" ]; then printf '%s\n' {told} "$changed"; exit 6; fi
velith_tell_left_out "$left_out")sh";

Result<ArchiveTool, Refusal> archive_tool_for(const SftpArchiveCapabilities& host, SftpRootKind root_kind,
                                              bool is_zip) {
    const bool is_possible = is_zip ? host.canCreateZip : host.canCreateTarGz;
    if (root_kind != SftpRootKind::Standard) {
        if (!is_possible)
            return Fail(root_shell::no_safe_root_tool(root_kind == SftpRootKind::RootLogin));
        return host.python3 ? ArchiveTool::python_writer : ArchiveTool::root_staged;
    }
    if (!is_possible)
        return Fail(
            fmt::format("Remote {} creation is unavailable on this host.", is_zip ? "ZIP" : "tar.gz"));
    if (!is_zip)
        return ArchiveTool::tar_pipe;
    // While zip packs the first files, another account that shares the folder can put links in the place of
    // later ones, and zip follows them.
    return host.python3 || !host.zip ? ArchiveTool::python_writer : ArchiveTool::zip_command;
}

// Another account may have planted hard links to secret files, for root to pack them. Gives the account whose
// own files needn't be checked for that, or nothing if the session doesn't act as root.
std::optional<std::uint32_t> owner_rule_for(const SftpArchiveCapabilities& host, SftpRootKind root_kind) {
    if (root_kind == SftpRootKind::Standard)
        return std::nullopt;
    return root_kind == SftpRootKind::Elevated ? host.uid.value_or(nobody) : nobody;
}

std::string system_tool_command(ArchiveTool tool, const std::vector<std::string>& names) {
    std::string items;
    for (const auto& name : names)
        items += " " + posix_quote("./" + name);
    // GNU tar ends with 1 if somebody wrote to a file meanwhile, such as a log, or removed one. Others have
    // failed then.
    if (tool == ArchiveTool::tar_pipe)
        return fmt::format(R"(said=$(set -C; exec 2>&1 >"$tmp" || exit 2
tar -czf - --{})
made=$?
if [ "$made" -eq 1 ]; then case $(tar --version 2>/dev/null) in *GNU*) made=0 changed=$said ;; esac; fi
[ "$made" -eq 0 ] || {{ printf '%s' "$said"; (exit "$made"); }})",
                           items);
    // zip skips folders that it can't read and reports success, so find looks for these first. "-size" makes
    // find look at every entry.
    return fmt::format(R"(find{0} -size +0 >/dev/null && zip -ryq "$tmp"{0})", items);
}

} // namespace

Result<std::string, Refusal> create_archive_script(const SftpArchiveCapabilities& host,
                                                   SftpRootKind root_kind, const NewArchive& archive) {
    const auto& names = archive.source_names;
    const auto out = TRY(archive_utils::ensure_archive_extension(archive.format, archive.output_name));
    for (const auto& name : names)
        TRY(archive_utils::validate_archive_component(name, "Archive source"));
    const bool is_zip = archive.format == "zip";
    const auto tool = TRY(archive_tool_for(host, root_kind, is_zip));
    const auto base = normalize_absolute_path(archive.base_dir);
    if (!base)
        return Fail(AppError::InvalidInput(
            "Creating an archive needs an absolute folder without '.' or '..': " + archive.base_dir));
    const auto owner_rule = owner_rule_for(host, root_kind);
    if (tool == ArchiveTool::root_staged)
        return TRY(root_shell::staged_archive_script(*base, out, names, is_zip, *owner_rule));

    const auto temporary = root_shell::private_name("./.velith-archive-") + ".tmp.zip";
    std::string pack;
    if (tool == ArchiveTool::python_writer)
        // In a function, because old shells misread a here-document inside "$(…)".
        pack = fmt::format(
            "pack() {{\n{}\n}}\nleft_out=$(pack)",
            root_shell::build_python_heredoc_command(
                host.interpreter(), python_archive_script(names, temporary, !is_zip, owner_rule)));
    else
        pack = system_tool_command(tool, names);
    // A Mac without developer tools has a python3 that only offers to install them.
    if (tool == ArchiveTool::python_writer && host.zip && root_kind == SftpRootKind::Standard)
        pack =
            fmt::format("if python3 -I -c 'import shutil, zipfile' >/dev/null 2>&1; then\n{}\nelse\n{}\nfi",
                        pack, system_tool_command(ArchiveTool::zip_command, names));
    return fmt::format(script, "library"_a = root_shell::library(), "base"_a = posix_quote(*base),
                       "enter"_a = root_shell::enter_listed_folder("base"), "out"_a = posix_quote(out),
                       "temporary"_a = posix_quote(temporary), "pack"_a = pack,
                       "told"_a = posix_quote(archive_utils::changed_while_packed));
}

} // namespace velith::sftp::archives
