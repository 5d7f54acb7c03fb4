#include "sftp/elevation/probe.h"

#include "utils/text.h"

#include <fmt/format.h>

namespace velith::sftp::elevation {

namespace {

constexpr std::string_view usual_servers[] = {
    "/usr/lib/openssh/sftp-server", "/usr/libexec/openssh/sftp-server", "/usr/lib/ssh/sftp-server",
    "/usr/libexec/ssh/sftp-server", "/usr/lib64/ssh/sftp-server",       "/usr/lib64/misc/sftp-server",
    "/usr/lib/misc/sftp-server",    "/usr/libexec/sftp-server",         "/usr/local/libexec/sftp-server",
};

constexpr char script[] = R"sh(PATH="$PATH:/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin"
for tool in sudo doas; do
  found=$(command -v "$tool" 2>/dev/null) && printf '%s=%s\n' "$tool" "$found"
done
for candidate in $(awk 'tolower($1) == "subsystem" && $2 == "sftp" {{ print $3 }}' /etc/ssh/sshd_config /etc/ssh/sshd_config.d/*.conf 2>/dev/null) $(command -v sftp-server 2>/dev/null) {}; do
  if [ -f "$candidate" ] && [ -x "$candidate" ]; then
    printf 'sftp-server=%s\n' "$candidate"
    break
  fi
done)sh";

bool is_plain_path(std::string_view path) {
    return path.starts_with('/') && path.find_first_of(R"('\)") == std::string_view::npos &&
           text::without_controls(path) == path;
}

} // namespace

std::vector<ElevationTool> HostProbe::tools() const {
    std::vector<ElevationTool> found;
    if (sudo)
        found.push_back({*sudo, SftpElevationMethod::Sudo});
    if (doas)
        found.push_back({*doas, SftpElevationMethod::Doas});
    return found;
}

std::string probe_script() {
    std::vector<std::string> words;
    for (const auto path : usual_servers)
        words.push_back(posix_quote(path));
    return fmt::format(script, fmt::join(words, " "));
}

HostProbe parse_probe(std::string_view output) {
    static constexpr std::pair<std::string_view, std::optional<std::string> HostProbe::*> fields[] = {
        {"sudo=", &HostProbe::sudo}, {"doas=", &HostProbe::doas}, {"sftp-server=", &HostProbe::sftp_server}};
    HostProbe probe;
    for (auto line : text::split(output, '\n')) {
        while (line.ends_with('\r'))
            line.remove_suffix(1);
        for (const auto& [name, field] : fields)
            if (!(probe.*field) && line.starts_with(name) && is_plain_path(line.substr(name.size())))
                probe.*field = line.substr(name.size());
    }
    return probe;
}

} // namespace velith::sftp::elevation
