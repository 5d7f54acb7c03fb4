/*
 * Calls the proxy's fetch, socket and device commands by name with JSON arguments, against HTTP
 * servers and scripted WebSocket peers that the tests run themselves. The fixture registers the
 * commands, gives them a window with an outbox, and stores its own server's URL as the configured
 * backend, so requests go there until a test chooses another. Tests judge by what a command
 * returns, by the requests a server kept, by what the vault holds, and by the messages found in
 * the page's outbox. Session, vault and settings carry over from call to call, so the order of
 * steps within a test matters.
 */
#include "accounts/commands/calls.h"
#include "cache/account_registry/registry.h"
#include "crypto/ed25519.h"
#include "keychain/account_secrets.h"
#include "proxy/commands/commands.h"
#include "proxy/ws_registry.h"
#include "shell/window_link.h"
#include "support/comes_true.h"
#include "support/http_server.h"
#include "support/keys.h"
#include "support/scripted_peer.h"
#include "support/written_log.h"

#include <regex>

namespace velith::cloud_proxy {
namespace {

using namespace std::chrono_literals;
using json::Object;
using support::Line;
using support::ScriptedPeer;
using Texts = std::vector<std::string>;

const std::string not_the_backend =
    "URL not allowed: self-hosted requests must target the configured backend";

// Answers by path, and keeps what it was asked.
class Server {
  public:
    // A second answer for the same path replaces the first. The head is the status and may go on
    // with further header lines, but must not end in a line break, since the format adds it:
    // ("/p", "{}", "401 No") becomes "HTTP/1.1 401 No", "Content-Length: 2", an empty line and
    // "{}".
    void answer(const std::string& path, const std::string& body, const std::string& head = "200 OK") {
        const std::lock_guard lock(mutex_);
        answers_[path] = fmt::format("HTTP/1.1 {}\r\nContent-Length: {}\r\n\r\n{}", head, body.size(), body);
    }

    // The token stands both in the header and in the body, so that a test notices if either way
    // lets it through to the page.
    void sign_in_with(const std::string& token) {
        answer("/api/auth/opaque/login/finish", R"({"user":{"id":"u1"},"token":")" + token + "\"}",
               "200 OK\r\nSet-Auth-Token: " + token);
    }

    // Returns a copy made under the lock, since the handler may still be adding requests.
    Texts requests() {
        const std::lock_guard lock(mutex_);
        return requests_;
    }

    std::string url(std::string_view path = "") const { return server_.url(path); }

  private:
    std::mutex mutex_;
    std::map<std::string, std::string> answers_;
    Texts requests_;
    // Declared last on purpose: the mutex and both containers exist before the first request can
    // arrive, and they are still there while the server is being destroyed.
    test::HttpServer server_{[this](const std::string& request, const test::HttpServer::Send& send) {
        const std::lock_guard lock(mutex_);
        requests_.push_back(request);
        // Cuts the path out of the request line: in "GET /api/hosts HTTP/1.1" the path begins at 4
        // and the next space is at 14, which leaves "/api/hosts". A query stays part of the key.
        const auto from = request.find(' ') + 1;
        const auto answer = answers_.find(request.substr(from, request.find(' ', from) - from));
        // A path without an answer gets an empty 204, so a test that looks only at what was sent
        // needs no setup.
        send(answer == answers_.end() ? "HTTP/1.1 204 No Content\r\n\r\n" : answer->second);
        return true;
    }};
};

class ProxyCommands : public accounts::AccountCommands {
  protected:
    ProxyCommands() {
        register_fetch_commands(commands_);
        register_socket_commands(commands_);
        register_device_commands(commands_, 1min);
        // Ties the sockets to the session: a reset closes those owned by the epoch that the change
        // names. The test that switches accounts with open sockets depends on this step.
        scope_.on_reset(key_manager::ResetStep::web_sockets,
                        [this](auto& change) { sockets_.close_all_for_owner(change.epoch); });
        page_->label = "main";
        // The callback does nothing because heard() polls the outbox itself.
        page_->outbox = std::make_shared<shell::Outbox>([] {});
        // The window below is made with the same number 1. A test replaces the page by beginning
        // load 2.
        page_->outbox->begin_load(1);
        *page_->report.lock() = shell::WindowReport();
        window_ = shell::Window(page_, 1);
        choose(server_.url());
    }

