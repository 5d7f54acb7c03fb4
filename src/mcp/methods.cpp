/*
 * Runs the methods that clients call once a request has been read. run_method picks the answer by
 * name, and only tools/call goes on to call_tool, which runs foreign code and turns its exceptions
 * into errors.
 */
#include "mcp/methods.h"

#include "utils/json_members.h"
#include "utils/log.h"

namespace velith::mcp {

static RpcResult call_tool(const ToolCaller& call, const json::Value& params) {
    static const json::Value no_arguments = json::Object();
    const auto name = json::text_member(params, "name");
    const auto* arguments = params.find("arguments");
    // An explicit null counts like missing arguments, so the tool gets an empty object; an array
    // or a text is refused below.
    if (!arguments || arguments->is_null())
        arguments = &no_arguments;
    if (!name || !arguments->object())
        return Fail(
            RpcError{RpcError::invalid_params, "A tool call needs a name, and its arguments in an object"});
    try {
        const auto [text, is_error] = call(*name, *arguments);
        return json::Object{{"content", json::Array{json::Object{{"type", "text"}, {"text", text}}}},
                            {"isError", is_error}};
    } catch (const std::exception& error) {
        // The details go to the log only, and the client reads just "Internal error". A failure
        // that the tool reports itself travels as isError in a successful result.
        log::error("[Agents] A tool failed: {}", error.what());
        return Fail(RpcError{RpcError::internal_error, "Internal error"});
    }
}

json::Object name_and_version(const ServerInfo& info) {
    return {{"name", info.name}, {"version", info.version}};
}

// Must match run_method: tools are announced, and the kinds that it answers with empty lists are
// not.
json::Object capabilities() {
    return {{"tools", json::Object()}};
}

RpcResult run_method(const Service& service, const ToolCaller& call, const Request& request) {
    const auto& method = request.method;
    if (method == "tools/call")
        return call_tool(call, request.params);
    if (method == "tools/list")
        return json::Object{{"tools", service.tools}};
    if (method == "prompts/list")
        return json::Object{{"prompts", json::Array()}};
    if (method == "resources/list")
        return json::Object{{"resources", json::Array()}};
    if (method == "resources/templates/list")
        return json::Object{{"resourceTemplates", json::Array()}};
    if (method == "completion/complete")
        return json::Object{{"completion", json::Object{{"values", json::Array()}}}};
    // An initialize inside a batch ends here too, as Protocol handles it only in a single message.
    return Fail(RpcError{RpcError::method_not_found, method});
}

} // namespace velith::mcp
