#include "ssh/tunnel/forward_spec.h"
#include "ssh/tunnel/listen.h"

#include <gtest/gtest.h>

namespace velith::ssh::tunnel {
namespace {

ForwardSpec forward(const std::string& id = "f", std::uint16_t port = 8080) {
    return {id, std::nullopt, port, "db", 5432};
}

std::string error_of(const Result<void, std::string>& result) {
    return result ? "" : result.error();
}

TEST(ForwardSpec, IsChecked) {
    const std::string bad_id = "A forward has an id velith does not accept.";
    const std::string bad_host = "The destination must be a host name or an IP address, without spaces.";
    const std::string bad_name = "A forward's name may have at most 80 characters and no line breaks.";

    const struct {
        std::function<void(ForwardSpec&)> change;
        std::string error;
    } rows[] = {
        {[](auto& f) { f.id = std::string(64, 'a'); }, ""},
        {[](auto& f) { f.id = std::string(65, 'a'); }, bad_id},
        {[](auto& f) { f.id = ""; }, bad_id},
        {[](auto& f) { f.id = "a.b"; }, bad_id},
        {[](auto& f) { f.localPort = 0; }, "The local port must be between 1 and 65535."},
        {[](auto& f) { f.targetPort = 0; }, "The destination port must be between 1 and 65535."},
        {[](auto& f) { f.targetHost = "fe80::1"; }, ""},
        {[](auto& f) { f.targetHost = "db_1.internal"; }, ""},
        {[](auto& f) { f.targetHost = "[fe80::1]"; }, bad_host},
        {[](auto& f) { f.targetHost = std::string(254, 'a'); }, bad_host},
        {[](auto& f) { f.name = ""; }, ""},
        {[](auto& f) {
             f.name = "";
             for (int i = 0; i < 80; ++i)
                 *f.name += "ü";
         },
         ""},
        {[](auto& f) { f.name = std::string(81, 'a'); }, bad_name},
        {[](auto& f) { f.name = "a\nb"; }, bad_name},
    };

    for (const auto& [change, error] : rows) {
        auto changed = forward();
        change(changed);
        EXPECT_EQ(error_of(changed.check()), error) << changed.id << changed.targetHost;
    }
}

TEST(ForwardSpec, IsCheckedBesideOthers) {
    std::vector<ForwardSpec> many;
    for (std::uint16_t i = 1; i <= 32; ++i)
        many.push_back(forward("f" + std::to_string(i), i));
    EXPECT_EQ(error_of(check_request(many)), "");
    many.push_back(forward("", 1));
    EXPECT_EQ(error_of(check_request(many)), "A host can forward at most 32 ports at once.");
    EXPECT_EQ(error_of(check_request(std::vector{forward("a"), forward("a")})),
              "Two forwards have the same id.");
    EXPECT_EQ(error_of(check_request(std::vector{forward("a"), forward("b")})),
              "Local port 8080 is listed twice. Each forward needs a port of its own.");
}

TEST(ForwardSpec, IsReadFromAHostsRules) {
    const std::string rest = R"("id":"f","localPort":8080,"targetHost":" db ","targetPort":5432})";
    const auto read = [](const std::string& rule) { return local_rule(json::parse(rule).value()); };
    EXPECT_EQ(read("{" + rest), forward());
    EXPECT_EQ(read(R"({"kind":"local",)" + rest), forward());
    EXPECT_EQ(read(R"({"kind":"remote",)" + rest), std::nullopt);
    EXPECT_EQ(read(R"({"kind":1,)" + rest), std::nullopt);
    EXPECT_EQ(read(R"({"name":" x ",)" + rest)->name, "x");
    EXPECT_EQ(read(R"({"name":")" + std::string(81, 'a') + "\"," + rest), forward());
    for (const char* port : {"0", "-1", "65536", "1.5", "\"1\"", "null"})
        EXPECT_EQ(
            read(R"({"id":"f","targetHost":"db","targetPort":1,"localPort":)" + std::string(port) + "}"),
            std::nullopt);
    EXPECT_EQ(read("[]"), std::nullopt);
}

TEST(ChannelError, IsWordedForTheUser) {
    using Kind = ConnectionError::Kind;

    const struct {
        ConnectionError error;
        std::string text;
    } rows[] = {
        {{Kind::refused, "x", 1}, "The server does not allow port forwarding (AllowTcpForwarding)."},
        {{Kind::refused, "x", 2}, "The server could not connect to [::1]:80. Is anything listening there?"},
        {{Kind::refused, "x", 3}, "The server does not support port forwarding."},
        {{Kind::refused, "x", 4}, "The server is out of resources for another connection."},
        {{Kind::refused, " no\x1b ", 9}, "The server refused the connection to [::1]:80 (no)."},
        {{Kind::refused, "\n", 9}, "The server refused the connection to [::1]:80."},
        {{Kind::timed_out, "x"}, "The server did not answer in time when asked to connect to [::1]:80."},
        {{Kind::lost, "gone"}, "The connection to the server failed: gone"},
    };

    const ForwardSpec to_v6{"f", {}, 1, "::1", 80};
    for (const auto& [error, text] : rows)
        EXPECT_EQ(describe_channel_error(error, to_v6.destination()), text);
}

} // namespace
} // namespace velith::ssh::tunnel
