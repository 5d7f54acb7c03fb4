/*
 * Tests the export of hosts as an OpenSSH config, by reading the file back with ssh and with this
 * program's own import. The fixture fills the vault and the host list; run() calls the command,
 * keeps the text, writes it to a file and gives back the counts and the hosts left out. Hosts are
 * loaded first, since the command gets only their ids. The tests hold it to three rules: no secret
 * gets into the text, no name or address can add a setting, and a jump host that can't be written
 * never makes a connection direct.
 */
#include "shell/running_version.h"
#include "ssh/config_export/commands.h"
#include "ssh/config_import/scan.h"
#include "support/connecting_program.h"
#include "support/program_end.h"
#include "support/ssh_settings.h"
#include "utils/files.h"
#include "utils/json_members.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

namespace velith::ssh::config_export {
namespace {

using namespace support;
using enum hosts::SshHostAuthType;
using hosts::DecryptedSshHost;
using Texts = std::vector<std::string>;

class Export : public testing::Test, protected ConnectingProgram {
  protected:
    // The secrets are all the same text, so run() has to look for one word only. The labels "my
    // key" and "my/key" both turn into my_key as a file name, which forces a second name when both
    // are exported.
    Export() {
        register_commands(commands_);
        app_.manage<shell::RunningVersion>("1.4.2-beta.1");
        const SecureString secret("top-secret");
        load_entry("key", vault::SshKey{.private_key = secret,
                                        .label = "my key",
                                        .passphrase = secret,
                                        .certificate = secret});
        load_entry("twin", vault::SshKey{.private_key = secret, .label = "my/key"});
        load_entry("sk", vault::SshKey{.key_handle = "top-secret", .label = "blue"});
        load_entry("ida", vault::Identity{.label = "Ida", .username = "ida", .password = secret});
        load_entry("idk", vault::Identity{
                              .label = "Idk", .username = "idk", .password = secret, .ssh_key_id = "twin"});
    }

    void add(const std::string& id, DecryptedSshHost host) {
        host.port = host.port ? host.port : 22;
        load_host(id, std::move(host));
    }

    void add(const std::string& id, const std::string& name, const std::string& address, Texts jumps = {},
             const std::string& user = "ops") {
        add(id, {.name = name,
                 .host = address,
                 .username = user,
                 .authType = public_key,
                 .jumpHostIds = std::move(jumps)});
    }

    // Writes the file, and gives the rest of the answer.
    std::string run(const Texts& ids, const std::string& more = "") {
        Texts chosen;
        for (const auto& id : ids)
            chosen.push_back(fmt::format(R"({{"id":"{}"{}}})", id, more));
        const auto answer = call(
            "ssh_config_export",
            fmt::format(R"({{"input":{{"expectedUserId":"u1","workspaceName":"My\nHost *","hosts":[{}]}}}})",
                        fmt::join(chosen, ",")));
        // A refusal is plain text. It is returned as it is, and text_ and the file stay as the
        // last good run left them.
        if (!answer.starts_with('{'))
            return answer;
        text_ = json::text_member(json::parse(answer).value(), "text").value();
        EXPECT_FALSE(text_.contains("top-secret"));
        EXPECT_TRUE(replace_file(file_, text_));
        return answer.substr(answer.rfind(R"("suggestedFileName")"));
    }

