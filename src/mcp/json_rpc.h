#pragma once

#include "mcp/http.h"
#include "utils/json_value.h"

// JSON-RPC 2.0 messages, and their way into HTTP responses.
namespace velith::mcp {

struct RpcError {
    enum Code {
        parse_error = -32700,
        invalid_request = -32600,
        method_not_found = -32601,
        invalid_params = -32602,
        internal_error = -32603,
        header_mismatch = -32020,
        unsupported_version = -32022,
    };

    Code code;
    std::string message;
    json::Value data = {};
};

using RpcResult = Result<json::Object, RpcError>;

struct Request {
    json::Value id;
    std::string method;
    const json::Value& params; // of the message that it was read from; null when there are none
};

// Nothing for what needs no answer: a notification, or a response of the client.
Result<std::optional<Request>, RpcError> read_request(const json::Value& message);

json::Value answer_to(const json::Value& id, RpcResult result);
Response json_response(int status, const json::Value& body);
Response error_response(int status, RpcError error, const json::Value& id = {});
// Without a message the stream begins with a comment. Its events have no ids, so no client can ask for a
// replay.
Response event_stream(std::function<bool()> goes_on, const json::Value& first_message = {});

} // namespace velith::mcp
