/*
 * Turns parsed JSON-RPC messages into requests, and results or errors into messages and HTTP
 * responses. A caller gives a message to read_request, runs the method, and passes the outcome to
 * answer_to with the request's id.
 */
#include "mcp/json_rpc.h"

#include "utils/json_members.h"

namespace velith::mcp {

Result<std::optional<Request>, RpcError> read_request(const json::Value& message) {
    // Static because Request holds its params by reference: they lie here or in the message, which
    // must outlive the Request.
    static const json::Value no_params;
    auto method = json::text_member(message, "method");
    const auto* id = message.find("id");
    if (json::text_member(message, "jsonrpc") == "2.0") {
        // A method without an id is a notification, so below this a method implies that the id
        // pointer isn't null.
        if (method ? !id : message.find("result") || message.find("error"))
            return std::nullopt;
        // An id that is there but null or an object ends in Invalid Request.
        if (method && (id->text() || id->integer() || id->whole())) {
            const auto* params = message.find("params");
            return Request{*id, std::move(*method), params ? *params : no_params};
        }
    }
    return Fail(RpcError{RpcError::invalid_request, "Invalid Request"});
}

json::Value answer_to(const json::Value& id, RpcResult result) {
    json::Object answer{{"jsonrpc", "2.0"}, {"id", id}};
    if (result) {
        answer["result"] = std::move(*result);
        return answer;
    }
    auto& [code, message, data] = result.error();
    json::Object error{{"code", static_cast<int>(code)}, {"message", message}};
    if (!data.is_null())
        error["data"] = std::move(data);
    answer["error"] = std::move(error);
    return answer;
}

Response json_response(int status, const json::Value& body) {
    return {status, {{"Content-Type", "application/json"}}, json::write(body)};
}

Response error_response(int status, RpcError error, const json::Value& id) {
    return json_response(status, answer_to(id, Fail(std::move(error))));
}

// The empty line after either text ends the event, so a client needn't wait for more.
Response event_stream(std::function<bool()> goes_on, const json::Value& first_message) {
    return {
        .headers = {{"Content-Type", "text/event-stream"}, {"Cache-Control", "no-cache"}},
        .body = first_message.is_null() ? ":\n\n" : "data: " + json::write(first_message) + "\n\n",
        .goes_on = std::move(goes_on),
    };
}

} // namespace velith::mcp