    std::string text_;
    std::filesystem::path file_ = folder_ / "exported";
};

TEST_F(Export, IsReadBySshAndComesBackThroughTheImport) {
    add("gate", "gate", "fe80::1%eth0");
    add("web", {.name = "web 1",
                .host = "10.0.0.5",
                .port = 2222,
                .username = R"(dom\a "b")",
                .authType = public_key,
                .sshKeyId = "key",
                .tags = Texts{"nginx", "eu\nProxyCommand touch ran"},
                .jumpHostIds = {"gate"},
                .portForwards =
                    json::read<json::Array>(
                        R"([{"id":"a","localPort":8080,"targetHost":"db","targetPort":5432},)"
                        R"({"id":"b","localPort":81,"targetHost":"::1","targetPort":80},{"kind":"remote"}])")
                        .value(),
                .serverFingerprint = "SHA256:abc"});
    // "web" counts once though it is asked for twice, and "gate" is added as its jump host: two
    // hosts, one of them from outside the choice. Each mention of "gone", which isn't loaded,
    // counts as unreadable.
    EXPECT_EQ(
        run({"web", "gone", "web", "gone"}, R"(,"folder":["Production","Web"])"),
        R"("suggestedFileName":"velith-hosts.conf","hosts":2,"outsideJumpHosts":1,"leftOut":[],"unreadable":2})");
    EXPECT_TRUE(text_.starts_with("# Exported from velith 1.4.2-beta.1 on 20"));
    // The version and the date come before the first ": ", so the rest can be compared whole. Line
    // breaks in the workspace name and in the tag become spaces; if kept, they would end the
    // comment and turn the rest into settings. The % of the address is doubled, as ssh takes a
    // single one for the start of a token.
    EXPECT_EQ(text_.substr(text_.find(": ")), R"(: My Host *
# Passwords and private keys are not in this file. Export the keys from the vault and
# save them under the names that IdentityFile gives.

# Production / Web
# Named "web 1" in velith.
# Tags: nginx, eu ProxyCommand touch ran
# Host key: SHA256:abc
# The key "my key" has a certificate in velith; it is not exported.
# 1 port forward is left out.
Host web-1
    HostName 10.0.0.5
    User "dom\\a \"b\""
    Port 2222
    IdentityFile ~/.ssh/my_key
    ProxyJump gate
    LocalForward localhost:8080 db:5432
    LocalForward localhost:81 [::1]:80

# Exported because another host jumps through it.
Host gate
    HostName fe80::1%%eth0
    User ops
    Port 22
)");

    // Two readers judge the same file, ssh and the import. They have to agree on the address, user
    // and port of both hosts.
    auto by_ssh = ssh_settings(file_, {"web-1", "gate"});
    config_import::DiskFs files;
    const auto found = config_import::scan(file_, files, {folder_.path(), {}, {}}).value();
    ASSERT_EQ(found.hosts.size(), 2u);
    EXPECT_EQ(by_ssh[0]["user"], Texts{R"(dom\a "b")"});
    EXPECT_EQ(by_ssh[0]["proxyjump"], Texts{"gate"});
    EXPECT_EQ(by_ssh[0]["localforward"], (Texts{"[localhost]:8080 [db]:5432", "[localhost]:81 [::1]:80"}));
    EXPECT_EQ(by_ssh[1]["hostname"], Texts{"fe80::1%eth0"});
    for (int i = 0; const auto& host : found.hosts) {
        auto& settings = by_ssh[i++];
        EXPECT_EQ((Texts{host.hostname, *host.user, std::to_string(host.port)}),
                  (Texts{settings["hostname"][0], settings["user"][0], settings["port"][0]}));
    }
    EXPECT_EQ(found.hosts[0].options.size(), 3u);
}

TEST_F(Export, GivesEachHostANameThatSshTakes) {
    // Names are given in this order, so a row depends on those above it. "web 2" becomes web-2,
    // which the second row has, so it gets web-2-2. "web?" becomes web and takes the next free
    // number, web-3. "None" and "missing-jump-host" mean something in a ProxyJump, so no host gets
    // them unchanged.
    const std::pair<const char*, const char*> rows[] = {
        {"web", "web"},
        {"web", "web-2"},
        {"web 2", "web-2-2"},
        {"web?", "web-3"},
        {" a, \"b\" *\nHost c ", "a-b-Host-c"},
        {"Zürich_東京.1", "Zürich_東京.1"},
        {"-oProxyCommand=x", "oProxyCommand-x"},
        {"!*", "host"},
        {"", "host-2"},
        {"None", "None-2"},
        {"missing-jump-host", "missing-jump-host-2"},
    };
    Texts addresses, aliases;
    for (const auto& [name, alias] : rows) {
        addresses.push_back(fmt::format("10.0.0.{}", addresses.size()));
        aliases.push_back(alias);
        add(addresses.back(), name, addresses.back());
    }
    run(addresses);
    auto by_ssh = ssh_settings(file_, aliases);
    for (std::size_t i = 0; i < aliases.size(); ++i)
        EXPECT_EQ(by_ssh.at(i)["hostname"], Texts{addresses[i]}) << aliases[i];
}

TEST_F(Export, GivesNoServerAVariableOfTheUser) {
    // ssh can put an environment variable in place of ${TOKEN}, which would tell its value to the
    // server. The user name is therefore left out, and a note takes its place.
    add("web", "web", "10.0.0.1", {}, "${TOKEN}");
    run({"web"});
    EXPECT_FALSE(text_.contains("${TOKEN}"));
    EXPECT_TRUE(text_.contains("add User by hand"));
}

TEST_F(Export, NeverTurnsAJumpIntoADirectConnection) {
    add("empty", "empty", "");
    add("odd", "odd", "a\nProxyCommand x");
    add("team", {.name = "theirs", .host = "t", .teamId = "t1"});
    // a, b and c each lose their only jump host: one has an unusable address, one is in a team and
    // one isn't there. a and b are not chosen themselves but come along as the jump hosts of d.
    add("a", "a", "10.0.0.1", {"odd"});
    add("b", "b", "10.0.0.2", {"team"});
    add("c", "c", "10.0.0.3", {"deleted"}, "ops\nProxyCommand x");
    add("d", "d", "10.0.0.4", {"a", "b"});
    EXPECT_EQ(
        run({"d", "c", "empty"}),
        R"("suggestedFileName":"velith-hosts.conf","hosts":4,"outsideJumpHosts":2,"leftOut":[)"
        R"({"name":"empty","reason":"it has no address"},{"name":"odd","reason":"its address has characters an OpenSSH config cannot hold"}],"unreadable":0})");
    Texts jumps;
    for (auto& settings : ssh_settings(file_, {"a", "b", "c", "d"}))
        jumps.push_back(settings["proxyjump"].at(0));
    // A host whose jump host can't be written jumps through a name that the file doesn't define.
    // With no ProxyJump at all, ssh would connect to it directly.
    EXPECT_EQ(jumps, (Texts{"missing-jump-host", "missing-jump-host", "missing-jump-host", "a,b"}));
    EXPECT_FALSE(text_.contains("ProxyCommand"));
    for (const char* note : {"the jump host \"odd\" is left out",
                             "the jump host \"theirs\" is in a team, and team hosts are not exported.",
                             "A jump host of this host is not available here", "add User by hand"})
        EXPECT_TRUE(text_.contains(note)) << note;

    EXPECT_EQ(run({"a", "team"}), "Team hosts are not exported; copy them to your personal workspace first");
    EXPECT_TRUE(run(Texts(5000, "a")).contains(R"("hosts":1,)"));
    // The limit counts the mentions and not the different hosts: 5000 times "a" is one host, and
    // one mention more is refused.
    EXPECT_EQ(run(Texts(5001, "a")), "A workspace of more than 5000 hosts cannot be exported at once");
    sign_in("u2");
    EXPECT_EQ(run({"a"}), "Account mismatch: the request is for user u1 but user u2 is signed in");
}

TEST_F(Export, SaysHowAHostSignsInWithoutTheSecret) {
    const std::string as_file = ", which cannot be exported as a file.|User ops";
    const std::pair<DecryptedSshHost, std::string> rows[] = {
        {{.authType = password, .password = SecureString("top-secret")},
         "# Signs in with a password in velith; it is not in this file.|User ops"},
        {{.authType = none}, "# No sign-in in velith; add User and IdentityFile by hand."},
        {{.authType = public_key, .sshKeyId = ""}, "User ops"},
        {{.authType = public_key, .sshKeyId = "gone"},
         "# Its key is not open in velith; add IdentityFile by hand.|User ops"},
        {{.authType = public_key, .sshKeyId = "ida"},
         "# Its key is not an SSH key in velith; add IdentityFile by hand.|User ops"},
        {{.authType = public_key, .sshKeyId = "sk"}, "# Signs in with the security key \"blue\"" + as_file},
        {{.authType = fido2_key, .fido2KeyId = "sk"}, "# Signs in with the security key \"blue\"" + as_file},
        {{.authType = fido2_key}, "# Signs in with a security key" + as_file},
        {{.authType = identity, .identityId = "ida"},
         "# Signs in as the identity \"Ida\".|# The identity signs in with a password; it is not in this "
         "file.|User ida"},
        {{.authType = identity, .identityId = "idk"},
         "# Signs in as the identity \"Idk\".|User idk|IdentityFile ~/.ssh/my_key_2"},
        {{.authType = identity, .identityId = "key"},
         "# Its identity is not open in velith; add User and IdentityFile by hand."},
    };
    // Takes the file name my_key first, so the twin key in the last row but one has to become
    // my_key_2.
    add("first", {.name = "first", .host = "x", .authType = public_key, .sshKeyId = "key"});
    // Each row is copied, as it gets the same name, address and user. Where an identity has a user
    // name, that one is expected instead: "ida" and not "ops".
    for (auto [host, told] : rows) {
        host.name = host.host = "h";
        host.username = "ops";
        add("h", host);
        run({"first", "h"});
        Texts lines;
        // The last blank line starts the block of "h", which is written after "first". Lines with
        // Host, HostName and Port are dropped, as they don't differ between the rows.
        for (const auto line : text::split(std::string_view(text_).substr(text_.rfind("\n\n")), '\n'))
            if (!line.empty() && !line.contains("Host") && !line.contains("Port"))
                lines.emplace_back(text::trim(line));
        EXPECT_EQ(fmt::to_string(fmt::join(lines, "|")), told);
    }
}

} // namespace
} // namespace velith::ssh::config_export
