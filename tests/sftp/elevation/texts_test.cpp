#include "sftp/elevation/outcome.h"
#include "sftp/elevation/probe.h"
#include "sftp/elevation/shell_script.h"
#include "support/command.h"
#include "utils/json.h"

#include <gtest/gtest.h>
#include <regex>

namespace velith::sftp::elevation {
namespace {

using namespace std::string_literals;
using Kind = ElevationError::Kind;

TEST(ElevationErrors, QuoteTheHostOnlyWhenItSaidSomething) {
    const std::string doas =
        "doas did not run sftp-server without a password. velith can use doas only through a "
        "`permit nopass` rule, since doas reads passwords from a terminal.";
    const std::pair<ElevationError, std::string> cases[] = {
        {{Kind::NoTool}, "Neither sudo nor doas is installed on this host."},
        {{Kind::DoasNeedsPassword}, doas},
        {{Kind::DoasNeedsPassword, "no"}, doas + " doas said: \"no\""},
        {{Kind::Refused, "", "sudo"}, "sudo exited without running the command."},
        {{Kind::Refused, "no", "sudo"}, "sudo refused: no"},
        {{Kind::TimedOut, "", "doas"}, "doas did not answer within 30 seconds."},
        {{Kind::TimedOut, "{}", "doas"}, "doas did not answer within 30 seconds. It printed: \"{}\""},
        {{Kind::ShellFailed}, "The remote shell did not run the command."},
        {{Kind::ShellFailed, "no"}, "The remote shell did not run the command: no"},
        {{Kind::Channel, "Whole"}, "Whole"},
        {{.kind = Kind::ScriptTimedOut, .limit = 3600},
         "The remote command did not finish within 3600 seconds and was stopped."},
        {{.kind = Kind::OutputTooLarge, .limit = 1500},
         "The remote command printed more than 1 KiB and was stopped."},
    };
    for (const auto& [error, text] : cases) {
        EXPECT_EQ(elevation_message(elevation_error(error)), text);
        EXPECT_EQ(script_error("delete", false, error).display(), "IO error: " + text);
    }
    EXPECT_EQ(elevation_message(AppError::NotFound("SFTP session s")), "SFTP session s not found.");
}

TEST(ElevationOutcome, NamesItsStatusFirst) {
    EXPECT_EQ(json::to_text(SftpElevationOutcome(PasswordRequired())), R"({"status":"passwordRequired"})");
    EXPECT_EQ(json::to_text(SftpElevationOutcome(WrongPassword())), R"({"status":"wrongPassword"})");
    const SftpSessionInfo info{
        "s", "/", "h", "u", 22, SftpPrivilegeMode::Elevated, {SftpElevationMethod::Doas}};
    EXPECT_EQ(json::to_text(SftpElevationOutcome(Elevated{info})),
              R"({"status":"elevated","session":{"sessionId":"s","remoteHome":"/","hostname":"h",)"
              R"("username":"u","port":22,"privilegeMode":"elevated","elevatedVia":"doas"}})");
}

TEST(CommandLines, QuoteAnythingAsOneWord) {
    for (const auto* value : {"", "it's", "''", "a b\n$(id) `id` \\ \" * ; -x"})
        EXPECT_EQ(support::output_of("printf '[%s]' " + posix_quote(value)), "["s + value + "]");
}

TEST(CommandLines, TakePasswordsOfOneLine) {
    for (const auto* password : {"", "a b\t'"})
        EXPECT_TRUE(check_sendable(SecureString(password)));
    for (const auto& password : {"a\n"s, "a\rb"s, "a\0b"s})
        EXPECT_EQ(check_sendable(SecureString(password)).error().kind, Kind::UnsendablePassword);
}

TEST(CommandLines, HaveNewMarkersEveryTime) {
    EXPECT_TRUE(std::regex_match(nonce("READY"), std::regex("VELITH_READY_[0-9a-f]{24}")));
    EXPECT_TRUE(std::regex_match(random_shell_token("X"), std::regex("__VELITH_X_[0-9a-f_]{36}__")));
    EXPECT_NE(nonce("READY"), nonce("READY"));
    EXPECT_NE(random_shell_token("X"), random_shell_token("X"));
}

TEST(HostProbes, TakeOnlyPlainAbsolutePaths) {
    const std::pair<std::string, HostProbe> cases[] = {
        {"doas=/d\r\r\nsudo=/a=b\r\nsftp-server=/s s", {"/a=b", "/d", "/s s"}},
        {"Welcome\nsudo=sudo\nsudo=/first\nsudo=/second\n", {"/first"}},
        {"sudo=\nsudo=/a'b\nsudo=/a\\b\nsudo=/a\tb\nsudo=/a\u0085b\nsudo= /a\n", {}},
        {"SUDO=/a\nsudo =/a\n sudo=/a\nsu=/a\n", {}},
    };
    for (const auto& [output, probe] : cases)
        EXPECT_EQ(parse_probe(output), probe) << output;
    EXPECT_EQ(cases[0].second.tools(), (std::vector<ElevationTool>{{"/a=b", SftpElevationMethod::Sudo},
                                                                   {"/d", SftpElevationMethod::Doas}}));
    EXPECT_TRUE(HostProbe{.sftp_server = "/s"}.tools().empty());
}

TEST(ScriptEnds, AreReadBehindTheLastTag) {
    const std::pair<std::string, Result<std::string, AppError>> cases[] = {
        {" a\n\n\nT:0\n", "a"},
        {"T:1\nT: +3", Fail(IoError::other("T:1"))},
        {"T:-2147483648", Fail(IoError::other("Remote command failed while running chmod."))},
        {"a", Fail(AppError::Internal("Missing remote exit marker while running chmod."))},
    };
    for (const auto& [output, end] : cases)
        EXPECT_EQ(result_of_script(output, "T:", "chmod"), end) << output;
    for (const auto* output : {"T:", "T:0 more", "T:+-1", "T:2147483648"})
        EXPECT_EQ(result_of_script(output, "T:", "chmod"),
                  Fail(AppError::Internal("Invalid remote exit status for chmod.")));
}

} // namespace
} // namespace velith::sftp::elevation
