#include "mcp/service.h"

#include "mcp/stateless.h"
#include "utils/guarded.h"
#include "utils/id.h"
#include "utils/json_members.h"

#include <map>

namespace velith::mcp {

namespace {

constexpr char session_header[] = "Mcp-Session-Id";
// The newest last.
constexpr std::array<std::string_view, 4> handshake_versions{"2024-11-05", "2025-03-26", "2025-06-18",
                                                             "2025-11-25"};
// Calls of one client: each may wait for a minute, and the server holds 256 connections for all clients.
constexpr std::size_t most_calls = 100;
// All answers of a batch are held at once, and a few bytes can ask for a megabyte.
constexpr std::size_t longest_batch = 100;
constexpr std::size_t most_batch_text = 16 * 1024 * 1024;
constexpr std::size_t most_batch_threads = 32;
// The most JSON values in one body: a value takes two bytes there, and forty or more in memory. The longest
// batch has some thousand.
constexpr std::size_t most_values = 20'000;

bool has_handshake(std::string_view version) {
    return std::ranges::count(handshake_versions, version) > 0;
}

bool has_too_many_values(std::string_view body) {
    std::size_t values = 0;
    bool is_text = false;
    for (std::size_t at = 0; at < body.size() && values <= most_values; ++at) {
        const char symbol = body[at];
        if (symbol == '"')
            is_text = !is_text;
        else if (is_text)
            at += symbol == '\\';
        else
            values += symbol == ',' || symbol == '[' || symbol == '{';
    }
    return values > most_values;
}

// Answers clients that begin with a handshake, and leaves requests that stand alone to answer_stateless. A
// session holds nothing, and each request shows its client's key. So any id serves: a client goes on with its
// own after the person has locked velith or started it anew, which few clients would do with another.
class Protocol {
  public:
    explicit Protocol(Service service) : service_(std::move(service)) {}

    Result<BodyHandler, Response> admit(const Head& head) {
        auto client = TRY(service_.admit(head));
        if (head.method == "POST") {
            auto turn = begin_call(client.id);
            if (!turn)
                return Fail(Response::plain(429,
                                            "Too many of your calls are waiting for their answers; nothing "
                                            "was done. Try again when some have ended."));
            return [this, &head, client = std::move(client),
                    turn = std::move(turn)](std::string_view body) mutable {
                auto response = post(head, client, body);
                turn.reset(); // an event stream that follows doesn't count as a waiting call
                return response;
            };
        }
        if (head.method == "GET" || head.method == "DELETE")
            return [&head](std::string_view) { return follow_or_end_session(head); };
        return Fail(Response{405, {{"Allow", "GET, POST, DELETE"}}, "Method Not Allowed"});
    }

  private:
    // Null when the client has too many calls under way. The call ends when the result is dropped.
    std::shared_ptr<void> begin_call(const std::string& client) {
        const auto calls = calls_.lock();
        auto& count = (*calls)[client];
        if (count == most_calls)
            return nullptr;
        ++count;
        return {this, [client](Protocol* protocol) { --(*protocol->calls_.lock())[client]; }};
    }

    Response post(const Head& head, const Client& client, std::string_view body) {
        if (has_too_many_values(body))
            return error_response(413, {RpcError::invalid_request, "The message has too many values"});
        const auto message = json::parse(body);
        if (!message)
            return error_response(400, {RpcError::parse_error, "Parse error"});
        if (is_stateless(head, *message))
            return answer_stateless(service_, client.call, head, *message);
        if (const auto* batch = message->array();
            batch && !batch->empty() && batch->size() <= longest_batch) {
            const auto checked = check_session(head);
            return checked ? answer_batch(client, *batch) : checked.error();
        }
        const auto request = read_request(*message);
        if (!request)
            return error_response(400, request.error());
        if (*request && (*request)->method == "initialize")
            return initialize(**request);
        if (const auto checked = check_session(head, *request ? (*request)->id : json::Value()); !checked)
            return checked.error();
        return *request ? json_response(200, answer(client.call, **request)) : Response{202};
    }

    Response initialize(const Request& request) const {
        const auto asked = json::text_member(request.params, "protocolVersion").value_or("");
        auto response = json_response(
            200,
            answer_to(request.id, json::Object{
                                      {"protocolVersion", has_handshake(asked) ? std::string_view(asked)
                                                                               : handshake_versions.back()},
                                      {"capabilities", capabilities()},
                                      {"serverInfo", name_and_version(service_.info)},
                                      {"instructions", service_.info.instructions},
                                  }));
        response.headers.emplace_back(session_header, id::generate());
        return response;
    }

    json::Value answer(const ToolCaller& call, const Request& request) const {
        return answer_to(request.id,
                         request.method == "ping" ? json::Object() : run_method(service_, call, request));
    }

    // Runs the calls of a batch side by side, as far as the client may have more calls under way: each may
    // wait for a minute, and holds a thread.
    Response answer_batch(const Client& client, const json::Array& batch) {
        json::Array answers(batch.size());
        std::atomic<std::size_t> next = 0, length = 0;
        const ToolCaller call_in_turn = [&](const std::string& name, const json::Value& arguments) {
            if (length > most_batch_text)
                return ToolResult{"The answers of this batch are too long; nothing was done. Call it again.",
                                  true};
            auto result = client.call(name, arguments);
            length += result.text.size();
            return result;
        };
        const auto work = [&](const std::stop_token&) {
            for (std::size_t at; (at = next++) < batch.size();) {
                if (const auto request = read_request(batch[at]); !request)
                    answers[at] = answer_to({}, Fail(request.error()));
                else if (*request)
                    answers[at] = answer(call_in_turn, **request);
            }
        };
        std::vector<std::shared_ptr<void>> more_turns; // the batch itself has one already
        std::vector<tasks::Task> workers;
        workers.emplace_back(work);
        while (workers.size() < std::min(batch.size(), most_batch_threads)) {
            auto turn = begin_call(client.id);
            if (!turn)
                break;
            more_turns.push_back(std::move(turn));
            workers.emplace_back(work);
        }
        for (auto& worker : workers)
            worker.wait();
        std::erase_if(answers, [](const json::Value& answer) { return answer.is_null(); });
        return answers.empty() ? Response{202} : json_response(200, std::move(answers));
    }

    static Response follow_or_end_session(const Head& head) {
        if (const auto checked = check_session(head); !checked)
            return checked.error();
        if (head.method == "GET") // a stream without events, as the server announces nothing
            return event_stream([] { return true; });
        return {204};
    }

    static Result<void, Response> check_session(const Head& head, const json::Value& request_id = {}) {
        const auto refuse = [&](std::string text) {
            return Fail(error_response(400, {RpcError::invalid_request, std::move(text)}, request_id));
        };
        if (!head.header(session_header))
            return refuse("Mcp-Session-Id header is missing");
        if (const auto version = head.header(version_header); version && !has_handshake(*version))
            return refuse("Unsupported MCP-Protocol-Version");
        return {};
    }

    const Service service_;
    Guarded<std::map<std::string, std::size_t>> calls_{Rank::mcp_calls}; // under way, by client
};

} // namespace

Handler handler_for(Service service) {
    return [protocol = std::make_shared<Protocol>(std::move(service))](const Head& head) {
        return protocol->admit(head);
    };
}

} // namespace velith::mcp