    // The answer's JSON, or the text of the refusal.
    std::string ask(const std::string& name, const Object& arguments) {
        // A refusal is a JSON string and loses its quotes here. An object, a number or null cannot
        // be read as a string and stays as it was written, which is why a command without a result
        // compares equal to "null" and a socket id to "1".
        const auto answer = call(name, json::write(arguments));
        return json::read<std::string>(answer).value_or(answer);
    }

    // The changes overwrite the defaults or add to them, so {"userId", nullptr} sends a null user
    // and not a missing one.
    std::string fetch(const std::string& url, const Object& changes = {},
                      const std::string& name = "selfhosted_fetch") {
        Object arguments{{"url", url}, {"method", "get"}, {"headers", Object()}, {"userId", "u1"}};
        for (const auto& [key, value] : changes)
            arguments[key] = value;
        return ask(name, arguments);
    }

    // A failed assertion ends only this helper; the calling test goes on with the old choice.
    void choose(const std::string& url) {
        ASSERT_TRUE(app_.stores().open("settings.local.json"));
        ASSERT_TRUE(app_.stores().set("settings.local.json", "selfHostedUrl", url));
    }

    // Logs in at the given server and returns what the page would see. The server has to be chosen
    // first, since a login anywhere but at the configured backend is refused, and it stays chosen
    // afterwards.
    std::string mint(Server& server, const std::string& token) {
        server.sign_in_with(token);
        choose(server.url());
        return fetch(server.url("/api/auth/opaque/login/finish"), {{"method", "POST"}});
    }

    std::string record(const std::string& url) {
        return ask("accounts_record", {{"userId", "u1"},
                                       {"authUrl", url},
                                       {"serverMode", "standalone"},
                                       {"selfHostedUrl", url},
                                       {"profile", Object{{"email", "a@b.c"}}}});
    }

    // The origins at which the vault holds a session for u1, read afresh on each call. An empty
    // list means that no token was kept.
    static Texts issuers() { return keychain::read_vault()->session_issuers("u1"); }

    // Stores the token directly instead of logging in, so the server sees no request and a test
    // can count from zero. The origin must be that of the server used later, because tokens are
    // looked up by user and origin.
    void sign_in_at(const std::string& origin) {
        ASSERT_TRUE(keychain::store_session_token("u1", SecureString("T1"), origin));
        sign_in("u1");
    }

    // The user is a JSON value so that a test can also pass null.
    std::string open(const std::string& url, const json::Value& user_id = "u1") {
        return ask("ws_proxy_open", {{"url", url}, {"userId", user_id}, {"onMessage", "__CHANNEL__:7"}});
    }

    // The messages of a channel up to its end.
    std::string heard() {
        // Collects scripts until one carries the end mark. Scripts once taken do not come again,
        // so a second call hears only what came after the first.
        std::string scripts, messages;
        EXPECT_TRUE(support::comes_true([&] {
            scripts += page_->outbox->next_script().value_or("").view();
            return scripts.contains(R"("end":true)");
        }));
        // A message sits as the last member of an object inside a single-quoted literal. From
        // "message":{"type":"open"}}' the group takes {"type":"open"} and leaves the outer brace,
        // which the pattern demands before the quote.
        const std::regex message(R"("message":(\{[^']*)\}')");
        for (std::sregex_iterator at(scripts.begin(), scripts.end(), message), end; at != end; ++at)
            messages += (*at)[1];
        return messages;
    }

