/*
 * Turns the text that tools_probe prints on a host into flags for the archive actions possible
 * there. The tools are read first, in whatever order their lines come, and the can… flags are then
 * derived from them, by stricter rules for root when packing.
 */
#include "sftp/archives/capabilities.h"

#include "utils/number.h"
#include "utils/text.h"

namespace velith::sftp::archives {

namespace {

using Host = SftpArchiveCapabilities;

// The can… flags are left out, so no probe line can set them.
constexpr std::pair<std::string_view, bool Host::*> flags[] = {
    {"tar", &Host::tar},         {"gzip", &Host::gzip},     {"bzip2", &Host::bzip2},
    {"xz", &Host::xz},           {"zip", &Host::zip},       {"unzip", &Host::unzip},
    {"python3", &Host::python3}, {"python", &Host::python}, {"proc", &Host::proc},
};

} // namespace

SftpArchiveCapabilities parse_capabilities(std::string_view probe_output, SftpRootKind root_kind) {
    Host host;
    for (const auto line : text::split(probe_output, '\n')) {
        const auto equals = line.find('=');
        if (equals == line.npos)
            continue;
        const auto name = text::trim(line.substr(0, equals));
        const auto value = text::trim(line.substr(equals + 1));
        // Without a uid line this stays empty, and owner_rule_for then uses nobody for an elevated
        // session.
        if (name == "uid")
            host.uid = text::read_number<std::uint32_t>(value);
        // Unknown names are ignored, and the last line for a name wins.
        for (const auto& [flag_name, flag] : flags)
            if (name == flag_name)
                host.*flag = value == "1";
    }
    const bool has_python = host.python3 || host.python;
    host.canExtractZip = host.unzip || has_python;
    host.canExtractTar = host.tar;
    host.canExtractTarGz = host.tar && host.gzip;
    host.canExtractTarBz2 = host.tar && host.bzip2;
    host.canExtractTarXz = host.tar && host.xz;
    // Root packs only with tools that hold each folder open, since no other account can then swap the folder
    // for a link.
    const bool is_root = root_kind != SftpRootKind::Standard;
    // With only zip and python, a standard account can pack but root can't.
    host.canCreateZip = is_root ? host.python3 || (host.zip && host.proc) : host.zip || has_python;
    host.canCreateTarGz =
        is_root ? host.python3 || (host.canExtractTarGz && host.proc) : host.canExtractTarGz;
    return host;
}

} // namespace velith::sftp::archives
