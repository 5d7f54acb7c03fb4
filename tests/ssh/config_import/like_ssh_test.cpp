#include "ssh/config_import/scan.h"
#include "support/ssh_settings.h"
#include "support/temporary_folder.h"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>
#include <random>

namespace velith::ssh::config_import {
namespace {

using namespace support;
using Texts = std::vector<std::string>;

// Writes configurations that ssh takes, with all that changes which lines count for which host.
class RandomConfigs {
  public:
    RandomConfigs(std::filesystem::path folder, unsigned seed) : folder_(std::move(folder)), random_(seed) {}

    // A file includes only deeper ones: ssh stops at a circle.
    std::string text(int depth) {
        std::string text;
        for (auto count = below(depth == 0 ? 30 : 8); count > 0; --count)
            text += pick({"", "  ", "\t"}) + line(depth) + pick({"\n", "\n", " \r\n", "\n\n# Port 1\n"});
        return text;
    }

  private:
    std::size_t below(std::size_t end) { return random_() % end; }

    std::string pick(const Texts& choices) { return choices[below(choices.size())]; }

    std::string setting(const std::string& keyword, const std::string& arguments) {
        return pick({keyword, text::ascii_lower(keyword)}) + pick({" ", "\t", "=", " = "}) + arguments +
               pick({"", "", " # note"});
    }

    std::string name() {
        return pick({"web1", "web2", "Web1", "db", "db.lab", "x.lab", "'db'", "web*", "*", "*.lab", "w?b?",
                     "*b*1", "!web2", "!*.lab"});
    }

    std::string line(int depth) {
        const auto number = std::to_string(1 + below(3));
        switch (below(12)) {
        case 0:
        case 1: return setting("Host", name());
        case 2: return setting("Host", name() + " " + name() + " " + name());
        case 3:
            return setting("HostName", pick({"10.0.0." + number, "%h.example.com",
                                             "\"h" + number + "\".example", "fe80::1%%eth" + number}));
        case 4:
            return setting("User", pick({"ops" + number, "\"a b\"", "a\\ c", "dom\\user", "'x\\'y'", "a#b"}));
        case 5: return setting("Port", "220" + number);
        case 6:
            return pick({setting("ProxyJump", pick({"web3", "ops@x2.lab:2222,b" + number})),
                         "ProxyCommand nc -x \"a b\" %h # " + number, "ProxyJump none", "ProxyCommand none"});
        case 7: return setting("LocalForward", fmt::format("80{0} [db]:54{0}", number));
        case 8: return setting("IdentityFile", (folder_ / ("key" + number)).string());
        case 9: return pick({"Match all", "Match user nobody-has-this-name"});
        default:
            return depth == 2 ? "Compression yes"
                              : setting("Include", fmt::format("{}/{}{}", folder_.string(), depth + 1,
                                                               pick({"a", "b", "?", "c"})));
        }
    }

    std::filesystem::path folder_;
    std::mt19937 random_;
};

TEST(ConfigScan, AgreesWithSshOnRandomConfigurations) {
    const TemporaryFolder folder;
    output_of("cd " + folder.path().string() +
              " && ssh-keygen -q -t ed25519 -N '' -f key1 && cp key1 key2 && cp key1 key3");
    // For a longer run by hand, the variable gives the number of configurations.
    const char* more = std::getenv("RANDOM_CONFIGS");
    const std::string me(text::trim(output_of("id -un")));
    std::size_t compared = 0;
    for (unsigned seed = 0; seed < (more ? std::stoul(more) : 80); ++seed) {
        RandomConfigs configs(folder.path(), seed);
        std::string all;
        for (const std::string name : {"0", "1a", "1b", "2a", "2b"}) {
            const auto text = configs.text(name[0] - '0');
            std::ofstream(folder / name) << text;
            all += "--- " + name + "\n" + text;
        }
        SCOPED_TRACE(all);
        DiskFs files;
        const auto found = scan(folder / "0", files, {folder.path(), me, {}}).value();
        EXPECT_TRUE(found.warnings.empty());
        Texts aliases;
        auto hosts = found.hosts;
        for (const auto& host : hosts)
            aliases.push_back(host.alias);
        for (const auto& host : found.jumpHosts)
            if (std::ranges::count(host.jumps, host.alias) ==
                0) { // ssh refuses to jump through the host itself
                hosts.push_back(host);
                aliases.push_back("ssh://" + host.alias);
            }
        auto settings = ssh_settings(folder / "0", aliases);
        ASSERT_EQ(settings.size(), aliases.size());
        for (std::size_t i = 0; i < aliases.size(); ++i, ++compared) {
            const auto& host = hosts[i];
            if (i >= found.hosts.size())
                settings[i].erase("localforward");
            SshSettings own{{"hostname", {text::ascii_lower(host.hostname)}},
                            {"port", {std::to_string(host.port)}}};
            own["user"] = {*host.user};
            for (const auto& option : host.options)
                if (option.value != "none") // as ssh tells it
                    own[option.key].push_back(option.value);
            if (host.keyPath) {
                own["identityfile"] = host.unusedIdentityFiles;
                own["identityfile"].insert(own["identityfile"].begin(), *host.keyPath);
            }
            std::erase_if(settings[i]["identityfile"],
                          [](const std::string& path) { return path.starts_with('~'); });
            for (auto* const one : {&own, &settings[i]}) // velith begins with the host's own keys
                std::ranges::sort((*one)["identityfile"]);
            for (const char* key :
                 {"hostname", "user", "port", "proxyjump", "proxycommand", "localforward", "identityfile"})
                ASSERT_EQ(own[key], settings[i][key]) << key << " of " << host.alias;
        }
    }
    EXPECT_GT(compared, 150u);
}

TEST(ConfigScan, LeavesOutEachProxyJumpThatSshRefuses) {
    const TemporaryFolder folder;
    const auto config = folder / "config";
    for (const std::string jumps :
         {"gw:2222x",    "gw:0",      "gw:65536", "gw,",           ",gw",      "a,,b",       "a, b",
          "u@",          ":22",       "::1",      "fe80::1",       "[::1",     "ssh://gw:x", "ssh://u@",
          "a:1,b:x,c:3", "gw:",       "gw:2222",  "none",          "gw,none",  "%h",         "%r@gw-%n,b:2",
          "[::1]",       "u@[::1]:3", "ssh://gw", "ssh://u@gw:3/", "a@b@gw:3", "gw:ssh"}) {
        std::ofstream(config) << "Host web\nProxyJump " << jumps << "\n";
        const bool is_refused = run("ssh -G -F " + config.string() + " web").status != 0;
        DiskFs files;
        const auto found = scan(config, files, {folder.path(), "anna", {}}).value();
        EXPECT_EQ(found.warnings.size(), is_refused ? 1u : 0u) << jumps;
    }
}

} // namespace
} // namespace velith::ssh::config_import
