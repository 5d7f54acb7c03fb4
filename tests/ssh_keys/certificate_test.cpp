#include "peers.h"
#include "ssh_keys/certificate.h"
#include "utils/base64.h"
#include "utils/json.h"

#include <fmt/core.h>

namespace velith::ssh::keys {
namespace {

using namespace test;

class Certificates : public testing::Test {
  protected:
    Certificates() {
        output_of(fmt::format("ssh-keygen -q -t ed25519 -N '' -f {}", authority));
        output_of(fmt::format("ssh-keygen -q -t ed25519 -C user -N '' -f {}", key));
    }

    std::string sign(const std::string& options) const {
        output_of(fmt::format("ssh-keygen -q -s {} {} {}.pub", authority, options, key));
        return *read_file(key + "-cert.pub");
    }

    support::TemporaryFolder folder;
    std::string authority = folder / "authority";
    std::string key = folder / "key";
};

TEST_F(Certificates, AreRead) {
    const auto user = parse_certificate(sign("-I 'my id' -n alice,bob -z 18446744073709551615"));
    ASSERT_TRUE(user) << user.error();
    EXPECT_EQ(json::to_text(*user),
              R"({"certType":"user","serial":"18446744073709551615","keyId":"my id",)"
              R"("principals":["alice","bob"],"validAfter":0,"validBefore":18446744073709551615,)"
              R"("criticalOptions":{},"extensions":["permit-X11-forwarding","permit-agent-forwarding",)"
              R"("permit-port-forwarding","permit-pty","permit-user-rc"],"signingKeyFingerprint":")" +
                  fingerprint_by_ssh_keygen(authority) + R"(","signingKeyAlgorithm":"ssh-ed25519"})");

    const auto limited =
        parse_certificate(sign("-I x -O clear -O force-command='ls -l' -O verify-required -O permit-pty"));
    ASSERT_TRUE(limited) << limited.error();
    EXPECT_EQ(limited->criticalOptions,
              (std::map<std::string, std::string>{{"force-command", "ls -l"}, {"verify-required", ""}}));
    EXPECT_EQ(limited->extensions, std::vector<std::string>{"permit-pty"});
    EXPECT_EQ(parse_certificate(sign("-I x -h"))->certType, "host");
}

TEST_F(Certificates, OfEveryKindOfKeyNameThatKey) {
    for (const std::string options : {"-t rsa -b 1024", "-t ecdsa -b 256", "-t ecdsa -b 521"}) {
        SCOPED_TRACE(options);
        output_of(fmt::format("rm {0} {0}.pub; ssh-keygen -q {1} -N '' -f {0}", key, options));
        const auto certificate = read_certificate(sign("-I x"));
        ASSERT_TRUE(certificate) << certificate.error();
        EXPECT_EQ(certificate->public_key.fingerprint(), fingerprint_by_ssh_keygen(key));
    }

    // OpenSSH 10 makes none of these any more, and people still have them.
    const auto dsa = read_certificate(
        "ssh-dss-cert-v01@openssh.com "
        "AAAAHHNzaC1kc3MtY2VydC12MDFAb3BlbnNzaC5jb20AAAAg0M1KPkYPm8zkjMcRU41lZ38R4oXZQc2wkajKEGWuzksAAACBAP"
        "W6Bz3e4PlAhaXsvVwRpg6Yg4LyJmgmfv6gksHr/AMEUl4cR8plpRoEjTZUM5TJDnjj1MXlDIMvB4WPr7B8YzdSRgPzFr16Ghhy"
        "QaVSdNjwp4z/82ON55H8LxHjyhtTTey9VARgUhbVTQC2rX8rz0BK7+ghaALq9PmZTXP5sX3RAAAAFQDJOIEAlh3nITE5c9GqG2"
        "DxaqQ6FwAAAIBVnihmJXbP+ohClPRdWuz/T/b4lxskIWNyeQQ92YWUR5bCqvnRdDlrWSXz1V5PETLuolgN8elRs835+MFRZpYO"
        "WUdDPEAPN3tOO90ASjPOSLcOx61YOFJowihNfguKv4CM7KlED34PjxDcsf+Sr3EqG6NswH95WYnnJmRdQun61QAAAIAoikGQcM"
        "POqdN+Lxh2cXgvqUrL8rb6DCKfBbb4Mg1ucIxCnbAko51v1RkMJyvnO3vVnHO/qNTOo2qzX1ELcWPDzSfS02ycztNuTX40gJkV"
        "OQmg9/7i7U3S1rTao7CrB/rWXPXO7FKyFh8TZtDsE/Gl7ir6fidHKOHDXOyFuQUqqwAAAAAAAAAAAAAAAQAAAAF4AAAAAAAAAA"
        "AAAAAA//////////8AAAAAAAAAAAAAAAAAAAAzAAAAC3NzaC1lZDI1NTE5AAAAICBIf5qsC1dMWJIlFb0OAEFM7DnPogue1igO"
        "Ee91S94tAAAAUwAAAAtzc2gtZWQyNTUxOQAAAEA1vHBGnVLvJRY2eKsEZA4xkThdsXWavDrIRhg9d6SRW49txg4HOfYgubNKI8"
        "dXeqgV5Ff3W25fORZuZtIvmLMJ");
    ASSERT_TRUE(dsa) << dsa.error();
    EXPECT_EQ(dsa->public_key.fingerprint(), "SHA256:eyQZ5hGSJB9GEU18XNuoo8ZBNkI0SldtaWH6cCMczEU");
}

