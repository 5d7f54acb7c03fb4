#include "ssh/config_export/render.h"

#include "utils/text.h"
#include "vault/entries/key_bundle.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>

namespace velith::ssh::config_export {

namespace {

// Stands in ProxyJump when the jump hosts can't be named. Without a ProxyJump ssh would connect directly, and
// the address may be another machine in the user's own network than in the jump host's.
constexpr char missing_jump_host[] = "missing-jump-host";

bool has_only(std::string_view text, std::string_view others) {
    return std::ranges::all_of(
        text, [&](char c) { return text::is_letter(c) || text::is_digit(c) || others.contains(c); });
}

// Why the address can't be written to the file; empty when it can.
std::string_view fault_of_address(std::string_view address) {
    if (address.empty())
        return "it has no address";
    return has_only(address, ".-_:%") ? "" : "its address has characters an OpenSSH config cannot hold";
}

std::string alias_of(std::string_view name) {
    std::string alias;
    for (bool is_in_gap = false; !name.empty();) {
        const auto character = text::take(name);
        const bool stays =
            text::is_alphanumeric(character) || character == '.' || character == '_' || character == '-';
        if (stays || !is_in_gap)
            text::append(alias, stays ? character : '-');
        is_in_gap = !stays;
    }
    alias.erase(0, alias.find_first_not_of('-'));
    alias.erase(alias.find_last_not_of('-') + 1);
    return alias.empty() ? "host" : alias;
}

std::string escaped(std::string_view text, std::string_view special, char escape) {
    std::string result;
    for (const char c : text)
        result.append(special.contains(c), escape) += c;
    return result;
}

// Gives each name once; a second wish for it gets a number.
class UniqueNames {
  public:
    explicit UniqueNames(char separator) : separator_(separator) {}

    std::string take(const std::string& wanted, bool is_reserved = false) {
        if (!is_reserved && taken_.insert(wanted).second)
            return wanted;
        for (auto& number = last_number_.try_emplace(wanted, 1).first->second;;)
            if (auto name = fmt::format("{}{}{}", wanted, separator_, ++number); taken_.insert(name).second)
                return name;
    }

  private:
    char separator_;
    std::set<std::string> taken_;
    std::map<std::string, std::size_t> last_number_;
};

class Writer {
  public:
    explicit Writer(const ExportDocument& document) : document_(document) {}

    Rendered write() && {
        name_hosts();
        comment(fmt::format("Exported from velith {} on {}: {}", document_.version, document_.date,
                            document_.workspace_name));
        comment("Passwords and private keys are not in this file. Export the keys from the vault and");
        comment("save them under the names that IdentityFile gives.");
        for (const auto* host : result_.written)
            write_host(*host);
        if (!result_.left_out.empty())
            result_.text += '\n';
        for (const auto& [host, reason] : result_.left_out)
            comment(fmt::format("\"{}\" is left out: {}.", host->name, reason));
        return std::move(result_);
    }

  private:
    void name_hosts() {
        UniqueNames aliases('-');
        for (const auto& host : document_.hosts) {
            if (const auto fault = fault_of_address(host.address); !fault.empty()) {
                result_.left_out.push_back({&host, fault});
                continue;
            }
            const auto wanted = alias_of(host.name);
            // No alias may be "none", since "ProxyJump none" means a direct connection.
            aliases_[host.id] = aliases.take(wanted, wanted == missing_jump_host ||
                                                         text::equal_ignoring_ascii_case(wanted, "none"));
            result_.written.push_back(&host);
        }
    }

    void write_host(const ExportHost& host) {
        const auto& alias = aliases_.at(host.id);
        const auto user = host.user.value_or("");
        // ssh puts variables into the name since version 10: "${TOKEN}" would give the user's token to the
        // server.
        const bool is_user_writable = text::without_controls(user) == user && !user.contains("${");
        const auto jumps = proxy_jump(host.jumps);

        result_.text += '\n';
        describe(host, alias);
        if (!is_user_writable)
            comment("Its user name has characters an OpenSSH config cannot hold; add User by hand.");
        if (!jumps)
            comment("Its jump hosts are not in this file; set ProxyJump by hand: " + jumps.error());
        if (const auto count = host.forwards_left_out)
            comment(fmt::format("{} port forward{} left out.", count, count == 1 ? " is" : "s are"));

        result_.text += fmt::format("Host {}\n", alias);
        setting("HostName", escaped(host.address, "%", '%'));
        if (!user.empty() && is_user_writable)
            setting("User", has_only(user, ".-_@") ? user : '"' + escaped(user, R"("\)", '\\') + '"');
        setting("Port", std::to_string(host.port));
        if (host.key)
            setting("IdentityFile", "~/.ssh/" + file_name_of(*host.key));
        if (jumps != "")
            setting("ProxyJump", jumps.value_or(missing_jump_host));
        for (const auto& forward : host.forwards)
            setting("LocalForward", fmt::format("localhost:{} {}", forward.localPort, forward.destination()));
    }

    void describe(const ExportHost& host, const std::string& alias) {
        if (!host.folder.empty())
            comment(fmt::to_string(fmt::join(host.folder, " / ")));
        if (alias != host.name)
            comment(fmt::format("Named \"{}\" in velith.", host.name));
        if (host.is_outside)
            comment("Exported because another host jumps through it.");
        if (!host.tags.empty())
            comment(fmt::format("Tags: {}", fmt::join(host.tags, ", ")));
        if (host.server_fingerprint)
            comment("Host key: " + *host.server_fingerprint);
        for (const auto& note : host.notes)
            comment(note);
    }

    // The value for ProxyJump; empty for a direct connection. Fails with the reason why there is none.
    Result<std::string, std::string> proxy_jump(const Jumps& jumps) const {
        if (const auto* unavailable = std::get_if<JumpsUnavailable>(&jumps))
            return Fail(unavailable->reason);
        std::vector<std::string_view> aliases;
        for (const auto& id : std::get<0>(jumps)) {
            if (const auto found = aliases_.find(id); found != aliases_.end()) {
                aliases.push_back(found->second);
                continue;
            }
            for (const auto& [host, reason] : result_.left_out)
                if (host->id == id)
                    return Fail(fmt::format("the jump host \"{}\" is left out: {}.", host->name, reason));
            return Fail("a jump host is not exported.");
        }
        return fmt::to_string(fmt::join(aliases, ","));
    }

    const std::string& file_name_of(const KeyRef& key) {
        auto& name = key_files_[key.id];
        if (name.empty())
            name = key_file_names_.take(vault::key_export_file_name(key.label));
        return name;
    }

    void comment(std::string_view note) {
        result_.text += "# ";
        while (!note.empty()) {
            const auto character = text::take(note);
            text::append(result_.text, text::is_control(character) ? ' ' : character);
        }
        result_.text += '\n';
    }

    void setting(std::string_view keyword, std::string_view value) {
        result_.text += fmt::format("    {} {}\n", keyword, value);
    }

    const ExportDocument& document_;
    Rendered result_;
    std::map<std::string, std::string> aliases_;   // by host id
    std::map<std::string, std::string> key_files_; // by key id
    UniqueNames key_file_names_{'_'};
};

} // namespace

Rendered render(const ExportDocument& document) {
    return Writer(document).write();
}

} // namespace velith::ssh::config_export
