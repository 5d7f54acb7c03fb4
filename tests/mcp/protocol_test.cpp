/*
 * Sends raw HTTP to a running server and compares status, headers and JSON with the exact text
 * expected. Each test gets a fresh server from the fixture, whose tool caller echoes, throws,
 * waits or returns a long text depending on the tool's name. Requests of the older protocol
 * versions first get a session id from initialize and send it back as a header. Those of
 * 2026-07-28 carry their version in _meta and in headers instead, and the last test covers them.
 * The tests between look at batches, at limits per client and at session ids this server never
 * gave out.
 */
#include "mcp/served.h"
#include "mcp/service.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>
#include <latch>

namespace velith::mcp {
namespace {

using namespace support;

// The parameters and the id go in as raw JSON, so a text id has to bring its own quotes, and a
// test can pass malformed parameters on purpose. Doubled braces are how fmt writes a single one.
std::string request(std::string_view method, std::string_view params = "{}", std::string_view id = "1") {
    return fmt::format(R"({{"jsonrpc":"2.0","id":{},"method":"{}","params":{}}})", id, method, params);
}

std::string result(std::string_view value, std::string_view id = "1") {
    return fmt::format(R"({{"jsonrpc":"2.0","id":{},"result":{}}})", id, value);
}

// The last argument lands inside the error object right behind the message, so it has to begin
// with a comma, as ,"data":{...} does.
std::string error(int code, std::string_view message, std::string_view id = "1", std::string_view more = "") {
    return fmt::format(R"({{"jsonrpc":"2.0","id":{},"error":{{"code":{},"message":"{}"{}}}}})", id, code,
                       message, more);
}

const std::string bad_call = error(-32602, "A tool call needs a name, and its arguments in an object");

class Protocol : public testing::Test {
  protected:
    RawResponse post(const std::string& headers, const std::string& body) {
        return round_trip(served_.port, http_request("POST /", headers, body));
    }

    // Gives the header for its requests.
    std::string new_session() {
        // Ends with a line break, so that a test can append further headers to it.
        return "Mcp-Session-Id: " + post("", request("initialize")).header("Mcp-Session-Id") + "\r\n";
    }