TEST_F(Certificates, AreValidForTheirKeyAndTime) {
    struct At : Clock {
        explicit At(std::int64_t seconds) : seconds(seconds) {}

        std::int64_t utc_ms() const override { return seconds * 1000; }

        std::int64_t seconds;
    };

    const auto limited = sign("-I x -V 0x64:0xc8");
    const auto endless = sign("-I x");
    auto own = *read_file(key + ".pub");
    own.replace(own.find(" user"), 5, " another comment");
    const auto other = *read_file(authority + ".pub");

    const struct {
        const std::string& certificate;
        const std::string& key;
        std::int64_t now;
        bool matches, expired, early;
    } rows[] = {
        {limited, own, 99, true, false, true},      {limited, own, 100, true, false, false},
        {limited, own, 199, true, false, false},    {limited, own, 200, true, true, false},
        {limited, other, 150, false, false, false}, {endless, own, 1LL << 40, true, false, false},
        {limited, own, -5, true, false, true},
    };

    for (const auto& [certificate, public_key, now, matches, expired, early] : rows) {
        SCOPED_TRACE(now);
        const auto validation = validate_certificate(certificate, public_key, At(now));
        ASSERT_TRUE(validation) << validation.error();
        EXPECT_EQ(validation->matchesKey, matches);
        EXPECT_EQ(validation->isExpired, expired);
        EXPECT_EQ(validation->isNotYetValid, early);
        EXPECT_EQ(validation->valid, matches && !expired && !early);
    }
    EXPECT_EQ(validate_certificate(own, own).error(), "Failed to parse OpenSSH certificate");
    EXPECT_EQ(validate_certificate(endless, "x").error(), "Failed to parse public key");
}

TEST_F(Certificates, AreFoundBesideTheirKey) {
    EXPECT_FALSE(*find_companion_certificate(key));
    const auto text = sign("-I x");
    const auto found = find_companion_certificate(key);
    ASSERT_TRUE(found && *found);
    EXPECT_EQ((*found)->content, text);
    EXPECT_EQ((*found)->metadata.keyId, "x");

    const auto error = [&](std::string_view content) {
        EXPECT_TRUE(replace_file(key + "-cert.pub", content));
        return find_companion_certificate(key).error();
    };
    EXPECT_EQ(error("garbage"), "Failed to parse companion certificate: Failed to parse OpenSSH certificate");
    EXPECT_TRUE(error("\xff").starts_with("Failed to read certificate file: "));
    std::filesystem::create_directory(folder / "folder-cert.pub");
    EXPECT_EQ(find_companion_certificate(folder / "folder").error(),
              "Failed to read certificate file: Is a directory");
}

TEST_F(Certificates, SurviveDamage) {
    const auto whole = read_certificate(sign("-I x -n a"))->blob;
    const auto read = [](ByteView blob) {
        return read_certificate("ssh-ed25519-cert-v01@openssh.com " + base64::encode(blob));
    };
    ASSERT_TRUE(read(whole));
    for (std::size_t i = 0; i < whole.size(); ++i) {
        EXPECT_FALSE(read(ByteView(whole).first(i))) << i;
        auto changed = whole;
        changed[i] ^= 0xff;
        (void)read(changed);
    }
}

} // namespace
} // namespace velith::ssh::keys
