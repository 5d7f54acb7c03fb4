#pragma once

#include "sftp/archives/capabilities.h"
#include "sftp/elevation/command_line.h"
#include "sftp/root_shell/texts.h"
#include "support/command.h"
#include "support/temporary_folder.h"
#include "utils/text.h"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>

namespace velith::sftp::test {

using elevation::posix_quote;

// A host's shell, and the tools that it has beyond the basic ones. With BusyBox these are BusyBox's too.
// "ascii-python3" knows no letters beyond ASCII, as Python 3.6 does in the locale "C".
struct HostKind {
    std::string shell;
    std::string tools;

    friend void PrintTo(const HostKind& kind, std::ostream* out) {
        *out << kind.shell << " with " << kind.tools;
    }
};

// Runs scripts on this computer as a host with only these tools would, in a folder that any account can
// enter.
class ScriptHost {
  public:
    explicit ScriptHost(const HostKind& kind) {
        namespace fs = std::filesystem;
        fs::permissions(folder_.path(), fs::perms(0755));
        fs::create_directory(folder_ / "bin");
        fs::create_directory(path());
        std::ofstream(folder_ / "protected") << "1\n";
        fs::create_symlink("/usr/bin/" + kind.shell, folder_ / "bin/sh");
        const auto tools =
            "ls ln mv mkdir rmdir rm wc chmod chown touch awk grep uname id find " + kind.tools;
        for (const auto tool : text::split_words(tools)) {
            if (tool == "ascii-python3") {
                std::ofstream(folder_ / "bin/python3")
                    << "#!/bin/sh\nLC_ALL=C exec /usr/bin/python3 -X utf8=0 \"$@\"\n";
                fs::permissions(folder_ / "bin/python3", fs::perms(0755));
                continue;
            }
            const bool is_applet = kind.shell == "busybox" && tool != "zip" && tool != "python3";
            fs::create_symlink(fs::path("/usr/bin") / (is_applet ? "busybox" : tool), folder_ / "bin" / tool);
        }
    }

    std::string path(const std::string& name = "") const {
        return name.empty() ? folder_ / "work" : folder_ / "work" / name;
    }

    // What the test's own shell prints in the folder. It has the system's time zone, as the host has.
    std::string sh(const std::string& lines) const {
        return std::string(text::trim_end(support::output_of(
            fmt::format("set -e; unset TZ; export LC_ALL=C.UTF-8 PATH=/usr/bin; umask 022; cd {0}\n{1}",
                        path(), lines))));
    }

    // Lets accounts hard-link files that they don't own.
    void allow_foreign_links() const { sh("echo 0 >../protected"); }

    // As on BSD, and in some containers.
    void hide_proc() { launcher_ = R"(unshare --mount sh -c 'mount -t tmpfs none /proc && exec "$@"' - )"; }

    // Another account gets in just before the script calls the command with a word that matches the pattern.
    void before(const std::string& command, const std::string& pattern, const std::string& attack) {
        prefix_ = fmt::format(
            "{0}() {{ case \"$*\" in {1}) [ -e {2}/../attacked ] || /usr/bin/env PATH=/usr/bin sh -ec "
            "{3} ;; esac; command {0} \"$@\"; }}\n",
            command, pattern, path(), posix_quote("cd " + path() + "; : >../attacked; " + attack));
    }

    // "{status} {output}", with the folder's path as "~".
    std::string run(std::string script, unsigned uid = 0) const {
        replace_all(script, root_shell::protected_hardlinks, std::string(folder_ / "protected"));
        std::ofstream(folder_ / "script") << prefix_ << script;
        std::filesystem::permissions(folder_ / "script", std::filesystem::perms(0644));
        auto end = support::run(fmt::format("cd {0}; umask 022; {2}setpriv --reuid {1} --regid {1} "
                                            "--clear-groups env -i PATH={0}/bin {0}/bin/sh script",
                                            folder_.path().native(), uid, launcher_));
        replace_all(end.output, path(), "~");
        return std::string(text::trim_end(fmt::format("{} {}", end.status, end.output)));
    }

    template <class Error>
    std::string run(const Result<std::string, Error>& script, unsigned uid = 0) const {
        return script ? run(*script, uid) : script.error().user_message();
    }

    // As the account 1000 finds them.
    archives::SftpArchiveCapabilities capabilities(SftpRootKind root_kind) const {
        return archives::parse_capabilities(run(std::string(archives::tools_probe), 1000).substr(2),
                                            root_kind);
    }

  private:
    static void replace_all(std::string& text, std::string_view from, const std::string& to) {
        for (auto at = text.find(from); at != text.npos; at = text.find(from, at + to.size()))
            text.replace(at, from.size(), to);
    }

    support::TemporaryFolder folder_;
    std::string prefix_;
    std::string launcher_;
};

inline const std::string moved = "4 " + std::string(folder_moved);
inline const std::string swapped =
    "4 A folder was replaced by a link while it was being worked on; nothing was done "
    "through the link. List the folder again, then try again.";

inline const std::vector<std::string> odd_names = {"a ",           "-rf", "-",  "*", "it's \"é😀\" $x",
                                                   "line\nfeed\n", ".x",  "..y"};

} // namespace velith::sftp::test
