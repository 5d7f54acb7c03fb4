/*
 * Checks what an edit does to a stored host. Each row parses a stored payload, applies the update
 * and compares the whole serialized host, so a change to a member that the update didn't name
 * shows up too. A member of the update that doesn't fit is passed over by itself, and stored
 * values in an unknown form survive until a fitting edit replaces or clears them.
 */
#include "hosts/payload.h"
#include "hosts/updates.h"

#include <gtest/gtest.h>

namespace velith::hosts {
namespace {

// Every value is given as the page sends it, and expected as the record seals it.
TEST(HostUpdates, ChangeWhatFitsAndKeepTheRest) {
    // The stored and then texts name just what differs from the least payload, so {} means that
    // all optional members are unset. What clears a member depends on the member: password goes
    // with "" or null but ignores 5, whereas sshKeyId keeps "" as a value and is cleared by 5. A
    // list that had entries, none of which fits, clears tags, but a bare string leaves them alone.
    // createdAt, id, serverFingerprint and unknown members can't be set by an update at all.
    const struct {
        const char *stored, *update, *then;
    } rows[] = {
        {R"({"name":"web"})", R"({"name":""})", R"({"name":""})"},
        {R"({"name":"web"})", R"({"name":null})", R"({"name":"web"})"},
        {R"({"port":22})", R"({"port":2222})", R"({"port":2222})"},
        {R"({"port":22})", R"({"port":-1})", R"({"port":22})"},
        // The key that was seen at the old address says nothing of the new one.
        {R"({"serverFingerprint":"f"})", R"({"host":"h","port":2})", R"({"port":2})"},
        {R"({"serverFingerprint":"f"})", R"({"host":" H"})", R"({"host":" H","serverFingerprint":"f"})"},
        {R"({"port":22})", R"({"port":80.0})", R"({"port":22})"},
        {R"({"port":22})", R"({"port":65616})", R"({"port":22})"}, // 80, cut to 16 bits
        {R"({"authType":"password"})", R"({"authType":"none"})", R"({"authType":"none"})"},
        {R"({"authType":"none"})", R"({"authType":"Password"})", R"({"authType":"none"})"},
        {R"({"authType":"none"})", R"({"authType":1})", R"({"authType":"none"})"},
        {R"({"password":"old"})", R"({"password":"new"})", R"({"password":"new"})"},
        {R"({"password":"old"})", R"({"password":5})", R"({"password":"old"})"},
        {R"({"password":"old"})", R"({"password":""})", R"({"password":null})"},
        {R"({"password":"old"})", R"({"password":null})", R"({"password":null})"},
        {R"({"sshKeyId":"k"})", R"({"sshKeyId":""})", R"({"sshKeyId":""})"},
        {R"({"sshKeyId":"k"})", R"({"sshKeyId":5})", R"({"sshKeyId":null})"},
        {R"({"tags":["t"]})", R"({"tags":["a",1,"b"]})", R"({"tags":["a","b"]})"},
        {R"({"tags":["t"]})", R"({"tags":[1]})", R"({"tags":null})"},
        {R"({"tags":["t"]})", R"({"tags":"a"})", R"({"tags":["t"]})"},
        {R"({"notes":"n"})", R"({"notes":" x "})", R"({"notes":" x "})"},
        {R"({"notes":"n"})", R"({"notes":"   "})", R"({"notes":null})"},
        {R"({"notes":"n"})", R"({"notes":[]})", R"({"notes":"n"})"},
        {R"({"jumpHostIds":["j"]})", R"({"jumpHostIds":["b"," b "]})", R"({"jumpHostIds":["b"]})"},
        {R"({"jumpHostIds":["j"]})", R"({"jumpHostIds":null})", R"({})"},
        {R"({"jumpHostIds":["j"]})", R"({"jumpHostIds":"b"})", R"({"jumpHostIds":["j"]})"},
        {R"({"portForwards":"later"})", R"({"portForwards":[{"a":1},2]})", R"({"portForwards":[{"a":1}]})"},
        {R"({"portForwards":"later"})", R"({"portForwards":null})", R"({})"},
        {R"({"portForwards":"later"})", R"({"portForwards":5})", R"({"portForwards":"later"})"},
        {R"({"icon":"LATER"})", R"({"icon":"os:x"})", R"({"icon":"os:x"})"},
        {R"({"icon":"LATER"})", R"({"icon":""})", R"({})"},
        {R"({"icon":"os:x"})", R"({"icon":"OS"})", R"({"icon":"os:x"})"},
        {R"({"os":{"id":"/"}})", R"({"os":{"id":"Debian"}})", R"({"os":{"id":"debian"}})"},
        {R"({"os":{"id":"/"}})", R"({"os":null})", R"({})"},
        {R"({"os":{"id":"a"}})", R"({"os":{}})", R"({"os":{"id":"a"}})"},
        {R"({"notes":{"newer":1}})", R"({"port":2})", R"({"notes":{"newer":1},"port":2})"},
        {R"({"password":{"newer":1}})", R"({"password":null})", R"({})"},
        {R"({"password":{"newer":1}})", R"({"password":5})", R"({"password":{"newer":1}})"},
        {R"({"jumpHostIds":"newer"})", R"({"jumpHostIds":[]})", R"({})"},
        {R"({"serverFingerprint":["newer"]})", R"({"port":2})", R"({"port":2})"},
        {R"({"createdAt":1})", R"({"createdAt":2,"serverFingerprint":"f","id":"i","x":1})",
         R"({"createdAt":1})"},
        {R"({"x":1})", R"([{"name":"new"}])", R"({"x":1})"},
    };

    // The fingerprint rows rest on host "h" and port 1. Port 2 is a new address and drops the
    // fingerprint, while " H" counts as the same host, since case and outer spaces are ignored in
    // the comparison, and is still stored as typed.
    const std::string least =
        R"({"authType":"none","createdAt":1,"fido2KeyId":null,"host":"h","identityId":null,)"
        R"("name":"n","notes":null,"password":null,"port":1,"schemaVersion":1,)"
        R"("serverFingerprint":null,"sshKeyId":null,"tags":null,"username":"u"})";
    const auto payload = [&](const char* members) {
        auto value = json::parse(least).value();
        for (const auto& [key, member] : *json::parse(members)->object())
            (*value.object())[key] = member;
        // Members that least lacks, such as icon, are added out of order, and the comparison is by
        // text, so the keys have to be sorted as the serializer writes them.
        value.sort();
        return json::write(value);
    };

    for (const auto& [stored, update, then] : rows) {
        // Parsed anew for each row, so that no edit carries over into the next one.
        auto host = parse_ssh_host_payload(payload(stored)).value();
        apply_host_updates(host, json::parse(update).value());
        EXPECT_EQ(serialize_ssh_host(host).view(), payload(then)) << stored << " with " << update;
    }

    // The host stays loaded between two edits.
    auto host = parse_ssh_host_payload(payload(R"({"tags":"newer"})")).value();
    // The first edit replaces tags that couldn't be read, and the second empties them. The result
    // has to be null: the unreadable text from loading must not come back once a fitting edit has
    // replaced it.
    for (const auto* update : {R"({"tags":["a"]})", R"({"tags":[]})"})
        apply_host_updates(host, json::parse(update).value());
    EXPECT_EQ(serialize_ssh_host(host).view(), payload("{}"));
}

} // namespace
} // namespace velith::hosts
