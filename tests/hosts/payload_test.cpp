/*
 * Checks how a host's JSON payload is parsed, written back and summed up, and how a server's own
 * words about its system are cleaned. Many of the tests start from one small accepted payload and
 * change a single member, so a failure points at that member. A parsed host is then compared
 * through the text it serializes to, through its metadata, or through the error that the parser
 * gave.
 */
#include "hosts/payload.h"

#include <gtest/gtest.h>

namespace velith::hosts {
namespace {

// Written without spaces, so that least.substr(1), which lacks the opening brace, can be joined to
// a text that already opened an object and ends in a comma.
const std::string least =
    R"({"authType":"none","createdAt":-1,"host":"10.0.0.5","name":"web","port":22,"username":"root"})";

// The least payload with one member in place of its own, or added; absent when the JSON is empty.
std::string with(std::string_view key, std::string_view value_json) {
    auto payload = json::parse(least).value();
    // An empty text is no JSON value, so it can stand for absence without hiding a case: the empty
    // JSON string is given as two quote characters.
    if (value_json.empty())
        payload.object()->erase(key);
    else
        (*payload.object())[key] = json::parse(value_json).value();
    return json::write(payload);
}

std::string error_of(std::string_view payload) {
    // An accepted payload gives an empty text, so a row that expects an error also fails when the
    // parser lets the payload through.
    const auto host = parse_ssh_host_payload(payload);
    return host ? "" : host.error().display();
}

// A teammate can write such a payload. Copying its members one by one would take many minutes.
TEST(HostPayload, KeepsVeryManyUnknownMembers) {
    constexpr std::size_t count = 200'000;
    std::string payload = "{";
    // The keys are distinct numbers, so none replaces another and the size of extra must match
    // exactly.
    for (std::size_t i = 0; i < count; ++i)
        payload += "\"" + std::to_string(i) + "\":0,";
    // The required members come last, from least. They are known to the parser and don't count as
    // extra.
    EXPECT_EQ(parse_ssh_host_payload(payload + least.substr(1)).value().extra.size(), count);
}

// A teammate can write this too, and comparing each id with all others would take as long.
TEST(HostPayload, KeepsVeryManyJumpHosts) {
    constexpr std::size_t count = 200'000;
    // The list already holds "0" and the loop adds it once more, so 200,001 entries name 200,000
    // hosts and the repeated one must go.
    std::string payload = R"({"jumpHostIds":["0")";
    for (std::size_t i = 0; i < count; ++i)
        payload += ",\"" + std::to_string(i) + "\"";
    EXPECT_EQ(parse_ssh_host_payload(payload + "]," + least.substr(1)).value().jumpHostIds.size(), count);
}

// Lists lose just the entries that don't fit, as ["x",1,null,"y"] becomes ["x","y"], while a value
// of a wholly different shape, such as tags given as "x", is kept as it came. A schemaVersion that
// is no 32-bit integer falls back to 1: 2147483648 is one too large, and 2.0 counts as a fraction.
TEST(HostPayload, ReadsWhatOtherProgramsWrite) {
    // What is written back under the key; "-" when nothing is.
    const struct {
        const char *key, *given, *kept;
    } rows[] = {
        {"password", R"("pä")", R"("pä")"},
        {"password", "5", "5"},
        {"sshKeyId", R"("")", R"("")"},
        {"identityId", "[]", "[]"},
        {"tags", R"(["x",1,null,"y"])", R"(["x","y"])"},
        {"tags", "[]", "[]"},
        {"tags", R"("x")", R"("x")"},
        {"notes", R"("  ")", R"("  ")"},
        {"jumpHostIds", R"([" a ","a","",7,"b","b "])", R"(["a","b"])"},
        {"jumpHostIds", R"("a")", R"("a")"},
        {"portForwards", R"([{"to":{"b":2,"a":18446744073709551615}},5,"x"])",
         R"([{"to":{"a":18446744073709551615,"b":2}}])"},
        {"portForwards", R"("later")", R"("later")"},
        {"icon", R"("os:debian-12")", R"("os:debian-12")"},
        {"icon", R"({"newer":true})", R"({"newer":true})"},
        {"os", R"({"id":" Debian ","name":3,"more":1})", R"({"id":"debian"})"},
        {"os", R"({"id":"a b"})", R"({"id":"a b"})"},
        {"schemaVersion", "2", "2"},
        {"schemaVersion", "2147483648", "1"},
        {"schemaVersion", "2.0", "1"},
        {"passwordLength", "3", "-"},
        {"id", R"("other")", R"("other")"},
        {"x", R"({"c":1.5,"b":[null]})", R"({"b":[null],"c":1.5})"},
    };

    for (const auto& [key, given, kept] : rows) {
        const auto host = parse_ssh_host_payload(with(key, given));
        // The host is dereferenced next, so a refused payload has to end the test here.
        ASSERT_TRUE(host) << key << ": " << given;
        const auto text = serialize_ssh_host(*host);
        // The parsed text is held in a variable because member points into it.
        const auto written = json::parse(text.view()).value();
        const auto* member = written.find(key);
        EXPECT_EQ(member ? json::write(*member) : "-", kept) << key << ": " << given;
        // Cleaning must be finished after one pass: reading the written text and writing it again
        // may not change a byte.
        EXPECT_EQ(serialize_ssh_host(parse_ssh_host_payload(text.view()).value()).view(), text.view());
    }
}

// The keys come out sorted. Some absent members, such as notes, are written as null and
// schemaVersion as 1, while others, such as icon and jumpHostIds, are left out.
TEST(HostPayload, WritesItsMembersInOrder) {
    EXPECT_EQ(serialize_ssh_host(parse_ssh_host_payload(least).value()).view(),
              R"({"authType":"none","createdAt":-1,"fido2KeyId":null,"host":"10.0.0.5","identityId":null,)"
              R"("name":"web","notes":null,"password":null,"port":22,"schemaVersion":1,)"
              R"("serverFingerprint":null,"sshKeyId":null,"tags":null,"username":"root"})");
}

// A required member of the wrong type or range is reported just like an absent one. The createdAt
// row with 9223372036854775808 is one above the largest signed 64-bit number. authType has
// messages of its own, in which an absent member counts as null.
TEST(HostPayload, IsNoHostWithoutWhatItNeeds) {
    const struct {
        const char *key, *given, *error;
    } rows[] = {
        {"name", "", "Missing required field: name"},
        {"host", "5", "Missing required field: host"},
        {"port", R"("22")", "Missing required field: port"},
        {"port", "22.0", "Missing required field: port"},
        {"port", "-1", "Missing required field: port"},
        {"port", "65558", "Missing required field: port"}, // 22, cut to 16 bits
        {"username", "null", "Missing required field: username"},
        {"createdAt", "1.5", "Missing required field: createdAt"},
        {"createdAt", "9223372036854775808", "Missing required field: createdAt"},
        {"authType", R"("Password")",
         "Invalid vault payload: Invalid authType: unknown variant `Password`, expected one of `password`, "
         "`publicKey`, `identity`, `fido2Key`, `none`"},
        {"authType", "",
         "Invalid vault payload: Invalid authType: invalid type: null, expected string or map"},
    };

    for (const auto& [key, given, error] : rows)
        EXPECT_EQ(error_of(with(key, given)), error) << key << ": " << given;
    // This is valid JSON but no object, so it fails at the first required member and not as broken
    // JSON.
    EXPECT_EQ(error_of("[1]"), "Missing required field: name");
    // The rest of the message comes from the JSON parser, so only the start is compared.
    EXPECT_TRUE(error_of("{").starts_with("Invalid vault payload: Invalid JSON payload: "));
}

TEST(HostPayload, IsSummedUpWithoutSecrets) {
    // In UTF-8 this password has three bytes but two characters, and passwordLength is expected to
    // be 2.
    auto host = parse_ssh_host_payload(with("password", R"("pä")")).value();
    // These three are set only to show that they don't turn up in the metadata.
    host.notes = "secret";
    host.serverFingerprint = "SHA256:x";
    host.extra["secret"] = 1;
    const std::string start =
        R"({"id":"h1","name":"web","host":"10.0.0.5","port":22,"username":"root","authType":"none",)";
    // The digest is asked for at each use, because the host is changed between the two
    // comparisons. The test fixes its place in the text, not its value.
    const auto end = [&] { return R"(,"loginDigest":")" + host.login_digest() + "\"}"; };
    EXPECT_EQ(json::to_text(host.to_metadata("h1")), start + R"("createdAt":-1,"passwordLength":2)" + end());

