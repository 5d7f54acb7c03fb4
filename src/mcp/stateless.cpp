/*
 * Answers one message with no session: what it needs comes from the message's parameters, its
 * "_meta" member and the HTTP headers. is_stateless tells whether a message belongs here;
 * answer_stateless then reads it, has the headers compared with the parameters, and picks the
 * listening stream, the discovery answer or run_method. Results other than the stream leave by one
 * path, which adds the result type, caching hints and server information. Nothing is kept here
 * between two calls.
 */
#include "mcp/stateless.h"

#include "utils/base64.h"
#include "utils/bytes.h"
#include "utils/json_members.h"

namespace velith::mcp {

namespace {

// Both the discovery answer and the error for another version name this as the whole list of
// supported versions.
constexpr std::string_view version = "2026-07-28";

std::string meta_key(std::string_view name) {
    return "io.modelcontextprotocol/" + std::string(name);
}

// Null if the parameters, "_meta" or the key is absent. The pointer leads into the message, so it
// must not outlive it.
const json::Value* find_meta(const json::Value* params, std::string_view name) {
    const auto* meta = params ? params->find("_meta") : nullptr;
    return meta ? meta->find(meta_key(name)) : nullptr;
}

// What doesn't fit into a header as it is comes as "=?base64?…?=".
std::optional<std::string> decoded_header(const Head& head, std::string_view name) {
    constexpr std::string_view before = "=?base64?", after = "?=";
    const auto value = head.header(name);
    if (!value)
        return std::nullopt;
    // "=?base64?SGk=?=" gives "Hi". The end mark is sought only behind the start mark: in
    // "=?base64?=" the two overlap, and the length taken below would be 10 - 9 - 2, which wraps
    // around. Such a value is taken as plain text.
    if (!value->starts_with(before) || !value->substr(before.size()).ends_with(after))
        return std::string(*value);
    const auto bytes =
        base64::decode(value->substr(before.size(), value->size() - before.size() - after.size()));
    return bytes ? std::optional(std::string(as_text(*bytes))) : std::nullopt;
}

Result<void, RpcError> check(const Head& head, const Request& request) {
    const auto mismatch = [](std::string name) {
        return Fail(RpcError{RpcError::header_mismatch, "Header mismatch: " + name});
    };
    // The order decides which error the client sees. Without the parameters there is nothing to
    // compare the headers with, and the list of supported versions is sent only when header and
    // parameter agree on the version they ask for.
    const auto requested = json::text_of(find_meta(&request.params, "protocolVersion"));
    const auto* capabilities = find_meta(&request.params, "clientCapabilities");
    if (!requested || !capabilities || !capabilities->object())
        return Fail(RpcError{RpcError::invalid_params,
                             "_meta needs the protocol version and the client's capabilities"});
    if (head.header(version_header) != *requested)
        return mismatch(version_header);
    if (requested != version)
        return Fail(RpcError{RpcError::unsupported_version, "Unsupported protocol version",
                             json::Object{{"supported", json::Array{version}}, {"requested", *requested}}});
    if (head.header("Mcp-Method") != request.method)
        return mismatch("Mcp-Method");
    // These three methods name their target in a header too. A resource goes by its "uri", a tool
    // or prompt by its "name".
    const bool has_uri = request.method == "resources/read";
    if ((has_uri || request.method == "tools/call" || request.method == "prompts/get") &&
        decoded_header(head, "Mcp-Name") != json::text_member(request.params, has_uri ? "uri" : "name"))
        return mismatch("Mcp-Name");
    return {};
}

// The client asks to be told when the tools or other lists change. They never do, so the stream only confirms
// the request, and names no notification that will come.
Response listen(const Request& request) {
    const json::Object params{{"_meta", json::Object{{meta_key("subscriptionId"), request.id}}},
                              {"notifications", json::Object()}};
    return event_stream([] { return true; },
                        json::Object{{"jsonrpc", "2.0"},
                                     {"method", "notifications/subscriptions/acknowledged"},
                                     {"params", params}});
}

json::Object discover(const ServerInfo& info) {
    return {{"supportedVersions", json::Array{version}},
            {"capabilities", capabilities()},
            {"instructions", info.instructions}};
}

int status_of(const RpcError& error) {
    // An internal error travels in the body of a successful HTTP answer; an unknown method gives
    // 404, and other errors 400.
    if (error.code == RpcError::internal_error)
        return 200;
    return error.code == RpcError::method_not_found ? 404 : 400;
}

} // namespace

bool is_stateless(const Head& head, const json::Value& message) {
    // One sign is enough. A message with only one of them comes here and is refused as a mismatch
    // or as incomplete. In the parameters any version counts, so that an unknown one can be
    // answered with the supported one.
    return head.header(version_header) == version || find_meta(message.find("params"), "protocolVersion");
}

Response answer_stateless(const Service& service, const ToolCaller& call, const Head& head,
                          const json::Value& message) {
    // Two layers: a failure means the message couldn't be read, and then the error carries no id.
    // An empty value inside means there is no request to answer, so 202 goes out without a body.
    const auto read = read_request(message);
    if (!read)
        return error_response(400, read.error());
    if (!*read)
        return {202};
    const auto& request = **read;
    if (const auto checked = check(head, request); !checked)
        return error_response(400, checked.error(), request.id);
    if (request.method == "subscriptions/listen")
        return listen(request);

    const bool discovers = request.method == "server/discover";
    auto result = discovers ? discover(service.info) : run_method(service, call, request);
    if (!result)
        return error_response(status_of(result.error()), result.error(), request.id);
    (*result)["resultType"] = "complete";
    // These results may be kept for 300,000 ms, which is five minutes. The result of a tool call
    // gets neither field.
    if (discovers || request.method.ends_with("/list")) {
        (*result)["ttlMs"] = 300'000;
        (*result)["cacheScope"] = "public";
    }
    (*result)["_meta"] = json::Object{{meta_key("serverInfo"), name_and_version(service.info)}};
    return json_response(200, answer_to(request.id, std::move(result)));
}

} // namespace velith::mcp
