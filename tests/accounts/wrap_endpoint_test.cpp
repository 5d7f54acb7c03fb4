/*
 * Checks which server is asked for the wrapped key, given the recorded server, the sign-in origin,
 * the token issuers and a self-hosted address. Each row names the expected base address, to which
 * the test adds the fixed path.
 */
#include "accounts/server_dek_wrap.h"

#include <gtest/gtest.h>

namespace velith::accounts {
namespace {

TEST(WrapEndpoint, IsAtTheServerThatTheAccountIsAt) {
    using enum cache::RecordedServer::Kind;
    using Text = std::optional<std::string>;

    const struct {
        cache::RecordedServer server;
        Text auth_origin;
        std::vector<std::string> issuers;
        Text selfhosted_url;
        std::string base; // empty where there is no way to ask
    } rows[] = {
        {{self_hosted, "https://own/path//"}, "https://a", {"https://b"}, "https://c", "https://own/path"},
        {{cloud}, "https://cloud", {"https://b"}, "https://c", "https://cloud"},
        {{cloud}, {}, {"https://b"}, {}, ""},
        {{local_vault}, "https://a", {"https://b"}, {}, ""},
        {{unrecorded}, {}, {"https://b"}, "https://c", "https://b"},
        {{unrecorded}, {}, {"https://b"}, "https://b:443/path/", "https://b:443/path"},
        {{unrecorded}, {}, {"https://b", "https://c"}, "https://c", ""},
        {{unrecorded}, {}, {}, "https://c", ""},
    };

    for (const auto& row : rows) {
        const auto url = wrap_endpoint(row.server, row.auth_origin, row.issuers, row.selfhosted_url);
        EXPECT_EQ(url.value_or(""), row.base.empty() ? "" : row.base + "/api/encryption/data") << &row - rows;
    }
}

} // namespace
} // namespace velith::accounts
