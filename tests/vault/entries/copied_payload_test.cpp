/*
 * Checks how adapt_payload rewrites an opened payload for a copy: ids are mapped, titles marked
 * and a host's credentials left out. Each row gives a payload, the members that ask for the
 * change, and the expected text. A payload that needs no change yields no new text at all.
 */
#include "vault/entries/copied_payload.h"

#include <gtest/gtest.h>
#include <regex>

namespace velith::vault {
namespace {

TEST(CopiedPayload, IsAsTheCopyIsWanted) {
    // k1 is both the key's id and a jump host's, so one mapping has to reach both places. The 3
    // shows what becomes of a list item that is no id.
    const std::string host =
        R"({"name":"n","authType":"publicKey","password":"p","passwordLength":1,"sshKeyId":"k1",)"
        R"("fido2KeyId":null,"identityId":"i1","jumpHostIds":["h1","k1",3]})";
    const std::string as_it_was; // byte for byte
    const std::string host_only = "Cannot leave credentials out of this host: ";

    // Even the style "keep" writes the payload anew, with sorted members. With onlyMappedIds an
    // unmapped key is removed and authType becomes "none". A title already marked isn't marked
    // twice, copyTitleStyle goes before prefixWithCopy, and a label that is no text leaves the
    // mark to the name. Leaving out the password takes its length along. Only for a host whose
    // credentials must go is an unreadable payload an error.
    const struct {
        std::string payload, members, copy;
    } rows[] = {
        {host, "", as_it_was},
        {host, R"("idMappings":{},"prefixWithCopy":false,"dropHostCredentials":[])", as_it_was},
        {R"({"b":{"d":1,"c":2},"a":3})", R"("copyTitleStyle":"keep")", R"({"a":3,"b":{"c":2,"d":1}})"},

        {host, R"("idMappings":{"k1":"k2","i2":"i3"})",
         R"({"authType":"publicKey","fido2KeyId":null,"identityId":"i1","jumpHostIds":["h1","k2",3],"name":"n",)"
         R"("password":"p","passwordLength":1,"sshKeyId":"k2"})"},
        {host, R"("idMappings":{"i1":"i2","h1":"h2"},"onlyMappedIds":true)",
         R"({"authType":"none","fido2KeyId":null,"identityId":"i2","jumpHostIds":["h2","<new>"],"name":"n",)"
         R"("password":"p","passwordLength":1})"},
        {R"({"label":"L","sshKeyId":"k1","username":"u"})", R"("idMappings":{},"onlyMappedIds":true)",
         R"({"label":"L","username":"u"})"},

        {R"({"label":"L"})", R"("prefixWithCopy":true)", R"({"label":"Copy of L"})"},
        {R"({"label":"Copy of L"})", R"("copyTitleStyle":"copyOf")", R"({"label":"Copy of L"})"},
        {R"({"label":"L"})", R"("copyTitleStyle":"copySuffix","prefixWithCopy":true)",
         R"-({"label":"L (copy)"})-"},
        {R"-({"label":"L (copy)"})-", R"("copyTitleStyle":"copySuffix")", R"-({"label":"L (copy)"})-"},
        {R"({"label":1,"name":"N"})", R"("copyTitleStyle":"copyOf")", R"({"label":1,"name":"Copy of N"})"},
        {R"({"label":1,"name":"N"})", R"("newTitle":"X","copyTitleStyle":"copyOf")",
         R"({"label":"X","name":"N"})"},
        {R"({"x":1})", R"("newTitle":"X")", R"({"x":1})"},

        {host, R"("entryType":"ssh-host","dropHostCredentials":["key"])",
         R"({"authType":"none","identityId":"i1","jumpHostIds":["h1","k1",3],"name":"n","password":"p",)"
         R"("passwordLength":1})"},
        {host, R"("entryType":"ssh-host","dropHostCredentials":["password","identity"])",
         R"({"authType":"publicKey","fido2KeyId":null,"jumpHostIds":["h1","k1",3],"name":"n","sshKeyId":"k1"})"},
        {host, R"("entryType":"identity","dropHostCredentials":["key"])", as_it_was},
        {"[1]", R"("entryType":"ssh-host","dropHostCredentials":["key"])",
         host_only + "payload is not a JSON object"},
        {"?", R"("entryType":"ssh-host","dropHostCredentials":["key"])", host_only + "payload is not JSON"},
        {"[1]", R"("newTitle":"X")", as_it_was},
        {"?", R"("newTitle":"X")", as_it_was},
        {"{\"label\":\"\xff\"}", R"("newTitle":"X")", as_it_was},
    };

    for (const auto& [payload, members, copy] : rows) {
        // The members that the input requires are left empty, as only the row's own members matter
        // here.
        const auto input = json::read<ReencryptEntryInput>(
            R"({"encryptedCek":"","cekNonce":"","encryptedPayload":"","payloadNonce":"","payloadAad":"",)"
            R"("sourceEntryId":"","newEntryId":"","expectedUserId":"")" +
            (members.empty() ? "" : "," + members) + "}");
        ASSERT_TRUE(input) << input.error();
        const auto adapted = adapt_payload(payload, *input);
        // A new text, no change and an error all become one string to compare.
        const auto text = adapted ? adapted->value_or("").reveal() : adapted.error().user_message();
        // New ids differ from run to run, so anything in the form of a UUID is replaced before
        // comparing.
        EXPECT_EQ(std::regex_replace(text, std::regex("[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}"), "<new>"),
                  copy)
            << payload << " with " << members;
    }
}

} // namespace
} // namespace velith::vault
