#include "ssh/config_import/scan.h"
#include "ssh/config_import/wildcard.h"
#include "utils/json.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

namespace velith::ssh::config_import {
namespace {

namespace fs = std::filesystem;
using Files = std::map<std::string, std::string>;

// Relative names lie in /home/anna/.ssh.
class FilesInMemory : public ConfigFs {
  public:
    explicit FilesInMemory(const Files& files) {
        for (const auto& [name, text] : files)
            files_[fs::path("/home/anna/.ssh") / name] = text;
    }

    Result<WipedString, std::string> read(const fs::path& path) override {
        const auto found = files_.find(path);
        if (found == files_.end())
            return Fail(std::string(no_such_file));
        if (found->second == "locked")
            return Fail("Permission denied");
        return WipedString(found->second);
    }

    Result<std::vector<fs::path>, std::string> glob(const fs::path& pattern) override {
        std::vector<fs::path> paths;
        for (const auto& [path, text] : files_)
            if (wildcard_match_within(pattern.native(), path))
                paths.push_back(path);
        return paths;
    }

  private:
    Files files_;
};

Result<SshConfigScan, std::string> scanned(const std::string& config, Files others = {}) {
    others["config"] = config;
    FilesInMemory files(others);
    const auto environment = [](const std::string& name) {
        return name == "KEYS" ? std::optional<std::string>("/keys") : std::nullopt;
    };
    return scan("/home/anna/.ssh/config", files, {"/home/anna", "anna", environment});
}

// One line for each host and for each warning.
std::string summary(const Result<SshConfigScan, std::string>& found) {
    if (!found)
        return found.error();
    std::vector<std::string> lines;
    auto hosts = found->hosts;
    hosts.insert(hosts.end(), found->jumpHosts.begin(), found->jumpHosts.end());
    for (const auto& host : hosts) {
        auto& line =
            lines.emplace_back(fmt::format("{} {}@{}:{}", host.alias, *host.user, host.hostname, host.port));
        for (const auto& option : host.options)
            line += fmt::format(" {}={}", option.keyword, option.value);
        for (const auto& jump : host.jumps)
            line += " via " + jump;
        for (const auto& warning : host.warnings)
            line += " [" + warning + "]";
    }
    for (const auto& skipped : found->skippedHosts)
        lines.push_back(fmt::format("{} under {}", skipped.name, skipped.under));
    for (const auto& warning : found->warnings)
        lines.push_back(fmt::format("{}: {}", warning.line, warning.message));
    return fmt::to_string(fmt::join(lines, "\n"));
}

std::string repeated(std::size_t count, std::string_view pattern) {
    std::string text;
    for (std::size_t i = 0; i < count; ++i)
        text += fmt::format(fmt::runtime(pattern), i);
    return text;
}

TEST(ConfigScan, ReadsLinesAsSshDoes) {
    const std::string left_out = " is left out: see line 2 of /home/anna/.ssh/config]\n2: ";

    const auto may_differ = [](std::string_view what, int line, std::string_view file = "config") {
        return fmt::format(" [Its {} may come from a Match block: see line {} of /home/anna/.ssh/{}]", what,
                           line, file);
    };

    const struct {
        std::string config;
        std::string hosts;
        Files others = {};
    } rows[] = {
        {"\uFEFFHost a\r\n\t\"USER\" = ops \f\r\n # Port 1\nport=2 # two", "a ops@a:2"},
        {R"(Host a
User o"p s"'"'\ \\\x#y)",
         R"(a op s" \\x#y@a:22)"},
        {"Host a\nProxyCommand nc \"%h # 'x\nProxyJump b\nFuture  x  'y z'",
         "a anna@a:22 ProxyCommand=nc \"%h # 'x Future=x y z"},
        {"Host a\nProxyJump none\nHost b\nProxyCommand none\nHost *\nProxyCommand nc\nProxyJump c",
         "a anna@a:22 ProxyJump=none ProxyCommand=nc\nb anna@b:22 ProxyCommand=none"},
        {"Host a A ?\nHostName %h%%.x\nHost ä\nPort 2", "a anna@a%.x:22\nA anna@A%.x:22\nä anna@ä%.x:2"},
        {"Host a b\nHost * !b\nUser ops\nMatch ALL\nPort 2\nMatch host a\nHostName x",
         "a ops@a:2" + may_differ("HostName", 7) + "\nb anna@b:2"},
        {"Host a\nPort 2\nMatch exec x\nPort 3\nProxyJump b\nCompression yes\n"
         "Match !final host=\"B,10.*,!10.1\"\nProxyCommand y\nPort 4\nHost 10.1\nHost 10.2\nHostName c",
         "a anna@a:2" + may_differ("ProxyJump", 5) + "\n10.1 anna@10.1:22" + may_differ("Port", 4) +
             may_differ("ProxyJump", 5) + "\n10.2 anna@c:22" + may_differ("Port", 4) +
             may_differ("ProxyJump", 5)},
        {"Match host b,10.*,!10.1\nProxyCommand y\nHost 10.1 10.2 c\nHost c\nHostName B",
         "10.1 anna@10.1:22\n10.2 anna@10.2:22" + may_differ("ProxyCommand", 2) + "\nc anna@B:22" +
             may_differ("ProxyCommand", 2)},
        {"SendEnv A\nHost a\nsendenv A\nSendEnv B\nCompression yes\nCompression no",
         "a anna@a:22 SendEnv=A SendEnv=B Compression=yes"},

        {"Host a\nPort 65536\nPort 2",
         "a anna@a:2 [Its Port" + left_out + "Port is left out: a port is a number from 1 to 65535"},
        {"Host a\nProxyJump b, c",
         "a anna@a:22 [Its ProxyJump" + left_out + "ProxyJump is left out: it has too many arguments"},
        {"Host a\nHostName %p", "a anna@a:22 [Its HostName" + left_out +
                                    "HostName is left out: velith does not know what %p stands for"},
        {"Host a\nUser \"\"\nLocalForward 1\n=x",
         "a anna@a:22\n2: User is left out: an argument is missing\n3: LocalForward is left out: an argument "
         "is missing\n4: The line is left out: it has no keyword"},
        // What follows a Host line that can't be read is no other host's.
        {"Host a\nHost \"b\nHostName b.example\nHost\nUser c",
         "a anna@a:22\n2: Host is left out: a quote is not closed\n4: Host is left out: an argument is "
         "missing"},

        {"Host a\nIdentityFile ~/%n-%h-%p-%r-%u-%%\nIdentityFile ${KEYS}%d\nIdentityFile none\nIdentityFile "
         "notes\nHostName X\nUser ops",
         "a ops@X:22 [IdentityFile /home/anna/a-x-22-ops-anna-%: No such file] [IdentityFile "
         "/keys/home/anna: No such file] "
         "[IdentityFile /home/anna/notes: Not a private key in the OpenSSH, PEM or PuTTY format]",
         {{"/home/anna/notes", "text"}}},
        {"Host a\nIdentityFile notes\nPubkeyAuthentication No", "a anna@a:22 PubkeyAuthentication=No"},
        {"IdentityFile %C\nIdentityFile ${NONE}\nIdentityFile ~bob/key",
         "1: IdentityFile is left out: velith does not know what %C stands for\n2: IdentityFile is left out: "
         "the variable NONE is not set\n"
         "3: IdentityFile is left out: velith does not look into the home folders of other users"},

        {"Host w*\nInclude ~/more none\nPort 2\nHost w2",
         "w1 ops@w1:2\nw2 anna@w2:2\ndb under Host w*",
         {{"/home/anna/more", "Host w1 db\nUser ops"}}},
        {"Match exec x # why\nInclude more\nHost b",
         "b anna@b:22" + may_differ("Port", 2, "more") + "\na under Match exec x",
         {{"more", "Host a b\nPort 2"}}},
        {"Include more [0-9]*",
         "1: Include /home/anna/.ssh/more: Permission denied\n1: Include [0-9]*: velith knows only the "
         "wildcards * and ?",
         {{"more", "locked"}}},
        {"Host a\nInclude config",
         "a anna@a:22\n2: Include config: files include each other more than 16 levels deep"},
        {"locked", "Permission denied"},
    };

    for (const auto& [config, hosts, others] : rows)
        EXPECT_EQ(summary(scanned(config, others)), hosts) << config;
}

TEST(ConfigScan, TellsWhereJumpHostsLead) {
    const struct {
        std::string config;
        std::string hosts;
    } rows[] = {
        // A pattern is enough, and the user isn't that of the host behind.
        {"Host a b\nProxyJump gate-eu,x\nHost a\nUser ops\nHost gate-*\nHostName %h.net\nPort 2\nUser me\n"
         "ProxyJump old\nLocalForward 1 c:1",
         "a ops@a:22 ProxyJump=gate-eu,x via gate-eu via x\nb anna@b:22 ProxyJump=gate-eu,x via gate-eu via "
         "x\n"
         "gate-eu me@gate-eu.net:2 ProxyJump=old via old\nx anna@x:22\nold anna@old:22"},
        // Another user or port makes a host of its own, which is reached as its entry is.
        {"Host b\nHostName c\nPort 2\nProxyJump d\nHost a\nProxyJump anna@b:2,root@b,ssh://b:1/",
         "b anna@c:2 ProxyJump=d via d\n"
         "a anna@a:22 ProxyJump=anna@b:2,root@b,ssh://b:1/ via b via root@b via ssh://b:1/\n"
         "d anna@d:22\nroot@b root@c:2 ProxyJump=d via d\nssh://b:1/ anna@c:1 ProxyJump=d via d"},
        {"Host a\nHostName B\nUser c\nPort 2\nProxyJump %r@%n-%h-%p:%p,[::1]:3",
         "a c@B:2 ProxyJump=%r@%n-%h-%p:%p,[::1]:3 via c@a-b-2:2 via [::1]:3\n"
         "c@a-b-2:2 c@a-b-2:2\n[::1]:3 anna@::1:3"},
        // What leads nowhere never becomes a direct connection.
        {"Host a\nProxyJump a", "a anna@a:22 ProxyJump=a via a"},
        {"Host 1\nHost 1*\nProxyJump %n1",
         "1 anna@1:22 ProxyJump=%n1 via 11\n11 anna@11:22 ProxyJump=%n1 via 111\n"
         "111 anna@111:22 ProxyJump=%n1 via 1111\n1111 anna@1111:22 ProxyJump=%n1 via 11111\n"
         "11111 anna@11111:22 ProxyJump=%n1 via 111111\n111111 anna@111111:22 ProxyJump=%n1 via 1111111\n"
         "1111111 anna@1111111:22 ProxyJump=%n1 via 11111111\n"
         "11111111 anna@11111111:22 ProxyJump=%n1 via 111111111\n"
         "111111111 anna@111111111:22 ProxyJump=%n1 via 1111111111\n"
         "1111111111 anna@1111111111:22 ProxyJump=%n1 via 1111111111"},
        {"Host a\nProxyJump b,b,b,b,b,b,b,b,b,b,b,b", "a anna@a:22 ProxyJump=b,b,b,b,b,b,b,b,b,b,b,b via b "
                                                      "via b via b via b via b via b via b via b via b\n"
                                                      "b anna@b:22"},
    };

    for (const auto& [config, hosts] : rows)
        EXPECT_EQ(summary(scanned(config)), hosts) << config;
}

TEST(ConfigScan, ReportsWhatCannotBecomeAHost) {
    const auto found = scanned("Compression yes\nHost web *.lab !x.lab\nForwardAgent yes\nInclude "
                               "more\nforwardagent no\nPort 2\n"
                               "Match exec \"touch ran\"\nUser x\nHost w??\nSendEnv A",
                               {{"more", "LogLevel QUIET"}})
                           .value();
    EXPECT_EQ(
        json::to_text(found),
        R"({"configPath":"/home/anna/.ssh/config","defaultPath":"/home/anna/.ssh/config","exists":true,)"
        R"("files":["/home/anna/.ssh/config","/home/anna/.ssh/more"],"localUser":"anna","hosts":[{"alias":"web","hostname":"web",)"
        R"("hostnameExplicit":false,"user":"anna","userSource":"local","port":2,"keyPath":null,"keyIsDefault":false,)"
        R"("unusedIdentityFiles":[],"options":[{"key":"compression","keyword":"Compression","value":"yes","origin":"global"},)"
        R"({"key":"forwardagent","keyword":"ForwardAgent","value":"yes","origin":"host"},)"
        R"({"key":"loglevel","keyword":"LogLevel","value":"QUIET","origin":"host"},)"
        R"({"key":"sendenv","keyword":"SendEnv","value":"A","origin":"pattern"}],"jumps":[],"file":"/home/anna/.ssh/config","line":2,"warnings":[]}],)"
        R"("jumpHosts":[],"keys":[],"patternBlocks":[{"patterns":["*.lab","!x.lab"],"keywords":["ForwardAgent","LogLevel","Port"],)"
        R"("file":"/home/anna/.ssh/config","line":2},{"patterns":["w??"],"keywords":["SendEnv"],"file":"/home/anna/.ssh/config","line":9}],)"
        R"("matchBlocks":[{"criteria":"exec \"touch ran\"","keywords":["User"],"file":"/home/anna/.ssh/config","line":7}],)"
        R"("skippedHosts":[],"warnings":[]})");
}