    Server server_;
    // This initializer runs before the constructor's body, so the registry is in the app by the
    // time the commands and the reset step are registered.
    ws_proxy::Registry& sockets_ = app_.manage<ws_proxy::Registry>();
    std::shared_ptr<shell::WindowLink> page_ = std::make_shared<shell::WindowLink>();
};

// The page gets a handle in place of the token, while the token itself is kept for u1 and added to
// later requests for that user.
TEST_F(ProxyCommands, KeepAMintedTokenFromThePageAndSendItLater) {
    const support::WrittenLog log;
    EXPECT_EQ(fetch(server_.url("/api/hosts")),
              "Not signed in: /api/hosts is not available before the vault of user u1 is unlocked");
    const auto answer = mint(server_, "Secret1");
    // The length 38 is the one the server sent for the body with "Secret1". It is handed on
    // unchanged although the handle makes the body longer. The body is also written anew, with
    // "token" before "user".
    EXPECT_TRUE(std::regex_match(
        answer, std::regex(R"(\{"status":200,"headers":\{"content-length":"38"\},"body":"\{\\"token\\":)"
                           R"(\\"velith-session:[0-9a-f]{32}\\",\\"user\\":\{\\"id\\":\\"u1\\"\}\}"\})")))
        << answer;
    fetch(server_.url("/api/auth/get-session"));
    // A null user sends the request without a token, even though one is stored for u1.
    fetch(server_.url("/api/auth/get-session"), {{"userId", nullptr}});
    mint(server_, "Secret2");
    Texts bearers;
    for (const auto& request : server_.requests())
        bearers.push_back(request.contains("\r\nAuthorization: Bearer Secret1\r\n") ? "Secret1"
                          : request.contains("Authorization")                       ? "another"
                                                                                    : "");
    // Four requests arrived: the login, the two session requests and the second login. The very
    // first fetch was refused before it was sent, and the second login went out without the stored
    // token.
    EXPECT_EQ(bearers, Texts({"", "Secret1", "", ""}));
    EXPECT_EQ(log.count("Secret1"), 0);
}

TEST_F(ProxyCommands, SendNothingThatTheyRefuse) {
    const auto url = server_.url("/api/auth/get-session");
    const auto with_header = [](const char* name, const char* value) {
        return Object{{"headers", Object{{name, value}}}};
    };
    Server other;
    // The fetches run while the table is built, and braces fix their order from top to bottom. So
    // the last row can turn the page into a detached window without touching the rows above it.
    // The first row shows that neither case nor a trailing space hides the Authorization header.
    const std::pair<std::string, std::string> rows[] = {
        {fetch(url, with_header("AUTHORIZATION ", "x")),
         "selfhosted_fetch does not accept a caller-supplied Authorization header"},
        {fetch("https://api.velith.invalid/", with_header("Authorization", "x"), "cloud_fetch"),
         "A proxied request does not take a caller-supplied Authorization header"},
        {fetch(other.url("/api/auth/get-session")), not_the_backend},
        {fetch(url, {}, "cloud_fetch"),
         "URL not allowed: cloud requests must target an velith API host (HTTPS) or localhost"},
        {fetch(url, {{"method", "GET "}}), "Invalid method: invalid HTTP method"},
        {fetch(url, with_header("X", "a\r\nb: c")), "Request failed: invalid header X"},
        {fetch(url + "?" + std::string(9'000'000, 'a')).substr(0, 16), "Request failed: "},
        {(page_->label = "detached-1", fetch(url, {{"method", "put"}})),
         "Not available in a detached window: PUT " + url},
    };
    for (const auto& [answer, refusal] : rows)
        EXPECT_EQ(answer, refusal);
    // The refusals alone would not show that nothing had gone out before them.
    EXPECT_EQ(server_.requests().size() + other.requests().size(), 0);
}

// What the page gets is stripped of credentials and is valid text, whatever the server sent.
TEST_F(ProxyCommands, HandOnAnswersAsTextWithoutCredentials) {
    Server other;
    // This server is not the chosen backend, but a plain GET of /api/health is let through as a
    // probe.
    other.answer(
        "/api/health", R"({"userId":"u1","sessionToken":"T"})",
        "302 Found\r\nLocation: /b\r\nSet-Cookie: a\r\nSet-Auth-Token: T\r\nX-A: 1\r\nx-a: 2\r\nX-B: é");
    // The redirect is handed on and not followed, and its Location, the cookie and the token
    // header are left out. Of the repeated x-a the last value stays, and a value that is not ASCII
    // becomes empty. The session token is cut from the body, so its 34 bytes shrink while the
    // header still says 34.
    EXPECT_EQ(
        fetch(other.url("/api/health"), {{"persistBodyToken", true}}),
        R"({"status":302,"headers":{"content-length":"34","x-a":"2","x-b":""},"body":"{\"userId\":\"u1\"}"})");
    // Even with persistBodyToken set, a probe leaves no session in the vault.
    EXPECT_EQ(issuers(), Texts());
    server_.answer("/api/account", "a\xff");
    // The byte 0xff is not valid UTF-8 and becomes the replacement character.
    EXPECT_TRUE(fetch(server_.url("/api/account")).ends_with(R"("body":"a�"})"));
}

// The timeout covers the whole answer and not the pause between two pieces. One byte every 10 ms
// would take about 10 seconds for the promised 1000, and a limit on silence would not end it, but
// the 3000 ms do.
TEST_F(ProxyCommands, EndAnAnswerThatComesWithoutEnd) {
    std::atomic<int> left = 1000;
    const test::HttpServer dripping([&](const std::string&, const test::HttpServer::Send& send) {
        send("HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\n");
        for (; left > 0; --left, std::this_thread::sleep_for(10ms))
            send("a");
        return false;
    });
    const auto answer = fetch(dripping.url("/api/health"), {{"timeout", 3000}});
    // A rest above zero proves that the fetch gave up before the server was done. Setting it to
    // zero also ends the sending loop, which would otherwise run on for seconds.
    EXPECT_GT(left.exchange(0), 0);
    EXPECT_TRUE(answer.starts_with("Failed to read response: ")) << answer;
}

TEST_F(ProxyCommands, ReachTheCloudOfATestBuildOnThisMachine) {
    // For an app with this identifier cloud_fetch accepts a URL on this machine, which it refuses
    // for the fixture's app in the test of refusals above.
    auto app = shell::App::without_windows({.identifier = "com.morbask.velith.test"});
    // This app is separate from app_, so it needs its own key state, unlocked for u1.
    app.manage<key_manager::KeyManagerState>(scope_).lock()->set_session(test::vault_key(), "u1", 1);
    ASSERT_TRUE(keychain::store_session_token("u1", SecureString("T1"), server_.url()));
    const auto arguments = json::write(Object{{"url", server_.url("/api/hosts/1")},
                                              {"method", "put"},
                                              {"headers", Object()},
                                              {"body", "{ }"},
                                              {"userId", "u1"}});
    EXPECT_TRUE(commands_.run(*commands_.find("cloud_fetch"), "cloud_fetch", app, window_, arguments).ok);
    const auto request = server_.requests().at(0);
    // The method is put in upper case, but the body goes out byte for byte, with the space between
    // its braces.
    EXPECT_TRUE(request.starts_with("PUT /api/hosts/1 ") && request.contains("Bearer T1") &&
                request.ends_with("\n{ }"));
}

TEST_F(ProxyCommands, ARecordedAccountStaysWithItsServer) {
    Server other;
    mint(other, "T0");
    mint(server_, "T1");
    // As long as the account is not recorded, a login at another server replaces the issuer of the
    // earlier one.
    EXPECT_EQ(issuers(), Texts{server_.url()});
    sign_in("u1");
    EXPECT_EQ(record(server_.url()), "null");
    // mint() has just put the other server into the settings, yet it is refused: for a signed-in,
    // recorded account the server of the record counts.
    EXPECT_EQ(mint(other, "T2"), not_the_backend);
    keys_.lock()->clear_session_keeping({});
    // Without a session the login itself goes through again, but its token is not kept, so the
    // recorded server stays the only issuer.
    EXPECT_TRUE(mint(other, "T2").starts_with(R"({"status":200)"));
    EXPECT_EQ(issuers(), Texts{server_.url()});
}

// A vault that is not yet tied to a server may change servers until the account is recorded; a
// login elsewhere in between does not stand in the way.
TEST_F(ProxyCommands, ALocalVaultMovesToTheChosenServerAlsoAfterATryAtAnother) {
    add_vault("u1");
    Server first;
    // With a vault on this device, an answer that names u1 is not enough while that vault is
    // locked, so this token is dropped.
    mint(first, "T0");
    EXPECT_EQ(issuers(), Texts()) << "while it is locked";
    sign_in("u1");
    mint(first, "T1");
    EXPECT_EQ(issuers(), Texts{first.url()});
    mint(server_, "T2");
    EXPECT_EQ(record(server_.url()), "null");
}

TEST_F(ProxyCommands, PinThePermitKeyOfTheAccountAlone) {
    sign_in_at(server_.url());
    // A real public key in the form in which a server would send it, derived from the test key as
    // seed.
    const auto key = base64::encode(crypto::SigningKey(test::vault_key().as_array()).public_key());
    // The first three rows each break one condition: the permit names another user, the key is too
    // short ("AAAA" is 3 bytes, not 32), or the status is an error. The row that pins comes last,
    // because a pinned key would remain in the slot and spoil the rows after it.
    const std::tuple<std::string, std::string, std::string, bool> rows[] = {{"u2", key, "200 OK", false},
                                                                            {"u1", "AAAA", "200 OK", false},
                                                                            {"u1", key, "400 No", false},
                                                                            {"u1", key, "200 OK", true}};
    for (const auto& [user_id, given, status, pinned] : rows) {
        server_.answer(
            "/p",
            json::write(Object{{"offlinePermit", Object{{"userId", user_id}, {"signingPublicKey", given}}}}),
            status);
        fetch(server_.url("/p"));
        EXPECT_EQ(keychain::read_vault()
                      ->slot(keychain::SlotOwner::Server(server_.url()), "u1")
                      ->permit_key.value_or(""),
                  pinned ? key : "");
    }
}

// Attestation takes two requests: one fetches a challenge, the other returns it signed with the
// device's key. The cases follow the order of the checks.
TEST_F(ProxyCommands, ProveTheDeviceWithASignedChallenge) {
    const auto attest = [&](const std::string& url, const char* user_id = "u1") {
        return ask("device_attest", {{"server", url}, {"expectedUserId", user_id}});
    };
    EXPECT_EQ(attest("x"), "No account is signed in");
    sign_in_at(server_.url());
    // The server "x" is no URL at all, yet the account is complained of first.
    EXPECT_EQ(attest("x", "u2"), "Another account is signed in");
    EXPECT_EQ(attest("http://127.0.0.1:1"), "Not a server of the signed-in account");
    server_.answer("/api/devices/challenge", "{}", "401 No");
    // A failed challenge ends the proof with the server's status, and its body "{}" is not handed
    // on.
    EXPECT_EQ(attest(server_.url()), R"({"status":401,"body":null})");
    server_.answer("/api/devices/challenge", R"({"challenge":1})");
    EXPECT_TRUE(attest(server_.url()).starts_with("Not a device challenge: "));

    // Unknown members beside the challenge are ignored.
    server_.answer("/api/devices/challenge", R"({"challenge":"c1","more":1})");
    server_.answer("/api/devices/attest", R"({"recorded": true})", "201 Created");
    // Slashes at the end of the server's URL do no harm, and the answer's JSON is written anew
    // without its space.
    EXPECT_EQ(attest(server_.url("//")), R"({"status":201,"body":{"recorded":true}})");
    // Three requests for a challenge and one proof: the early refusals sent nothing, and neither
    // of the two bad challenges was followed by a proof.
    ASSERT_EQ(server_.requests().size(), 4);
    const auto request = server_.requests().back();
    std::smatch proof;
    ASSERT_TRUE(
        std::regex_search(request, proof,
                          std::regex(R"re(Bearer T1[^{]*\{"challenge":"c1","name":"velith on Linux",)re"
                                     R"re("platform":"Linux","publicKey":"(.*)","signature":"(.*)"\}$)re")))
        << request;
    // The signature covers a fixed label, a line break and the challenge, not the challenge alone.
    // It is checked with the public key from the same request.
    EXPECT_TRUE(
        crypto::verify_signature(*crypto::as_fixed<crypto::PublicKey>(*base64::decode(proof.str(1))),
                                 as_bytes("velith-device-attest/v1\nc1"),
                                 *crypto::as_fixed<crypto::Signature>(*base64::decode(proof.str(2)))));
}

TEST_F(ProxyCommands, EndAnAnswerThatHasNoEnd) {
    server_.answer("/api/version", "[\"\x01\"]"); // no JSON, and seven times as long for the page
    EXPECT_TRUE(fetch(server_.url("/api/version"), {{"userId", nullptr}}).ends_with(R"("body":""})"));
    // Without a Content-Length the size shows only while reading. The pieces are 1 MiB each, so
    // 128 of them exactly fill the fetch limit of 134217728 bytes and the 129th exceeds it; the
    // 1048576 bytes of a device answer are exceeded by the second.
    const test::HttpServer endless([piece = std::string(1 << 20, ' ')](auto&, const auto& send) {
        send("HTTP/1.1 200 OK\r\n\r\n");
        for (int i = 0; i < 300; ++i)
            send(piece);
        return false;
    });
    choose(endless.url());
    sign_in_at(endless.url(""));
    EXPECT_EQ(fetch(endless.url()), "Failed to read response: the answer is longer than 134217728 bytes");
    EXPECT_EQ(ask("device_attest", {{"server", endless.url()}, {"expectedUserId", "u1"}}),
              "Failed to read response: the answer is longer than 1048576 bytes");
}

TEST_F(ProxyCommands, GiveUpAProofThatTakesTooLong) {
    // The test ends only when the request was really given up.
    const ScriptedPeer silent([](Line& line) { line.wait_for_end(); });
    sign_in_at(silent.url("http"));
    ASSERT_TRUE(cache::ensure_cache(device_));
    // Replaces the commands of the constructor, whose limit of one minute would make this test
    // wait that long.
    commands_ = {};
    register_device_commands(commands_, 300ms);
    EXPECT_EQ(ask("device_attest", {{"server", silent.url("http")}, {"expectedUserId", "u1"}}),
              "The server did not answer in time");
}

TEST_F(ProxyCommands, ASocketThatIsClosedAtOnceOpensFirstAndIsFreed) {
    const ScriptedPeer server([](Line& line) {
        line.upgrade();
        // The payload of a close frame is the code in two bytes, high byte first (0x0fa1 is 4001),
        // then the reason. The literal is split because "b" is a hex digit and would otherwise be
        // read as part of the escape before it.
        line.send(Line::close, "\x0f\xa1"
                               "bye");
        // The token goes out as the first message after the upgrade, even though the server has
        // already closed.
        EXPECT_EQ(line.receive(), Line::Frame(Line::text, R"({"type":"auth","token":"T1"})"));
        line.receive();
    });
    const auto url = server.url("ws") + "/ws";
    EXPECT_EQ(open(url, nullptr), "no user_id: cannot open a sync socket");
    EXPECT_EQ(open(url), "Account mismatch: the request is for user u1 but no account is signed in");
    sign_in_at(server.url("http"));
    EXPECT_EQ(open(server.url("http")), "Sync socket URL must use ws:// or wss://");
    EXPECT_EQ(
        open("wss://other/ws"),
        "URL not allowed: sync socket must target an velith API host or the configured self-hosted backend");
    // The scheme is accepted in upper case, and the token is looked up under the matching https
    // origin.
    EXPECT_EQ(open("WSS://api.velith.invalid/ws"),
              "no session token in vault for user u1 at https://api.velith.invalid");
    // Takes what the refused attempts left in the outbox, so that the next heard() does not stop
    // at their end mark.
    heard();

    // The refused attempts used up no id.
    EXPECT_EQ(open(url), "1");
    EXPECT_EQ(heard(), R"({"type":"open"}{"type":"closed","code":4001,"reason":"bye"})");
    EXPECT_EQ(ask("ws_proxy_send", {{"id", 1}, {"data", "x"}}), "no open WebSocket with id 1");
}

TEST_F(ProxyCommands, SocketsEndWithTheirPage) {
    const ScriptedPeer server([](Line& line) {
        // Reads the token and the test's empty messages until something other than text arrives,
        // then answers with a close.
        line.upgrade();
        while (line.receive().first == Line::text) {
        }
        line.send(Line::close);
    });
    sign_in_at(server.url("http"));
    EXPECT_EQ(open(server.url("ws")), "1");
    page_->outbox->begin_load(2);
    // The socket ends in the background, so the send is repeated until the id is gone. Until then
    // an empty message does no harm.
    EXPECT_TRUE(support::comes_true(
        [&] { return ask("ws_proxy_send", {{"id", 1}, {"data", ""}}) == "no open WebSocket with id 1"; }));
}

TEST_F(ProxyCommands, SocketsEndWithTheirAccountAndSayNothingOfIt) {
    std::atomic<int> closes = 0;
    std::atomic<bool> switches = false;
    const ScriptedPeer server([&](Line& line) {
        // Ends the session while the client is still waiting for the upgrade, which makes the
        // account change in the middle of ws_proxy_open.
        if (switches)
            keys_.lock()->clear_session_keeping({});
        line.upgrade();
        line.receive();
        auto frame = line.receive();
        if (frame.first == Line::text) {
            EXPECT_EQ(frame.second, "hello");
            frame = line.receive();
        }
        // Adds one only if the client ended with a proper close frame and did not just drop the
        // connection.
        closes += frame.first == Line::close;
        line.send(Line::close);
    });
    sign_in_at(server.url("http"));
    EXPECT_EQ(open(server.url("ws")), "1");
    EXPECT_EQ(ask("ws_proxy_send", {{"id", 1}, {"data", "hello"}}), "null");
    // Closing a socket that is already closed succeeds as well.
    EXPECT_EQ(ask("ws_proxy_close", {{"id", 1}}) + ask("ws_proxy_close", {{"id", 1}}), "nullnull");
    EXPECT_EQ(heard(), R"({"type":"open"})");

    EXPECT_EQ(open(server.url("ws")), "2");
    sign_in("u2");
    // The switch to u2 closes the socket, and the channel ends without a "closed" message.
    EXPECT_EQ(heard(), R"({"type":"open"})");
    EXPECT_EQ(ask("ws_proxy_send", {{"id", 2}, {"data", "x"}}), "no open WebSocket with id 2");

    sign_in("u1");
    switches = true;
    EXPECT_EQ(open(server.url("ws")),
              "The signed-in account changed while this operation was running; its result was discarded");
    // The discarded socket had not reported "open" to the page either.
    EXPECT_EQ(heard(), "");
    // One close each for the command, the switch of accounts and the discarded socket.
    EXPECT_TRUE(support::comes_true([&] { return closes == 3; }));
}

} // namespace
} // namespace velith::cloud_proxy
