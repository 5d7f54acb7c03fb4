/*
 * Checks the proxy's rules by calling them directly, with no server involved: where a request may
 * go, what a detached window may reach, when the token goes along, whose sessions an answer may
 * leave, and how handles stand in for tokens. Most tests walk through a table that puts the input
 * beside the expected outcome, and refusals are compared by their full text. Handles are
 * remembered between calls, so the order of steps in the last test matters.
 */
#include "proxy/http_proxy.h"
#include "proxy/session_handles.h"
#include "proxy/sessions.h"
#include "proxy/window_routes.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace velith::cloud_proxy {
namespace {

TEST(ProxyRules, OnlyAHealthProbeGoesToAnotherServer) {
    const std::string refused = "URL not allowed: self-hosted requests must target the configured backend";

    // A probe carries no headers and no body, so these are the defaults and a row names them only
    // to break that rule.
    const struct {
        std::string method, url, outcome;
        Headers headers = {};
        bool has_body = false;
    } rows[] = {
        {"POST", "https://OWN:443/x?y", "backend", {{"a", "b"}}, true},
        {"GET", "https://own:8443/api/hosts", refused},
        {"GET", "https://own@other/api/hosts", refused},
        {"HEAD", "https://other/api/health", "probe"},
        {"GET", "http://localhost:1/a/b-_1/api/health", "probe"},
        {"GET", "https://other/a/b/c/api/health", refused},
        {"GET", "https://other//api/health", refused},
        {"GET", "https://other/a%20b/api/health", refused},
        {"GET", "https://other/" + std::string(33, 'a') + "/api/health", refused},
        {"GET", "https://other/api/health?", refused},
        {"GET", "https://other/api/health#", refused},
        {"POST", "https://other/api/health", refused},
        {"GET", "https://other/api/health", refused, {{"a", "b"}}},
        {"GET", "https://other/api/health", refused, {}, true},
        {"GET", "http://other/api/health", "URL must use HTTPS, or HTTP with localhost/127.0.0.1 only"},
    };

    for (const auto& row : rows) {
        const auto target = http_proxy::classify_selfhosted_target(row.url, "https://own/", row.method,
                                                                   row.headers, row.has_body);
        // Folds the result into one text: the refusal, "backend" or "probe".
        EXPECT_EQ(!target                                  ? target.error()
                  : *target == http_proxy::Target::backend ? "backend"
                                                           : "probe",
                  row.outcome)
            << row.url;
    }
    // A lone self-hosted issuer can stand in when no server is configured. Two leave the choice
    // open, and the cloud's own host is not self-hosted, so both give nothing.
    EXPECT_EQ(http_proxy::single_selfhosted_issuer({"https://a"}, ""), "https://a");
    EXPECT_FALSE(http_proxy::single_selfhosted_issuer({"https://a", "https://b"}, ""));
    EXPECT_FALSE(http_proxy::single_selfhosted_issuer({"https://api.velith.invalid"}, ""));
}

TEST(ProxyRules, ADetachedWindowReadsAndChangesEntries) {
    // Reading is open except for barred paths, so GET /api/hostsx passes, while writing needs a
    // known collection, so POST /api/hostsx does not. Every "/api/" in the path counts: a second
    // one leading to auth bars the request. Empty segments, "..", percent escapes and a slash at
    // the end are refused, since such a path could be read in two ways.
    const std::tuple<const char*, const char*, bool> rows[] = {
        {"get", "/api/auth/get-session", true}, {"HEAD", "/api/auth/get-session", false},
        {"GET", "/api/auth/sign-out", false},   {"GET", "/api/account", false},
        {"GET", "/api/2fa/verify", false},      {"GET", "/api/teams/5/members", true},
        {"POST", "/api/teams", false},          {"HEAD", "/api/sync", false},
        {"PUT", "/base/api/hosts/7", true},     {"DELETE", "/api/vault/items/9", true},
        {"POST", "/api/hostsx", false},         {"GET", "/api/hostsx", true},
        {"POST", "/api/api/hosts", true},       {"POST", "/api/sync/api/hosts", false},
        {"GET", "/api/hosts/api/auth", false},  {"GET", "/api/hosts/", false},
        {"GET", "/api//hosts", false},          {"GET", "/api/%61uth", false},
        {"GET", "/api/hosts/../auth", false},   {"GET", "/health", false},
    };
    for (const auto& [method, path, allowed] : rows) {
        const auto url = std::string("https://own") + path;
        // The main window passes every row, so the refusals below come from the label alone.
        EXPECT_TRUE(check_window_route("main", method, url));
        const auto checked = check_window_route("detached-1", method, url);
        EXPECT_EQ(checked ? "" : checked.error(),
                  allowed ? "" : fmt::format("Not available in a detached window: {} {}", method, url));
    }
}

TEST(ProxyRules, TheTokenGoesOnlyWithRequestsOfItsAccount) {
    // An empty signed_in means that the vault is locked. Then the session check may still use the
    // stored token, a login goes out anonymously, and other account paths are refused. With
    // someone signed in, a request for another user is refused and one for no user is anonymous.
    const struct {
        UserId signed_in, requested;
        std::string path, outcome;
    } rows[] = {
        {"a", {}, "/api/hosts", "anonymous"},
        {"a", "a", "/api/hosts", "token"},
        {"a", "b", "/api/auth/get-session",
         "Account mismatch: the request is for user b but user a is signed in"},
        {{}, "a", "/api/auth/get-session?x", "token"},
        {{}, "a", "/api/auth/opaque/login/start", "anonymous"},
        {{},
         "a",
         "/api/account/",
         "Not signed in: /api/account/ is not available before the vault of user a is unlocked"},
    };

    for (const auto& row : rows) {
        const auto use = bearer_use(row.signed_in, row.requested, "https://own" + row.path);
        EXPECT_EQ(!use ? use.error() : *use == Bearer::anonymous ? "anonymous" : "token", row.outcome);
    }
}

TEST(ProxyRules, SessionsAreTakenForWhoeverTheAnswerNames) {
    const std::string in_body = R"({"userId":"b", "sessionToken":"B"})", without = R"({"userId":"b"})";

    // Every answer also has "H" in its token header. It belongs to the user under "user" in the
    // body, or, if the body names nobody, to the requested user, provided the token was sent
    // along. A token in the body counts only with persist_body_token. Someone else's session is
    // not taken while an account is signed in, yet a body token is removed in any case.
    const struct {
        SentRequest request;
        std::string body, sessions, left;
    } rows[] = {
        {{.requested = "x"}, R"({"user": {"id":"a"}})", "a=H ", R"({"user": {"id":"a"}})"},
        {{.requested = "a", .bearer_sent = true}, "<html>", "a=H ", "<html>"},
        {{.requested = "a"}, "{}", "", "{}"},
        {{.signed_in = "b"}, R"({"user":{"id":"a"}})", "", R"({"user":{"id":"a"}})"},
        {{}, in_body, "", without},
        {{.persist_body_token = true}, in_body, "b=B ", without},
        {{.signed_in = "a", .persist_body_token = true}, in_body, "", without},
    };

    for (const auto& row : rows) {
        ParsedResponse answer({200, {{"set-auth-token", "H"}}, row.body});
        std::string sessions;
        for (const auto& [user_id, token] : take_minted_sessions(answer, row.request))
            sessions += user_id + "=" + token.reveal() + " ";
        EXPECT_EQ(sessions, row.sessions) << row.body;
        // finish() uses the answer up, so it comes after the sessions were taken and shows what is
        // left for the page.
        EXPECT_EQ(std::move(answer).finish().body, row.left);
    }
}

TEST(ProxyRules, AHandleRevokesItsSessionAtItsServerAndNothingElse) {
    // Has the token of a one-entry session list replaced in place and returns what now stands
    // there.
    const auto handle_of = [](const std::string& token, const std::string& origin = "https://a") {
        json::Value list = json::Array{json::Object{{"userId", "u"}, {"token", token}}};
        replace_session_tokens(list, origin);
        return list.array()->front().find("token")->text()->reveal();
    };
    // Sends a handle as the body of a request and returns the resolved body or the refusal.
    const auto sent = [](const std::string& handle, const std::string& origin = "https://a",
                         const std::string& path = "/api/auth/revoke-session") {
        const auto body =
            resolve_session_handle(origin + path, origin, WipedString(R"({"token":")" + handle + "\"}"));
        return body ? (*body)->reveal() : body.error();
    };
    const auto handle = handle_of("T");
    // The prefix "velith-session:" has 15 characters and is followed by 32 hex digits.
    EXPECT_EQ(handle.size(), 47);
    EXPECT_EQ(handle_of("T"), handle);
    // Replacing twice changes nothing: a handle is recognised and does not get a handle of its
    // own.
    EXPECT_EQ(handle_of(handle), handle);
    EXPECT_NE(handle_of("T", "https://b"), handle);
    // Only tokens of sessions are replaced; this object has nothing that marks it as one.
    json::Value other = json::Object{{"token", "an invitation's"}};
    EXPECT_FALSE(replace_session_tokens(other, "https://a"));

    EXPECT_EQ(sent(handle), R"({"token":"T"})");
    // On other paths the body passes as it is, so the token behind a handle does not reach them.
    EXPECT_EQ(sent(handle, "https://a", "/api/hosts"), R"({"token":")" + handle + "\"}");
    EXPECT_EQ(sent(handle, "https://b"), "Unknown session");
    // The page must present a handle; even the right token itself is refused.
    EXPECT_EQ(sent("T"), "Unknown session");
    // The store of handles is bounded: 512 newer ones push out the first. This has to come last,
    // since the handle is useless afterwards.
    for (int i = 0; i < 512; ++i)
        handle_of(std::to_string(i));
    EXPECT_EQ(sent(handle), "Unknown session");
}

} // namespace
} // namespace velith::cloud_proxy