    // Without a password, passwordLength has to vanish rather than become 0.
    host.password.reset();
    host.sshKeyId = "k1";
    // A list that is set but empty is written as [], unlike unset tags, which the first text
    // leaves out.
    host.tags.emplace();
    host.jumpHostIds = {"h2"};
    host.portForwards = {json::Object{{"a", 1}}};
    host.icon = "a";
    host.os = DetectedOs{.id = "debian"};
    EXPECT_EQ(json::to_text(host.to_metadata("h1")),
              start +
                  R"("sshKeyId":"k1","tags":[],"jumpHostIds":["h2"],"portForwards":[{"a":1}],)"
                  R"("icon":"a","os":{"id":"debian"},"createdAt":-1)" +
                  end());
}

TEST(DetectedSystem, IsCleanWhateverTheServerSays) {
    const std::string letters(100, 'a');

    // Ids are trimmed and put in lower case before they are judged: 32 letters and a space pass,
    // 33 letters are refused rather than cut. An inner space, a colon or a letter outside ASCII
    // refuses the whole id.
    const struct {
        std::string text;
        std::optional<std::string> id;
    } ids[] = {
        {" Ubuntu ", "ubuntu"},
        {"", {}},
        {"  ", {}},
        {letters.substr(0, 32) + " ", letters.substr(0, 32)},
        {letters.substr(0, 33), {}},
        {"opensuse leap", {}},
        {"a:b", {}},
        {"é", {}},
    };

    for (const auto& [text, id] : ids)
        EXPECT_EQ(clean_os_id(text), id) << text;

    // The bytes c2 85 are one control character in UTF-8, so both have to go. The literal is split
    // because the c after it would otherwise be read as part of the hex escape.
    EXPECT_EQ(clean_os_text("a\tb\n\xc2\x85"
                            "c "),
              "abc");
    // Unlike an id, a text that is too long is cut, here to 96 characters.
    EXPECT_EQ(clean_os_text(letters), letters.substr(0, 96));
    // The cut comes before the trimming: of the first 96 characters ten are spaces, which leaves
    // 86 letters.
    EXPECT_EQ(clean_os_text(std::string(10, ' ') + letters), letters.substr(0, 86));
    EXPECT_EQ(clean_os_text(" \x01 "), std::nullopt);

    // Only an object can describe a system; a bare list gives nothing.
    EXPECT_EQ(DetectedOs::from_value(json::Array{"debian"}), std::nullopt);
    // The name consists of one control character, so nothing is left of it and it ends up unset,
    // not empty.
    EXPECT_EQ(DetectedOs::cleaned({.id = "Debian", .name = "\x7f", .version = " 12 "}),
              (DetectedOs{.id = "debian", .version = "12"}));
}

} // namespace
} // namespace velith::hosts
