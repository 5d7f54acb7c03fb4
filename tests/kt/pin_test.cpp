/*
 * Settles which transparency log an account is held to. A cloud's log comes from the trust list, a
 * self-hosted server's from the first usable announcement, which is then kept in a kt_pin row, and
 * a local vault has none. The tests ask through the commands and compare JSON replies, so expected
 * strings carry their own quotes. The server record, sessions and rows set beforehand decide the
 * answer.
 */
#include "keychain/account_secrets.h"
#include "support/keyring.h"
#include "support/people_commands.h"

namespace velith::kt {
namespace {

using namespace test;

class LogPins : public PeopleCommandsTest {
  protected:
    LogPins() { sign_in(ann_); }

    std::string announce(const json::Value& log) {
        return ask("km_kt_pin_self_hosted", {{"userId", "ann"}, {"announced", log}}).text;
    }

    static json::Object log(const std::string& domain, const std::string& key) {
        return {{"domain", domain}, {"vrfPublicKey", key}};
    }

    std::string is_pinned() { return ask("km_kt_log_pinned", {{"userId", "ann"}}).text; }

    support::MemoryKeyring keyring_;
    const Person ann_{"ann"};
    const std::string key_ = std::string(64, 'a');
    const cache::ServerConfig self_hosted_{"https://own.example", "standalone", "https://own.example"};
};

TEST_F(LogPins, KeepTheFirstLogThatASelfHostedServerNames) {
    record(ann_, self_hosted_);
    // Not an object, no key, a domain of one label, a key of 66 digits: none of these uses up the
    // first pin, so the good log below is still "pinned".
    for (const json::Value& unusable : json::Array{nullptr, "text", json::Object{{"domain", "kt.example"}},
                                                   log("example", key_), log("kt.example", key_ + "aa")})
        EXPECT_EQ(announce(unusable), R"("off")");
    EXPECT_EQ(is_pinned(), "false");

    EXPECT_EQ(announce(log(" KT.Example ", std::string(64, 'A'))), R"("pinned")");
    EXPECT_EQ(announce(log("kt.example", key_)), R"("same")");
    // Once pinned, a log is not replaced, and an announcement of null does not remove it.
    for (const json::Value& other :
         json::Array{nullptr, log("kt.example", std::string(64, 'b')), log("x.example", key_)})
        EXPECT_EQ(announce(other), R"("kept")");
    EXPECT_EQ(rows("kt_"), "kt_pin:ann=" + key_ + ":kt.example");
    EXPECT_EQ(is_pinned(), "true");

    // No domain, a key of 63 digits and an upper-case domain. A damaged pin is an error, for
    // treating it as absent would let the next announcement take its place.
    for (const auto& damaged : {key_, key_.substr(1) + ":kt.example", key_ + ":KT.example"}) {
        set_row("kt_pin:ann", damaged);
        EXPECT_EQ(is_pinned(), R"("Cache operation failed.")");
        EXPECT_EQ(announce(log("kt.example", key_)), R"("Cache operation failed.")");
    }
}

TEST_F(LogPins, AreNoneForALocalVault) {
    add_local_vault(ann_);
    EXPECT_EQ(announce(log("kt.example", key_)), R"("notSelfHosted")");
    EXPECT_EQ(rows("kt_"), "");
    set_row("kt_pin:ann", key_ + ":kt.example");
    EXPECT_EQ(is_pinned(), "false");
    const json::Object audit{
        {"userId", "ann"}, {"encryptedX25519PrivateKey", ""}, {"x25519PrivateKeyNonce", ""}};
    EXPECT_EQ(ask("km_kt_self_audit", audit).text, R"({"outcome":"notChecked"})");
    EXPECT_EQ(ask("km_kt_promise_audit", {{"userId", "ann"}, {"person", "bob"}}).text,
              R"([{"outcome":"notChecked"}])");
}

TEST_F(LogPins, ComeFromTheBuildForACloud) {
    record(ann_, {cloud, "cloud"});
    EXPECT_EQ(is_pinned(), "true");
    EXPECT_EQ(announce(log("kt.example", key_)), R"("notSelfHosted")");
    // A listed cloud with an empty key is an error, while a cloud that is not listed just has no
    // log.
    trust_.cloud_logs[0].vrfPublicKey = "";
    EXPECT_EQ(is_pinned(), R"("This build of velith does not know its cloud's key transparency log")");
    record(ann_, {"https://other.example", "cloud"});
    EXPECT_EQ(is_pinned(), "false");
}

TEST_F(LogPins, FollowTheOnlySessionOfAnAccountWithoutARecord) {
    const std::string unknown = R"("velith does not know this account's server yet; sign in to it again")";
    EXPECT_EQ(is_pinned(), unknown);
    keychain::store_session_token("ann", SecureString("t"), cloud).value();
    EXPECT_EQ(is_pinned(), "true");
    // Two sessions with different servers leave the account's server open, so the answer returns
    // to unknown until a pin row settles it.
    keychain::store_session_token("ann", SecureString("t"), "https://own.example").value();
    EXPECT_EQ(is_pinned(), unknown);
    set_row("kt_pin:ann", key_ + ":kt.example");
    EXPECT_EQ(is_pinned(), "true");
}

TEST(KtDomains, AreLowerCaseNamesWithRoomForAnEpoch) {
    // The longest accepted name here has 63 + 1 + 56 = 120 characters; one more is refused. A
    // label of 64 fails on its own limit.
    const std::string label(63, 'a');
    for (const std::string& name :
         {std::string("a.bc"), std::string("a-1.b.cd"), label + "." + label.substr(7)})
        EXPECT_TRUE(pin::is_kt_domain(name)) << name;
    for (const std::string& name :
         std::vector<std::string>{"", "ab", ".a.bc", "a.bc.", "a..bc", "A.bc", "-a.bc", "a-.bc", "a.b",
                                  "a.b1", "a.b-c", "a_b.cd", label + "a.bc", label + "." + label.substr(6)})
        EXPECT_FALSE(pin::is_kt_domain(name)) << name;
}

} // namespace
} // namespace velith::kt
