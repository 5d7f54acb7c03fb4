#include "sftp/elevation/run_script.h"
#include "sftp/elevation/start_sftp.h"
#include "ssh/connection/peer.h"

namespace velith::sftp::elevation {
namespace {

using namespace std::chrono_literals;
using namespace ssh::test;
using Kind = ElevationError::Kind;

Result<ElevatedSftp, ElevationError> elevate(ssh::SshConnection& connection, const char* password) {
    return open_elevated_sftp(connection, TRY(probe_host(connection)),
                              password ? std::optional(SecureString(password)) : std::nullopt);
}

bool no_root_process_is_left(const SshServer& server) {
    return comes_true([&] { return server.processes("sftp-server|sudo|doas") == 0; });
}

TEST(RootServer, StartsByWhatTheHostAllows) {
    const std::string with_password = "ALL";
    const std::string free = "NOPASSWD: ALL";

    const struct {
        std::string sudo; // anna's rule; "-" where the host has no sudo
        std::string doas; // the same
        const char* password;
        std::string outcome; // its beginning
    } hosts[] = {
        {free, "-", nullptr, "sudo"},
        {with_password, "-", nullptr, "sudo needs your password."},
        {with_password, "-", "wrong", "sudo did not accept the password."},
        {with_password, "permit anna", "secret", "sudo"},
        {with_password, "permit nopass anna", "wrong", "doas"},
        {"/bin/true", "-", "secret", "sudo refused: Sorry, user anna is not allowed to execute"},
        {free, "-", "a\nb", "The password contains a line break, which sudo cannot read."},
        {"-", "permit anna", "secret",
         "doas did not run sftp-server without a password. velith can use doas only through a `permit "
         "nopass` rule, since doas reads passwords from a terminal. doas said: \"doas: Auth"},
        {"-", "-", "secret", "Neither sudo nor doas is installed on this host."},
    };

    for (const auto& [sudo, doas, password, outcome] : hosts) {
        SCOPED_TRACE(sudo + ", " + doas + ": " + outcome);
        const SshServer server;
        sudo == "-" ? server.hide("sudo") : server.allow_sudo(sudo);
        doas == "-" ? server.hide("doas") : server.allow_doas(doas);
        server.as_root("chmod 700 /root; touch /root/notes");
        const auto connection = sign_in(server);
        {
            const auto root = elevate(*connection, password);
            const auto found = root ? root->tool.name() : root.error().user_message();
            EXPECT_EQ(root ? found : found.substr(0, outcome.size()), outcome) << found;
            EXPECT_EQ(root.has_value(), outcome.size() == 4);
            if (root) {
                EXPECT_EQ(root->sftp->read_dir("/root").value().at(0).name, "notes");
                EXPECT_EQ(server.processes("sftp-server"), 1);
            }
        }
        EXPECT_TRUE(no_root_process_is_left(server));
    }
}

TEST(RootServer, CarriesEveryByteAndEndsWithItsLastFile) {
    const SshServer server;
    server.as_root("head -c 20000000 /dev/urandom >/root/data; chmod 600 /root/data");
    const auto connection = sign_in(server);
    {
        auto file = elevate(*connection, "secret").value().sftp->open("/root/data", OpenMode::read).value();
        std::string content;
        Bytes buffer(64 * 1024);
        while (const auto size = file.read(buffer).value())
            content += as_text(buffer).substr(0, size);
        EXPECT_TRUE(content == server.as_root("cat /root/data"));
    }
    EXPECT_TRUE(no_root_process_is_left(server));

    const auto root = elevate(*connection, "secret").value();
    root.sftp->close();
    EXPECT_TRUE(no_root_process_is_left(server));
}

TEST(RootServer, TellsWhatStoodInItsWay) {
    const SshServer server;
    const auto connection = sign_in(server);
    const ElevationTool sudo{"/usr/bin/sudo", SftpElevationMethod::Sudo};
    for (const auto& prompt : {std::optional<PasswordPrompt>(), {{"PROMPT", SecureString("secret")}}})
        EXPECT_EQ(start_sftp(*connection, "sleep 1000", sudo, prompt, 200ms).error(),
                  ElevationError(Kind::TimedOut, "", "sudo"));

    server.as_root("echo 'echo Welcome' >/home/anna/.bashrc");
    EXPECT_EQ(elevate(*connection, "secret").error(), ElevationError(Kind::UnexpectedOutput, "Welcome"));

    server.as_root("rm /home/anna/.bashrc");
    server.hide("/usr/lib/openssh/sftp-server");
    EXPECT_EQ(elevate(*connection, "secret").error().kind, Kind::NoSftpServer);
}

TEST(RootServer, IsNotRefusedByALineThatDrops) {
    SshServer server;
    const auto connection = sign_in(server);
    const tasks::Task cut([&](const std::stop_token&) {
        EXPECT_TRUE(comes_true([&] { return server.processes("sleep") == 1; }));
        server.kill();
    });
    const ElevationTool sudo{"/usr/bin/sudo", SftpElevationMethod::Sudo};
    EXPECT_EQ(start_sftp(*connection, "sleep 1000", sudo).error().kind, Kind::Channel);
}

TEST(ManyScripts, TakeTurnsOnTheChannelsThatTheServerGives) {
    for (const auto* config : {"MaxSessions 10", "MaxSessions 2"}) {
        const SshServer server(config);
        const auto connection = sign_in(server);
        const auto root = elevate(*connection, "secret").value();
        std::vector<tasks::Task> scripts;
        for (int i = 0; i < 24; ++i)
            scripts.emplace_back([&](const std::stop_token&) {
                const auto others =
                    run_script(*connection, nullptr, "touch $$; sleep 0.05; ls | wc -l; rm $$", probe_limits);
                ASSERT_TRUE(others) << config << ": " << others.error().user_message();
                EXPECT_LE(std::stoi(*others), 6);
            });
        for (auto& script : scripts)
            script.wait();
    }
}

} // namespace
} // namespace velith::sftp::elevation