    // A tool tells its name and its arguments. "meet" returns only when two are there.
    ToolCaller call_ = [meeting = std::make_shared<std::latch>(2)](const std::string& name,
                                                                   const json::Value& arguments) {
        if (name == "throw")
            throw std::runtime_error("no");
        // The closure is copied along with the caller, and the shared pointer makes all copies
        // wait at one latch. A latch does not start again, so a fixture serves a single pair of
        // these calls.
        if (name == "meet")
            meeting->arrive_and_wait();
        if (name == "long")
            return ToolResult{std::string(1'000'000, 'x')};
        // For t with {"a":1} the text is t{"a":1}. A call without arguments shows up as bad{},
        // which proves that the tool then gets an empty object.
        return ToolResult{name + json::write(arguments), name == "bad"};
    };
    // Has to stay below call_, because members are initialised in the order of their declaration
    // and this one copies call_. The client's name is the Authorization header, or empty without
    // one, so tests pose as different clients by changing that header.
    Served served_{handler_for({[call = call_](const Head& head) {
                                    return Client{std::string(head.header("Authorization").value_or("")),
                                                  call};
                                },
                                {"s", "1.0", "Read."},
                                json::Array{"tool"}})};
};

TEST_F(Protocol, AgreesOnAVersion) {
    // A version that initialize knows comes back unchanged, and others get 2025-11-25. That holds
    // for 2026-07-28 too, which is served without a handshake but not agreed on here.
    for (const auto [asked, agreed] : {std::pair("2024-11-05", "2024-11-05"),
                                       {"2025-06-18", "2025-06-18"},
                                       {"2026-07-28", "2025-11-25"},
                                       {"1", "2025-11-25"}})
        EXPECT_EQ(
            post("", request("initialize", fmt::format(R"({{"protocolVersion":"{}"}})", asked))).brief(),
            "200 " +
                result(fmt::format(
                    R"({{"protocolVersion":"{}","capabilities":{{"tools":{{}}}},"serverInfo":{{"name":"s","version":"1.0"}},"instructions":"Read."}})",
                    agreed)));
}

TEST_F(Protocol, AnswersInASession) {
    const auto session = new_session();
    // The id is null even where the message has a usable one, as in the case with jsonrpc 1.0 and
    // id 1.
    const auto invalid = "400 " + error(-32600, "Invalid Request", "null");
    const auto too_many = "413 " + error(-32600, "The message has too many values", "null");
    const std::string notification = R"({"jsonrpc":"2.0","method":"notifications/cancelled"})";
    // The text is pasted into JSON as it is, so quotes in it must already be escaped: the echo of
    // {"a":1} is written t{\"a\":1}.
    const auto said = [](std::string text, std::string is_error = "false") {
        return R"({"content":[{"type":"text","text":")" + text + R"("}],"isError":)" + is_error + "}";
    };
    // A tool that reports failure still gives a result, with isError true, while one that throws
    // gives -32603 without its message. A batch may hold 100 messages, not 101. Commas inside a
    // string do not count as values, even after an escaped quote that a careless scan would take
    // for the string's end. Text that is no valid JSON, such as 30,000 opening brackets, gets 413
    // rather than a parse error, so the count comes before parsing. In the last batch both "meet"
    // calls must run at once, and the answers keep the order of the requests, with none for the
    // notification.
    const std::pair<std::string, std::string> cases[] = {
        {"{", "400 " + error(-32700, "Parse error", "null")},
        {notification, "202 "},
        {result("{}"), "202 "},
        {R"({"jsonrpc":"1.0","id":1,"method":"ping"})", invalid},
        {request("ping", "{}", "1.5"), invalid},
        {request("ping", "{}", "null"), invalid},
        {"[]", invalid},
        {"7", invalid},
        {request("ping", "{}", R"("a")"), "200 " + result("{}", R"("a")")},
        {request("tools/list", R"({"cursor":"x"})"), "200 " + result(R"({"tools":["tool"]})")},
        {request("tools/call", R"({"name":"t","arguments":{"a":1}})"),
         "200 " + result(said(R"(t{\"a\":1})"))},
        {request("tools/call", R"({"name":"bad"})"), "200 " + result(said("bad{}", "true"))},
        {request("tools/call", R"({"name":"throw"})"), "200 " + error(-32603, "Internal error")},
        {request("tools/call", R"({"name":1})"), "200 " + bad_call},
        {request("tools/call", R"({"name":"t","arguments":[]})"), "200 " + bad_call},
        {request("prompts/list"), "200 " + result(R"({"prompts":[]})")},
        {request("resources/list"), "200 " + result(R"({"resources":[]})")},
        {request("resources/templates/list"), "200 " + result(R"({"resourceTemplates":[]})")},
        {request("completion/complete"), "200 " + result(R"({"completion":{"values":[]}})")},
        {request("prompts/get"), "200 " + error(-32601, "prompts/get")},
        {request("server/discover"), "200 " + error(-32601, "server/discover")},
        {"[" + notification + "]", "202 "},
        {fmt::format("[{}]", fmt::join(std::vector(100, notification), ",")), "202 "},
        {fmt::format("[{}]", fmt::join(std::vector(101, notification), ",")), invalid},
        {request("ping", R"({"a":"\")" + std::string(30'000, ',') + R"("})"), "200 " + result("{}")},
        {request("ping", "[0" + std::string(30'000, ',') + "]"), too_many},
        {request("ping", std::string(30'000, '[')), too_many},
        {fmt::format("[{},{},7,{}]", request("tools/call", R"({"name":"meet"})"), notification,
                     request("tools/call", R"({"name":"meet"})", "2")),
         fmt::format("200 [{},{},{}]", result(said("meet{}")), invalid.substr(4),
                     result(said("meet{}"), "2"))},
    };
    for (const auto& [body, expected] : cases)
        EXPECT_EQ(post(session, body).brief(), expected) << body;
}

// All 100 answers would come to about 100 MB. The lower limit shows that roughly sixteen long
// answers still fit, the upper one that the batch stopped well before its end.
TEST_F(Protocol, EndsABatchWhoseAnswersGrowTooLong) {
    const std::vector calls(100, request("tools/call", R"({"name":"long"})"));
    const auto answer = post(new_session(), fmt::format("[{}]", fmt::join(calls, ","))).brief();
    EXPECT_TRUE(answer.contains("The answers of this batch are too long"));
    EXPECT_GT(answer.size(), 16'000'000u);
    EXPECT_LT(answer.size(), 60'000'000u); // those that were under way are answered
}

TEST_F(Protocol, HoldsAHundredThreadsForAClientHoweverManyBatchesItSends) {
    // These and the latch are used by reference in the tool, so they are declared before the
    // server and outlive it.
    std::atomic<int> under_way = 0, most = 0; // calls
    std::latch end(1);
    const ToolCaller hold = [&](const std::string&, const json::Value&) {
        const int now = ++under_way;
        // Raises the maximum without a lock. When another thread changes it first, the failed
        // exchange loads the new value into before, and the loop ends once that is no longer below
        // now.
        for (int before = most; before < now && !most.compare_exchange_weak(before, now);) {
        }
        end.wait();
        --under_way;
        return ToolResult{"held"};
    };
    // Every request counts as client "a" here, whatever its headers say, so the four batches of 40
    // calls compete for the same limit. A limit per batch alone would let all 160 run.
    const Served served(handler_for({[&](const Head&) { return Client{"a", hold}; }, {}, {}}));
    const auto session =
        "Mcp-Session-Id: " +
        round_trip(served.port, http_request("POST /", "", request("initialize"))).header("Mcp-Session-Id") +
        "\r\n";
    const std::vector calls(40, request("tools/call", R"({"name":"hold"})"));
    std::vector<std::jthread> batches;
    for (int i = 0; i < 4; ++i)
        batches.emplace_back([&] {
            const auto answer = round_trip(
                served.port, http_request("POST /", session, fmt::format("[{}]", fmt::join(calls, ","))));
            EXPECT_TRUE(answer.brief().starts_with("200 "));
        });
    EXPECT_TRUE(comes_true([&] { return under_way >= 100; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(100)); // more would begin now
    // Has to come before the batches are cleared: clearing joins their threads, which wait for
    // answers that the held calls give only after this. The check above is an EXPECT for the same
    // reason, since returning early would join them with the latch still closed.
    end.count_down();
    batches.clear();
    EXPECT_EQ(most, 100);
}

TEST_F(Protocol, LeavesConnectionsToOtherClients) {
    // Sends the head of a request but not its one byte of body. The "100 " answer shows that the
    // server has accepted the call and now waits for the body, so the call stays pending without
    // running a tool.
    const auto begin = [&](const std::string& client) {
        auto call = connect_to(served_.port);
        send_all(call, "POST / HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 1\r\nAuthorization: " +
                           client + "\r\n\r\n");
        // Reading from call beside std::move(call) is fine: the move is only a cast, and the pair
        // takes the descriptor after both arguments are evaluated.
        return std::pair(receive_response(call).brief(), std::move(call));
    };
    std::vector<Descriptor> calls;
    for (int i = 0; i < 100; ++i) {
        auto [answer, call] = begin("a");
        ASSERT_EQ(answer, "100 ");
        // Keeps the connection open, so that the call goes on counting against client "a".
        calls.push_back(std::move(call));
    }
    EXPECT_EQ(begin("a").first, "429 Too many of your calls are waiting for their answers; nothing was done. "
                                "Try again when some have ended.");
    EXPECT_EQ(begin("b").first, "100 ");

    // This single byte completes the body. It is valid JSON but no message, hence the 400, and
    // once that call is answered "a" can begin another.
    send_all(calls[0], "7");
    EXPECT_TRUE(receive_response(calls[0]).brief().starts_with("400 "));
    EXPECT_EQ(begin("a").first, "100 ");
}

// The session id is made up, and the server accepts it for POST, GET and DELETE. Only a missing id
// or an unsupported version is refused.
TEST_F(Protocol, GoesOnWithTheSessionsOfAnEarlierStart) {
    const auto ping = request("ping");
    const std::string session = "Mcp-Session-Id: of-an-earlier-start\r\n";
    EXPECT_EQ(post("", ping).brief(), "400 " + error(-32600, "Mcp-Session-Id header is missing"));
    EXPECT_EQ(post(session + "MCP-Protocol-Version: 2023-01-01\r\n", ping).brief(),
              "400 " + error(-32600, "Unsupported MCP-Protocol-Version"));
    EXPECT_EQ(post(session + "MCP-Protocol-Version: 2025-03-26\r\n", ping).brief(), "200 " + result("{}"));

    const auto stream = connect_to(served_.port);
    send_all(stream, http_request("GET /", session));
    const auto opened = receive_response(stream);
    EXPECT_EQ(opened.header("Content-Type") + " " + opened.header("Cache-Control"),
              "text/event-stream no-cache");
    // A line that starts with a colon is a comment in an event stream, so the client receives
    // bytes at once but no event.
    EXPECT_EQ(receive_until(stream, "\n\n"), ":\n\n");
    EXPECT_EQ(round_trip(served_.port, http_request("DELETE /", session)).brief(), "204 ");
}

TEST_F(Protocol, AnswersWithoutAHandshake) {
    // The first argument goes in front of _meta and must end with a comma, as "name":"é", does.
    const auto params = [](std::string more = "", std::string version = "2026-07-28") {
        return "{" + more + R"("_meta":{"io.modelcontextprotocol/protocolVersion":")" + version +
               R"(","io.modelcontextprotocol/clientCapabilities":{}}})";
    };
    // Sends a session id that nobody gave out, to show that it does not disturb these requests.
    const auto headers = [](std::string method, std::string name = "") {
        return "MCP-Protocol-Version: 2026-07-28\r\nMcp-Session-Id: x\r\nMcp-Method: " + method + "\r\n" +
               (name.empty() ? "" : "Mcp-Name: " + name + "\r\n");
    };
    // Lists and discovery may be cached, for 300,000 ms or five minutes; the result of a tool call
    // carries no such members.
    const auto complete = [](std::string members, bool is_cached) {
        return "200 " +
               result("{" + members + R"(,"resultType":"complete")" +
                      (is_cached ? R"(,"ttlMs":300000,"cacheScope":"public")" : "") +
                      R"(,"_meta":{"io.modelcontextprotocol/serverInfo":{"name":"s","version":"1.0"}}})");
    };
    const auto mismatch = [](std::string name) { return "400 " + error(-32020, "Header mismatch: " + name); };
    const auto call = request("tools/call", params(R"("name":"é",)"));
    // Headers must agree with the body: Mcp-Method with the method, Mcp-Name with the tool's name
    // or the resource's uri. A name outside ASCII travels as base64: w6k= decodes to the bytes C3
    // A9, which are é in UTF-8. Errors that a session answers with 200 have a status of their own
    // here, 400 for a bad call and 404 for an unknown method, and ping is unknown. The
    // notification at the end passes without _meta.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {headers("tools/list"), request("tools/list"),
         "400 " + error(-32602, "_meta needs the protocol version and the client's capabilities")},
        {"Mcp-Method: tools/list\r\n", request("tools/list", params()), mismatch("MCP-Protocol-Version")},
        {"MCP-Protocol-Version: 2027\r\n", request("tools/list", params("", "2027")),
         "400 " + error(-32022, "Unsupported protocol version", "1",
                        R"(,"data":{"supported":["2026-07-28"],"requested":"2027"})")},
        {headers("tools/list"), call, mismatch("Mcp-Method")},
        {headers("tools/call"), call, mismatch("Mcp-Name")},
        {headers("tools/call", "=?base64?="), call, mismatch("Mcp-Name")},
        {headers("tools/call", "=?base64?w6k=?="), call,
         complete(R"("content":[{"type":"text","text":"é{}"}],"isError":false)", false)},
        {headers("tools/call"), request("tools/call", params()), "400 " + bad_call},
        {headers("resources/read", "a"), request("resources/read", params(R"("uri":"b",)")),
         mismatch("Mcp-Name")},
        {headers("ping"), request("ping", params()), "404 " + error(-32601, "ping")},
        {headers("tools/list"), request("tools/list", params()), complete(R"("tools":["tool"])", true)},
        {headers("server/discover"), request("server/discover", params()),
         complete(R"("supportedVersions":["2026-07-28"],"capabilities":{"tools":{}},"instructions":"Read.")",
                  true)},
        {headers("x"), R"({"jsonrpc":"2.0","method":"x"})", "202 "},
    };
    for (const auto& [head, body, expected] : cases)
        EXPECT_EQ(post(head, body).brief(), expected) << head << body;

    // The stream's first event repeats the request's id, 7, as the subscription id, as a number
    // and not as text.
    const auto stream = connect_to(served_.port);
    send_all(stream, http_request("POST /", headers("subscriptions/listen"),
                                  request("subscriptions/listen", params(), "7")));
    EXPECT_EQ(receive_response(stream).header("Content-Type"), "text/event-stream");
    EXPECT_EQ(
        receive_until(stream, "\n\n"),
        R"(data: {"jsonrpc":"2.0","method":"notifications/subscriptions/acknowledged","params":{"_meta":{"io.modelcontextprotocol/subscriptionId":7},"notifications":{}}})"
        "\n\n");
}

} // namespace
} // namespace velith::mcp