TEST(ConfigScan, EndsWithAMessageWhereItWouldNeverEnd) {
    const auto hosts = [](std::size_t count) { return repeated(count, "Host h{}\n"); };
    const auto too = [](const std::string& much) {
        return "This configuration " + much + "; it cannot be imported at once";
    };
    const std::string long_name(50'000, 'a');
    Files large_keys;
    for (int i = 0; i < 64; ++i)
        large_keys[fmt::format("/{}", i)] = std::string(1 << 20, 'x');

    const struct {
        std::string config;
        std::string answer;
        Files others = {};
    } rows[] = {
        {hosts(5001), "This configuration names 5001 hosts; at most 5000 can be imported at once"},
        {hosts(5000) + repeated(1001, "Host h{}\n"),
         too("has too many hosts and blocks to match against each other")},
        {"Host " + long_name + " *" + long_name,
         too("has too many or too complex host patterns to match against its hosts")},
        {repeated(100, "Host h{0}\nHostName {0}" + std::string(250, 'a') + "\n") + "Match host " + long_name,
         too("has too many or too complex host patterns to match against its hosts")},
        {repeated(1001, "Port 1\n") + hosts(1000), too("applies more than 1000000 options to its hosts")},
        {"Host a\nHost *\nProxyJump %n1,%n2,%n3,%n4,%n5,%n6,%n7,%n8,%n9",
         too("names more than 5000 jump hosts")},
        {"SetEnv " + long_name + "\n" + hosts(700), too("applies more than 32 MiB of options to its hosts")},
        {"Host " + long_name + "\nHostName " + repeated(50'000, "%h"),
         too("applies more than 32 MiB of options to its hosts")},
        {"Host " + long_name + "\nIdentityFile " + repeated(50'000, "%n"),
         too("names more than 16 MiB of key file paths for its hosts")},
        {"Host a\n" + repeated(64, "IdentityFile /{}\n"),
         too("names too many or too large key files for its hosts"), large_keys},
        {"Include config config", too("includes too many files")},
        {"Include" + repeated(17, " more"),
         too("includes too many files"),
         {{"more", std::string(1 << 20, '#')}}},
    };

    for (const auto& [config, answer, others] : rows)
        EXPECT_EQ(summary(scanned(config, others)).substr(0, 200), answer);
    EXPECT_EQ(scanned(hosts(5000))->hosts.size(), 5000u);
    EXPECT_EQ(scanned(repeated(5000, "Port\n"))->warnings.size(), 1001u);
    EXPECT_FALSE(wildcard_match_within(repeated(100, "*a") + "*b", std::string(5000, 'a')));
}

} // namespace
} // namespace velith::ssh::config_import
