#pragma once

#include "sftp/types/root_kind.h"

#include <boost/describe/class.hpp>
#include <optional>
#include <string_view>

namespace velith::sftp::archives {

// A host's archive tools, and what they allow.
struct SftpArchiveCapabilities {
    bool tar = false;
    bool gzip = false;
    bool bzip2 = false;
    bool xz = false;
    bool zip = false;
    bool unzip = false;
    bool python3 = false;
    bool python = false;
    bool canCreateZip = false;
    bool canExtractZip = false;
    bool canCreateTarGz = false;
    bool canExtractTar = false;
    bool canExtractTarGz = false;
    bool canExtractTarBz2 = false;
    bool canExtractTarXz = false;
    // These two don't go to the page.
    std::optional<std::uint32_t> uid; // of the account that signed in
    bool proc = false;

    // The command that runs Python, empty if the host has none.
    std::string_view interpreter() const { return python3 ? "python3" : python ? "python" : ""; }
};
BOOST_DESCRIBE_STRUCT(SftpArchiveCapabilities, (),
                      (tar, gzip, bzip2, xz, zip, unzip, python3, python, canCreateZip, canExtractZip,
                       canCreateTarGz, canExtractTar, canExtractTarGz, canExtractTarBz2, canExtractTarXz))

inline constexpr std::string_view tools_probe =
    R"sh(for tool in tar gzip bzip2 xz zip unzip python3 python; do )sh"
    R"sh(if command -v "$tool" >/dev/null 2>&1; then printf '%s=1\n' "$tool"; else printf '%s=0\n' "$tool"; fi; )sh"
    R"sh(done; if [ -d /proc/self/fd ]; then echo proc=1; else echo proc=0; fi; printf 'uid=%s\n' "$(id -u)")sh";

SftpArchiveCapabilities parse_capabilities(std::string_view probe_output, SftpRootKind root_kind);

} // namespace velith::sftp::archives
