/*
 * Keeps one account's trusted host keys in a sealed file, whose path and associated text are both
 * built from the account id.
 */
#include "hosts/known_hosts/file.h"

#include "error/io_error.h"

#include <fmt/format.h>

namespace velith::ssh::known_hosts {

// Raising this also changes aad_, which names the version beside the account.
static constexpr std::uint32_t version = 1;

KnownHostsFile::KnownHostsFile(ByteView known_hosts_root, const std::filesystem::path& data_folder,
                               std::string_view account_id)
    : files_(known_hosts_root, "velith-known-hosts-seal-v1", "known_hosts", version),
      path_(data_folder / "known-hosts" / (crypto::account_file_stem(account_id) + ".bin")),
      aad_(fmt::format("velith-known-hosts|v{}|user:{}", version, account_id)) {}

Result<KnownHosts, crypto::SealedFileError> KnownHostsFile::load() const {
    return TRY(files_.load<KnownHosts>(path_, aad_)).value_or(KnownHosts{});
}

Result<void, std::string> KnownHostsFile::save(const KnownHosts& hosts) const {
    return files_.save(path_, aad_, hosts);
}

// The time keeps files that were set aside earlier: at 1700000000000, "x.bin" becomes
// "x.unreadable-1700000000000.bin". After that path_ is free for the next save.
Result<void, std::string> KnownHostsFile::set_aside(const Clock& clock) const {
    auto aside = path_;
    aside.replace_extension(fmt::format("unreadable-{}.bin", clock.utc_ms()));
    std::error_code error;
    std::filesystem::rename(path_, aside, error);
    if (error)
        return Fail(IoError::from_code(error.value()).text);
    return {};
}

} // namespace velith::ssh::known_hosts
